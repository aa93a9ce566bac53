// A counted reference to a field definition. Everybody who refers to a field keeps one of these.
#pragma once

#include "foundation/objects/object_root.h"

namespace varnock {

class RDFieldDefinition;

// A use needs the field's value; a hold only keeps the field alive. An observer claims nothing.
enum class FieldClaim : BYTE { use, hold, observe };

// Takes its use or hold when set and gives it back when cleared or destroyed. When the field itself is
// deleted first, the reference becomes empty. With a dependant, that object also hears of the field's
// changes.
class FieldReference {
public:
    explicit FieldReference(FieldClaim claim = FieldClaim::use, CZObject* dependant = nullptr) noexcept
        : dependant_(dependant), claim_(claim) {}
    explicit FieldReference(RDFieldDefinition* field, FieldClaim claim = FieldClaim::use,
                            CZObject* dependant = nullptr)
        : FieldReference(claim, dependant) {
        set(field);
    }
    // A copy claims the field as well, without a dependant of its own.
    FieldReference(const FieldReference& other) : FieldReference(other.field_, other.claim_) {}
    FieldReference& operator=(const FieldReference& other) {
        set(other.field_);
        return *this;
    }
    ~FieldReference() { set(nullptr); }

    // The new field gains its claim before the old one loses its own; the same field changes nothing.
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
