// The hierarchies of groups that name each other as parents. Nothing here is recursive, because the data
// decides how deep a hierarchy is.
#include <numeric>
#include <ranges>

#include "fields/definitions/summary_field.h"
#include "rows/buffers/record_value_buffer.h"
#include "totals/tree/group_tree.h"

namespace varnock {

namespace {

constexpr DWORD noParent = 0xFFFFFFFF;
constexpr WORD deepestHierarchyLevel = 0xFFFE;
constexpr DWORD acrossHierarchy = 1;

ValueType typeOfIds(const RDFieldDefinition& field) {
    return isNumericType(field.recordValueType()) ? ValueType::number : plainType(field.recordValueType());
}

// Finds the parent of each group: the first group whose instance ID is its parent ID. A null means that there
// is no parent.
std::vector<DWORD> findParents(std::span<DSSubtotaller* const> groups, ValueType type, TextOrder texts) {
    const auto isLess = [&](const void* first, const void* second) {
        return compareFieldValues(first, second, type, texts) < 0;
    };
    const auto instanceOf = [&](DWORD group) { return groups[group]->more().instanceId.get(); };
    std::vector<DWORD> byInstance(groups.size());
    std::iota(byInstance.begin(), byInstance.end(), 0);
    std::ranges::stable_sort(byInstance, isLess, instanceOf);

    std::vector<DWORD> parents(groups.size(), noParent);
    for (DWORD group = 0; group < groups.size(); ++group) {
        const void* wanted = groups[group]->more().parentId.get();
        const auto found = std::ranges::lower_bound(byInstance, wanted, isLess, instanceOf);
        if (wanted && found != byInstance.end() && *found != group && !isLess(wanted, instanceOf(*found))) {
            parents[group] = *found;
        }
    }
    return parents;
}

// Returns the groups without a parent, followed by the first group of each cycle, whose parent is removed.
std::vector<DWORD> findRoots(std::vector<DWORD>& parents) {
    std::vector<DWORD> roots;
    for (DWORD group = 0; group < parents.size(); ++group) {
        if (parents[group] == noParent) roots.push_back(group);
    }
    std::vector<DWORD> reachedFrom(parents.size(), noParent);
    for (DWORD start = 0; start < parents.size(); ++start) {
        DWORD group = start;
        for (; group != noParent && reachedFrom[group] == noParent; group = parents[group])
            reachedFrom[group] = start;
        if (group == noParent || reachedFrom[group] != start) continue;
        DWORD first = group;
        for (DWORD member = parents[group]; member != group; member = parents[member])
            first = std::min(first, member);
        parents[first] = noParent;
        roots.push_back(first);
    }
    return roots;
}

}  // namespace

ErrorNumber readHierarchyIds(const DSGroupSubtotalInfo& level, DSRecordValueBuffer& record,
                             DSSubtotaller& group) {
    const auto read = [&](const RDFieldDefinition& field, KeptValue& id) {
        const void* value = nullptr;
        const ErrorNumber error = record.getValue(field, value);
        const double number = value ? fieldValueToDouble(field.recordValueType(), value) : 0;
        id.assign(typeOfIds(field), value && isNumericType(field.recordValueType()) ? &number : value);
        return error;
    };
    group.more().idRecord = record.getSequenceNumber();
    if (ErrorNumber error = read(*level.options.parentIdField(), group.more().parentId)) return error;
    return read(*level.options.instanceIdField(), group.more().instanceId);
}

void buildHierarchy(const DSSubtotalInfo& level, TextOrder texts, std::vector<DSSubtotaller*>& siblings) {
    const ValueType type = typeOfIds(*level.group->options.parentIdField());
    if (type != typeOfIds(*level.group->options.instanceIdField())) return;
    std::vector<DWORD> parents = findParents(siblings, type, texts);
    std::vector<DWORD> waiting = findRoots(parents);
    std::ranges::reverse(waiting);

    // Links the children of each group from last to first, the order in which they are pushed on the stack.
    std::vector<DWORD> lastChild(siblings.size(), noParent);
    std::vector<DWORD> previousSibling(siblings.size(), noParent);
    for (DWORD group = 0; group < siblings.size(); ++group) {
        if (parents[group] != noParent)
            previousSibling[group] = std::exchange(lastChild[parents[group]], group);
    }
    std::vector<DWORD> order;
    while (!waiting.empty()) {
        const DWORD group = order.emplace_back(waiting.back());
        waiting.pop_back();
        SpilledLevel::HierarchyPlace& place = siblings[group]->more().hierarchy;
        for (DWORD child = lastChild[group]; child != noParent; child = previousSibling[child]) {
            siblings[child]->more().hierarchy.depth = std::min<WORD>(place.depth + 1, deepestHierarchyLevel);
            ++place.childCount;
            waiting.push_back(child);
        }
    }

    for (WORD i = 0; i < level.summaries->size(); ++i) {
        const DSSummaryInfo& summary = (*level.summaries)[i];
        if (summary.percentageOff || !summary.summaryField() ||
            summary.summaryField()->hierarchicalSummaryType() != acrossHierarchy) {
            continue;
        }
        for (const DWORD group : order | std::views::reverse) {
            if (parents[group] == noParent) continue;
            siblings[parents[group]]->summaryValues.mergeSlot(i, siblings[group]->summaryValues, i);
        }
    }
    const std::vector<DSSubtotaller*> before = siblings;
    std::ranges::transform(order, siblings.begin(), [&](DWORD group) { return before[group]; });
}

}  // namespace varnock
