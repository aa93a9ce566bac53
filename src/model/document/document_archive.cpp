// Loads report documents of the oldest form, whose contents are an archive.
#include "formula/environment/report_formula_interface.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/errors/error_chain.h"
#include "foundation/logs/diagnostics_log.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

// Archives with schemas from 0x0500 to 0x0502 can be read; serializeDocument() refuses others.
constexpr WORD firstSchema = 0x0500;
constexpr WORD newestSchema = 0x0502;
// Marks contents that consist of chunks, the form before there were archives.
constexpr WORD chunkedSchema = 0x1000;
constexpr ReportVersion newestVersion{5, 1, 0};

constexpr ErrorNumber olderReport{29825};
constexpr ErrorNumber invalidSchema{29831};
constexpr ErrorNumber invalidVersion{29832};

// The schemas of the additional archives that a file may contain. Those in `laterSideArchives` occur only
// since version 5.0b.
constexpr WORD hostMembers = 0x0610;
constexpr WORD sideArchives[] = {0x050A, 0x050B, hostMembers};
constexpr WORD laterSideArchives[] = {0x0502, 0x050C, 0x0601};
constexpr ReportVersion firstWithMore{5, 0, 'b'};

void guidFields(ArchiveFields& fields, GUID& id) {
    fields.int32(id.Data1);
    fields.int16(id.Data2);
    fields.int16(id.Data3);
    for (BYTE& byte : id.Data4) fields.int8(byte);
}

}  // namespace

// Tells whether a side archive with this schema may occur in the document: 0x050A is accepted for
// each version, 0x0601 depends on `version`, and a schema in neither list is left to the base
// class.
bool RDReportDocument::acceptsSchema(WORD sideArchive) const {
    if (std::ranges::find(sideArchives, sideArchive) != std::end(sideArchives)) return true;
    if (std::ranges::find(laterSideArchives, sideArchive) != std::end(laterSideArchives))
        return version >= firstWithMore;
    return CZDoc::acceptsSchema(sideArchive);
}

void RDReportDocument::readArchive(std::unique_ptr<CZFileBase> file, bool discardSavedData) {
    // loadContents() has already looked at the first bytes to recognize the form, so reading must
    // start over.
    orThrow(file->seekToBegin());
    // The archive uses `*file`, which stays alive long enough because parameters outlive the
    // method's local variables.
    CZObjectArchive archive(*file, CArchive::Mode::load, this);
    archive.m_pDocument = this;
    // Turns exceptions into an error number, so that the orphans are taken over after a failure
    // too, before the error is thrown again.
    const ErrorNumber error = guarded([&] { return serializeDocument(archive, discardSavedData); });
    // Keeps the objects without an owner, because the report may still use them.
    ownedObjects_ = archive.takeOrphans();
    orThrow(error);
    archive.close();
}

ErrorNumber RDReportDocument::serializeDocument(CArchive& archive, bool discardSavedData) {
    DiagnosticsEvent event(u"Serialize report document");
    ArchiveFields fields(archive);
    WORD schema = 0;
    fields.int16(schema);
    // Checked before `schema` is judged, so that a failed read isn't reported as an invalid
    // schema.
    if (fields.error()) return fields.error();
    event.logInt(u"Document schema", schema);
    // Must come before the check of the range: 0x1000 lies above 0x0502 and would otherwise be
    // reported as invalid instead of older.
    if (schema == chunkedSchema) return setError(olderReport);
    if (schema < firstSchema || schema > newestSchema) return setError(invalidSchema);
    version = {0, 0, 0};
    fields.int16(version.major);
    fields.int16(version.minor);
    if (fields.error()) return fields.error();
    // Compares with 5.1, so 5.1 is accepted and 5.2 is refused.
    if (version > newestVersion) return setError(invalidVersion);
    version = {5, 0, 0};
    fields.side(hostMembers, [this](ArchiveFields& more) {
        guidFields(more, dynamicType.libraryId);
        guidFields(more, dynamicType.interfaceId);
        more.int32(dynamicType.cookie);
        more.int32(dynamicType.nextMemberId);
    });

    // Removes the definition and the formulas of earlier contents, so that the checks below judge
    // only what this archive delivers.
    setReportDefinition(nullptr);
    fields.string(reportName);
    std::int16_t headerValue = 0;
    fields.int16(headerValue);
    headerValue_ = headerValue;
    // Only schema 0x0502 has 16 more bits here; skipping them in older archives would shift all
    // fields that follow.
    if (schema == newestSchema) fields.skip16();
    fields.object(definition_);
    // An archive can hold a null object without a read error, but the code below uses the
    // definition without checking it.
    if (!definition_) fields.fail(errors::invalidRecord);
    fields.int32(printDate_);
    fields.int32(printTime_);
    fields.int16(printDateSet_);
    fields.object(formulas_);
    // The formulas must refer to the definition that was just read, or they would work on an
    // object that this document doesn't own.
    if (formulas_ && formulas_->report() != definition_.get()) fields.fail(errors::invalidRecord);
    // An archive may lack the formulas. The new interface is made only without an error, because
    // it needs a definition.
    if (!fields.error() && !formulas_) fields.fail(createFormulaInterface());
    if (fields.error()) return fields.error();
    finishStructure();

    if (ErrorNumber error = serializeArchive(archive, discardSavedData)) return error;
    shareErrorSetting();
    WORD saveOptions = 0;
    bool hasSavedData = false;
    fields.int16(saveOptions);
    fields.int16(hasSavedData);
    if (fields.error()) return fields.error();
    // Saved data is dropped if the caller wants that, or if there is some and keepsSavedData()
    // refuses it.
    const bool discards = discardSavedData || (hasSavedData && !keepsSavedData());
    bool usable = false;
    if (hasSavedData) {
        if (ErrorNumber error = discards ? destroyOldSavedDataStreams(archive, schema)
                                         : loadArchivedData(archive, schema, usable)) {
            return error;
        }
        // `usable` is still false if the data was discarded above or if loading left it so; both
        // cases clear what remains of the data.
        if (!usable) discardAllSavedData();
    }
    // Bit 1 stands for saving data and bit 0 for saving summaries: 3 switches both on, 2 only the
    // data. Discarding switches both off.
    return finishLoading(saveOptions & 2 && !discards, saveOptions & 1 && !discards, usable);
}

}  // namespace varnock
