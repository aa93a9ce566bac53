// A record cursor over rows in memory, for formulas.
#pragma once

#include <gtest/gtest.h>

#include <deque>
#include <map>

#include "fields/definitions/database_field.h"
#include "formula/environment/record_source.h"
#include "formula/evaluator/stored_values.h"
#include "formula/value_parts.h"
#include "formula/variables/variable_set.h"
#include "support/memory_report.h"

namespace varnock {

class MemoryRecords final : public DSRecordCursor {
public:
    using Row = std::vector<FLValue>;  // in the order of the columns; missing values are null

    MemoryRecords() : variables_(new FLFormulaVariableSet) {}

    std::vector<Row> rows;
    void moveTo(std::size_t row) {
        current_ = row;
        kept_.clear();
    }
    // Sets the value of a field that isn't a column: a parameter, special variable or summary. Pass an array
    // or range for a parameter with several values.
    void setValue(const RDFieldDefinition& field, FLValue value) { values_[&field] = std::move(value); }

    // The test owns the object, so references aren't counted.
    void addRef() override {}
    void release() override {}

    ErrorNumber getValue(RecordPlace place, const RDFieldDefinition& field, const void*& value) override {
        value = nullptr;
        FLValue found;
        if (ErrorNumber error = find(place, field, found)) return error;
        if (!found.isNone()) value = keep(field.valueType(), found);
        return errors::none;
    }
    ErrorNumber getValues(RecordPlace place, const RDFieldDefinition& field, std::vector<const void*>& values,
                          std::vector<BYTE>& rangeFlags) override {
        values.clear();
        FLValue found;
        if (ErrorNumber error = find(place, field, found)) return error;
        FLValueParts parts = takeApart(found);
        for (const FLValue& scalar : parts.scalars) values.push_back(keep(field.valueType(), scalar));
        rangeFlags = std::move(parts.rangeFlags);
        return errors::none;
    }
    bool hasPreviousRecord() const override { return current_ > 0; }
    bool hasNextRecord() const override { return current_ + 1 < rows.size(); }
    bool isInRepeatedGroupHeader() const override { return false; }
    WORD getDrillDownGroupLevel() const override { return 0; }
    DWORD getDataSourceHandle() const override { return 77; }
    FLFormulaVariableSet* getVariableSet() const override { return variables_.get(); }

private:
    ErrorNumber find(RecordPlace place, const RDFieldDefinition& field, FLValue& value) {
        if (const auto known = values_.find(&field); known != values_.end()) {
            value = known->second;
        } else if (field.isFormulaBased()) {
            auto& formula = const_cast<RDFormulaFieldDefinitionBase&>(
                static_cast<const RDFormulaFieldDefinitionBase&>(field));
            if (ErrorNumber error = formula.evaluate(this)) return error;
            value = formula.result();
        } else if (field.getKind() == FieldKind::database) {
            const std::size_t row = current_ + static_cast<std::size_t>(place) - 1;
            const auto& column = static_cast<const MemoryColumn&>(
                *static_cast<const RDDatabaseFieldDefinition&>(field).getColumn());
            if (row < rows.size() && column.position < rows[row].size()) value = rows[row][column.position];
        }
        return errors::none;
    }
    const void* keep(ValueType type, const FLValue& value) {
        std::vector<BYTE>& bytes = kept_.emplace_back();
        EXPECT_EQ(storeValue(type, value, bytes), errors::none);
        return bytes.data();
    }

    std::size_t current_ = 0;
    std::map<const RDFieldDefinition*, FLValue> values_;
    std::deque<std::vector<BYTE>> kept_;
    CountedPtr<FLFormulaVariableSet> variables_;
};

}  // namespace varnock
