// Programs whose objects can stand in documents are modules that serve a class, like every other extension:
// the settings name the module of a class id, and the class of a kind of files under their extension.
#pragma once

#include "platform/documents/item_picture.h"

namespace varnock {

// OLE_E_STATIC: the operation needs an object with a program. MK_E_NOOBJECT: a link's source names nothing
// that can be opened.
inline constexpr HRESULT OLE_E_STATIC = makeResult(0x8004000B);
inline constexpr HRESULT MK_E_NOOBJECT = makeResult(0x800401E5);

// What an object tells about itself.
enum class ItemChange : DWORD {
    changed = 0,
    saved = 1,
    closed = 2,
    renamed = 3,
    changedState = 4,
    changedAspect = 5
};

// The place in a document where an object shows. It is told of changes on the thread that uses the object.
class IObjectSite : public IUnknown {
public:
    static constexpr IID iid{0xEB2DE9A7, 0xFD6D, 0x4344, {0x85, 0x57, 0xAE, 0xE6, 0x85, 0xE1, 0x2A, 0xCF}};

    // An object that says `closed` is saved a last time during the call and not used afterwards.
    virtual HRESULT OnChange(ItemChange change, DWORD detail) = 0;
};

class IServedObject : public IUnknown {
public:
    static constexpr IID iid{0xBD19D282, 0x0CE2, 0x4232, {0xB0, 0x22, 0x86, 0xC2, 0x0F, 0xE1, 0x40, 0x20}};

    // An object begins with one of these three. The part of a file stands after its delimiter, as in
    // "!Sheet1!R1C1"; it is empty for the whole file.
    virtual HRESULT InitNew(IStorage* storage) = 0;
    virtual HRESULT Load(IStorage* storage) = 0;
    virtual HRESULT LoadFile(TextView path, TextView part) = 0;

    // S_OK when it holds changes that its storage lacks, else S_FALSE.
    virtual HRESULT IsDirty() = 0;
    // Writes the whole object, or into its own storage at least the changes. Until SaveCompleted the object
    // writes nothing else.
    virtual HRESULT Save(IStorage* storage, BOOL isOwnStorage) = 0;
    // The object goes on in this storage, which holds what it saved last; without one, in its old storage.
    virtual HRESULT SaveCompleted(IStorage* storage) = 0;
    // Lets go of the storage until SaveCompleted gives another one.
    virtual HRESULT HandsOffStorage() = 0;

    virtual HRESULT GetPicture(DrawAspect aspect, ItemPicture* out) = 0;
    // 0 is what a double click does; the object's class numbers the others.
    virtual HRESULT DoVerb(LONG verb) = 0;
    // S_OK or S_FALSE; an error when the object can't tell at present.
    virtual HRESULT IsUpToDate() = 0;
    // None ends the connection.
    virtual HRESULT Advise(IObjectSite* site) = 0;
    // Ends the object; what it didn't save is lost.
    virtual HRESULT Close() = 0;
};

// What the file itself or its extension tells; the class stays as it is when neither does.
HRESULT classOfFile(TextView path, CLSID& classId);

}  // namespace varnock
