// The base class of all small arrays.
#pragma once

#include <algorithm>
#include <vector>

#include "platform/base/types.h"

namespace varnock {

// Callers must pass valid indexes, except where a function says otherwise.
template <class T>
class ValueList {
public:
    ValueList() = default;
    explicit ValueList(LONG size) : values_(static_cast<std::size_t>(size)) {}
    ValueList(std::initializer_list<T> values) : values_(values) {}

    LONG size() const noexcept { return static_cast<LONG>(values_.size()); }
    bool empty() const noexcept { return values_.empty(); }
    T& operator[](LONG index) noexcept { return values_[static_cast<std::size_t>(index)]; }
    const T& operator[](LONG index) const noexcept { return values_[static_cast<std::size_t>(index)]; }
    const T& getAt(LONG index) const noexcept { return (*this)[index]; }
    auto begin() noexcept { return values_.begin(); }
    auto end() noexcept { return values_.end(); }
    auto begin() const noexcept { return values_.begin(); }
    auto end() const noexcept { return values_.end(); }

    // Returns the first index of the value, or -1.
    LONG find(const T& value) const noexcept {
        const auto found = std::find(begin(), end(), value);
        return found == end() ? -1 : static_cast<LONG>(found - begin());
    }
    bool contains(const T& value) const noexcept { return find(value) >= 0; }

    // New elements are zero or empty.
    void setSize(LONG size) { values_.resize(static_cast<std::size_t>(size)); }
    void add(T value) { values_.push_back(std::move(value)); }
    // Inserts before the element at `index`, or at the end if the index is invalid.
    void insertAt(T value, LONG index) {
        const bool valid = index >= 0 && index < size();
        values_.insert(valid ? begin() + index : end(), std::move(value));
    }
    void removeAt(LONG index) { values_.erase(begin() + index); }
    void removeAll() noexcept { std::vector<T>().swap(values_); }
    void freeExtra() { values_.shrink_to_fit(); }

    friend bool operator==(const ValueList&, const ValueList&) = default;

private:
    std::vector<T> values_;
};

}  // namespace varnock
