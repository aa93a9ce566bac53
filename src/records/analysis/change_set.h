// What has changed in a report since its records were last read.
#pragma once

#include <bitset>
#include <initializer_list>

namespace varnock {

class DiagnosticsEvent;

// In the order in which they are logged.
enum class DataChange {
    databaseFields,
    constantDatabaseFields,
    summaryFields,
    runningTotalFields,
    recordSelection,
    groupSelection,
    grouping,
    // These two are set in addition to `grouping`: the groups now discard other records, or they need records
    // that were discarded.
    groupingRequiresRefilter,
    groupingRequiresRefresh,
    crossTabGrouping,
    constantFormulas,
    recurringFormulas,
    printTimeFormulas,
    printTimeFormulaOrder,
    // Set in addition to `constantFormulas`, `recurringFormulas` or `printTimeFormulas` if the value of an
    // existing formula may have changed. Not set if formulas were only added, or are only evaluated at
    // another time.
    formulaValues,
    linking,
    sorting,
    groupSorting,
    topN,
    rowRestriction,
    viewTimeSelection,
    groupNameFormula,
    analysisObject,
    // Requires new totals, because alerts are evaluated together with them.
    alerts,
    // The record selection uses values that have changed, such as those of parameters. A comparison of the
    // report can't detect this.
    selectionValues
};

class ReportChangeSet {
public:
    static constexpr std::size_t count = static_cast<std::size_t>(DataChange::selectionValues) + 1;

    ReportChangeSet() = default;
    ReportChangeSet(std::initializer_list<DataChange> changes) {
        for (const DataChange change : changes) set(change);
    }

    // Whether any of the changes given is set.
    template <class... More>
    bool has(DataChange change, More... more) const {
        return flags_[static_cast<std::size_t>(change)] || (has(more) || ...);
    }
    void set(DataChange change, bool changed = true) { flags_[static_cast<std::size_t>(change)] = changed; }

    bool hasChanges() const { return flags_.any(); }
    bool needsTotalsRebuild() const;
    // Writes a line for each change.
    void log(DiagnosticsEvent& event) const;

    ReportChangeSet& operator|=(const ReportChangeSet& other) {
        flags_ |= other.flags_;
        return *this;
    }
    friend ReportChangeSet operator|(ReportChangeSet one, const ReportChangeSet& other) {
        return one |= other;
    }
    friend bool operator==(const ReportChangeSet&, const ReportChangeSet&) = default;

private:
    std::bitset<count> flags_;
};

// The changes to set if formulas use values that have changed, such as those of parameters, because a
// comparison of the report can't detect this.
inline const ReportChangeSet otherFormulaValues{DataChange::constantFormulas, DataChange::formulaValues};

}  // namespace varnock
