// Arrays of texts, numbers and pairs of numbers.
#pragma once

#include "foundation/containers/value_list.h"
#include "platform/text/string.h"

namespace varnock {

using CZWordArray = ValueList<WORD>;
using CZByteArray = ValueList<BYTE>;
using CZDWordSet = ValueList<DWORD>;
using CZVoidPtrArray = ValueList<void*>;

class CZUIntArray : public ValueList<DWORD> {
public:
    using ValueList::ValueList;

    // Returns the index of the new value.
    LONG add(DWORD value) {
        ValueList::add(value);
        return size() - 1;
    }
};

class CZStringArray : public ValueList<CString> {
public:
    using ValueList::ValueList;

    // Returns the first index of the text, or -1. Without `exact`, ignores case.
    LONG find(TextView text, bool exact = true) const;
    bool contains(TextView text, bool exact = true) const { return find(text, exact) >= 0; }
};

struct ValuePair {
    DWORD first = 0;
    DWORD second = 0;
    friend bool operator==(const ValuePair&, const ValuePair&) = default;
};

class CZPairArray : public ValueList<ValuePair> {
public:
    using ValueList::ValueList;

    void getPair(LONG index, DWORD& first, DWORD& second) const {
        first = (*this)[index].first;
        second = (*this)[index].second;
    }
    void setPair(LONG index, DWORD first, DWORD second) { (*this)[index] = {first, second}; }
    void addPair(DWORD first, DWORD second) { add({first, second}); }
    void insertPair(LONG index, DWORD first, DWORD second) { insertAt({first, second}, index); }
    void removePair(LONG index) { removeAt(index); }
};

// Bit n of a bit set is bit n mod 8 of byte n / 8, counted from the lowest bit.
inline void clearBitInSet(BYTE* bytes, DWORD bit) {
    bytes[bit / 8] &= static_cast<BYTE>(~(1u << bit % 8));
}
// Sets the bits from `first` to `last`, both included.
void setBitRange(BYTE* bytes, DWORD first, DWORD last);

}  // namespace varnock
