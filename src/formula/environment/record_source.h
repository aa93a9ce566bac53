// The interface through which running formulas read the values of fields. Record processing implements it;
// tests and examples implement it over rows in memory.
#pragma once

#include <vector>

#include "fields/definitions/field_definition.h"

namespace varnock {

class FLFormulaVariableSet;

enum class RecordPlace : BYTE { previous, current, next };

class DSRecordCursor {
public:
    virtual ~DSRecordCursor() = default;
    virtual void addRef() = 0;
    virtual void release() = 0;

    // Sets `value` to the field's stored value, in the layout of its value type (fields/value_types.h), or to
    // null if the field has no value in that record. Valid until the cursor moves.
    virtual ErrorNumber getValue(RecordPlace place, const RDFieldDefinition& field, const void*& value) = 0;
    // Returns the stored values of a field that may have several values or ranges. For ranges, `values` has
    // the lower and upper bound of each in turn, and `rangeFlags` one byte for each.
    virtual ErrorNumber getValues(RecordPlace place, const RDFieldDefinition& field,
                                  std::vector<const void*>& values, std::vector<BYTE>& rangeFlags) = 0;
    // Returns a number that changes whenever the result of `getValues` changes, or 0 if changes can't be
    // noticed.
    virtual std::uint64_t versionOfValues(const RDFieldDefinition&) const { return 0; }

    virtual bool hasPreviousRecord() const = 0;
    virtual bool hasNextRecord() const = 0;
    virtual bool isInRepeatedGroupHeader() const = 0;
    virtual WORD getDrillDownGroupLevel() const = 0;
    virtual DWORD getDataSourceHandle() const = 0;
    virtual FLFormulaVariableSet* getVariableSet() const = 0;
};

}  // namespace varnock
