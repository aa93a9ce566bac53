// How records refer to fields: by kind and place, since the fields of a report lie in their order in the
// file.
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
    // No field and no error when the reference was empty; wrongVersion when nothing stands there.
    ErrorNumber resolve(const RDFieldManagerBase& manager, RDFieldDefinition*& field) const;

    // For readers of the file; nobody looks it up.
    CString name;
    FieldKind kind = FieldKind::database;
    WORD index = noIndex;
};

// References without a name, outside of records. A field that has no place in its manager can't be written.
ErrorNumber writeFieldReferenceToArchive(CArchive& archive, const RDFieldDefinition* field);
ErrorNumber readFieldReferenceFromArchive(CArchive& archive, const RDFieldManagerBase& manager,
                                          RDFieldDefinition*& field);
ErrorNumber writeFieldReferenceToRawStream(CZFileBase& stream, const RDFieldDefinition* field);
ErrorNumber readFieldReferenceFromRawStream(CZFileBase& stream, const RDFieldManagerBase& manager,
                                            RDFieldDefinition*& field);

// What one field refers to, in the order of its record, until all fields are there.
class PendingFieldReferences {
public:
    void add(StoredFieldReference reference) { references_.push_back(std::move(reference)); }
    std::size_t size() const noexcept { return references_.size(); }
    const StoredFieldReference& operator[](std::size_t index) const noexcept { return references_[index]; }
    // A 16-bit count and the references.
    void fields(RecordFields& record);
    auto begin() const noexcept { return references_.begin(); }
    auto end() const noexcept { return references_.end(); }

private:
    std::vector<StoredFieldReference> references_;
};

}  // namespace varnock
