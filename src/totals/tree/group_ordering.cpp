// The steps after the last record: groups are numbered, sorted by their totals, reduced to the top or bottom
// ones, and merged.
#include "totals/tree/group_ranking.h"
#include "totals/tree/group_tree.h"

namespace varnock {

// Numbers the first record of each group. Adds the totals of a group to those of its outer groups after its
// own are complete.
void GroupTree::numberRecords(WORD level, DSSubtotaller& group, DWORD firstNumber) {
    group.firstRecordNumber = firstNumber;
    for (DSSubtotaller* child : group.children) {
        numberRecords(level + 1, *child, firstNumber);
        firstNumber += child->numRecords;
    }
    feedOuterGroups(level, group);
}

// Sorts the groups by their totals, and keeps the top or bottom ones. Discarded groups no longer count in the
// record counts of their outer groups, but still in their totals.
void GroupTree::selectTopGroups(WORD level, DSSubtotaller& parent) {
    if (parent.children.empty()) return;
    std::vector<DSSubtotaller*>& groups = parent.children;
    const DSGroupSubtotalInfo& info = *levels_[level].info.group;
    // Keeps no group in a drill-down into "others", because all groups there belong to "others".
    std::size_t kept = levels_[level].isOthersGroup ? 0 : groups.size();
    if (!info.sortKeys.empty() && levels_[level].info.isTotalledHere) {
        std::vector<const DSSummaryValues*> totals;
        for (const DSSubtotaller* group : groups) totals.push_back(&group->summaryValues);
        // Ranks groups only by the first key if ties are kept, because more keys would break ties.
        const GroupRanking ranking(
            totals, std::span(info.sortKeys).first(info.options.includesTies() ? 1 : info.sortKeys.size()));
        kept = ranking.countKept(info.options);
        ranking.sort(groups);
    }
    const bool hasOthers = kept < groups.size() && !info.options.discardOtherGroups();
    if (hasOthers) {
        const std::span<DSSubtotaller*> others = std::span(groups).subspan(kept);
        std::ranges::sort(others, {}, &DSSubtotaller::firstRecordNumber);
        mergeGroups(level, others);
        others.front()->isOthersGroup = true;
        others.front()->more().parentId = {};
        others.front()->more().instanceId = {};
    }
    groups.resize(kept + (hasOthers ? 1 : 0));

    parent.numRecords = 0;
    for (DSSubtotaller* group : groups) {
        selectTopGroups(level + 1, *group);
        parent.numRecords += group->numRecords;
    }
}

void GroupTree::mergeGroups(WORD level, std::span<DSSubtotaller* const> groups) {
    DSSubtotaller& target = *groups.front();
    DSSubtotaller::Extras& all = target.more();
    std::vector<DSSubtotaller*> inner;
    std::vector<TotallerGroup::Range> ranges;
    for (DSSubtotaller* group : groups) {
        // A group may have been merged already, if it is in the "others" of an outer level.
        if (group->isMerged) {
            ranges.insert(ranges.end(), group->extras->ranges.begin(), group->extras->ranges.end());
        } else if (level == innermostLevel()) {
            ranges.push_back({group->firstRecordNumber, group->numRecords});
        }
        inner.insert(inner.end(), group->children.begin(), group->children.end());
        if (group == &target) continue;
        target.summaryValues.mergeSet(group->summaryValues);
        target.numRecords += group->numRecords;
        if (!group->extras) continue;
        for (std::size_t i = 0; const auto& crossTab : std::exchange(group->extras->crossTabs, {}))
            all.crossTabs[i++]->addAll(*crossTab);
    }
    target.isMerged = true;
    all.ranges = std::move(ranges);
    if (level == innermostLevel()) return;

    // Merges equal groups inside the merged ones, unless they are in the order of the records
    // (`usesRecordOrder`).
    const Level& below = levels_[level + 1u];
    const bool mergesEqual = !below.info.group->usesRecordOrder();
    const auto compare = [&](const DSSubtotaller* first, const DSSubtotaller* second) {
        return below.keys->compare(first->key(), second->key());
    };
    if (mergesEqual)
        std::ranges::stable_sort(inner,
                                 [&](auto* first, auto* second) { return compare(first, second) < 0; });
    target.children.clear();
    for (auto first = inner.begin(); first != inner.end();) {
        auto end = first + 1;
        while (mergesEqual && end != inner.end() && compare(*first, *end) == 0) ++end;
        if (end - first > 1) mergeGroups(level + 1, std::span(first, end));
        (*first)->parent = &target;
        target.children.push_back(*first);
        first = end;
    }
}

void GroupTree::buildHierarchies(WORD level, DSSubtotaller& parent) {
    if (parent.children.empty()) return;
    for (DSSubtotaller* group : parent.children) buildHierarchies(level + 1, *group);
    const DSSubtotalInfo& info = levels_[level].info;
    if (info.group->isHierarchical()) buildHierarchy(info, info_.getStringCompare(), parent.children);
}

}  // namespace varnock
