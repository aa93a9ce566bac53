// Rows in memory that formulas read like the records of a report.
#pragma once

#include <cstring>
#include <deque>
#include <map>

#include "fields/definitions/database_field.h"
#include "formula/environment/record_source.h"
#include "formula/value_parts.h"
#include "formula/variables/variable_set.h"
#include "support/memory_report.h"

namespace varnock {

// The layout that records keep values in (fields/value_types.h).
inline std::vector<BYTE> storedForm(ValueType type, const FLValue& value) {
    std::vector<BYTE> bytes;
    const auto add = [&bytes](auto part) {
        const auto* first = reinterpret_cast<const BYTE*>(&part);
        bytes.insert(bytes.end(), first, first + sizeof part);
    };
    const double plain = value.isNumeric() ? value.engineNumber() / 100 : 0;
    switch (type) {
        case ValueType::int8s:
            add(static_cast<std::int8_t>(plain));
            break;
        case ValueType::int8u:
            add(static_cast<std::uint8_t>(plain));
            break;
        case ValueType::int16s:
            add(static_cast<std::int16_t>(plain));
            break;
        case ValueType::int16u:
            add(static_cast<std::uint16_t>(plain));
            break;
        case ValueType::int32s:
            add(static_cast<std::int32_t>(plain));
            break;
        case ValueType::int32u:
            add(static_cast<std::uint32_t>(plain));
            break;
        case ValueType::number:
        case ValueType::currency:
            add(value.engineNumber());
            break;
        case ValueType::boolean:
            add(static_cast<WORD>(value.truth()));
            break;
        case ValueType::date:
            add(value.day());
            break;
        case ValueType::time:
            add(value.seconds());
            break;
        case ValueType::dateTime:
            add(value.day());
            add(value.seconds());
            break;
        default:
            for (const char16_t unit : value.text()) add(unit);
            add(char16_t{});
            break;
    }
    return bytes;
}

class MemoryRecords final : public DSRecordCursor {
public:
    using Row = std::vector<FLValue>;  // by the columns' positions; missing values are null

    MemoryRecords() : variables_(new FLFormulaVariableSet) {}

    std::vector<Row> rows;
    void moveTo(std::size_t row) {
        current_ = row;
        kept_.clear();
    }
    // For parameters, special variables and summaries, whose values no row has. Arrays and ranges stand for
    // parameters with several values.
    void setValue(const RDFieldDefinition& field, FLValue value) { values_[&field] = std::move(value); }

    // The test owns it.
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
        return kept_.emplace_back(storedForm(type, value)).data();
    }

    std::size_t current_ = 0;
    std::map<const RDFieldDefinition*, FLValue> values_;
    std::deque<std::vector<BYTE>> kept_;
    CountedPtr<FLFormulaVariableSet> variables_;
};

}  // namespace varnock
