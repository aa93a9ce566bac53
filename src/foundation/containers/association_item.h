// Items of lists that are searched by a key of the item's own.
#pragma once

#include "foundation/objects/dependants.h"

namespace varnock {

class CZAssociationItem : public CZObjectWithDependencies {
    VARNOCK_RUNTIME_CLASS(CZAssociationItem)

    // What the key is, each kind of item knows: a number, a document, a section.
    virtual bool matchesKey(WordParam key) const;
};

// The index of the first item that accepts the key, or -1.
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
