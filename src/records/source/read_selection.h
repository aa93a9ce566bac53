// By which record selection a database has given records. They serve another one only if that leaves out
// more: nobody has those that the first one has left out.
#pragma once

#include "records/items/field_items.h"
#include "records/source/special_values.h"

namespace varnock {

class FLFormulaInterface;

class ReadSelection {
public:
    // For records of a file, which doesn't say by what they were selected: any selection chooses among them.
    ReadSelection() = default;
    // The report's own as it is now, whatever a viewer asks for.
    explicit ReadSelection(const DataDocument& document);

    bool empty() const noexcept { return conditions_.empty(); }
    // Whether the records hold all that the report selects now.
    bool serves(const DataDocument& document) const;

    // In the report's file, where the records lack some that its selection wants.
    void fields(RecordFields& record);

private:
    void addConditionsOf(FLFormulaInterface& environment, const CString& text);

    AnalysisSelectionItem formulas_;
    // All that must hold, and the texts of the formulas that these use; sorted.
    std::vector<CString> conditions_;
    // Of the special fields that they use.
    std::vector<SpecialValue> values_;
    // Day and time for those that ask the clock.
    std::optional<std::pair<LONG, LONG>> moment_;
};

}  // namespace varnock
