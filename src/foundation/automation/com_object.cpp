#include "foundation/automation/com_object.h"

#include "foundation/errors/error_chain.h"

namespace varnock {

VARNOCK_CLASS_RECORD(CZCOMObject, CCmdTarget)

ULONG CZCOMObject::externalAddRef() {
    takeOwnerReference();
    return CCmdTarget::externalAddRef();
}

void CZCOMObject::takeOwnerReference() {
    // Changes `heldDocument_` only if there is a document: several threads may use an object without a
    // document, such as the application object, at the same time.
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
        // Does nothing after this call, which may delete the document, this object's owner and the object.
        giveBackOwnerReference();
        return;
    }
    // Releases the document last, because the object's destructor may need it.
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
