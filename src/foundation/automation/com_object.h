// The first base of automation objects: it keeps the report's document alive while a host holds the object.
#pragma once

#include "foundation/automation/owner_document.h"
#include "platform/com/command_target.h"

namespace varnock {

class CZCOMObject : public CCmdTarget {
    VARNOCK_RUNTIME_CLASS(CZCOMObject)

    // The first external reference takes one on the owner document; the end of all references gives it back.
    ULONG externalAddRef() override;

    void takeOwnerReference();
    void giveBackOwnerReference();

    // Runs serializeArchive and throws its error.
    void Serialize(CArchive& archive) override;
    virtual ErrorNumber serializeArchive(CArchive& archive);
    // False for an object that somebody owns: it survives its last reference.
    virtual bool deleteOnFinalRelease() const { return false; }
    virtual OwnerDocument* getOwnerDocument() const { return nullptr; }

protected:
    void onFinalRelease() override;

private:
    OwnerDocument* heldDocument_ = nullptr;
};

}  // namespace varnock
