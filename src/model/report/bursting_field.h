// A field by whose values the saved data of a report is indexed, so that each reader gets a part of it.
#pragma once

#include "fields/definitions/field_definition.h"

namespace varnock {

// Sends its dependants `hint::deleted` as soon as its field is deleted, because it is useless without the
// field.
class RDBurstingField : public CZObjectWithDependencies {
    VARNOCK_RUNTIME_CLASS(RDBurstingField)

    explicit RDBurstingField(RDFieldDefinition* field = nullptr) { setField(field); }

    RDFieldDefinition* getField() const noexcept { return field_.get(); }
    void setField(RDFieldDefinition* field) { field_.set(field); }
    // Returns 8, the size of a date with its time, if the field has such values, otherwise 0.
    LONG getPrecision() const { return field_ && field_->valueType() == ValueType::dateTime ? 8 : 0; }

    bool isEqual(const CZObject& other) const override;
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream, const RDFieldManagerBase& fields);

private:
    FieldReference field_{FieldClaim::use, this};
};

}  // namespace varnock
