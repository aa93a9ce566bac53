// Reads references to fields, and objects that may be missing, from the archives of the oldest files.
#pragma once

#include "foundation/archives/archive_fields.h"

namespace varnock {

class RDFieldDefinition;
class RDFieldManager;

// Returns the field manager of the archive's report, or null if the archive has no report.
RDFieldManager* fieldManagerOf(const CArchive& archive);
// Returns null for an empty reference and after an error.
RDFieldDefinition* readArchivedField(ArchiveFields& fields);
// Reads whether an object follows, and its kind. Returns the kind, or 0 if there is no object.
WORD readArchivedKind(ArchiveFields& fields);

// Reads an object that may be missing, and whose only possible class is T.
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
