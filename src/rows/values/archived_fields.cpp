#include "rows/values/archived_fields.h"

#include "model/report/report_definition.h"

namespace varnock {

RDFieldManager* fieldManagerOf(const CArchive& archive) {
    const auto* document = objectCast<RDReportDocument>(archive.m_pDocument);
    const RDReportDefinition* report = document ? document->reportDefinition() : nullptr;
    return report ? report->getFieldManager() : nullptr;
}

RDFieldDefinition* readArchivedField(ArchiveFields& fields) {
    RDFieldDefinition* field = nullptr;
    fields.custom([&](CArchive& archive) {
        const RDFieldManager* manager = fieldManagerOf(archive);
        return manager ? readFieldReferenceFromArchive(archive, *manager, field) : errors::notSupported;
    });
    return fields.error() ? nullptr : field;
}

WORD readArchivedKind(ArchiveFields& fields) {
    bool missing = true;
    fields.int16(missing);
    if (missing) return 0;
    WORD kind = 0;
    fields.int16(kind);
    if (kind == 0) fields.fail(errors::wrongVersion);
    return kind;
}

}  // namespace varnock
