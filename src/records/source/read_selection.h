// The record selection with which a database was read. Only a selection that is at least as strict can reuse
// the records, because rejected records weren't stored.
#pragma once

#include "records/items/field_items.h"
#include "records/source/special_values.h"

namespace varnock {

class FLFormulaInterface;

class ReadSelection {
public:
    // An empty selection, for records from files that don't store one: every selection can reuse such
    // records.
    ReadSelection() = default;
    // Copies the report's current record selection, without a viewer's condition.
    explicit ReadSelection(const DataDocument& document);

    bool empty() const noexcept { return conditions_.empty(); }
    // Whether the records include all that the report selects now, so that they can be reused.
    bool serves(const DataDocument& document) const;

    // Loads or saves the selection. A file contains it only if the records lack some that the report selects
    // now.
    void fields(RecordFields& record);

private:
    void addConditionsOf(FLFormulaInterface& environment, const CString& text);

    AnalysisSelectionItem formulas_;
    // The conditions that each record must meet, and the texts of the formulas that they use; sorted.
    std::vector<CString> conditions_;
    // The values of the special fields that the conditions use.
    std::vector<SpecialValue> values_;
    // The print date and time, if a condition uses the current date or time.
    std::optional<std::pair<LONG, LONG>> moment_;
};

}  // namespace varnock
