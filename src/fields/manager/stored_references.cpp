/*
 * Stores references to fields as kind and index, and finds the fields again through a manager.
 * `writeWords` and `readWords` define one sequence of 16-bit values, which archives and raw
 * streams share by passing their own transfer function. Records use `StoredFieldReference::fields`
 * instead, which also stores the name.
 */
#include "fields/manager/stored_references.h"

#include "fields/definitions/field_definition.h"
#include "fields/manager/field_manager_base.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/file_base.h"
#include "foundation/records/record_fields.h"
#include "platform/objects/archive.h"

namespace varnock {

namespace {

constexpr ErrorNumber badReference{28971};

// Write and read a reference as 16-bit values: whether it is empty, the field's kind and its index. `write`
// and `read` transfer one value per call.
template <class Write>
ErrorNumber writeWords(const RDFieldDefinition* field, Write&& write) {
    const StoredFieldReference stored(field);
    ErrorNumber error;
    // Fails before the first value is written, so a field without an index leaves no partial
    // reference behind.
    if (field && stored.index == StoredFieldReference::noIndex) error = errors::wrongVersion;
    // An empty reference is the single value 1. Any other is 0, the kind and the index, so readers
    // must check the first value before they go on.
    if (!error) error = write(WORD{field == nullptr});
    if (!error && field) error = write(static_cast<WORD>(stored.kind));
    if (!error && field) error = write(stored.index);
    return error ? setError(badReference, error) : errors::none;
}

template <class Read>
ErrorNumber readWords(const RDFieldManagerBase& manager, RDFieldDefinition*& field, Read&& read) {
    // Clears the result first, so that the caller gets null if reading fails.
    field = nullptr;
    StoredFieldReference stored;
    WORD isEmpty = 0;
    WORD kind = 0;
    ErrorNumber error = read(isEmpty);
    if (!error && !isEmpty) error = read(kind);
    if (!error && !isEmpty) error = read(stored.index);
    stored.kind = static_cast<FieldKind>(kind);
    // For an empty reference, `index` still has its initial value, which must be `noIndex` for
    // `resolve` to return no field without an error.
    if (!error) error = stored.resolve(manager, field);
    return error ? setError(badReference, error) : errors::none;
}

}  // namespace

StoredFieldReference::StoredFieldReference(const RDFieldDefinition* field) {
    if (!field) return;
    name = field->getName();
    kind = field->getKind();
    // The index is the one at this moment, so it finds the same field only while the manager's
    // order stays the same.
    if (field->owner()) index = field->owner()->getFieldIndex(*field);
}

void StoredFieldReference::fields(RecordFields& record) {
    // The order of these calls is the order of the values in the record.
    record.string(name);
    record.packed15(kind);
    record.int16(index);
}

ErrorNumber StoredFieldReference::resolve(const RDFieldManagerBase& manager,
                                          RDFieldDefinition*& field) const {
    // `noIndex` means no field and is a success, but an index for which the manager has no field
    // is an error.
    field = index == noIndex ? nullptr : manager.getFieldByKindAndIndex(kind, index);
    return field || index == noIndex ? errors::none : errors::wrongVersion;
}

ErrorNumber writeFieldReferenceToArchive(CArchive& archive, const RDFieldDefinition* field) {
    // `guarded` gives the outcome as an error number, which lets `writeWords` stop before the next
    // value.
    return writeWords(field, [&](WORD value) { return guarded([&] { archive.writeValue(value); }); });
}

ErrorNumber readFieldReferenceFromArchive(CArchive& archive, const RDFieldManagerBase& manager,
                                          RDFieldDefinition*& field) {
    return readWords(manager, field,
                     [&](WORD& value) { return guarded([&] { value = archive.readValue<WORD>(); }); });
}

ErrorNumber writeFieldReferenceToRawStream(CZFileBase& stream, const RDFieldDefinition* field) {
    return writeWords(field, [&](WORD value) { return stream.write(&value, sizeof value); });
}

ErrorNumber readFieldReferenceFromRawStream(CZFileBase& stream, const RDFieldManagerBase& manager,
                                            RDFieldDefinition*& field) {
    return readWords(manager, field, [&](WORD& value) {
        std::uint32_t done = 0;
        const ErrorNumber error = stream.read(&value, sizeof value, done);
        // A read that ends after 1 of the 2 bytes reports no error of its own, so the count is
        // checked too.
        return error || done == sizeof value ? error : errors::endOfFile;
    });
}

void PendingFieldReferences::fields(RecordFields& record) {
    record.list16(references_, [&record](StoredFieldReference& reference) { reference.fields(record); });
}

}  // namespace varnock
