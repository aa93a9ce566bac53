// The values that are the same for all records of a run: constant database fields, special fields such as the
// print date, and the formulas that are evaluated before reading.
#pragma once

#include <cassert>

#include "fields/values/value_copy.h"
#include "rows/layout/record_layout.h"

namespace varnock {

class DSRecordCursor;

class DSConstantRecordBuffer {
public:
    // The values of `constantDatabase` or `constantFormula` as files store them: one bit per value, which is
    // set unless the value is null, then the values without unused bytes.
    struct Packed {
        std::vector<BYTE> image;
        // The offset of each value in `image`, indexed by presence bit. If empty, the offsets of the layout
        // apply.
        std::vector<DWORD> offsets;
    };

    // Returns null for a null value, unless the report converts nulls to defaults. The pointer is valid until
    // another value is stored in this slot.
    const void* getValue(const FieldSlot& slot) const noexcept;
    // A null pointer stores a null.
    void storeValue(const FieldSlot& slot, const void* value);
    // Evaluates all constant formulas of the layout in order. The cursor must read constants from this
    // buffer.
    ErrorNumber evaluateFormulas(const RecordLayout& layout, DSRecordCursor& cursor);

    // `area` must be `constantDatabase` or `constantFormula`.
    void reset(RecordArea area) { valuesOf(area).clear(); }
    void reset();
    Packed pack(const RecordLayout& layout, RecordArea area) const;
    // Returns invalidRecord and leaves the area empty if a value extends beyond `packed.image`.
    ErrorNumber unpack(const RecordLayout& layout, RecordArea area, const Packed& packed);

private:
    // A value with its type, so that a later layout can't read it as another type.
    struct Value {
        ValueType type = ValueType::none;
        ValueCopy copy;
    };
    using Values = std::vector<Value>;

    Values& valuesOf(RecordArea area) noexcept {
        assert(area == RecordArea::constantDatabase || area == RecordArea::constantFormula);
        return area == RecordArea::constantFormula ? formulas_ : database_;
    }
    const Values& valuesOf(RecordArea area) const noexcept {
        return area == RecordArea::constantFormula ? formulas_ : database_;
    }
    const void* findValue(const FieldSlot& slot) const noexcept;

    // Both lists are indexed by `FieldSlot::presenceBit`.
    Values database_;
    Values formulas_;
};

}  // namespace varnock
