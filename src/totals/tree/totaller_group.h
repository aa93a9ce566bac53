// One group of a totaller, and the ways to its relatives.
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

// A small value, valid as long as its totaller. While sorted records are still coming, the last group of each
// level is open: it grows, and has no totals yet.
class TotallerGroup {
public:
    struct Range {
        DWORD firstNumber;
        DWORD count;
    };

    WORD level() const noexcept { return level_; }
    // Not for the whole report.
    const DSGroupSubtotalInfo& groupInfo() const;
    GroupPath path() const;
    // The index in print order. A drill-down view counts from its own first record, which is the offset;
    // relatives of the group inherit it.
    DWORD firstRecord(bool absolute = true) const;
    void setRecordOffset(DWORD offset) noexcept { recordOffset_ = offset; }
    DWORD recordCount() const;
    // The number of its first record in the order of the data view.
    DWORD key() const;
    // More than one for a group that was made of several.
    DWORD rangeCount() const;
    Range getRange(DWORD index) const;
    // All that lies beyond the top or bottom groups; also where a drill-down has read only that.
    bool isOthersGroup() const;
    DWORD hierarchyLevel() const;
    DWORD hierarchyChildCount() const;

    // --- Relatives; none where there is none.
    bool hasNextLevel() const;
    DWORD childCount() const;
    std::optional<TotallerGroup> getChild(DWORD index) const;
    std::optional<TotallerGroup> getChildAt(DWORD recordIndex) const;
    std::optional<TotallerGroup> getNextSibling() const;
    std::optional<TotallerGroup> getPreviousSibling() const;
    // On the same level, under whatever parent.
    std::optional<TotallerGroup> getNext() const;
    std::optional<TotallerGroup> getPrevious() const;
    std::optional<TotallerGroup> getParent() const;

    // --- What it is about. These may read its first record.
    ErrorNumber getGroupName(CString& name) const;
    // Of the condition field; none for specified groups and the others.
    ErrorNumber getGroupValue(CString& name, CountedPtr<DSFieldDataValue>& value) const;
    // Appends what tells it from its siblings, whatever their names and numbers.
    ErrorNumber appendKey(std::vector<BYTE>& bytes) const;
    ErrorNumber makeDrillDown(std::unique_ptr<DSDrillDownParameters>& parameters) const;

    // --- Its totals.
    // A frozen set of the level's summaries.
    ErrorNumber getSummaryValues(DSSummaryValues& values) const;
    // Stores each as the value of its summary field; nothing while the group is open.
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
