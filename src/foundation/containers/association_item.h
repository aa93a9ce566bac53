// Items of lists that are searched by a key.
#pragma once

#include "foundation/objects/dependants.h"

namespace varnock {

class CZAssociationItem : public CZObjectWithDependencies {
    VARNOCK_RUNTIME_CLASS(CZAssociationItem)

    // Whether this item has the key. Each class decides what its key is: a number, a document or a section.
    virtual bool matchesKey(WordParam key) const;
};

// Returns the index of the first item that matches the key, or -1.
template <class Items>
LONG findByKey(const Items& items, WordParam key) {
    LONG index = 0;
    for (const auto& item : items) {
        if (item->matchesKey(key)) return index;
        ++index;
    }
    return -1;
}

}  // namespace varnock
