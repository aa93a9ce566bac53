// The report document for hosts: adds the application object, the events and the names of the report's
// objects.
#pragma once

#include "automation/areas/format_event.h"
#include "automation/frame/parents.h"
#include "automation/report/named_members.h"
#include "automation/server/application_object.h"
#include "document/report_document/running_document.h"
#include "export/request/export_request.h"
#include "formula/variables/variable.h"
#include "foundation/automation/connection_point.h"

namespace varnock {

// A base class, so that it is destroyed last: the last application object unloads what the document needs
// until its end.
struct ApplicationHold {
    CountedPtr<CCmdTarget> heldApplication;
};

// The report document without its interfaces, which report_object.cpp adds.
class HostedReport : private ApplicationHold, public RunningDocument {
public:
    // Creates a document without a report. If `application` is null, the document gets an application object
    // of its own.
    static CountedPtr<HostedReport> create(CCmdTarget* application);
    // Casts the document: all documents that hosts can reach have this class.
    static HostedReport& of(RDReportDocument& document) noexcept {
        return static_cast<HostedReport&>(document);
    }
    RDReportDefinition* subject() const noexcept { return reportDefinition(); }

    ErrorNumber createEmptyReport();
    CCmdTarget& application() const noexcept { return *of(rootReport()).heldApplication; }
    NamedMembers& namedMembers() noexcept { return namedMembers_; }
    // Keeps a variable that a host has added for as long as the report exists, even if no formula uses it.
    void keepVariable(FLFormulaVariable& variable) {
        keptVariables_.emplace_back(&variable, [](FLFormulaVariable* kept) { kept->unhold(); })->hold();
    }

    // Returns the report's ExportRequest for a new job. Refuses with E_ACCESSDENIED while a job runs or an
    // operation is in progress.
    ExportRequest& idleRequest();
    bool mayPromptForParameters() { return exportRequest().enableParameterPrompting; }

    // The formula with which a viewer control last requested a page. It also applies to prints, whose calls
    // have no formula.
    CString shownSelection;
    CZEventPoint& reportEvents() noexcept { return reportEvents_; }
    CZConnectionPoint& sourceEvents() noexcept { return sourceEvents_; }
    CZConnectionPoint& exportEvents() noexcept { return exportEvents_; }

    void notifyChange(CObject* sender, DWORD hint, CZChangeData* record) override;
    void sectionAdded(RDSection&) override { namedMembers_.noteOtherNames(); }
    void sectionRemoved(RDSection&) override { namedMembers_.noteOtherNames(); }
    bool fireNoData() override;
    void fireBeforeFormatPage(DWORD pageNumber, RecordCursor&) override;
    void fireAfterFormatPage(DWORD pageNumber, RecordCursor&) override;
    bool hasFormatListener(const RDSection& section) const override;
    bool hasPageListener() const override;
    void fireFormatEvent(RDSection& section, RecordCursor& cursor) override;

protected:
    explicit HostedReport(CCmdTarget* application);
    HostedReport(HostedReport& parent, DWORD number);
    ~HostedReport() override;
    void subreportReplaced(RDSubreportObject&) override { namedMembers_.noteOtherNames(); }

private:
    void tellChangeSinks(DWORD hint, CZChangeData* record);

    NamedMembers namedMembers_{*this};
    PageEventPoint reportEvents_;
    CZConnectionPoint changeSinks_;
    int changesBeingTold_ = 0;
    CZConnectionPoint sourceEvents_;
    CZConnectionPoint exportEvents_;
    std::vector<std::unique_ptr<FLFormulaVariable, void (*)(FLFormulaVariable*)>> keptVariables_;
};

// A report, for wrappers that use its jobs.
class OfHostedReport : public OfReport {
public:
    OfHostedReport(HostedReport& report) noexcept : OfReport(report) {}

    HostedReport* document() const noexcept { return &HostedReport::of(*OfReport::document()); }
    ExportRequest& request() const { return document()->exportRequest(); }
    ExportRequest& idleRequest() const { return document()->idleRequest(); }
};

}  // namespace varnock
