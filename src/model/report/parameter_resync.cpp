// Verifies the databases of a report and its subreports with the current parameter values, and adapts the
// reports and their parameters to changes of the databases.
#include "foundation/errors/error_chain.h"
#include "model/report/report_definition.h"
#include "model/report/report_parameters.h"

namespace varnock {

namespace {

// A series of changes to the report. It begins in the constructor and ends in `end` or the destructor, which
// report errors to the document.
class StructureChange {
public:
    explicit StructureChange(RDReportDefinition& report) : report_(report) {
        report.beginChangingReportStructure();
    }
    ~StructureChange() {
        guarded([&] { end(); }).ignore();
    }
    StructureChange(const StructureChange&) = delete;
    StructureChange& operator=(const StructureChange&) = delete;

    void end() {
        if (std::exchange(ended_, true)) return;
        const ErrorNumber error = report_.endChangingReportStructure(true);
        if (error && error != errors::userCancelled) report_.setDocumentError(error);
    }

private:
    RDReportDefinition& report_;
    bool ended_ = false;
};

}  // namespace

void RDReportDefinition::discardDatabaseState() {
    if (database_) database_->removeAllParameterSets();
}

ErrorNumber RDReportDefinition::syncParameterValues() {
    return document_ ? document_->syncParameterValues() : errors::none;
}

ErrorNumber RDReportDefinition::resyncParameterSets(bool verify, bool quiet, ReportParameters* parameters,
                                                    bool refresh, VerifyReason reason) {
    if (!document_ || !database_ || database_->getTableCount() == 0) return errors::none;
    // Keeps hosts from deleting the subreport when they are notified that its columns are deleted.
    std::optional<RDReportDocument::Operation> ofSubreport;
    if (document_->isSubreport()) ofSubreport.emplace(*document_);
    StructureChange change(*this);
    if (refresh) discardDatabaseState();

    std::unique_ptr<ReportParameters> made;
    if (!parameters) {
        if (ErrorNumber error = document_->createParameters(quiet, made)) return error;
        parameters = made.get();
    } else if (refresh) {
        const ErrorNumber error = parameters->update();
        if (error == errors::userCancelled) return parameters->syncWithParameterFields();
        if (error) return error;
    }
    // Stays null in a document that doesn't run its report. Tables and columns are then verified without
    // parameter values.
    std::unique_ptr<ReportParameterValues> values;
    if (parameters) {
        if (ErrorNumber error = parameters->collectValues(*document_, values)) return error;
    }

    bool changed = false;
    ErrorNumber error = database_->verify(verify, values.get(), reason, changed);
    // Saves this error, because `change.end()` compiles formulas, whose errors could replace it.
    const CZErrorInfoPtr failure = error ? ensureCurrentError(error) : nullptr;
    if (!error) databaseNeedsVerify = false;
    const bool cancelled = error == errors::userCancelled;
    if (error && !cancelled) setDocumentError(error);
    if (!error) {
        const ErrorNumber refreshed = fieldManager_->refreshParameters(true);
        if (refreshed && refreshed != errors::userCancelled) setDocumentError(refreshed);
    }
    change.end();
    if (!error && changed) {
        // Keeps the saved data before a run: the run rereads what has changed, and needs the former records
        // until then.
        if (reason == VerifyReason::request) document_->discardAllSavedData();
        setModified();
    }
    // Ignores a cancel if a host has requested the verification, because the report is unchanged. A run fails
    // instead, because it could show other records than the user wants.
    if (error && (!cancelled || reason != VerifyReason::request)) return setCurrentError(failure);
    const VerifyReason childReason =
        reason == VerifyReason::request ? VerifyReason::request : VerifyReason::mainReportRun;
    for (CZDoc* child : document_->subdocuments()) {
        RDReportDefinition* report = static_cast<RDReportDocument*>(child)->reportDefinition();
        if (!report) continue;
        // A failure doesn't stop the main report; the subreport is verified again when it runs.
        if (report->resyncParameterSets(true, quiet, parameters, refresh, childReason))
            report->databaseNeedsVerify = true;
    }
    return errors::none;
}

}  // namespace varnock
