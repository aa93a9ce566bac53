// A field whose values index a report's saved data, so that each reader gets only a part of the data.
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
    // Returns 8, the size of a date with time, for a date-time field; otherwise 0.
    LONG getPrecision() const { return field_ && field_->valueType() == ValueType::dateTime ? 8 : 0; }

    bool isEqual(const CZObject& other) const override;
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream, const RDFieldManagerBase& fields);

private:
    FieldReference field_{FieldClaim::use, this};
};

}  // namespace varnock
