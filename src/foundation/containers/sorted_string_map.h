// A map by text that also keeps its values in an order of the caller's.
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
    // True when the new value belongs before the listed one.
    using Ordering = std::function<bool(const T& listed, const T& added)>;

    // Governs the values that come later; those already listed keep their places. Answers the former one.
    // Without an ordering, values stand in the order in which they came.
    Ordering setOrdering(Ordering ordering) {
        isSorted_ = ordered_.empty();
        return std::exchange(ordering_, std::move(ordering));
    }

    // In their order.
    const std::vector<T*>& values() const noexcept { return ordered_; }
    LONG size() const noexcept { return static_cast<LONG>(ordered_.size()); }
    T* lookup(const CString& key) const {
        const auto found = byKey_.find(key);
        return found == byKey_.end() ? nullptr : found->second.get();
    }

    // Puts the value behind those that it equals. The value that the key had before is deleted.
    void setAt(const CString& key, std::unique_ptr<T> value) {
        removeKey(key);
        T* added = value.get();
        ordered_.insert(placeFor(*added), added);
        byKey_.emplace(key, std::move(value));
    }
    // Hands the value to the caller; none for an unknown key.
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
    // Off while values of a former ordering may stand in the list.
    bool isSorted_ = true;
};

}  // namespace varnock
