// The base class of automation objects. It keeps the report's document alive while a host holds the object.
#pragma once

#include "foundation/automation/owner_document.h"
#include "platform/com/command_target.h"

namespace varnock {

class CZCOMObject : public CCmdTarget {
    VARNOCK_RUNTIME_CLASS(CZCOMObject)

    // The first reference of a host also takes a reference to the owner document. The document's reference is
    // released with the last reference to this object.
    ULONG externalAddRef() override;

    void takeOwnerReference();
    void giveBackOwnerReference();

    // Calls `serializeArchive`, and throws if it returns an error.
    void Serialize(CArchive& archive) override;
    virtual ErrorNumber serializeArchive(CArchive& archive);
    // Whether the last release deletes the object. False if another object owns it.
    virtual bool deleteOnFinalRelease() const { return false; }
    virtual OwnerDocument* getOwnerDocument() const { return nullptr; }

protected:
    void onFinalRelease() override;

private:
    OwnerDocument* heldDocument_ = nullptr;
};

}  // namespace varnock
