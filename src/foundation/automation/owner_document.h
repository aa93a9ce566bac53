// The interface of a document that automation objects and named objects use. CZDoc implements it.
#pragma once

#include "foundation/objects/object_root.h"
#include "platform/base/types.h"
#include "platform/text/string.h"

namespace varnock {

class CArchive;
class CZChangeData;
class CZNamedObjectWithProxy;

class OwnerDocument {
public:
    // Count the references of hosts, which also keep the root document alive.
    virtual ULONG externalAddRef() = 0;
    virtual ULONG externalRelease() = 0;

    // Returns false if the name belongs to another object. Names are compared without regard to case.
    virtual bool registerName(CZNamedObjectWithProxy& object) = 0;
    virtual void unregisterName(const CZNamedObjectWithProxy& object) = 0;
    virtual CZNamedObjectWithProxy* findNamedObject(TextView name) const = 0;
    // Returns the next number for created names of this kind, beginning with 1.
    virtual DWORD nextNameIndex(WORD kind) = 0;
    // Returns the lowest number that may be free for a name with this prefix. All lower numbers are taken.
    virtual DWORD firstFreeNumber(TextView) { return 1; }

    // Notifies all views except the sender about a change.
    virtual void notifyChange(CObject* sender, DWORD hint, CZChangeData* record) = 0;

protected:
    ~OwnerDocument() = default;
};

// Returns the document whose contents the archive holds, or null.
OwnerDocument* ownerDocument(const CArchive& archive);

}  // namespace varnock
