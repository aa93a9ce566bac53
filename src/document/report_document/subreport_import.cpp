// Imports subreports from other report files, and imports them again if these files have changed.
#include "cubes/facts/cube_logon.h"
#include "database/definition/database_definition.h"
#include "document/report_document/link_selection.h"
#include "document/report_document/running_document.h"
#include "fields/definitions/parameter_field.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/path_text.h"
#include "model/objects/subreport_object.h"
#include "model/report/report_definition.h"
#include "platform/files/native_path.h"
#include "records/parameters/shared_object_pool.h"
#include "rows/parameters/prompting_value.h"

namespace varnock {

namespace {

// Deletes a new subdocument at the end of the scope, unless `keep` is called.
class TentativeSubreport {
public:
    explicit TentativeSubreport(CZDoc& main) : main_(main) {}
    ~TentativeSubreport() {
        if (document) main_.deleteSubdocument(document);
    }
    TentativeSubreport(const TentativeSubreport&) = delete;
    TentativeSubreport& operator=(const TentativeSubreport&) = delete;

    RunningDocument* keep() noexcept { return std::exchange(document, nullptr); }

    RunningDocument* document = nullptr;

private:
    CZDoc& main_;
};

// Completes the relative paths to the subreport's data, which would otherwise be resolved against the main
// report's folder.
ErrorNumber completePaths(const RunningDocument& subreport) {
    const CString& main = subreport.rootReport().path();
    const TextView folder = folderOfPath(subreport.path());
    // Keeps the paths relative if both files are in the same folder, so that the folder can be moved.
    if (!main.empty() && compareFileNames(folder, folderOfPath(main))) return errors::none;
    const RDReportDefinition& report = *subreport.reportDefinition();
    for (const QEObjectRef& connection : DBDatabaseDefinition::of(report)->collectConnections())
        connection.completePath(folder);
    for (const OlapCubePtr& cube : report.getOlapCubes()->cubes()) {
        if (ErrorNumber error = completeCubePath(*cube, folder)) return error;
    }
    return errors::none;
}

// Copies the values if the parameter still accepts them. Copies none if its limits have changed, if there are
// several but it only accepts one, or if it no longer accepts ranges.
void copyFittingValues(const DSPromptingVarValue& former, DSPromptingVarValue& present) {
    const std::size_t count = former.holdsRanges() ? former.getRangeCount() : former.getValueCount();
    const ParameterOptions& before = former.getParameterField()->options();
    const ParameterOptions& now = present.getParameterField()->options();
    const bool isAlike =
        static_cast<const ParameterLimits&>(before) == static_cast<const ParameterLimits&>(now);
    if (!isAlike || before.editMask != now.editMask) return;
    if (count == 0) present.setSingleValue(nullptr);
    if (count > 1 && !present.getParameterField()->allowsMultipleValues()) return;
    for (std::size_t i = 0; i < count; ++i) {
        if (former.holdsRanges()) {
            const DSPromptingVarValue::Range range = former.getRangeAt(i);
            present.addRange(range.lower, range.upper, range.flags).ignore();
        } else {
            present.addValue(former.getValueDataAt(i));
        }
    }
}

// Copies the values that were given for the old subreport's parameters to those of the new one.
void keepGivenValues(DSReportParameters& run, const RunningDocument& old, RunningDocument& fresh) {
    const DSDataSourceParameters* const given = run.findParameterSet(&old);
    if (!given) return;
    DSDataSourceParameters kept(&fresh);
    for (const auto& value : given->values()) {
        const RDPromptingVarFieldDefinition* const field = value->getParameterField();
        if (!field || !value->isGiven()) continue;
        if (RDFieldDefinition* const match = findMatchingField(*field, *fresh.reportDefinition()))
            copyFittingValues(*value, kept.valueOf(static_cast<RDPromptingVarFieldDefinition&>(*match)));
    }
    run.replaceParameterSet(kept);
}

}  // namespace

ErrorNumber RunningDocument::loadImportedSubreport(TextView path, RunningDocument*& subreport) {
    if (isSubreport() || !reportDefinition()) return setError(errors::notSupported);
    subreport = static_cast<RunningDocument*>(createSubdocument());
    if (!subreport) return setErrorWithCause(errors::memoryFull, getCurrentError());
    // Restores the options for saving data afterwards, because `openDocument` changes them for the whole
    // report. Doesn't load the subreport's saved data, because the subreport runs with other parameters.
    const bool savesData = getSaveDataWithReport();
    const bool savesSummaries = getSaveSummariesWithReport();
    const ErrorNumber error = subreport->openDocument(path, AccessMode::withoutSavedData, false);
    setSaveDataWithReport(savesData);
    setSaveSummariesWithReport(savesSummaries);
    if (error) return setError(errors::fileFailed, error);
    subreport->reportDefinition()->purgeUnusedFields();
    return errors::none;
}

ErrorNumber RunningDocument::adoptImportedSubreport(RunningDocument& subreport) {
    if (ErrorNumber error = completePaths(subreport)) return error;
    leavesOutData_ = true;
    const ErrorNumber error = subreport.moveIntoParent();
    leavesOutData_ = false;
    if (error) return setError(errors::sharingViolation, error);
    return subreport.reportDefinition()->convertPageAreaToReportArea();
}

ErrorNumber RunningDocument::importSubreport(TextView path, RunningDocument*& subreport) {
    subreport = nullptr;
    TentativeSubreport imported(*this);
    if (ErrorNumber error = loadImportedSubreport(path, imported.document)) return error;
    // Stores the whole path, because the host's current folder may differ when the file is imported again.
    RDImportSource source(wholePath(path));
    source.setFromFile(path);
    source.setDateFromDocument(*imported.document);
    if (ErrorNumber error = adoptImportedSubreport(*imported.document)) return error;
    imported.document->importSource = std::move(source);
    subreport = imported.keep();
    return errors::none;
}

void RunningDocument::reimportSubreports() {
    const std::vector<RDSubreportObject*> objects = reportDefinition()->subreports().all();
    for (RDSubreportObject* object : objects) {
        const auto* subreport = static_cast<RunningDocument*>(object->getSubreportDocument());
        if (!subreport || !subreport->needsReimport(false)) continue;
        const bool wasModified = isModified();
        Reimport outcome;
        // Only reports the error, so that the report opens with the subreport that it has.
        if (ErrorNumber error = reimportSubreport(*object, false, outcome)) reportError(error);
        if (!outcome.imported && !wasModified) setModified(false, false);
    }
}

ErrorNumber RunningDocument::reimportSubreport(RDSubreportObject& object, bool force, Reimport& outcome) {
    outcome = {};
    auto* old = static_cast<RunningDocument*>(object.getSubreportDocument());
    if (!old) return setError(errors::notSupported);
    RDImportSource source = old->importSource;
    TentativeSubreport imported(*this);
    if (ErrorNumber error = loadImportedSubreport(source.path, imported.document)) return error;
    RunningDocument& fresh = *imported.document;
    if (!force && !source.isImportTimeDifferent(fresh.modificationDay(), fresh.modificationTime()))
        return errors::none;
    if (!source.isRepositoryPath()) source.setFromFile(source.path);
    source.setDateFromDocument(fresh);
    if (ErrorNumber error = adoptImportedSubreport(fresh)) return error;

    std::unique_ptr<RDSubreportPromptingVarLinkObject> links;
    bool changedLinks = false;
    if (object.links()) {
        if (ErrorNumber error =
                relinkImportedSubreport(*object.links(), *fresh.reportDefinition(), links, changedLinks))
            return error;
    }

    // From here on, nothing can fail.
    discardViewFormatInfos();
    forgetRunsOf(*old);
    for (const auto& run : getSharedObjectPool().handles()) keepGivenValues(run->parameters(), *old, fresh);
    object.setSubreportNumber(imported.keep()->subdocumentNumber());
    object.setLinks(std::move(links));
    fresh.reportName = old->reportName;
    fresh.importSource = std::move(source);
    deleteSubdocument(old);
    fresh.setModified(true, false);
    subreportReplaced(object);
    outcome = {.imported = true, .changedLinks = changedLinks};
    return errors::none;
}

void RunningDocument::forgetRunsOf(const RunningDocument& subreport) {
    std::vector<const DSReportParametersRef*> stale;
    for (const auto& run : getSharedObjectPool().handles()) {
        if (run->getOwner() == &subreport ||
            (run->hasSelection() && run->parameters().findParameterSet(&subreport)))
            stale.push_back(run.get());
    }
    for (const DSReportParametersRef* run : stale) releaseSharedObject(run);
}

}  // namespace varnock
