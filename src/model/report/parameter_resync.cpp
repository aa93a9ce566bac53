// Brings a report and its subreports in line with databases that changed under them.
#include "foundation/errors/error_chain.h"
#include "model/report/report_definition.h"
#include "model/report/report_parameters.h"

namespace varnock {

namespace {

// A series of changes to the report, which ends with this object; an error of the end goes to the document.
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
    // Who hears that a subreport's columns go must not delete the subreport.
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
    // A report that isn't run has no values; tables and columns are verified without them.
    std::unique_ptr<ReportParameterValues> values;
    if (parameters) {
        if (ErrorNumber error = parameters->collectValues(*document_, values)) return error;
    }

    bool changed = false;
    ErrorNumber error = database_->verify(verify, values.get(), reason, changed);
    // The end of the change compiles formulas, and their errors must not stand for this one.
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
        // A run reads anew what has changed, and the former records stay until it has.
        if (reason == VerifyReason::request) document_->discardAllSavedData();
        setModified();
    }
    // A host that verifies finds the report as it was. A run would show other records, so it ends.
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
