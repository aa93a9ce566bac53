// The parts that the records of all kinds of fields share.
#pragma once

#include <algorithm>

#include "fields/definitions/field_collector.h"
#include "fields/manager/field_manager_base.h"
#include "fields/manager/stored_references.h"
#include "foundation/records/record_fields.h"

namespace varnock {

// The part that all fields have in common. The record of each kind of field begins with it.
inline constexpr RecordKind rootRecordKind{.tag = 113};
inline void rootRecord(RecordFields& record, RDFieldDefinition& field) {
    record.record(rootRecordKind, [&](RecordFields& inner) { field.RDFieldDefinition::fields(inner); });
}

// Passes a loaded field's references to its `resolveFieldReferences`, at once or when all fields are loaded.
inline void handOverReferences(RecordFields& record, RDFieldDefinition& field,
                               PendingFieldReferences references) {
    if (!record.loading() || record.error() || !field.owner()) return;
    record.fail(field.owner()->resolveReferences(field, std::move(references)));
}

// Writes a reference to another field, or reads one into `references`.
inline void fieldReference(RecordFields& record, const RDFieldDefinition* field,
                           PendingFieldReferences& references) {
    StoredFieldReference reference(field);
    reference.fields(record);
    if (record.loading()) references.add(std::move(reference));
}

// Finds the field of a reference. Fails if `user` would depend on itself, as in a damaged file.
inline ErrorNumber resolveOperand(const StoredFieldReference& reference, const RDFieldDefinition& user,
                                  RDFieldDefinition*& field) {
    if (ErrorNumber error = reference.resolve(*user.owner(), field)) return error;
    if (!field) return errors::none;
    FieldCollector needed(FieldCollector::Choice::all, true);
    field->collectFields(needed);
    return std::ranges::find(needed.fields(), &user) == needed.fields().end() ? errors::none
                                                                              : errors::wrongVersion;
}

// Writes the description of a field for saved data: the part that all fields share, then what `own` writes.
// Without `own`, writes whether the field is in use.
template <class Own>
ErrorNumber saveDescription(TslvStream& stream, WORD tag, const RDFieldDefinition& field, Own&& own) {
    return saveRecord(stream, {.tag = tag, .version = 0x0550}, [&](RecordFields& record) {
        record.custom([](TslvStream&) { return errors::notSupported; },
                      [&](TslvStream& inner) { return field.RDFieldDefinition::writeDescription(inner); });
        own(record);
    });
}
inline ErrorNumber saveDescription(TslvStream& stream, WORD tag, const RDFieldDefinition& field) {
    return saveDescription(stream, tag, field, [&](RecordFields& record) {
        bool inUse = field.useCount() > 0;
        record.int8(inUse);
    });
}

}  // namespace varnock
