// A list of distinct values in ascending order, with the number of occurrences of each.
#pragma once

#include <algorithm>
#include <cassert>
#include <functional>
#include <vector>

#include "platform/base/types.h"

namespace varnock {

// Stores the values in short sorted runs, so that adding a value moves only a few others, and finding a rank
// can skip whole runs. `Order` has the types `Key` for stored values and `View` for values to search for. It
// compares two views, and decides which of two equal values is stored.
template <class Order>
class CountedValues {
public:
    using Key = typename Order::Key;
    using View = typename Order::View;
    struct Entry {
        Key key;
        DWORD count;
    };

    explicit CountedValues(Order order) : order_(order) {}

    const Order& order() const noexcept { return order_; }
    DWORD distinctCount() const noexcept { return distinctCount_; }
    DWORD totalCount() const noexcept { return totalCount_; }

    // `value` is a view or a key.
    template <class Value>
    void add(const Value& value, DWORD count = 1) {
        if (runs_.empty()) runs_.emplace_back();
        const auto [run, entry] = find(value);
        run->count += count;
        totalCount_ += count;
        if (entry != run->entries.end() && order_.compare(entry->key, value) == 0) {
            entry->count += count;
            run->highestCount = std::max(run->highestCount, entry->count);
            order_.unite(entry->key, value);
            return;
        }
        run->entries.insert(entry, Entry{Key(value), count});
        run->highestCount = std::max(run->highestCount, count);
        ++distinctCount_;
        if (run->entries.size() == maxRunLength) split(run);
    }

    // Removes one occurrence of a value that is in the list.
    void remove(View value) {
        const auto [run, entry] = find(value);
        --run->count;
        --totalCount_;
        if (--entry->count != 0) return;
        run->entries.erase(entry);
        --distinctCount_;
        if (run->entries.empty()) runs_.erase(run);
    }

    // Removes the smallest values or, without `keepLargest`, the largest ones, as long as `count` occurrences
    // and one distinct value remain.
    void trim(DWORD count, bool keepLargest) {
        while (distinctCount_ > 1) {
            const auto run = keepLargest ? runs_.begin() : runs_.end() - 1;
            const auto entry = keepLargest ? run->entries.begin() : run->entries.end() - 1;
            if (totalCount_ - entry->count < count) return;
            run->count -= entry->count;
            totalCount_ -= entry->count;
            --distinctCount_;
            run->entries.erase(entry);
            if (run->entries.empty()) runs_.erase(run);
        }
    }

    // Returns the value at this rank in ascending order, where each value counts as often as it occurs.
    // `rank` begins with 0 and must be less than the total count.
    const Key& atRank(DWORD rank) const {
        assert(rank < totalCount_);
        auto run = runs_.begin();
        for (; rank >= run->count; ++run) rank -= run->count;
        auto entry = run->entries.begin();
        for (; rank >= entry->count; ++entry) rank -= entry->count;
        return entry->key;
    }

    // Returns the most frequent value if `ordinal` is 1, the second most frequent if it is 2, and so on. Of
    // equally frequent values, the smaller comes first. Returns null if there are fewer values.
    const Key* atFrequencyRank(WORD ordinal) const {
        if (ordinal == 0 || ordinal > distinctCount_) return nullptr;
        std::vector<const Entry*> ranking;
        const auto isTooRare = [&](DWORD count) {
            return ranking.size() == ordinal && count <= ranking.back()->count;
        };
        for (const Run& run : runs_) {
            if (isTooRare(run.highestCount)) continue;
            for (const Entry& entry : run.entries) {
                if (isTooRare(entry.count)) continue;
                if (ranking.size() == ordinal) ranking.pop_back();
                ranking.insert(std::ranges::upper_bound(ranking, entry.count, std::greater(), &Entry::count),
                               &entry);
            }
        }
        return &ranking.back()->key;
    }

    template <class Visit>
    void forEach(Visit&& visit) const {
        for (const Run& run : runs_) {
            for (const Entry& entry : run.entries) visit(entry);
        }
    }

private:
    static constexpr std::size_t maxRunLength = 256;
    struct Run {
        std::vector<Entry> entries;
        DWORD count = 0;
        // No entry of the run has a higher count, so `atFrequencyRank` can skip runs of rare values. Removing
        // values doesn't lower this limit.
        DWORD highestCount = 0;
    };

    // Returns the first entry that isn't less than `value`, or the end of the last run.
    auto find(View value) {
        const auto isSmaller = [&](const Entry& entry) { return order_.compare(entry.key, value) < 0; };
        const auto run = std::partition_point(runs_.begin(), runs_.end() - 1,
                                              [&](const Run& one) { return isSmaller(one.entries.back()); });
        return std::pair(run, std::ranges::partition_point(run->entries, isSmaller));
    }

    void split(typename std::vector<Run>::iterator run) {
        const auto middle = run->entries.begin() + maxRunLength / 2;
        Run upper;
        upper.entries.reserve(maxRunLength);
        upper.entries.assign(std::make_move_iterator(middle), std::make_move_iterator(run->entries.end()));
        run->entries.erase(middle, run->entries.end());
        for (const Entry& entry : upper.entries) upper.count += entry.count;
        run->count -= upper.count;
        for (Run* half : {&*run, &upper})
            half->highestCount = std::ranges::max_element(half->entries, {}, &Entry::count)->count;
        runs_.insert(run + 1, std::move(upper));
    }

    std::vector<Run> runs_;
    DWORD distinctCount_ = 0;
    DWORD totalCount_ = 0;
    Order order_;
};

}  // namespace varnock
