/*
 * Keeps each reference in a doubly linked list that starts in its field, so that the field's
 * destructor can find and empty the references that are left.
 */
#include "fields/definitions/field_definition.h"

namespace varnock {

void FieldReference::claim() const {
    if (claim_ == FieldClaim::use) field_->addUse();
    if (claim_ == FieldClaim::hold) field_->hold();
}

void FieldReference::giveBack(RDFieldDefinition& field) const {
    if (claim_ == FieldClaim::use) field.releaseUse();
    if (claim_ == FieldClaim::hold) field.unhold();
}

void FieldReference::set(RDFieldDefinition* field) {
    if (field == field_) return;
    RDFieldDefinition* old = field_;
    // A reference without a predecessor is the head of the list, so the field's own pointer has to
    // move on to the next one.
    if (old) {
        (previous_ ? previous_->next_ : old->references_) = next_;
        if (next_) next_->previous_ = previous_;
        next_ = previous_ = nullptr;
    }
    field_ = field;
    if (field) {
        next_ = field->references_;
        if (next_) next_->previous_ = this;
        field->references_ = this;
        claim();
        if (dependant_) field->addDependant(dependant_);
    }
    // Releases the old field last, because this may delete it.
    if (old) {
        if (dependant_) old->removeDependant(dependant_);
        giveBack(*old);
    }
}

}  // namespace varnock
