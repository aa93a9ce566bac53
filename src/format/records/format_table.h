// The things of one kind that the records of a page refer to by number.
#pragma once

#include <algorithm>
#include <memory_resource>
#include <unordered_map>
#include <vector>

#include "platform/base/types.h"

namespace varnock {

// They are known by their addresses, and must stay there while the table is used.
template <class Thing>
class FormatTable {
public:
    // Things that are the same by this test share a number; without one, each has its own.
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
    // -1 for what wasn't added.
    LONG find(const Thing& thing) const {
        const auto found = numbers_.find(&thing);
        return found == numbers_.end() ? -1 : found->second;
    }
    // In the order of their numbers.
    const std::vector<Thing*>& kept() const noexcept { return kept_; }

    // For tables without a test: numbers the things anew in the order of their keys. Those with equal keys
    // stay in their order.
    template <class Key>
    void sortBy(Key&& key) {
        std::ranges::stable_sort(kept_, {}, key);
        for (std::size_t index = 0; index < kept_.size(); ++index) {
            numbers_[kept_[index]] = static_cast<LONG>(index);
        }
    }

private:
    IsSame isSame_;
    std::vector<Thing*> kept_;
    // All entries end with the table, so none is freed by itself.
    std::pmr::monotonic_buffer_resource memory_{512};
    std::pmr::unordered_map<const Thing*, LONG> numbers_{&memory_};
};

}  // namespace varnock
