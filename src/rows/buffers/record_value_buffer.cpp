/*
 * Keeps one record at a time and reads its values from the two images, or from separate objects
 * for memos, blobs and long texts. A read that `getValue` can't answer directly goes through
 * `readValue` to `findLongValue`, which calls the fetch functions for whatever isn't there yet.
 * `beginRecord` prepares the buffer for storing values, whereas `forgetRecord` makes the next read
 * load them. The presence bits in the images tell nulls from values, and `imagesLoaded_` tells
 * whether the images belong to the current record at all.
 */
#include "rows/buffers/record_value_buffer.h"

#include <algorithm>

#include "fields/definitions/formula_field_base.h"
#include "formula/evaluator/stored_values.h"
#include "foundation/errors/error_chain.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

// Buffers without a layout share this one, so setting a null layout twice counts as no change in
// `setLayout`, which compares pointers.
const RecordLayoutPtr& emptyRecordLayout() {
    static const RecordLayoutPtr layout = RecordLayout::forFields({});
    return layout;
}

// Cuts the text, but not between the two halves of a character.
TextView cutToUnits(TextView text, std::size_t units) noexcept {
    // If the limit is 5 and unit 4 is a high surrogate, only 4 units remain. The test for 0
    // prevents an access before the start of the text.
    if (text.size() <= units) return text;
    return text.substr(0, units > 0 && isHighSurrogate(text[units - 1]) ? units - 1 : units);
}

}  // namespace

DSRecordValueBuffer::DSRecordValueBuffer() : DSRecordValueBuffer(nullptr) {}

DSRecordValueBuffer::DSRecordValueBuffer(RecordLayoutPtr layout) {
    // During construction no override in a derived class can run, so a derived class must set up
    // its own state for the layout in its own constructor.
    DSRecordValueBuffer::setLayout(std::move(layout));
}

DSRecordValueBuffer::~DSRecordValueBuffer() = default;

void DSRecordValueBuffer::setLayout(RecordLayoutPtr layout) {
    if (!layout) layout = emptyRecordLayout();
    // Setting the same layout again keeps the current record.
    if (layout == layout_) return;
    // Allocates everything before it changes anything, so that a failure leaves the buffer with its old
    // layout and with images of the right length.
    std::vector<BYTE> database(layout->imageLength(RecordArea::database));
    std::vector<BYTE> formula(layout->imageLength(RecordArea::formula));
    std::vector<DSMemoBlobValue> memos;
    for (const FieldSlot* memo : layout->memoSlots()) memos.emplace_back(memo->type, memo->offset);
    std::vector<bool> memosAtHand(memos.size());
    layout_ = std::move(layout);
    images_[static_cast<std::size_t>(RecordArea::database)] = std::move(database);
    images_[static_cast<std::size_t>(RecordArea::formula)] = std::move(formula);
    memoValues_ = std::move(memos);
    memosAtHand_ = std::move(memosAtHand);
    forgetRecord();
}

// --- Reading

ErrorNumber DSRecordValueBuffer::readValue(const FieldSlot& slot, const void*& value, DSRecordCursor*) {
    value = nullptr;
    if (!slot.isInImage())
        return setError(errors::fieldHasNoSlot, errors::none, slot.field ? slot.field->getName() : CString());
    DSMemoBlobValue* longValue = nullptr;
    // This must come before the test of `imagesLoaded_`, because it is the call that loads the
    // images.
    if (ErrorNumber error = findLongValue(slot, longValue)) return error;
    if (longValue) {
        if (ErrorNumber error = longValue->load()) return error;
        value = longValue->bytes().data();
    } else if (!imagesLoaded_) {
        return errors::none;
    } else if (slot.isMemoOrBlob()) {
        // Memos and blobs have no bytes in the image that could be returned here, so one that
        // wasn't found is a null.
        value = slot.nullValue;
    } else {
        const BYTE* bytes = image(slot.area).data();
        // A null needs no aligned copy, wherever its slot is, so `find` handles it as well.
        const bool isInPlace = slot.isReadInPlace(bytes) || !isValuePresent(bytes, slot.presenceBit);
        value = isInPlace ? slot.find(bytes) : alignedText(slot);
    }
    return errors::none;
}

ErrorNumber DSRecordValueBuffer::readUnplacedValue(const RDFieldDefinition& field, const void*& value,
                                                   DSRecordCursor*) {
    value = nullptr;
    return setError(errors::fieldHasNoSlot, errors::none, field.getName());
}

ErrorNumber DSRecordValueBuffer::findLongValue(const FieldSlot& slot, DSMemoBlobValue*& value) {
    value = nullptr;
    if (!imagesLoaded_) {
        if (ErrorNumber error = fetchImages()) return error;
        // A fetch may succeed without supplying a record, as that of this class does. All values
        // then read as null.
        if (!imagesLoaded_) return errors::none;
    }
    if (slot.isMemoOrBlob()) {
        // If the fetch stores nothing, the memo stays empty and isn't marked as at hand, so the
        // next read tries again.
        if (!memosAtHand_[slot.index]) {
            if (ErrorNumber error = fetchLongValue(slot)) return error;
        }
        value = &memoValues_[slot.index];
    } else if (slot.holdsLongText(image(slot.area).data())) {
        if (!longTextAt(slot)) {
            if (ErrorNumber error = fetchLongValue(slot)) return error;
        }
        value = longTextAt(slot);
    }
    // An empty object counts as not found, which lets the callers treat it like a null or an
    // ordinary value.
    if (value && value->size() == 0) value = nullptr;
    return errors::none;
}

// The offset identifies a text within its area. The pointer becomes invalid when `addLongText`
// changes the list.
DSMemoBlobValue* DSRecordValueBuffer::longTextAt(const ValueSlot& slot) noexcept {
    auto& texts = longTexts_[static_cast<std::size_t>(slot.area)];
    const auto found = std::ranges::find(texts, slot.offset, &DSMemoBlobValue::slotOffset);
    return found == texts.end() ? nullptr : &*found;
}

const void* DSRecordValueBuffer::alignedText(const ValueSlot& slot) {
    std::vector<BYTE>& shifted = shiftedImages_[static_cast<std::size_t>(slot.area)];
    // A text at offset 7 is copied to offset 8, and the extra byte makes room for this shift at
    // the end. Each slot has its own place in the copy, and with an unchanged layout `resize`
    // doesn't move the bytes, so texts returned earlier for the same record stay valid.
    shifted.resize(image(slot.area).size() + 1);
    return std::memcpy(shifted.data() + slot.offset + 1, image(slot.area).data() + slot.offset, slot.length);
}

const char16_t* DSRecordValueBuffer::findLongText(const ValueSlot& slot) {
    const DSMemoBlobValue* text = longTextAt(slot);
    return text ? text->getMemoData().c_str() : u"";
}

ErrorNumber DSRecordValueBuffer::getFieldValue(const RDFieldDefinition& field, DataValuePtr& value,
                                               DSRecordCursor* cursor) {
    value.reset();
    const FieldSlot* slot = layout_->find(field);
    if (slot && slot->isInImage()) {
        DSMemoBlobValue* longValue = nullptr;
        if (ErrorNumber error = findLongValue(*slot, longValue)) return error;
        if (longValue) {
            value = DSSpilledDataValue::create(field, *longValue);
            return errors::none;
        }
    }
    // Null memos and blobs arrive here too, because `getValue` may replace them by a default
    // value.
    const void* raw = nullptr;
    if (ErrorNumber error = getValue(field, raw, cursor)) return error;
    if (raw) value = DSCachedDataValue::create(&field, slot ? slot->type : field.recordValueType(), raw);
    return errors::none;
}

RecordImages DSRecordValueBuffer::images() noexcept {
    const std::span<BYTE> formulas = image(RecordArea::formula);
    return {image(RecordArea::database).data(), formulas.empty() ? nullptr : formulas.data(), this};
}

// --- Filling

void DSRecordValueBuffer::beginRecord() {
    dropLongValues();
    // Zeros clear all presence bits, which makes the values null. They also erase the sequence
    // number, so `setSequenceNumber` must be called afterwards.
    for (std::vector<BYTE>& bytes : images_) std::ranges::fill(bytes, BYTE{0});
    imagesLoaded_ = true;
    recordChanged();
}

// The images keep their old bytes. Only the cleared `imagesLoaded_` stops them from being read as
// values of the next record.
void DSRecordValueBuffer::forgetRecord() {
    dropLongValues();
    imagesLoaded_ = false;
    recordChanged();
}

void DSRecordValueBuffer::dropLongValues() noexcept {
    for (auto& texts : longTexts_) texts.clear();
    // The memo objects themselves stay, because their types and offsets belong to the layout and
    // not to the record.
    for (std::size_t index = 0; index < memoValues_.size(); ++index) {
        memoValues_[index].freeData();
        memosAtHand_[index] = false;
    }
}

void DSRecordValueBuffer::storeValue(const ValueSlot& slot, const void* value) {
    if (value && slot.type == ValueType::string) return storeText(slot, textOfValue(value));
    BYTE* bytes = image(slot.area).data();
    // A null changes only the presence bit and leaves the old bytes in the slot.
    if (value) std::memcpy(bytes + slot.offset, value, storedLength(slot.type));
    setValuePresent(bytes, slot.presenceBit, value != nullptr);
}

void DSRecordValueBuffer::storeText(const ValueSlot& slot, TextView text) {
    BYTE* bytes = image(slot.area).data();
    BYTE* slotBytes = bytes + slot.offset;
    // An empty text is present and so differs from a null.
    setValuePresent(bytes, slot.presenceBit, true);
    // One unit is reserved for the terminator: a slot of 20 bytes holds 9 units.
    const std::size_t capacity = slot.length / sizeof(char16_t) - 1;
    if (slot.canHoldLongText()) {
        if (text.size() > capacity) {
            DSMemoBlobValue longText(ValueType::string, slot.offset);
            longText.setMemoData(text);
            addLongText(slot.area, std::move(longText));
            // The marker tells `findLongValue` to look for the text in `longTexts_`, by the offset
            // of this slot.
            std::memcpy(slotBytes, longValueMarker, sizeof longValueMarker);
            return;
        }
        // Clears an earlier `longValueMarker`: it begins with a zero, so storing an empty text wouldn't
        // change it.
        std::memset(slotBytes, 0, sizeof longValueMarker);
    }
    text = cutToUnits(text, capacity);
    const std::size_t size = text.size() * sizeof(char16_t);
    if (size > 0) std::memcpy(slotBytes, text.data(), size);
    std::memset(slotBytes + size, 0, sizeof(char16_t));
}

ErrorNumber DSRecordValueBuffer::storeFormulaResult(const FieldSlot& slot, const FLValue& result) {
    if (result.isNone()) {
        storeValue(slot, nullptr);
    } else if (result.isNumeric() && (slot.type == ValueType::number || slot.type == ValueType::currency)) {
        const double number = result.engineNumber();
        storeValue(slot, &number);
    } else if (result.kind() == FLValueKind::string && slot.type == ValueType::string) {
        storeText(slot, result.text());
    } else {
        // Needs the namespace, because the member `storeValue` hides the free function. If the
        // conversion fails, the record keeps its earlier value.
        if (ErrorNumber error = varnock::storeValue(slot.type, result, convertedResult_)) return error;
        storeValue(slot, convertedResult_.data());
    }
    return errors::none;
}

ErrorNumber DSRecordValueBuffer::evaluateFormulas(std::span<const FieldSlot* const> formulas,
                                                  DSRecordCursor& cursor) {
    for (const FieldSlot* slot : formulas) {
        auto* formula = static_cast<RDFormulaFieldDefinitionBase*>(slot->field.get());
        if (!formula || formula->useCount() == 0) continue;
        if (ErrorNumber error = formula->evaluate(&cursor)) return error;
        // Each result is stored before the next formula runs, so that later formulas can read it
        // through the cursor. After an error the results stored so far remain.
        if (ErrorNumber error = storeFormulaResult(*slot, formula->result())) return error;
    }
    return errors::none;
}

void DSRecordValueBuffer::storeMemo(const FieldSlot& slot, DSMemoBlobValue value) {
    // The size must be read before the value is moved away. The memo counts as at hand even if it
    // is empty, so a known null isn't fetched again.
    setValuePresent(image(slot.area).data(), slot.presenceBit, value.size() > 0);
    memoValues_[slot.index] = std::move(value);
    memosAtHand_[slot.index] = true;
}

void DSRecordValueBuffer::addLongText(RecordArea area, DSMemoBlobValue text) {
    auto& texts = longTexts_[static_cast<std::size_t>(area)];
    // Keeps at most one text per slot, so that `longTextAt` can't find an outdated one.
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
