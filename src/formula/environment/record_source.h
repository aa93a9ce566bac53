// Where running formulas get the values of fields. Record processing implements it; tests and examples
// implement it over rows in memory.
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

    // The stored value in the layout of the field's value type (fields/value_types.h), valid until the cursor
    // moves; none when the field has no value in that record.
    virtual ErrorNumber getValue(RecordPlace place, const RDFieldDefinition& field, const void*& value) = 0;
    // Fields that hold several values or ranges: lower and upper value by turns for ranges, one flags byte a
    // pair.
    virtual ErrorNumber getValues(RecordPlace place, const RDFieldDefinition& field,
                                  std::vector<const void*>& values, std::vector<BYTE>& rangeFlags) = 0;
    // Never the same number for other values of such a field; 0 where that isn't known.
    virtual std::uint64_t versionOfValues(const RDFieldDefinition&) const { return 0; }

    virtual bool hasPreviousRecord() const = 0;
    virtual bool hasNextRecord() const = 0;
    virtual bool isInRepeatedGroupHeader() const = 0;
    virtual WORD getDrillDownGroupLevel() const = 0;
    virtual DWORD getDataSourceHandle() const = 0;
    virtual FLFormulaVariableSet* getVariableSet() const = 0;
};

}  // namespace varnock
