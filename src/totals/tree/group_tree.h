// The tree in which a totaller collects groups: it adds records to their groups, totals them, and passes the
// groups to the index in print order.
#pragma once

#include "totals/spill/group_index.h"
#include "totals/tree/subtotaller.h"
#include "totals/tree/totaller.h"

namespace varnock {

// Collects the groups of a totaller. If records are sorted and groups stay in their order, a group is added
// to the index with its first record, and leaves the tree once its totals are final. Otherwise, all groups
// stay here until the last record.
class GroupTree {
public:
    GroupTree(const DSTotallerInfo& info, bool sortedInput, std::vector<ExternalSummaries> external,
              GroupIndex& index);

    ErrorNumber addRecord(DSRecordValueBuffer& record);
    ErrorNumber finish();
    // Returns how many groups have begun.
    DWORD groupCountAt(WORD level) const noexcept { return levels_[level].groupCount; }

private:
    struct Level {
        const DSSubtotalInfo& info;
        std::optional<GroupKeys> keys{};
        // Unset if records come group by group.
        std::optional<GroupFinder> finder{};
        // Whether the level's only group is "others", because the parent source has merged its groups.
        bool isOthersGroup = false;
        bool isHierarchical = false;
        // Whether a percentage on this level or a deeper one needs the total of an outer level.
        bool waitsForOuterTotal = false;
        // The index in `RecordLayout::groupOrdinals` of the number that records store for their group on this
        // level. Set only if groups are in the order of the records.
        std::optional<std::size_t> ordinalSlot{};
        DWORD groupCount = 0;
        // The group of the last record.
        DSSubtotaller* current = nullptr;
        // Groups that have left the tree, to be reused.
        std::vector<DSSubtotaller*> spare{};
    };

    WORD innermostLevel() const noexcept { return static_cast<WORD>(levels_.size() - 1); }

    // --- Filling (group_tree.cpp).
    DSSubtotaller& makeGroup(WORD level);
    ErrorNumber findGroup(WORD level, DSRecordValueBuffer& record, bool& isNew);
    ErrorNumber startGroup(WORD level, DSRecordValueBuffer& record);
    ErrorNumber labelGroup(WORD level, DSRecordValueBuffer& record);
    void takeExternalSummaries(WORD level, DSSummaryValues& values) const;

    // --- Completing groups.
    ErrorNumber closeOpenGroups(WORD outermostLevel);
    void feedOuterGroups(WORD level, const DSSubtotaller& group);
    // Adds the group and all groups below it to the index, which must not have any of them yet.
    ErrorNumber placeGroups(WORD level, DSSubtotaller& group, DWORD position,
                            std::vector<TotallerGroup::Range>* ranges);
    ErrorNumber makeResults(WORD level, DSSubtotaller& group, DWORD position);
    // Writes the totals of the group and of all groups below it, and removes them from the tree.
    ErrorNumber spillValues(WORD level, DSSubtotaller& group);

    // --- After the last record (group_ordering.cpp).
    void numberRecords(WORD level, DSSubtotaller& group, DWORD firstNumber);
    void selectTopGroups(WORD level, DSSubtotaller& parent);
    // Merges all groups into the first one.
    void mergeGroups(WORD level, std::span<DSSubtotaller* const> groups);
    void buildHierarchies(WORD level, DSSubtotaller& parent);

    const DSTotallerInfo& info_;
    std::vector<ExternalSummaries> external_;
    GroupIndex& index_;
    bool closeOnChange_;
    std::deque<Level> levels_;
    std::deque<DSSubtotaller> groups_;
};

// Reads the value that all records of a group share, or null (totaller_group.cpp).
ErrorNumber readGroupValue(const DSGroupSubtotalInfo& level, DSRecordValueBuffer& record,
                           CountedPtr<DSFieldDataValue>& value);

// Sorts siblings into a hierarchy, depth first: each comes after the group that its parent ID names
// (group_hierarchy.cpp).
void buildHierarchy(const DSSubtotalInfo& level, TextOrder texts, std::vector<DSSubtotaller*>& siblings);
ErrorNumber readHierarchyIds(const DSGroupSubtotalInfo& level, DSRecordValueBuffer& record,
                             DSSubtotaller& group);

}  // namespace varnock
