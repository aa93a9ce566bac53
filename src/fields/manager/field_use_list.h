// A list that keeps each of its fields in use.
#pragma once

#include <deque>

#include "fields/definitions/field_reference.h"

namespace varnock {

// A field that is in the list twice has two uses.
class RDFieldUseList {
public:
    std::size_t size() const noexcept { return references_.size(); }
    // Returns null if the field was deleted.
    RDFieldDefinition* getAt(std::size_t index) const noexcept { return references_[index].get(); }
    void setAt(RDFieldDefinition& field, std::size_t index) { references_[index].set(&field); }
    void add(RDFieldDefinition& field) { references_.emplace_back(&field); }
    void copyFrom(const RDFieldUseList& other) { references_ = other.references_; }
    void clear() { references_.clear(); }

private:
    // A deque, because fields store the addresses of their references.
    std::deque<FieldReference> references_;
};

}  // namespace varnock
