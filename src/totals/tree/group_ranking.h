// The ranking of sibling groups by their totals, which decides which of them are the top or bottom ones.
#pragma once

#include "totals/summaries/kept_value.h"
#include "totals/summaries/summary_values.h"
#include "totals/tree/totaller_info.h"

namespace varnock {

class GroupRanking {
public:
    // `totals` has the totals of each group, in the current order of the groups. Groups with equal totals
    // stay in this order. There must be at least one key.
    GroupRanking(std::span<const DSSummaryValues* const> totals,
                 std::span<const DSGroupSubtotalInfo::SortKey> keys);

    // Sorts the groups by their totals.
    template <class Group>
    void sort(std::vector<Group>& groups) const {
        std::vector<Group> sorted;
        sorted.reserve(groups.size());
        for (const DWORD index : order_) sorted.push_back(std::move(groups[index]));
        groups = std::move(sorted);
    }

    // Returns how many groups are within the limit of `options`, or all if there is no limit. With
    // `includesTies`, also counts the groups that equal the last of them. A percentage refers to the sum of
    // the first key's values. If some are negative, all are raised first, so that the lowest is 0. If the sum
    // is 0, all groups are kept.
    std::size_t countKept(const RDGroupOptions& options) const;

private:
    int compare(DWORD first, DWORD second) const;
    std::size_t countForPercentage(double percentage) const;

    std::span<const DSSummaryValues* const> totals_;
    std::span<const DSGroupSubtotalInfo::SortKey> keys_;
    // The results of each group, stored because medians, for instance, are too slow to compute for each
    // comparison.
    std::vector<KeptValue> results_;
    std::vector<DWORD> order_;
};

}  // namespace varnock
