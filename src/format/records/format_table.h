// A table that gives numbers to things of one kind, by which the records of a page refer to them.
#pragma once

#include <algorithm>
#include <cassert>
#include <memory_resource>
#include <unordered_map>
#include <vector>

#include "platform/base/types.h"

namespace varnock {

// A table of things and their numbers. It identifies things by their addresses, so they must not move while
// the table is used.
template <class Thing>
class FormatTable {
public:
    // Things for which this test returns true share a number. Without a test, each thing has its own.
    using IsSame = bool (*)(const Thing&, const Thing&);

    explicit FormatTable(IsSame isSame = nullptr) : isSame_(isSame) {}

    void add(Thing& thing) {
        const auto [entry, isNew] = numbers_.try_emplace(&thing, static_cast<LONG>(kept_.size()));
        if (!isNew) return;
        const auto same =
            isSame_ ? std::ranges::find_if(kept_, [&](Thing* other) { return isSame_(thing, *other); })
                    : kept_.end();
        entry->second = static_cast<LONG>(same - kept_.begin());
        if (same == kept_.end()) kept_.push_back(&thing);
    }
    // Returns the number of the thing, or -1 if it wasn't added.
    LONG find(const Thing& thing) const {
        const auto found = numbers_.find(&thing);
        return found == numbers_.end() ? -1 : found->second;
    }
    // Returns the things in the order of their numbers.
    const std::vector<Thing*>& kept() const noexcept { return kept_; }

    // Numbers the things again in the order of their keys. Keeps the order of things with equal keys.
    // Requires a table without `isSame`, because only one of the things that share a number would get the new
    // one.
    template <class Key>
    void sortBy(Key&& key) {
        assert(!isSame_);
        std::ranges::stable_sort(kept_, {}, key);
        for (std::size_t index = 0; index < kept_.size(); ++index) {
            numbers_[kept_[index]] = static_cast<LONG>(index);
        }
    }

private:
    IsSame isSame_;
    std::vector<Thing*> kept_;
    // Never frees a single entry, because all of them end with the table.
    std::pmr::monotonic_buffer_resource memory_{512};
    std::pmr::unordered_map<const Thing*, LONG> numbers_{&memory_};
};

}  // namespace varnock
