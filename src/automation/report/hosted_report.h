// The report document as hosts hold it: with its application object, its events and the names of its objects.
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

// A base, so that it ends last: the last application object unloads what the document needs to its end.
struct ApplicationHold {
    CountedPtr<CCmdTarget> heldApplication;
};

// report_object.cpp adds the interfaces.
class HostedReport : private ApplicationHold, public RunningDocument {
public:
    // Without a report yet. None for the application gives it one of its own.
    static CountedPtr<HostedReport> create(CCmdTarget* application);
    // All documents that hosts reach are of this kind.
    static HostedReport& of(RDReportDocument& document) noexcept {
        return static_cast<HostedReport&>(document);
    }
    RDReportDefinition* subject() const noexcept { return reportDefinition(); }

    ErrorNumber createEmptyReport();
    CCmdTarget& application() const noexcept { return *of(rootReport()).heldApplication; }
    NamedMembers& namedMembers() noexcept { return namedMembers_; }
    // A variable that the host has added lasts as long as the report, whether formulas use it or not.
    void keepVariable(FLFormulaVariable& variable) {
        keptVariables_.emplace_back(&variable, [](FLFormulaVariable* kept) { kept->unhold(); })->hold();
    }

    // E_ACCESSDENIED while a job runs.
    ExportRequest& idleRequest();
    bool mayPromptForParameters() { return exportRequest().enableParameterPrompting; }

    // That of the last page that a viewer control got: its call to print gives none.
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

// For wrappers that work through the report's jobs.
class OfHostedReport : public OfReport {
public:
    OfHostedReport(HostedReport& report) noexcept : OfReport(report) {}

    HostedReport* document() const noexcept { return &HostedReport::of(*OfReport::document()); }
    ExportRequest& request() const { return document()->exportRequest(); }
    ExportRequest& idleRequest() const { return document()->idleRequest(); }
};

}  // namespace varnock
