// The values that are the same for all records of a run: constant database fields, special fields such as the
// print date, and the formulas that are evaluated before reading.
#pragma once

#include "fields/values/value_copy.h"
#include "rows/layout/record_layout.h"

namespace varnock {

class DSRecordCursor;

class DSConstantRecordBuffer {
public:
    // One area as files hold it: presence bits, then the values at their true lengths.
    struct Packed {
        std::vector<BYTE> image;
        // By presence bit: where each value begins. Empty when values lie where the layout says.
        std::vector<DWORD> offsets;
    };

    // None for a null that the report doesn't convert. The pointer is valid until the place is stored again.
    const void* getValue(const FieldPlace& place) const noexcept;
    // None stores a null.
    void storeValue(const FieldPlace& place, const void* value);
    // Evaluates all constant formulas of the layout, in their order. The cursor reads constants from here.
    ErrorNumber evaluateFormulas(const RecordLayout& layout, DSRecordCursor& cursor);

    // `area` is one of the two constant ones.
    void reset(RecordArea area) { valuesOf(area).clear(); }
    void reset();
    Packed pack(const RecordLayout& layout, RecordArea area) const;
    // invalidRecord, with the area empty, when a value lies outside the image.
    ErrorNumber unpack(const RecordLayout& layout, RecordArea area, const Packed& packed);

private:
    // The type keeps a value from being read by a later layout as something else.
    struct Value {
        ValueType type = ValueType::none;
        ValueCopy copy;
    };
    using Values = std::vector<Value>;

    Values& valuesOf(RecordArea area) noexcept {
        return area == RecordArea::constantFormula ? formulas_ : database_;
    }
    const Values& valuesOf(RecordArea area) const noexcept {
        return area == RecordArea::constantFormula ? formulas_ : database_;
    }
    const void* findValue(const FieldPlace& place) const noexcept;

    // By presence bit.
    Values database_;
    Values formulas_;
};

}  // namespace varnock
