// A map with text keys that also keeps its values in an order that the caller chooses.
#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <unordered_map>
#include <vector>

#include "platform/text/string.h"

namespace varnock {

// Owns its values.
template <class T>
class CZSortedStringMap {
public:
    // Returns true if `added` belongs before `listed`.
    using Ordering = std::function<bool(const T& listed, const T& added)>;

    // Sets the order for values that are added from now on, and returns the previous ordering. Values already
    // in the map keep their places. Without an ordering, new values are appended.
    Ordering setOrdering(Ordering ordering) {
        isSorted_ = ordered_.empty();
        return std::exchange(ordering_, std::move(ordering));
    }

    // Returns the values in their order.
    const std::vector<T*>& values() const noexcept { return ordered_; }
    LONG size() const noexcept { return static_cast<LONG>(ordered_.size()); }
    T* lookup(const CString& key) const {
        const auto found = byKey_.find(key);
        return found == byKey_.end() ? nullptr : found->second.get();
    }

    // Adds the value after those that it equals in the ordering. Deletes the key's previous value.
    void setAt(const CString& key, std::unique_ptr<T> value) {
        removeKey(key);
        T* added = value.get();
        ordered_.insert(placeFor(*added), added);
        byKey_.emplace(key, std::move(value));
    }
    // Removes the key and returns its value; null for an unknown key.
    std::unique_ptr<T> removeKey(const CString& key) {
        auto entry = byKey_.extract(key);
        if (!entry) return {};
        std::erase(ordered_, entry.mapped().get());
        return std::move(entry.mapped());
    }
    void removeAll() {
        ordered_.clear();
        byKey_.clear();
        isSorted_ = true;
    }

private:
    auto placeFor(const T& added) {
        if (!ordering_) return ordered_.end();
        if (!isSorted_) {
            return std::find_if(ordered_.begin(), ordered_.end(),
                                [&](const T* listed) { return ordering_(*listed, added); });
        }
        return std::upper_bound(ordered_.begin(), ordered_.end(), &added,
                                [&](const T*, const T* listed) { return ordering_(*listed, added); });
    }

    std::unordered_map<CString, std::unique_ptr<T>> byKey_;
    std::vector<T*> ordered_;
    Ordering ordering_;
    // False if the ordering was changed when there were values already: `placeFor` then can't use a binary
    // search.
    bool isSorted_ = true;
};

}  // namespace varnock
