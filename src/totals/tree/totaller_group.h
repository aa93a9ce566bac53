// A group of a totaller, with access to its parent, children and siblings.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "fields/values/data_value.h"
#include "model/groups/group_path.h"
#include "platform/text/string.h"

namespace varnock {

class DSDrillDownParameters;
class DSRecordValueCache;
class DSSummaryValues;
class DSTotaller;
class SpilledLevel;
struct DSGroupSubtotalInfo;

// Cheap to copy, and valid as long as its totaller. While sorted records are being added, the last group of
// each level is open: it still grows, and has no totals yet.
class TotallerGroup {
public:
    struct Range {
        DWORD firstNumber;
        DWORD count;
    };

    WORD level() const noexcept { return level_; }
    // Must not be called for level 0, the whole report.
    const DSGroupSubtotalInfo& groupInfo() const;
    GroupPath path() const;
    // Returns the index of the group's first record in print order. If `absolute` is false, counts from the
    // first record of the drill-down, which `setRecordOffset` sets for this group and its relatives.
    DWORD firstRecord(bool absolute = true) const;
    void setRecordOffset(DWORD offset) noexcept { recordOffset_ = offset; }
    DWORD recordCount() const;
    // Returns the number of the group's first record in the data view.
    DWORD key() const;
    // Returns the number of record ranges. Only a group that was merged from several may have more than one.
    DWORD rangeCount() const;
    Range getRange(DWORD index) const;
    // Whether this is the "others" group, with all records outside the top or bottom groups. Also true in a
    // drill-down into that group.
    bool isOthersGroup() const;
    DWORD hierarchyLevel() const;
    DWORD hierarchyChildCount() const;

    // --- Relatives. These functions return none if there is no such group.
    bool hasNextLevel() const;
    DWORD childCount() const;
    std::optional<TotallerGroup> getChild(DWORD index) const;
    std::optional<TotallerGroup> getChildAt(DWORD recordIndex) const;
    std::optional<TotallerGroup> getNextSibling() const;
    std::optional<TotallerGroup> getPreviousSibling() const;
    // Return the neighbours on the same level, even if they have another parent.
    std::optional<TotallerGroup> getNext() const;
    std::optional<TotallerGroup> getPrevious() const;
    std::optional<TotallerGroup> getParent() const;

    // --- Name, value and drill-down. These functions may read the group's first record.
    ErrorNumber getGroupName(CString& name) const;
    // Returns the group's name, and the value by which its records are grouped. There is no value for
    // "others" and for groups that the report's author has defined.
    ErrorNumber getGroupValue(CString& name, CountedPtr<DSFieldDataValue>& value) const;
    // Appends a key that distinguishes the group from its siblings. It doesn't depend on names or group
    // numbers.
    ErrorNumber appendKey(std::vector<BYTE>& bytes) const;
    ErrorNumber makeDrillDown(std::unique_ptr<DSDrillDownParameters>& parameters) const;

    // --- Totals.
    // Returns the results of the group's summaries.
    ErrorNumber getSummaryValues(DSSummaryValues& values) const;
    // Stores the totals in `record` as the values of their summary fields. Does nothing while the group is
    // open.
    ErrorNumber loadValues(DSRecordValueCache& record) const;

private:
    friend class DSTotaller;
    TotallerGroup(DSTotaller& totaller, WORD level, DWORD block)
        : totaller_(&totaller), block_(block), level_(level) {}
    TotallerGroup relative(WORD level, DWORD block) const;
    SpilledLevel& spilled(WORD level) const;
    ErrorNumber readFirstRecord(DSRecordValueCache*& record) const;

    DSTotaller* totaller_;
    DWORD block_;
    DWORD recordOffset_ = 0;
    WORD level_;
};

}  // namespace varnock
