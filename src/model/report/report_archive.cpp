// Reads the oldest report files, whose definition is an archive and whose database has a stream of its own.
#include "fields/report/olap_cubes.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/errors/error_chain.h"
#include "foundation/records/chunk_file.h"
#include "model/areas/ruler.h"
#include "model/grids/grid_object.h"
#include "model/groups/sort_field.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

constexpr TextView databaseStream = u"Database (TLV)";
// Files from this version on list their cross-tabs; those from the next constant on also hold OLAP
// cubes and a list of OLAP grids.
constexpr WORD withCrossTabs = 0x0501;
constexpr WORD withOlapGrids = 0x0502;
constexpr WORD newestVersion = 0x0503;

ErrorNumber readDatabase(RDReportDocument& document, ReportDatabase& database,
                         ReportDatabaseSettings& settings) {
    // The database is in a stream beside the archive, so a document without a root storage can't
    // be read.
    if (!document.rootStorage()) return setError(errors::fileNotFound);
    ChunkFilePtr file;
    if (ErrorNumber error = openChunkFile(*document.rootStorage(), databaseStream, file)) return error;
    return database.loadFromChunkFile(*file, settings);
}

}  // namespace

// An empty object in some of the oldest files. The class exists only because an archive must know all its
// classes.
class RDPaigeManager final : public CZObject {
    VARNOCK_RUNTIME_CLASS(RDPaigeManager)

    ErrorNumber loadArchive(CArchive& archive) override {
        ArchiveFields fields(archive);
        // Reads past the content without keeping it, so that the archive stands at the next object
        // afterwards.
        fields.version();
        fields.skipObject();
        return fields.error();
    }
};
VARNOCK_STORED_CLASS_RECORD(RDPaigeManager, CZObject)

ErrorNumber RDReportDefinition::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, CZObject::loadArchive(archive));
    const WORD version = fields.version(newestVersion);
    if (fields.error()) return fields.error();
    // The archive must belong to a report document, because the database comes from that document
    // and not from the archive. The cast gives null for any other owner.
    document_ = dynamic_cast<RDReportDocument*>(ownerDocument(archive));
    if (!document_) return setError(errors::notSupported);
    database_ = document_->createDatabase();
    if (!database_) return setError(errors::notSupported);
    // Fills the database from its own stream before the field manager is read from the archive.
    if (ErrorNumber error = readDatabase(*document_, *database_, databaseSettings)) return error;
    takeOlderSettings();

    fields.int16(reportKind);
    // Only notes the error; reading goes on until the next test of `fields.error()`, which ends
    // the load.
    if (reportKind < ReportKind::columnar || reportKind > ReportKind::multiColumn)
        fields.fail(errors::invalidRecord);
    fields.int16(sourceKind);
    fields.int16(reportFormatStyle);
    fields.part(detailColumnLayout);
    fields.skipObject();  // the printer of another computer
    std::unique_ptr<FontCache> fonts;
    fields.object(fonts);
    page_.setInitialPrinter(nullptr, std::move(fonts));
    fields.skipObject();
    if (version >= withOlapGrids) fields.object(olapCubes_);
    // Files older than 0x0502 have no cubes. An empty manager takes their place, so that the
    // pointer isn't null after loading.
    if (!olapCubes_) olapCubes_ = std::make_unique<RDOLAPCubeManager>();

    fields.object(fieldManager_);
    // The formulas below are read only if the field manager exists and belongs to this report.
    if (!fieldManager_ || fieldManager_->getReport() != this) fields.fail(errors::invalidRecord);
    if (fields.error()) return fields.error();
    const auto readFormula = [&](OwnFormula& formula, FormulaKind kind) {
        std::unique_ptr<RDFormulaFieldDefinition> read;
        fields.object(read);
        // Hands over the formula only if nothing has failed so far; otherwise `read` deletes it.
        if (!fields.error()) setLoadedFormula(formula, std::move(read), kind);
    };
    readFormula(recordSelection_, FormulaKind::recordSelection);
    readFormula(groupSelection_, FormulaKind::groupSelection);
    fields.skipObject();
    fields.skipObject();
    // These three formulas aren't taken from the archive but are made anew.
    recordSearch_.set(makeFormula(FormulaKind::recordSearch));
    groupSearch_.set(makeFormula(FormulaKind::groupSearch));
    additionalSelection_.set(makeFormula(FormulaKind::additionalSelection));

    page_.archiveMargins(fields);
    recordSort_.archiveFields(fields);
    groupSort_.archiveFields(fields);
    fields.objects(areaPairs_);
    // Removes null entries before the areas are checked, because loops over the pairs use each
    // pointer without a test.
    std::erase(areaPairs_, nullptr);
    fields.object(horizontalRuler_);
    fields.completeParts();
    // Checks the areas only if nothing failed before, which keeps the first error.
    if (!fields.error() && !hasSoundAreas()) fields.fail(errors::invalidRecord);
    // Skips the list of sections, which follows from the areas, and a list that isn't used.
    CZTypedPtrArray<RDSection> sections;
    fields.references(sections);
    std::vector<std::unique_ptr<CZObject>> unused;
    fields.objects(unused);
    // The section list is rebuilt only from areas that were read completely.
    if (fields.error()) return fields.error();
    rebuildSectionList();
    compareStringsAsDatabase();
    // Adds the grids that the file lists. `add` ignores those that were added when their sections were read.
    for (const WORD firstWithList : {withCrossTabs, withOlapGrids}) {
        CZTypedPtrArray<RDGridObject> grids;
        // The list stays empty if the file is too old to have it. Version 0x0501 reads one list in
        // the first pass and nothing in the second; version 0x0502 reads both.
        if (version >= firstWithList) fields.references(grids);
        for (RDGridObject* grid : grids) {
            if (grid) grids_.add(*grid);
        }
    }
    if (fields.error()) return fields.error();

    // Lists the objects first, because `finishReading` may move a chart to another section.
    std::vector<RDReportObject*> chartsAndMaps;
    forEachObject([&](RDReportObject& object) {
        if (object.isAnalysisObject()) chartsAndMaps.push_back(&object);
    });
    // Goes through the separate list, so a chart that changes its section can't disturb the walk
    // over the objects.
    for (RDReportObject* object : chartsAndMaps) {
        if (ErrorNumber error = object->finishReading()) return error;
    }
    databaseNeedsVerify = true;
    if (ErrorNumber error = grids_.initOlapGroups()) return error;
    if (ErrorNumber error = walkObjects([](RDReportObject& object) {
            // An object settles only after its own reading has finished without error. The first
            // failure becomes the result of the load.
            const ErrorNumber failed = object.finishReadingArchive();
            return failed ? failed : object.settle();
        }))
        return error;
    // Comes last, when the objects are in their final sections, because asking for names creates
    // the missing ones.
    registerSectionNames();
    return errors::none;
}

}  // namespace varnock
