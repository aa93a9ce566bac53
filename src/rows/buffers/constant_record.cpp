#include "rows/buffers/constant_record.h"

#include <algorithm>
#include <string>

#include "fields/definitions/formula_field_base.h"
#include "formula/evaluator/stored_values.h"

namespace varnock {

namespace {

// Copies the value at the beginning of the bytes. Returns false if it is incomplete.
bool copyPackedValue(ValueType type, std::span<const BYTE> bytes, ValueCopy& value) {
    if (type != ValueType::string) {
        if (bytes.size() < storedLength(type)) return false;
        value = ValueCopy(type, bytes.data());
        return true;
    }
    std::u16string text;
    for (; bytes.size() >= sizeof(char16_t); bytes = bytes.subspan(sizeof(char16_t))) {
        const auto unit = static_cast<char16_t>(loadLittle<WORD>(bytes.data()));
        if (unit == 0) {
            value = ValueCopy(type, text.c_str());
            return true;
        }
        text += unit;
    }
    return false;
}

}  // namespace

const void* DSConstantRecordBuffer::findValue(const FieldPlace& place) const noexcept {
    const Values& values = valuesOf(place.area);
    if (place.presenceBit >= values.size() || values[place.presenceBit].type != place.type) return nullptr;
    return values[place.presenceBit].copy.get();
}

const void* DSConstantRecordBuffer::getValue(const FieldPlace& place) const noexcept {
    const void* value = findValue(place);
    return value ? value : place.nullValue;
}

void DSConstantRecordBuffer::storeValue(const FieldPlace& place, const void* value) {
    Values& values = valuesOf(place.area);
    if (place.presenceBit >= values.size()) values.resize(place.presenceBit + 1u);
    values[place.presenceBit] = {place.type, ValueCopy(place.type, value)};
}

ErrorNumber DSConstantRecordBuffer::evaluateFormulas(const RecordLayout& layout, DSRecordCursor& cursor) {
    formulas_.clear();
    std::vector<BYTE> stored;
    for (const FieldPlace& place : layout.places(RecordArea::constantFormula)) {
        auto* formula = static_cast<RDFormulaFieldDefinitionBase*>(place.field.get());
        if (!formula || formula->useCount() == 0) continue;
        ErrorNumber error = formula->evaluate(&cursor);
        const bool isNull = error || formula->result().isNone();
        if (!isNull) error = varnock::storeValue(place.type, formula->result(), stored);
        if (error) {
            formulas_.clear();
            return error;
        }
        storeValue(place, isNull ? nullptr : stored.data());
    }
    return errors::none;
}

void DSConstantRecordBuffer::reset() {
    database_.clear();
    formulas_.clear();
}

DSConstantRecordBuffer::Packed DSConstantRecordBuffer::pack(const RecordLayout& layout,
                                                            RecordArea area) const {
    std::size_t count = 0;
    for (const FieldPlace& place : layout.places(area))
        count = std::max<std::size_t>(count, place.presenceBit + 1u);
    Packed packed{std::vector<BYTE>((count + 7) / 8), std::vector<DWORD>(count)};
    for (const FieldPlace& place : layout.places(area)) {
        packed.offsets[place.presenceBit] = static_cast<DWORD>(packed.image.size());
        const auto* value = static_cast<const BYTE*>(findValue(place));
        if (!value) continue;
        setValuePresent(packed.image.data(), place.presenceBit, true);
        packed.image.insert(packed.image.end(), value, value + sizeOfValue(place.type, value));
    }
    return packed;
}

ErrorNumber DSConstantRecordBuffer::unpack(const RecordLayout& layout, RecordArea area,
                                           const Packed& packed) {
    reset(area);
    const std::span<const BYTE> image = packed.image;
    Values values;
    for (const FieldPlace& place : layout.places(area)) {
        const WORD bit = place.presenceBit;
        if (bit / 8u >= image.size()) return errors::invalidRecord;
        if (!isValuePresent(image.data(), bit)) continue;
        const DWORD offset = bit < packed.offsets.size() ? packed.offsets[bit] : place.offset;
        if (bit >= values.size()) values.resize(bit + 1u);
        values[bit].type = place.type;
        if (offset > image.size() || !copyPackedValue(place.type, image.subspan(offset), values[bit].copy)) {
            return errors::invalidRecord;
        }
    }
    valuesOf(area) = std::move(values);
    return errors::none;
}

}  // namespace varnock
