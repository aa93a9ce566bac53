// Maps from numbers, texts and addresses to pointers and small values.
#pragma once

#include <unordered_map>

#include "platform/text/string.h"

namespace varnock {

template <class Key, class Value>
class KeyedMap {
public:
    LONG size() const noexcept { return static_cast<LONG>(values_.size()); }
    bool empty() const noexcept { return values_.empty(); }
    auto begin() const noexcept { return values_.begin(); }
    auto end() const noexcept { return values_.end(); }

    // A missing key gives false and a value of 0.
    bool lookup(const Key& key, Value& value) const {
        const auto found = values_.find(key);
        value = found == values_.end() ? Value() : found->second;
        return found != values_.end();
    }
    // Replaces the value of a key that is there.
    void setAt(const Key& key, Value value) { values_.insert_or_assign(key, std::move(value)); }
    // False when the key was not there.
    bool removeKey(const Key& key) { return values_.erase(key) != 0; }
    void removeAll() noexcept { values_.clear(); }

private:
    std::unordered_map<Key, Value> values_;
};

using CZMapPtrToWord = KeyedMap<const void*, WORD>;

// The values belong to others; owners keep std::unique_ptr in a standard map.
template <class T>
using CZMapPtrToPtr = KeyedMap<const void*, T*>;
template <class T>
using CZMapStringToPtr = KeyedMap<CString, T*>;
template <class T>
using CZMapWordToPtr = KeyedMap<WORD, T*>;

}  // namespace varnock
