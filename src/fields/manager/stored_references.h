// How records refer to fields: by the field's kind, and by its index among the report's saved fields of that
// kind.
//
//     void MyField::fields(RecordFields& record) {
//         StoredFieldReference used(used_.get());
//         used.fields(record);
//         if (record.loading()) pending.add(used);
//     }
//     ErrorNumber MyField::load(TslvStream& stream) {
//         ...
//         return owner()->resolveReferences(*this, pending);  // calls `resolveFieldReferences`
//     }
#pragma once

#include <vector>

#include "fields/value_types.h"
#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class CArchive;
class CZFileBase;
class RDFieldDefinition;
class RDFieldManagerBase;
class RecordFields;

struct StoredFieldReference {
    static constexpr WORD noIndex = 0xFFFF;

    StoredFieldReference() = default;
    explicit StoredFieldReference(const RDFieldDefinition* field);

    void fields(RecordFields& record);
    // Finds the field; null if the reference is empty. Fails with wrongVersion if there is no such field.
    ErrorNumber resolve(const RDFieldManagerBase& manager, RDFieldDefinition*& field) const;

    // Not used to find the field, but useful to readers of the file.
    CString name;
    FieldKind kind = FieldKind::database;
    WORD index = noIndex;
};

// Write and read a reference without the field's name, for files that don't consist of records. Writing fails
// for a field that has no index in its manager.
ErrorNumber writeFieldReferenceToArchive(CArchive& archive, const RDFieldDefinition* field);
ErrorNumber readFieldReferenceFromArchive(CArchive& archive, const RDFieldManagerBase& manager,
                                          RDFieldDefinition*& field);
ErrorNumber writeFieldReferenceToRawStream(CZFileBase& stream, const RDFieldDefinition* field);
ErrorNumber readFieldReferenceFromRawStream(CZFileBase& stream, const RDFieldManagerBase& manager,
                                            RDFieldDefinition*& field);

// The references that a field has read from its record, in the record's order. They are resolved when all
// fields are loaded.
class PendingFieldReferences {
public:
    void add(StoredFieldReference reference) { references_.push_back(std::move(reference)); }
    std::size_t size() const noexcept { return references_.size(); }
    const StoredFieldReference& operator[](std::size_t index) const noexcept { return references_[index]; }
    // Reads or writes a 16-bit count and the references.
    void fields(RecordFields& record);
    auto begin() const noexcept { return references_.begin(); }
    auto end() const noexcept { return references_.end(); }

private:
    std::vector<StoredFieldReference> references_;
};

}  // namespace varnock
