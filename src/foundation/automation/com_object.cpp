#include "foundation/automation/com_object.h"

#include "foundation/errors/error_chain.h"

namespace varnock {

VARNOCK_CLASS_RECORD(CZCOMObject, CCmdTarget)

ULONG CZCOMObject::externalAddRef() {
    takeOwnerReference();
    return CCmdTarget::externalAddRef();
}

void CZCOMObject::takeOwnerReference() {
    // Nothing is written for an object without a document: threads share the application.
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
        // This object's owner may go with the document, and this object with it.
        giveBackOwnerReference();
        return;
    }
    // The object may need its document to the last.
    OwnerDocument* document = std::exchange(heldDocument_, nullptr);
    CCmdTarget::onFinalRelease();
    if (document) document->externalRelease();
}

void CZCOMObject::Serialize(CArchive& archive) {
    if (ErrorNumber error = serializeArchive(archive)) throwErrorCode(error);
}

ErrorNumber CZCOMObject::serializeArchive(CArchive&) {
    return errors::none;
}

}  // namespace varnock
