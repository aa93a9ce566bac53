// Files records under their groups, totals them, and hands the groups on to the index in print order.
#pragma once

#include "totals/spill/group_index.h"
#include "totals/tree/subtotaller.h"
#include "totals/tree/totaller.h"

namespace varnock {

// Where sorted records keep their order, a group is in the index from its first record on, and leaves the
// tree as soon as its totals are final. Otherwise all groups wait here until the last record has come.
class GroupTree {
public:
    GroupTree(const DSTotallerInfo& info, bool sortedInput, std::vector<ExternalSummaries> external,
              GroupIndex& index);

    ErrorNumber addRecord(DSRecordValueBuffer& record);
    ErrorNumber finish();
    // All that have been opened.
    DWORD groupCountAt(WORD level) const noexcept { return levels_[level].groupCount; }

private:
    struct Level {
        const DSSubtotalInfo& info;
        std::optional<GroupKeys> keys{};
        // None where the groups come one after the other.
        std::optional<GroupFinder> finder{};
        // The source above has merged all groups of the level.
        bool isOthersGroup = false;
        bool isHierarchical = false;
        // A percentage of this level or a deeper one waits for the total of an outer one.
        bool waitsForOuterTotal = false;
        // Index in `groupOrdinals` of a record's layout; only for levels in record order.
        std::optional<std::size_t> ordinalSlot{};
        DWORD groupCount = 0;
        // That of the last record.
        DSSubtotaller* current = nullptr;
        // Groups that have left the tree, to serve again.
        std::vector<DSSubtotaller*> spare{};
    };

    WORD innermostLevel() const noexcept { return static_cast<WORD>(levels_.size() - 1); }

    // --- Filling (group_tree.cpp).
    DSSubtotaller& makeGroup(WORD level);
    ErrorNumber findGroup(WORD level, DSRecordValueBuffer& record, bool& isNew);
    ErrorNumber startGroup(WORD level, DSRecordValueBuffer& record);
    ErrorNumber labelGroup(WORD level, DSRecordValueBuffer& record);
    void takeExternalSummaries(WORD level, DSSummaryValues& values) const;

    // --- Closing.
    ErrorNumber closeOpenGroups(WORD outermostLevel);
    void feedOuterGroups(WORD level, const DSSubtotaller& group);
    // The group and all below it, for an index that has none of them yet.
    ErrorNumber placeGroups(WORD level, DSSubtotaller& group, DWORD position,
                            std::vector<TotallerGroup::Range>* ranges);
    ErrorNumber makeResults(WORD level, DSSubtotaller& group, DWORD position);
    // The group and all below it leave the tree.
    ErrorNumber spillValues(WORD level, DSSubtotaller& group);

    // --- After the last record (group_ordering.cpp).
    void numberRecords(WORD level, DSSubtotaller& group, DWORD firstNumber);
    void selectTopGroups(WORD level, DSSubtotaller& parent);
    // The first group takes in all others.
    void mergeGroups(WORD level, std::span<DSSubtotaller* const> groups);
    void buildHierarchies(WORD level, DSSubtotaller& parent);

    const DSTotallerInfo& info_;
    std::vector<ExternalSummaries> external_;
    GroupIndex& index_;
    bool closeOnChange_;
    std::deque<Level> levels_;
    std::deque<DSSubtotaller> groups_;
};

// What the record has in common with the others of its group; none for null (totaller_group.cpp).
ErrorNumber readGroupValue(const DSGroupSubtotalInfo& level, DSRecordValueBuffer& record,
                           CountedPtr<DSFieldDataValue>& value);

// Siblings come depth first, each after the one that its parent ID names (group_hierarchy.cpp).
void buildHierarchy(const DSSubtotalInfo& level, TextOrder texts, std::vector<DSSubtotaller*>& siblings);
ErrorNumber readHierarchyIds(const DSGroupSubtotalInfo& level, DSRecordValueBuffer& record,
                             DSSubtotaller& group);

}  // namespace varnock
