// Model objects with a name that no other object of their document has.
#pragma once

#include "foundation/automation/object_proxy.h"

namespace varnock {

class RecordFields;

class CZNamedObjectWithProxy : public CZObjectWithProxy {
    VARNOCK_RUNTIME_CLASS(CZNamedObjectWithProxy)

    CZNamedObjectWithProxy() = default;
    // Copies no name, because a name belongs to one object.
    CZNamedObjectWithProxy(const CZNamedObjectWithProxy& other) : CZObjectWithProxy(other) {}
    CZNamedObjectWithProxy& operator=(const CZNamedObjectWithProxy&) { return *this; }
    ~CZNamedObjectWithProxy() override;

    // Returns the name, and creates one first if the object has none.
    CString getName();
    // Returns the name without creating one, so it may be empty.
    const CString& storedName() const noexcept { return name_; }
    // Compares without regard to case, in the user's locale.
    bool hasName(TextView name) const;
    // Returns false if the name is invalid or belongs to another object.
    virtual bool setName(TextView name);
    // A valid name is a letter, followed by letters, digits and underscores.
    static bool isValidName(TextView name);
    bool isNameFree(TextView name) const;

    // Registers the name with `document` or, if `document` is null, with the object's own document. Returns
    // false if the name is taken.
    bool attachOwner(OwnerDocument* document);
    bool detachName();
    // Called when the document forgets all names. This object may outlive the document, so it must not
    // unregister its name there later.
    void forgetOwner() noexcept { owner_ = nullptr; }
    bool clearName();

    // Gets the id of the automation class for this kind of object. Returns false if it has none.
    virtual bool getCoclassId(CLSID& out) const;
    virtual void writeName(CArchive& archive) const;
    virtual void readName(CArchive& archive);
    // The names that `getName` creates consist of this prefix and a number.
    virtual CString getNamePrefix() const = 0;
    // Created names of one kind share a counter. With kind 0, each name gets the first free number instead.
    virtual WORD getNameKind() const = 0;

    // The id by which hosts call the object as a member of its report; -1 for none.
    LONG index() const noexcept { return index_; }
    void setIndex(LONG index) noexcept { index_ = index; }

    ErrorNumber loadArchive(CArchive& archive) override;
    // Reads or writes the name and the id in the records of derived classes. When loading, the object must
    // already have its document.
    void nameFields(RecordFields& record);

private:
    CString name_;
    LONG index_ = -1;
    OwnerDocument* owner_ = nullptr;
};

}  // namespace varnock
