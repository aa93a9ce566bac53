#include "totals/tree/group_ranking.h"

#include <cassert>
#include <numeric>

namespace varnock {

GroupRanking::GroupRanking(std::span<const DSSummaryValues* const> totals,
                           std::span<const DSGroupSubtotalInfo::SortKey> keys)
    : totals_(totals), keys_(keys), order_(totals.size()) {
    assert(!keys.empty());
    results_.reserve(totals.size() * keys.size());
    for (const DSSummaryValues* values : totals) {
        for (const DSGroupSubtotalInfo::SortKey& key : keys) {
            DSSummaryValues::Scratch scratch;
            results_.emplace_back((*values->infos())[key.summary].resultType(),
                                  values->getResult(key.summary, scratch));
        }
    }
    std::iota(order_.begin(), order_.end(), 0);
    std::ranges::stable_sort(order_,
                             [this](DWORD first, DWORD second) { return compare(first, second) < 0; });
}

int GroupRanking::compare(DWORD first, DWORD second) const {
    for (std::size_t i = 0; i < keys_.size(); ++i) {
        const DSSummaryInfo& info = (*totals_.front()->infos())[keys_[i].summary];
        const int order = compareFieldValues(results_[first * keys_.size() + i].get(),
                                             results_[second * keys_.size() + i].get(), info.resultType(),
                                             info.textOrder());
        if (order != 0) return keys_[i].descending ? -order : order;
    }
    return 0;
}

std::size_t GroupRanking::countKept(const RDGroupOptions& options) const {
    std::size_t count = order_.size();
    if (static_cast<std::int16_t>(options.topN()) > 0) {
        count = std::min<std::size_t>(options.topN(), order_.size());
    } else if (options.topNValue() != 0) {
        count = countForPercentage(options.topNValue());
    }
    while (count > 0 && count < order_.size() && options.includesTies() &&
           compare(order_[count - 1], order_[count]) == 0) {
        ++count;
    }
    return count;
}

std::size_t GroupRanking::countForPercentage(double percentage) const {
    std::vector<std::optional<double>> values;
    double lowest = 0;
    for (const DWORD index : order_) {
        values.push_back(totals_[index]->getResultAsDouble(keys_.front().summary));
        lowest = std::min(lowest, values.back().value_or(0));
    }
    const auto raised = [lowest](const std::optional<double>& value) { return value ? *value - lowest : 0; };
    double total = 0;
    for (const std::optional<double>& value : values) total += raised(value);
    if (total == 0) return order_.size();

    std::size_t count = 0;
    double reached = 0;
    do {
        reached += raised(values[count++]);
    } while (count < values.size() && reached * 100 < percentage * total);
    return count;
}

}  // namespace varnock
