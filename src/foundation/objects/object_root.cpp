/*
 * Gives the root class neutral defaults, so that a derived class overrides just what it needs:
 * updates are ignored, loading and saving do nothing and succeed, and equality means identity.
 * `Serialize` turns the error number of `loadArchive` into an exception.
 */
#include "foundation/objects/object_root.h"

#include "foundation/errors/error_chain.h"

namespace varnock {

VARNOCK_CLASS_RECORD(CZObject, CObject)
VARNOCK_CLASS_RECORD(CZSortableObject, CZObject)

void CZObject::Serialize(CArchive& archive) {
    const ErrorNumber error = loadArchive(archive);
    if (!error) return;
    // Records the error if the operation hasn't, because otherwise an older error would be thrown.
    const CZErrorInfoPtr current = getCurrentError();
    if (!current || current->code() != error) setError(error).ignore();
    throwCurrentError();
}

void CZObject::update(CZObject*, DWORD, WordParam) {}

bool CZObject::isSortable() const {
    return false;
}

bool CZObject::isEqual(const CZObject& other) const {
    return this == &other;
}

ErrorNumber CZObject::loadArchive(CArchive&) {
    return errors::none;
}

ErrorNumber CZObject::save(TslvStream&) const {
    return errors::none;
}

bool CZSortableObject::isSortable() const {
    return true;
}

// A class that doesn't override this has no key, so callers must expect null.
const void* CZSortableObject::sortKey() const {
    return nullptr;
}

}  // namespace varnock
