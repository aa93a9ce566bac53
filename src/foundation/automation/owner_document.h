// The document as automation objects and named objects see it. CZDoc is one.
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
    // References of hosts; they keep the root document alive too.
    virtual ULONG externalAddRef() = 0;
    virtual ULONG externalRelease() = 0;

    // False when the name belongs to another object. Names are told apart without regard to case.
    virtual bool registerName(CZNamedObjectWithProxy& object) = 0;
    virtual void unregisterName(const CZNamedObjectWithProxy& object) = 0;
    virtual CZNamedObjectWithProxy* findNamedObject(TextView name) const = 0;
    // 1 for the first call with a kind, then one more each time.
    virtual DWORD nextNameIndex(WORD kind) = 0;
    // Made names are the prefix and a number: all below this one are taken.
    virtual DWORD firstFreeNumber(TextView) { return 1; }

    // Tells every view but the sender of a change.
    virtual void notifyChange(CObject* sender, DWORD hint, CZChangeData* record) = 0;

protected:
    ~OwnerDocument() = default;
};

// The document whose contents the archive holds, or none.
OwnerDocument* ownerDocument(const CArchive& archive);

}  // namespace varnock
