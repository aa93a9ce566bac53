// The fields that the oldest files' archives refer to.
#pragma once

#include "foundation/archives/archive_fields.h"

namespace varnock {

class RDFieldDefinition;
class RDFieldManager;

// Those of the report that the archive belongs to; none when it belongs to none.
RDFieldManager* fieldManagerOf(const CArchive& archive);
// None for an empty reference and after an error.
RDFieldDefinition* readArchivedField(ArchiveFields& fields);
// What stands before an object that may be missing: answers its kind, or 0 when there is no object.
WORD readArchivedKind(ArchiveFields& fields);

// An object that may be missing, of a class that is the only kind there.
template <class T>
ErrorNumber readArchivedObject(CArchive& archive, std::unique_ptr<T>& object) {
    object.reset();
    ArchiveFields fields(archive);
    const WORD kind = readArchivedKind(fields);
    if (fields.error() || kind == 0) return fields.error();
    if (kind != 1) return errors::invalidRecord;
    auto read = std::make_unique<T>();
    if (ErrorNumber error = read->loadArchive(archive)) return error;
    object = std::move(read);
    return errors::none;
}

}  // namespace varnock
