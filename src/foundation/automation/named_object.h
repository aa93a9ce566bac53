// Model objects with a name that no other object of their document has.
#pragma once

#include "foundation/automation/object_proxy.h"

namespace varnock {

class RecordFields;

class CZNamedObjectWithProxy : public CZObjectWithProxy {
    VARNOCK_RUNTIME_CLASS(CZNamedObjectWithProxy)

    CZNamedObjectWithProxy() = default;
    // A name belongs to one object; a copy starts without.
    CZNamedObjectWithProxy(const CZNamedObjectWithProxy& other) : CZObjectWithProxy(other) {}
    CZNamedObjectWithProxy& operator=(const CZNamedObjectWithProxy&) { return *this; }
    ~CZNamedObjectWithProxy() override;

    // Makes a name first when there is none.
    CString getName();
    // As it stands, maybe empty.
    const CString& storedName() const noexcept { return name_; }
    // Without regard to case, in the user's locale.
    bool hasName(TextView name) const;
    // False for a name that is not valid or belongs to another object.
    virtual bool setName(TextView name);
    // A letter, then letters, digits and underscores.
    static bool isValidName(TextView name);
    bool isNameFree(TextView name) const;

    // Enters the name in the registry of the document (none: the object's own); false when it is taken.
    bool attachOwner(OwnerDocument* document);
    bool detachName();
    // The object's document ends, and the object may stay.
    void forgetOwner() noexcept { owner_ = nullptr; }
    bool clearName();

    // The automation class of this kind of object; false when it has none.
    virtual bool getCoclassId(CLSID& out) const;
    virtual void writeName(CArchive& archive) const;
    virtual void readName(CArchive& archive);
    // Made names are this prefix and a number.
    virtual CString getNamePrefix() const = 0;
    // Names of one kind are numbered through; 0: each name takes the first free number.
    virtual WORD getNameKind() const = 0;

    // The number that hosts call the object by, -1 for none.
    LONG index() const noexcept { return index_; }
    void setIndex(LONG index) noexcept { index_ = index; }

    ErrorNumber loadArchive(CArchive& archive) override;
    // Name and number, for the records of the derived classes. Loading needs the document.
    void nameFields(RecordFields& record);

private:
    CString name_;
    LONG index_ = -1;
    OwnerDocument* owner_ = nullptr;
};

}  // namespace varnock
