#include "rows/buffers/record_value_buffer.h"

#include <algorithm>

#include "fields/definitions/formula_field_base.h"
#include "formula/evaluator/stored_values.h"
#include "foundation/errors/error_chain.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

const RecordLayoutPtr& emptyRecordLayout() {
    static const RecordLayoutPtr layout = RecordLayout::forFields({});
    return layout;
}

// Cuts the text, but not between the two halves of a character.
TextView cutToUnits(TextView text, std::size_t units) noexcept {
    if (text.size() <= units) return text;
    return text.substr(0, units > 0 && isHighSurrogate(text[units - 1]) ? units - 1 : units);
}

}  // namespace

DSRecordValueBuffer::DSRecordValueBuffer() : DSRecordValueBuffer(nullptr) {}

DSRecordValueBuffer::DSRecordValueBuffer(RecordLayoutPtr layout) {
    DSRecordValueBuffer::setLayout(std::move(layout));
}

DSRecordValueBuffer::~DSRecordValueBuffer() = default;

void DSRecordValueBuffer::setLayout(RecordLayoutPtr layout) {
    if (!layout) layout = emptyRecordLayout();
    if (layout == layout_) return;
    // Allocates everything before it changes anything, so that a failure leaves the buffer with its old
    // layout and with images of the right length.
    std::vector<BYTE> database(layout->imageLength(RecordArea::database));
    std::vector<BYTE> formula(layout->imageLength(RecordArea::formula));
    std::vector<DSMemoBlobValue> memos;
    for (const FieldPlace* memo : layout->memoPlaces()) memos.emplace_back(memo->type, memo->offset);
    std::vector<bool> memosAtHand(memos.size());
    layout_ = std::move(layout);
    images_[static_cast<std::size_t>(RecordArea::database)] = std::move(database);
    images_[static_cast<std::size_t>(RecordArea::formula)] = std::move(formula);
    memoValues_ = std::move(memos);
    memosAtHand_ = std::move(memosAtHand);
    forgetRecord();
}

// --- Reading

ErrorNumber DSRecordValueBuffer::readValue(const FieldPlace& place, const void*& value, DSRecordCursor*) {
    value = nullptr;
    if (!place.isInImage())
        return setError(errors::fieldHasNoPlace, errors::none,
                        place.field ? place.field->getName() : CString());
    DSMemoBlobValue* longValue = nullptr;
    if (ErrorNumber error = findLongValue(place, longValue)) return error;
    if (longValue) {
        if (ErrorNumber error = longValue->load()) return error;
        value = longValue->bytes().data();
    } else if (!imagesLoaded_) {
        return errors::none;
    } else if (place.isMemoOrBlob()) {
        value = place.nullValue;
    } else {
        const BYTE* bytes = image(place.area).data();
        const bool isInPlace = place.isReadInPlace(bytes) || !isValuePresent(bytes, place.presenceBit);
        value = isInPlace ? place.find(bytes) : alignedText(place);
    }
    return errors::none;
}

ErrorNumber DSRecordValueBuffer::readUnplacedValue(const RDFieldDefinition& field, const void*& value,
                                                   DSRecordCursor*) {
    value = nullptr;
    return setError(errors::fieldHasNoPlace, errors::none, field.getName());
}

ErrorNumber DSRecordValueBuffer::findLongValue(const FieldPlace& place, DSMemoBlobValue*& value) {
    value = nullptr;
    if (!imagesLoaded_) {
        if (ErrorNumber error = fetchImages()) return error;
        if (!imagesLoaded_) return errors::none;
    }
    if (place.isMemoOrBlob()) {
        if (!memosAtHand_[place.slot]) {
            if (ErrorNumber error = fetchLongValue(place)) return error;
        }
        value = &memoValues_[place.slot];
    } else if (place.holdsLongText(image(place.area).data())) {
        if (!longTextAt(place)) {
            if (ErrorNumber error = fetchLongValue(place)) return error;
        }
        value = longTextAt(place);
    }
    if (value && value->size() == 0) value = nullptr;
    return errors::none;
}

DSMemoBlobValue* DSRecordValueBuffer::longTextAt(const ValuePlace& place) noexcept {
    auto& texts = longTexts_[static_cast<std::size_t>(place.area)];
    const auto found = std::ranges::find(texts, place.offset, &DSMemoBlobValue::slotOffset);
    return found == texts.end() ? nullptr : &*found;
}

const void* DSRecordValueBuffer::alignedText(const ValuePlace& place) {
    std::vector<BYTE>& shifted = shiftedImages_[static_cast<std::size_t>(place.area)];
    shifted.resize(image(place.area).size() + 1);
    return std::memcpy(shifted.data() + place.offset + 1, image(place.area).data() + place.offset,
                       place.length);
}

const char16_t* DSRecordValueBuffer::findLongText(const ValuePlace& place) {
    const DSMemoBlobValue* text = longTextAt(place);
    return text ? text->getMemoData().c_str() : u"";
}

ErrorNumber DSRecordValueBuffer::getFieldValue(const RDFieldDefinition& field, DataValuePtr& value,
                                               DSRecordCursor* cursor) {
    value.reset();
    const FieldPlace* place = layout_->find(field);
    if (place && place->isInImage()) {
        DSMemoBlobValue* longValue = nullptr;
        if (ErrorNumber error = findLongValue(*place, longValue)) return error;
        if (longValue) {
            value = DSSpilledDataValue::create(field, *longValue);
            return errors::none;
        }
    }
    const void* raw = nullptr;
    if (ErrorNumber error = getValue(field, raw, cursor)) return error;
    if (raw) value = DSCachedDataValue::create(&field, place ? place->type : field.recordValueType(), raw);
    return errors::none;
}

RecordImages DSRecordValueBuffer::images() noexcept {
    const std::span<BYTE> formulas = image(RecordArea::formula);
    return {image(RecordArea::database).data(), formulas.empty() ? nullptr : formulas.data(), this};
}

// --- Filling

void DSRecordValueBuffer::beginRecord() {
    dropLongValues();
    for (std::vector<BYTE>& bytes : images_) std::ranges::fill(bytes, BYTE{0});
    imagesLoaded_ = true;
    recordChanged();
}

void DSRecordValueBuffer::forgetRecord() {
    dropLongValues();
    imagesLoaded_ = false;
    recordChanged();
}

void DSRecordValueBuffer::dropLongValues() noexcept {
    for (auto& texts : longTexts_) texts.clear();
    for (std::size_t slot = 0; slot < memoValues_.size(); ++slot) {
        memoValues_[slot].freeData();
        memosAtHand_[slot] = false;
    }
}

void DSRecordValueBuffer::storeValue(const ValuePlace& place, const void* value) {
    if (value && place.type == ValueType::string) return storeText(place, textOfValue(value));
    BYTE* bytes = image(place.area).data();
    if (value) std::memcpy(bytes + place.offset, value, storedLength(place.type));
    setValuePresent(bytes, place.presenceBit, value != nullptr);
}

void DSRecordValueBuffer::storeText(const ValuePlace& place, TextView text) {
    BYTE* bytes = image(place.area).data();
    BYTE* slot = bytes + place.offset;
    setValuePresent(bytes, place.presenceBit, true);
    const std::size_t room = place.length / sizeof(char16_t) - 1;
    if (place.canHoldLongText()) {
        if (text.size() > room) {
            DSMemoBlobValue longText(ValueType::string, place.offset);
            longText.setMemoData(text);
            addLongText(place.area, std::move(longText));
            std::memcpy(slot, longValueMarker, sizeof longValueMarker);
            return;
        }
        // Clears an earlier `longValueMarker`: it begins with a zero, so storing an empty text wouldn't
        // change it.
        std::memset(slot, 0, sizeof longValueMarker);
    }
    text = cutToUnits(text, room);
    const std::size_t size = text.size() * sizeof(char16_t);
    if (size > 0) std::memcpy(slot, text.data(), size);
    std::memset(slot + size, 0, sizeof(char16_t));
}

ErrorNumber DSRecordValueBuffer::storeFormulaResult(const FieldPlace& place, const FLValue& result) {
    if (result.isNone()) {
        storeValue(place, nullptr);
    } else if (result.isNumeric() && (place.type == ValueType::number || place.type == ValueType::currency)) {
        const double number = result.engineNumber();
        storeValue(place, &number);
    } else if (result.kind() == FLValueKind::string && place.type == ValueType::string) {
        storeText(place, result.text());
    } else {
        if (ErrorNumber error = varnock::storeValue(place.type, result, convertedResult_)) return error;
        storeValue(place, convertedResult_.data());
    }
    return errors::none;
}

ErrorNumber DSRecordValueBuffer::evaluateFormulas(std::span<const FieldPlace* const> formulas,
                                                  DSRecordCursor& cursor) {
    for (const FieldPlace* place : formulas) {
        auto* formula = static_cast<RDFormulaFieldDefinitionBase*>(place->field.get());
        if (!formula || formula->useCount() == 0) continue;
        if (ErrorNumber error = formula->evaluate(&cursor)) return error;
        if (ErrorNumber error = storeFormulaResult(*place, formula->result())) return error;
    }
    return errors::none;
}

void DSRecordValueBuffer::storeMemo(const FieldPlace& place, DSMemoBlobValue value) {
    setValuePresent(image(place.area).data(), place.presenceBit, value.size() > 0);
    memoValues_[place.slot] = std::move(value);
    memosAtHand_[place.slot] = true;
}

void DSRecordValueBuffer::addLongText(RecordArea area, DSMemoBlobValue text) {
    auto& texts = longTexts_[static_cast<std::size_t>(area)];
    std::erase_if(texts, [&](const DSMemoBlobValue& old) { return old.slotOffset() == text.slotOffset(); });
    texts.push_back(std::move(text));
}

DWORD DSRecordValueBuffer::getSequenceNumber() const noexcept {
    return varnock::getSequenceNumber(image(RecordArea::database).data(), layout_->databaseLength());
}

void DSRecordValueBuffer::setSequenceNumber(DWORD number) noexcept {
    varnock::setSequenceNumber(image(RecordArea::database).data(), layout_->databaseLength(), number);
}

}  // namespace varnock
