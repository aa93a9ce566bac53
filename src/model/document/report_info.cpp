/*
 * Summarizes which function libraries and which charts, maps and grids a report uses, and keeps
 * the summary in a stream of its own. Gathering walks a document and its subreports and adds
 * everything to one summary, which is then written as tagged records between a start and an end
 * mark. Reading takes back only the libraries. Both directions share one description of the
 * library record, so that their layouts stay the same.
 */
#include "model/document/report_info.h"

#include "formula/environment/formula_interface.h"
#include "foundation/errors/error_chain.h"
#include "foundation/records/record_fields.h"
#include "model/areas/section.h"
#include "model/document/report_document.h"
#include "model/objects/report_object.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

constexpr TextView reportInfoName = u"ReportInfo";
constexpr WORD reportInfoVersion = 0x0800;
constexpr RecordKind reportInfoStart{.tag = 0, .version = reportInfoVersion, .width = LengthWidth::none};
constexpr RecordKind reportInfoEnd{.tag = 1, .version = reportInfoVersion, .width = LengthWidth::none};
constexpr RecordKind librariesRecord{
    .tag = 4, .version = reportInfoVersion, .width = LengthWidth::four, .stopTag = 1};
constexpr WORD firstFlagTag = 5;

// Loads or saves, depending on `record`. The names of all libraries come first, then the functions
// of each in the same order, so the second loop depends on the entries that the first list has
// created.
void libraryFields(RecordFields& record, std::vector<UFUsedFunctionsInUFL>& libraries) {
    record.list16(libraries, [&](UFUsedFunctionsInUFL& used) { record.string(used.library); });
    record.whileBytesRemain();
    // Ignores the libraries in older files, which don't list the functions: the list only serves to find the
    // library of a missing function.
    if (record.loading() && !record.more()) libraries.clear();
    for (UFUsedFunctionsInUFL& used : libraries)
        record.list32(used.functions, [&](CString& name) { record.string(name); });
}

}  // namespace

ErrorNumber ReportInfoSummary::gatherReportInfo(const RDReportDocument& document) {
    // Without a definition the document adds nothing, and its subreports aren't visited either.
    if (!document.reportDefinition()) return errors::none;
    for (const RDSection* section : document.reportDefinition()->sections()) {
        for (const auto& object : section->objects()) {
            const ReportObjectRecord kind = object->kind().record;
            // Keeps a flag that is already set, because the subreports add to the same summary:
            // one without charts must not undo what its main report has found.
            hasCharts = hasCharts || kind == ReportObjectRecord::chart;
            hasMaps = hasMaps || kind == ReportObjectRecord::map;
            hasCrossTabs = hasCrossTabs || kind == ReportObjectRecord::crossTab;
            hasOlapGrids = hasOlapGrids || kind == ReportObjectRecord::olapGrid ||
                           kind == ReportObjectRecord::olapGrid2 || kind == ReportObjectRecord::olapGrid3;
        }
    }
    const FLFormulaInterface* formulas = document.getFormulaInterface();
    if (formulas && formulas->userFunctions()) {
        bool anyInUse = false;
        if (ErrorNumber error = formulas->userFunctions()->getUsedLibraries(libraries, anyInUse))
            return error;
    }
    for (const CZDoc* subreport : document.subdocuments()) {
        if (ErrorNumber error = gatherReportInfo(static_cast<const RDReportDocument&>(*subreport)))
            return error;
    }
    return errors::none;
}

ErrorNumber ReportInfoSummary::write(IStorage& storage) const {
    auto file = std::make_unique<CZOleStreamFile>();
    if (ErrorNumber error = file->createStream(storage, reportInfoName,
                                               stgm::create | stgm::readWrite | stgm::shareExclusive))
        return error;
    TslvStream stream(std::move(file), reportInfoVersion);
    // `libraryFields` can also load and so needs a list that it may change, which this const
    // method can't offer.
    std::vector<UFUsedFunctionsInUFL> written = libraries;
    const ErrorNumber error = saveFields(stream, [&](RecordFields& record) {
        record.mark(reportInfoStart);
        record.record(librariesRecord, [&](RecordFields& inner) { libraryFields(inner, written); });
        WORD tag = firstFlagTag;
        // The position decides the tag: charts get 5, maps 6, cross-tabs 7 and OLAP grids 8.
        // Another order would change the format.
        for (const bool flag : {hasCharts, hasMaps, hasCrossTabs, hasOlapGrids}) {
            record.record({.tag = tag++, .version = reportInfoVersion, .width = LengthWidth::one},
                          [flag](RecordFields& inner) { inner.spare16(flag); });
        }
        record.mark(reportInfoEnd);
    });
    return error ? error : stream.flush();
}

std::vector<UFUsedFunctionsInUFL> ReportInfoSummary::readLibraries(IStorage& storage) {
    std::vector<UFUsedFunctionsInUFL> libraries;
    auto file = std::make_unique<CZOleStreamFile>();
    ErrorNumber error = file->openStream(storage, reportInfoName, stgm::read | stgm::shareExclusive);
    if (!error) {
        TslvStream stream(std::move(file), reportInfoVersion);
        error = loadRecord(stream, librariesRecord,
                           [&](RecordFields& record) { libraryFields(record, libraries); });
    }
    // After a failure, a partly read list is dropped and the error is cleared, since the caller
    // only sees an empty list.
    if (!error) return libraries;
    clearCurrentError();
    return {};
}

}  // namespace varnock
