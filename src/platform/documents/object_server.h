// The interfaces of programs whose objects can be embedded in documents. Such a program is a module that
// implements a class, like every other extension: the settings name the module for each class id, and the
// class for each file extension.
#pragma once

#include "platform/documents/item_picture.h"

namespace varnock {

// OLE_E_STATIC: the operation needs an object with a program. MK_E_NOOBJECT: the source of a link is not a
// file.
inline constexpr HRESULT OLE_E_STATIC = makeResult(0x8004000B);
inline constexpr HRESULT MK_E_NOOBJECT = makeResult(0x800401E5);

// The changes that an object reports.
enum class ItemChange : DWORD {
    changed = 0,
    saved = 1,
    closed = 2,
    renamed = 3,
    changedState = 4,
    changedAspect = 5
};

// The place of an object in a document. It is notified of changes on the thread that uses the object.
class IObjectSite : public IUnknown {
public:
    static constexpr IID iid{0xEB2DE9A7, 0xFD6D, 0x4344, {0x85, 0x57, 0xAE, 0xE6, 0x85, 0xE1, 0x2A, 0xCF}};

    // An object that reports `closed` is saved a last time during the call and not used afterwards.
    virtual HRESULT OnChange(ItemChange change, DWORD detail) = 0;
};

class IServedObject : public IUnknown {
public:
    static constexpr IID iid{0xBD19D282, 0x0CE2, 0x4232, {0xB0, 0x22, 0x86, 0xC2, 0x0F, 0xE1, 0x40, 0x20}};

    // One of these three functions is called first. `part` is a part of the file with its delimiter, as in
    // "!Sheet1!R1C1", or empty for the whole file.
    virtual HRESULT InitNew(IStorage* storage) = 0;
    virtual HRESULT Load(IStorage* storage) = 0;
    virtual HRESULT LoadFile(TextView path, TextView part) = 0;

    // Returns S_OK if the object has changes that its storage lacks, otherwise S_FALSE.
    virtual HRESULT IsDirty() = 0;
    // Writes the whole object, or at least its changes if the storage is its own. Until SaveCompleted is
    // called, the object must not write anything else.
    virtual HRESULT Save(IStorage* storage, BOOL isOwnStorage) = 0;
    // Tells the object to use this storage, which contains its last save, or its old storage if `storage` is
    // null.
    virtual HRESULT SaveCompleted(IStorage* storage) = 0;
    // Releases the storage until SaveCompleted provides another one.
    virtual HRESULT HandsOffStorage() = 0;

    virtual HRESULT GetPicture(DrawAspect aspect, ItemPicture* out) = 0;
    // Executes a verb. 0 is the action of a double click; the object's class defines the others.
    virtual HRESULT DoVerb(LONG verb) = 0;
    // Returns S_OK if the object is up to date, S_FALSE if it isn't, or an error if this is unknown.
    virtual HRESULT IsUpToDate() = 0;
    // Sets the site that is notified of changes. Null ends the connection.
    virtual HRESULT Advise(IObjectSite* site) = 0;
    // Closes the object. Unsaved changes are lost.
    virtual HRESULT Close() = 0;
};

// Finds the class of a file by its contents or its extension. Leaves `classId` unchanged if neither names a
// class.
HRESULT classOfFile(TextView path, CLSID& classId);

}  // namespace varnock
