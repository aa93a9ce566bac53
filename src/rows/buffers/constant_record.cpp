/*
 * Keeps constant database values and formula results in one list per record area, indexed by the
 * presence bit of the slot, and converts an area to and from bytes. The packed image begins with
 * the presence bits, followed by the values that aren't null; pack also returns a table of their
 * offsets, which unpack uses to find them.
 */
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
    // Text is UTF-16, little-endian, and ends with a zero unit. The bytes 41 00 42 00 00 00 give
    // "AB"; without the last two the value is incomplete.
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

// Null means a null value, a slot that was never filled, or a value stored under another type.
const void* DSConstantRecordBuffer::findValue(const FieldSlot& slot) const noexcept {
    const Values& values = valuesOf(slot.area);
    if (slot.presenceBit >= values.size() || values[slot.presenceBit].type != slot.type) return nullptr;
    return values[slot.presenceBit].copy.get();
}

const void* DSConstantRecordBuffer::getValue(const FieldSlot& slot) const noexcept {
    const void* value = findValue(slot);
    return value ? value : slot.nullValue;
}

void DSConstantRecordBuffer::storeValue(const FieldSlot& slot, const void* value) {
    Values& values = valuesOf(slot.area);
    if (slot.presenceBit >= values.size()) values.resize(slot.presenceBit + 1u);
    values[slot.presenceBit] = {slot.type, ValueCopy(slot.type, value)};
}

ErrorNumber DSConstantRecordBuffer::evaluateFormulas(const RecordLayout& layout, DSRecordCursor& cursor) {
    formulas_.clear();
    std::vector<BYTE> stored;
    for (const FieldSlot& slot : layout.slots(RecordArea::constantFormula)) {
        auto* formula = static_cast<RDFormulaFieldDefinitionBase*>(slot.field.get());
        if (!formula || formula->useCount() == 0) continue;
        ErrorNumber error = formula->evaluate(&cursor);
        // A formula without a result is stored as null, while an error in evaluating or converting
        // empties the area, so that no partial set of results stays.
        const bool isNull = error || formula->result().isNone();
        if (!isNull) error = varnock::storeValue(slot.type, formula->result(), stored);
        if (error) {
            formulas_.clear();
            return error;
        }
        storeValue(slot, isNull ? nullptr : stored.data());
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
    for (const FieldSlot& slot : layout.slots(area))
        count = std::max<std::size_t>(count, slot.presenceBit + 1u);
    // The presence bits are rounded up to bytes: with a highest bit of 9 there are 10 entries, and
    // the values begin at offset 2.
    Packed packed{std::vector<BYTE>((count + 7) / 8), std::vector<DWORD>(count)};
    for (const FieldSlot& slot : layout.slots(area)) {
        // Set for null values too, though unpack uses an offset only where the presence bit is
        // set.
        packed.offsets[slot.presenceBit] = static_cast<DWORD>(packed.image.size());
        const auto* value = static_cast<const BYTE*>(findValue(slot));
        if (!value) continue;
        setValuePresent(packed.image.data(), slot.presenceBit, true);
        packed.image.insert(packed.image.end(), value, value + sizeOfValue(slot.type, value));
    }
    return packed;
}

ErrorNumber DSConstantRecordBuffer::unpack(const RecordLayout& layout, RecordArea area,
                                           const Packed& packed) {
    // The new values are built aside and moved in at the end, so an invalid image leaves the area
    // empty.
    reset(area);
    const std::span<const BYTE> image = packed.image;
    Values values;
    for (const FieldSlot& slot : layout.slots(area)) {
        const WORD bit = slot.presenceBit;
        if (bit / 8u >= image.size()) return errors::invalidRecord;
        if (!isValuePresent(image.data(), bit)) continue;
        // Without an entry in the table, the value stands at the fixed place that the layout gives
        // its slot.
        const DWORD offset = bit < packed.offsets.size() ? packed.offsets[bit] : slot.offset;
        if (bit >= values.size()) values.resize(bit + 1u);
        values[bit].type = slot.type;
        if (offset > image.size() || !copyPackedValue(slot.type, image.subspan(offset), values[bit].copy)) {
            return errors::invalidRecord;
        }
    }
    valuesOf(area) = std::move(values);
    return errors::none;
}

}  // namespace varnock
