/*
 * Stores a reference to one field in a report's stream and finds the field again through the field
 * manager on loading. It also passes the deletion of that field on to its own dependants, after
 * letting go of the field.
 */
#include "model/report/bursting_field.h"

#include "fields/manager/stored_references.h"
#include "foundation/records/record_fields.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDBurstingField, CZObjectWithDependencies)

namespace {

constexpr RecordKind burstingRecord{.tag = 332, .version = 0x0701, .width = LengthWidth::one};

}  // namespace

bool RDBurstingField::isEqual(const CZObject& other) const {
    const auto* bursting = objectCast<RDBurstingField>(&other);
    return this == &other || (bursting && bursting->getField() == getField());
}

void RDBurstingField::update(CZObject* sender, DWORD hint1, WordParam) {
    // Reacts to its own field only, and to no other hint.
    if (sender != field_.get() || hint1 != hint::deleted) return;
    setField(nullptr);
    // Must stay the last step: a dependant such as `KeyFields` deletes this object when it gets
    // the hint.
    notifyDependants(hint::deleted);
}

ErrorNumber RDBurstingField::save(TslvStream& stream) const {
    return saveRecord(stream, burstingRecord,
                      [&](RecordFields& record) { StoredFieldReference(field_.get()).fields(record); });
}

ErrorNumber RDBurstingField::load(TslvStream& stream, const RDFieldManagerBase& fields) {
    StoredFieldReference reference;
    RDFieldDefinition* field = nullptr;
    if (ErrorNumber error = loadRecord(stream, burstingRecord, reference)) return error;
    if (ErrorNumber error = reference.resolve(fields, field)) return error;
    // Reached only if both reading and resolving succeeded, so a failed load keeps the previous
    // field.
    setField(field);
    return errors::none;
}

}  // namespace varnock
