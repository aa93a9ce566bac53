#include "fields/manager/field_references.h"

#include "fields/definitions/field_definition.h"
#include "fields/manager/field_manager_base.h"
#include "foundation/errors/error_chain.h"
#include "foundation/objects/archive_fields.h"
#include "foundation/records/record_fields.h"

namespace varnock {

StoredFieldReference::StoredFieldReference(const RDFieldDefinition* field) {
    if (!field) return;
    name = field->getName();
    kind = field->getKind();
    if (field->owner()) index = field->owner()->getFieldIndex(*field);
}

void StoredFieldReference::fields(RecordFields& record) {
    record.string(name);
    record.packed15(kind);
    record.int16(index);
}

ErrorNumber StoredFieldReference::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive);
    bool isEmpty = false;
    fields.int16(isEmpty);
    if (isEmpty || fields.error()) return fields.error();
    fields.int16(kind);
    fields.int16(index);
    return fields.error();
}

ErrorNumber StoredFieldReference::saveArchive(CArchive& archive, const RDFieldDefinition* field) {
    const StoredFieldReference stored(field);
    if (field && stored.index == noIndex) return errors::wrongVersion;
    return guarded([&] {
        archive.writeValue<WORD>(field == nullptr);
        if (!field) return;
        archive.writeValue(static_cast<WORD>(stored.kind));
        archive.writeValue(stored.index);
    });
}

ErrorNumber StoredFieldReference::resolve(const RDFieldManagerBase& manager,
                                          RDFieldDefinition*& field) const {
    field = index == noIndex ? nullptr : manager.getFieldByKindAndIndex(kind, index);
    return field || index == noIndex ? errors::none : errors::wrongVersion;
}

void PendingFieldReferences::fields(RecordFields& record) {
    record.list16(references_, [&record](StoredFieldReference& reference) { reference.fields(record); });
}

}  // namespace varnock
