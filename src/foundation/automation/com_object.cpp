#include "foundation/automation/com_object.h"

#include "foundation/errors/error_chain.h"

namespace varnock {

VARNOCK_CLASS_RECORD(CZCOMObject, CCmdTarget)

ULONG CZCOMObject::externalAddRef() {
    takeOwnerReference();
    return CCmdTarget::externalAddRef();
}

void CZCOMObject::takeOwnerReference() {
    // An object without a document isn't changed: threads share the application object, which has none.
    OwnerDocument* const document = heldDocument_ ? nullptr : getOwnerDocument();
    if (!document) return;
    heldDocument_ = document;
    document->externalAddRef();
}

void CZCOMObject::giveBackOwnerReference() {
    if (OwnerDocument* document = std::exchange(heldDocument_, nullptr)) document->externalRelease();
}

void CZCOMObject::onFinalRelease() {
    if (!deleteOnFinalRelease()) {
        // This may end the document, and with it this object's owner and the object itself.
        giveBackOwnerReference();
        return;
    }
    // The object may need its document until its destructor has run.
    OwnerDocument* document = std::exchange(heldDocument_, nullptr);
    CCmdTarget::onFinalRelease();
    if (document) document->externalRelease();
}

void CZCOMObject::Serialize(CArchive& archive) {
    orThrow(serializeArchive(archive));
}

ErrorNumber CZCOMObject::serializeArchive(CArchive&) {
    return errors::none;
}

}  // namespace varnock
