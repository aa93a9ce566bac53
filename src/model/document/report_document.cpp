/*
 * Holds the state of an open report: its definition, the formulas, the settings for saving and
 * printing, and the pause of its sections during a job. A main report and its subreports form a
 * tree of documents. Some settings are made at the root and handed down to the subreports, while
 * others, like the completed print moment, are kept at the root alone. The definition and the
 * formulas are replaced and deleted together, and openDocument() surrounds the loading of the base
 * class with a time measurement, a limit and the handling of errors.
 */
#include "model/document/report_document.h"

#include "formula/environment/report_formula_interface.h"
#include "foundation/dates/day_numbers.h"
#include "foundation/document/document_messages.h"
#include "foundation/errors/error_chain.h"
#include "foundation/logs/diagnostics_log.h"
#include "foundation/modules/application.h"
#include "foundation/text/message_box.h"
#include "foundation/text/text_compare.h"
#include "model/data/temp_streams.h"
#include "model/document/load_place.h"
#include "model/report/report_definition.h"
#include "model/report/report_parameters.h"
#include "model/settings/database_options.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDReportDocument, CZDoc)

namespace {

// Counts documents whose sections are suspended, subreports included. It is atomic because
// documents in several threads share it.
std::atomic<LONG> processingDocuments{0};
std::atomic<DWORD> madeDocuments{0};

}  // namespace

RDReportDocument::RDReportDocument() : runningNumber_(++madeDocuments) {
    // Data comes before summaries, because summaries stay on only if data is saved. The second
    // argument keeps the calls from looking for a root.
    setSaveDataWithReport(getDatabaseOptions().saveDataWithReport, true);
    setSaveSummariesWithReport(getDatabaseOptions().saveSummariesWithReport, true);
}

RDReportDocument::RDReportDocument(RDReportDocument& parent, DWORD number)
    : CZDoc(parent, number),
      runningNumber_(++madeDocuments),
      saveData_(rootReport().saveData_),
      saveSummaries_(rootReport().saveSummaries_) {}

RDReportDocument::~RDReportDocument() {
    // A document can be destroyed while its sections are suspended. Without this,
    // isAnyProcessing() would stay true for good.
    if (sectionsSuspended_) --processingDocuments;
    // Names the class, because the parts of derived classes are already gone and no override may
    // be expected to run.
    RDReportDocument::deleteContents();
}

// --- The report

FLFormulaInterface* RDReportDocument::getFormulaInterface() const noexcept {
    return formulas_.get();
}

void RDReportDocument::setReportDefinition(std::unique_ptr<RDReportDefinition> definition) {
    // Called while the old definition and formulas still exist; they are deleted only afterwards.
    reportEnding();
    definition_.reset();
    formulas_.reset();
    definition_ = std::move(definition);
}

ErrorNumber RDReportDocument::createFormulaInterface() {
    // Keeps an existing interface, so repeated calls do no harm. A new one is stored only after it
    // was initialized, and `formulas_` stays null after a failure.
    if (formulas_) return errors::none;
    return guarded([&]() -> ErrorNumber {
        auto made = std::make_unique<RDReportFormulaInterface>(definition_.get());
        if (ErrorNumber error = made->initialize(false)) return error;
        formulas_ = std::move(made);
        return errors::none;
    });
}

ErrorNumber RDReportDocument::createReportDefinition() {
    const ErrorNumber error = guarded([&] {
        setReportDefinition(std::make_unique<RDReportDefinition>(this));
        return definition_->initialize(createDatabase(), nullptr, !isSubreport(), true);
    });
    // Leaves no half-made definition behind: after a failure the document has neither definition
    // nor formulas.
    if (error) setReportDefinition(nullptr);
    return error;
}

ErrorNumber RDReportDocument::createParameters(bool, std::unique_ptr<ReportParameters>& parameters) {
    parameters.reset();
    return errors::none;
}

bool RDReportDocument::afterNew() {
    if (ErrorNumber error = createReportDefinition()) {
        reportError(error);
        return false;
    }
    return CZDoc::afterNew();
}

// May run on a document that is already empty, as in the destructor after an earlier call, so the
// definition is checked before use. The base class comes last, when the report's own contents are
// gone.
void RDReportDocument::deleteContents() {
    reportEnding();
    if (definition_) definition_->close();
    // Deletes the subreports' contents first, because they use the fonts and variables of the main report.
    for (CZDoc* child : subdocuments()) child->deleteContents();
    forgetNames();
    definition_.reset();
    formulas_.reset();
    releaseAttachedStreams();
    CZDoc::deleteContents();
}

// --- Subreports

bool RDReportDocument::isSubreportNameTaken(TextView name) const {
    // Compares with the subreports only, not with the name of the main report, and ignores case:
    // "Sales" and "SALES" collide.
    return std::ranges::any_of(rootReport().subdocuments(), [&](const CZDoc* document) {
        return document != this &&
               compareStringsNoCase(static_cast<const RDReportDocument*>(document)->reportName, name) == 0;
    });
}

void RDReportDocument::dropUnusedSubdocuments() {
    // A copy of the list, because deleting a subdocument changes the list itself.
    const std::vector<CZDoc*> documents = subdocuments();
    for (CZDoc* document : documents) {
        if (!definition_->subreports().find(document)) deleteSubdocument(document);
    }
}

// --- Settings

void RDReportDocument::setPrintDate(LONG day, bool given) {
    printDate_ = day;
    printDateSet_ = given;
}

void RDReportDocument::setPrintTime(LONG seconds, bool given) {
    printTime_ = seconds;
    printDateSet_ = given;
}

// All documents use the moment of the root, so that the main report and its subreports show the
// same one. Values that are already there stay; a given date with a missing time gets only the
// time.
void RDReportDocument::completePrintMoment() {
    RDReportDocument& root = rootReport();
    if (root.printDate_ == noDay) root.printDate_ = getTodayDayNumber();
    if (root.printTime_ == noTime) root.printTime_ = getNowSeconds();
}

void RDReportDocument::setSaveDataWithReport(bool on, bool fromHere) {
    // A subreport passes the change up to the root, which then passes it down to all. `fromHere`
    // marks the way down and keeps children from calling the root again.
    if (!fromHere && isSubreport()) return rootReport().setSaveDataWithReport(on);
    saveData_ = on;
    // Switching data off also switches summaries off. Switching it on keeps them on, or switches
    // them on if the database options say so.
    saveSummaries_ = on && (saveSummaries_ || getDatabaseOptions().saveSummariesWithReport);
    for (CZDoc* child : subdocuments())
        static_cast<RDReportDocument*>(child)->setSaveDataWithReport(on, true);
}

void RDReportDocument::setSaveSummariesWithReport(bool on, bool fromHere) {
    if (!fromHere && isSubreport()) return rootReport().setSaveSummariesWithReport(on);
    // Without saved data the result is false even if `on` is true, so callers that want both must
    // switch on data first.
    saveSummaries_ = on && saveData_;
    for (CZDoc* child : subdocuments())
        static_cast<RDReportDocument*>(child)->setSaveSummariesWithReport(on, true);
}

void RDReportDocument::suspendSections() {
    // Counts the document once even if it is suspended repeatedly, since resumeSections()
    // subtracts only once.
    if (!std::exchange(sectionsSuspended_, true)) ++processingDocuments;
    if (definition_) {
        for (RDSection* section : definition_->sections()) section->endFormatEvent();
    }
    for (CZDoc* child : subdocuments()) static_cast<RDReportDocument*>(child)->suspendSections();
}

void RDReportDocument::keepForJob(RDFieldDefinition& field) {
    // Does nothing outside a job, and holds each field only once. The references last until
    // resumeSections().
    if (!sectionsSuspended_ || std::ranges::count(keptForJob_, &field, &FieldReference::get) > 0) return;
    keptForJob_.emplace_back(&field);
}

void RDReportDocument::resumeSections() {
    if (!std::exchange(sectionsSuspended_, false)) return;
    --processingDocuments;
    // Releases the fields only after resuming the sections, because hosts are notified of the release and may
    // then change the report.
    const std::list<FieldReference> kept = std::exchange(keptForJob_, {});
    // `kept` lives until the method returns, so the fields are released after the subreports have
    // resumed too.
    if (definition_) {
        for (RDSection* section : definition_->sections()) section->resume();
    }
    for (CZDoc* child : subdocuments()) static_cast<RDReportDocument*>(child)->resumeSections();
}

bool RDReportDocument::isAnyProcessing() noexcept {
    return processingDocuments > 0;
}

// --- Polling

void RDReportDocument::setCancelPollingEnabled(bool enabled) noexcept {
    cancelPolling_ = enabled;
    for (CZDoc* child : subdocuments())
        static_cast<RDReportDocument*>(child)->setCancelPollingEnabled(enabled);
}

void RDReportDocument::pollCancel() {
    CZWinApp* application = CZWinApp::current();
    if (application && isCancelPollingEnabled()) application->runIdleThenPump();
}

bool RDReportDocument::isCancelRequested() {
    CZWinApp* application = CZWinApp::current();
    // Without an application, or while polling is disabled, nothing counts as a request to cancel.
    return application && isCancelPollingEnabled() && application->idleOrPump();
}
// --- Errors and changes

bool RDReportDocument::reportWarning(ErrorNumber number, WORD& flags) {
    // Recorded for cancellations as well, so that callers can find out why the work ended, though
    // no warning appears.
    lastError_ = number;
    flags = 0;
    // Doesn't warn users of a cancellation, because they have requested it.
    const CZErrorInfoPtr error = ensureCurrentError(number);
    if (error && error->hasCode(errors::userCancelled)) return true;
    return CZDoc::reportWarning(number, flags);
}

bool RDReportDocument::reportError(ErrorNumber number) {
    // Only remembers the error and shows nothing; openDocument() also returns it to its caller.
    lastError_ = number;
    return true;
}

void RDReportDocument::dropPreviewPicture() {
    if (CZSummaryInfo* const summary = rootReport().summaryInfo()) summary->setThumbnail({});
}

void RDReportDocument::setModified(bool modified, bool keepStamp) {
    // Ignores changes made while the structure is being rebuilt, since these don't come from the
    // user's editing alone.
    if (modified && definition_ && definition_->isChangingStructure()) return;
    CZDoc::setModified(modified, keepStamp);
    if (modified) markDataSourcesChanged();
}

bool RDReportDocument::askToSaveChanges() {
    if (!isModified()) return true;
    CString name = path().empty() ? title() : path();
    if (name.empty()) name = messageText(messages::untitled);
    const MessageBoxButton answer =
        messageBoxFromIds(messages::generalCaption, messages::saveChanges,
                          messageBoxStyle::yesNoCancel | messageBoxStyle::exclamation, {name});
    // Yes gives the result of saving, so a failed save counts like Cancel and keeps the document
    // open. No gives true without saving.
    return answer == MessageBoxButton::yes ? onFileSave() : answer == MessageBoxButton::no;
}

void RDReportDocument::SetTitle(TextView title) {
    const CString given = summaryInfo() ? summaryInfo()->getTitle() : CString();
    // A title in the summary information takes precedence over the given one.
    CZDoc::SetTitle(given.empty() ? title : given.view());
}

ErrorNumber RDReportDocument::openDocument(TextView path, AccessMode mode, bool useTemporaryCopy) {
    DiagnosticsEvent event(u"Load document");
    event.logString(u"Document name", path);
    event.logBool(u"Access mode will discard saved data", mode == AccessMode::withoutSavedData);
    const TimingScope timing(timing_, TimingCategory::load, {.reset = true});
    // Held until the method returns, after failures too. The time measurement starts before it, so
    // waiting for a place counts as loading time.
    const LoadPlace place;
    const ErrorNumber error = guarded([&] { return CZDoc::openDocument(path, mode, useTemporaryCopy); });
    if (error) reportError(error);
    // Sets the title again, because the summary information may have come only with the file.
    SetTitle(title());
    return error;
}

}  // namespace varnock
