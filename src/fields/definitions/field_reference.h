// A counted reference to a field definition, for all objects that refer to fields.
#pragma once

#include "foundation/objects/object_root.h"

namespace varnock {

class RDFieldDefinition;

// What a reference claims: a use needs the field's value, a hold only keeps the field alive, and an observer
// claims nothing.
enum class FieldClaim : BYTE { use, hold, observe };

// A reference that claims its field until it is cleared or destroyed, and becomes empty if the field is
// deleted first. `dependant`, if any, is notified of the field's changes.
class FieldReference {
public:
    explicit FieldReference(FieldClaim claim = FieldClaim::use, CZObject* dependant = nullptr) noexcept
        : dependant_(dependant), claim_(claim) {}
    explicit FieldReference(RDFieldDefinition* field, FieldClaim claim = FieldClaim::use,
                            CZObject* dependant = nullptr)
        : FieldReference(claim, dependant) {
        set(field);
    }
    // The copy has the same `FieldClaim`, but notifies no dependant.
    FieldReference(const FieldReference& other) : FieldReference(other.field_, other.claim_) {}
    FieldReference& operator=(const FieldReference& other) {
        set(other.field_);
        return *this;
    }
    ~FieldReference() { set(nullptr); }

    // Claims the new field before it releases the old one. Does nothing if they are the same.
    void set(RDFieldDefinition* field);
    RDFieldDefinition* get() const noexcept { return field_; }
    RDFieldDefinition* operator->() const noexcept { return field_; }
    explicit operator bool() const noexcept { return field_ != nullptr; }

private:
    friend class RDFieldDefinition;
    void claim() const;
    void giveBack(RDFieldDefinition& field) const;

    RDFieldDefinition* field_ = nullptr;
    FieldReference* next_ = nullptr;
    FieldReference* previous_ = nullptr;
    CZObject* dependant_;
    FieldClaim claim_;
};

}  // namespace varnock
