// Sibling groups in the order of their totals, and where the top or bottom ones end.
#pragma once

#include "totals/summaries/kept_value.h"
#include "totals/summaries/summary_values.h"
#include "totals/tree/totaller_info.h"

namespace varnock {

class GroupRanking {
public:
    // `totals`: of the groups in their present order, which equal groups keep. `keys`: at least one.
    GroupRanking(std::span<const DSSummaryValues* const> totals,
                 std::span<const DSGroupSubtotalInfo::SortKey> keys);

    // Puts the groups into the order of their totals.
    template <class Group>
    void sort(std::vector<Group>& groups) const {
        std::vector<Group> sorted;
        sorted.reserve(groups.size());
        for (const DWORD index : order_) sorted.push_back(std::move(groups[index]));
        groups = std::move(sorted);
    }

    // How many stay under the limit of the options; all without one. A percentage is that of the sum of the
    // first key, with all values raised until none is negative. Where that sum is 0, all stay.
    std::size_t countKept(const RDGroupOptions& options) const;

private:
    int compare(DWORD first, DWORD second) const;
    std::size_t countForPercentage(double percentage) const;

    std::span<const DSSummaryValues* const> totals_;
    std::span<const DSGroupSubtotalInfo::SortKey> keys_;
    // The results by group: a median is too dear to be computed for each comparison.
    std::vector<KeptValue> results_;
    std::vector<DWORD> order_;
};

}  // namespace varnock
