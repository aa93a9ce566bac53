/*
 * Supplies the class record and a default under which no key matches.
 */
#include "foundation/containers/association_item.h"

namespace varnock {

VARNOCK_CLASS_RECORD(CZAssociationItem, CZObjectWithDependencies)

bool CZAssociationItem::matchesKey(WordParam) const {
    return false;
}

}  // namespace varnock
