#include "model/areas/place_codes.h"

#include "foundation/archives/archive_fields.h"

namespace varnock {

void AreaKindCode::fields(RecordFields& record) {
    record.packed15(kind);
    record.int16(groupNumber);
}

void AreaKindCode::readArchive(ArchiveFields& fields) {
    fields.version();
    fields.int16(kind);
    fields.int16(groupNumber);
}

void AreaCode::fields(RecordFields& record) {
    record.record(areaKindCodeRecord, [this](RecordFields& inner) { AreaKindCode::fields(inner); });
    record.int16(isHeader);
}

void AreaCode::readArchive(ArchiveFields& fields) {
    fields.version();
    AreaKindCode::readArchive(fields);
    fields.int16(isHeader);
}

void SectionCode::fields(RecordFields& record) {
    record.record(areaCodeRecord, [this](RecordFields& inner) { AreaCode::fields(inner); });
    record.int16(sectionIndex);
}

void SectionCode::readArchive(ArchiveFields& fields) {
    fields.version();
    AreaCode::readArchive(fields);
    fields.int16(sectionIndex);
}

}  // namespace varnock
