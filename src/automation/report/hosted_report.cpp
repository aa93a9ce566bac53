#include "automation/report/hosted_report.h"

#include "automation/report/report_interfaces.h"
#include "automation/viewers/viewers_interfaces.h"

namespace varnock {

namespace {

// Whether the record of this change tells hosts which object has changed.
bool isChangeOfOneObject(DWORD hint) {
    constexpr std::pair<DWORD, DWORD> ranges[] = {
        {1000, 1004}, {1008, 1018}, {1020, 1022}, {1025, 1031}, {1033, 1035}, {1037, 1038}, {1040, 1040},
        {1042, 1043}, {1045, 1046}, {1049, 1049}, {1054, 1054}, {1056, 1068}, {2000, 2005}};
    return std::ranges::any_of(ranges,
                               [&](auto range) { return hint >= range.first && hint <= range.second; });
}

class Counting {
public:
    explicit Counting(int& count) noexcept : count_(count) { ++count_; }
    ~Counting() { --count_; }
    Counting(const Counting&) = delete;
    Counting& operator=(const Counting&) = delete;

private:
    int& count_;
};

}  // namespace

HostedReport::HostedReport(CCmdTarget* application)
    : ApplicationHold{application ? CountedPtr<CCmdTarget>(application) : createApplicationObject(false)},
      reportEvents_(*this, IReportEvent::description, *this),
      changeSinks_(*this, IReportChangeSink::iid),
      sourceEvents_(*this, IVarnockReportSourceEvents::iid),
      exportEvents_(*this, IVarnockReportExportEvents::iid) {}

HostedReport::HostedReport(HostedReport& parent, DWORD number)
    : RunningDocument(parent, number),
      reportEvents_(*this, IReportEvent::description, *this),
      changeSinks_(*this, IReportChangeSink::iid),
      sourceEvents_(*this, IVarnockReportSourceEvents::iid),
      exportEvents_(*this, IVarnockReportExportEvents::iid) {}

HostedReport::~HostedReport() {
    // Stops notifications, because hosts would find objects that are being deleted below.
    suppressNotifications(true);
    setClosing(!isSubreport() || isClosing());
    deleteContents();
}

ErrorNumber HostedReport::createEmptyReport() {
    return guarded([&] { return newDocument() ? errors::none : lastError(); });
}

ExportRequest& HostedReport::idleRequest() {
    requireNoJob(rootReport());
    return exportRequest();
}

void HostedReport::notifyChange(CObject* sender, DWORD hint, CZChangeData* record) {
    if (areNotificationsSuppressed()) return;
    RunningDocument::notifyChange(sender, hint, record);
    // Without references, the document is being deleted.
    if (rootReport().referenceCount() == 0) return;
    // Keeps the subreport alive, because a notified host may delete it.
    const CountedPtr<HostedReport> held(this);
    of(rootReport()).namedMembers_.noteChange(static_cast<ReportChange>(hint));
    if (changeSinks_.hasSinks()) {
        // Makes the next run analyse the report again, both before and after the notification, because a host
        // may run the report in the middle of a change. That run must not use an analysis that points to
        // deleted objects, nor leave one that points to objects about to be deleted.
        const auto forgetAnalysis = [this] {
            if (!rootReport().isProcessing()) markDataSourcesChanged();
        };
        forgetAnalysis();
        tellChangeSinks(hint, record);
        forgetAnalysis();
    }
    // Keeps the pages during a save, which needs them to find out whether all data is there.
    if (!rootReport().isProcessing() && static_cast<ReportChange>(hint) != ReportChange::saving)
        rootDocument().discardViewFormatInfos();
}

void HostedReport::tellChangeSinks(DWORD hint, CZChangeData* record) {
    // Refuses further changes at this depth, because a host that answers every change with another one would
    // overflow the stack.
    constexpr int deepest = 16;
    const Counting counting(changesBeingTold_);
    std::optional<Operation> last;
    if (changesBeingTold_ >= deepest) last.emplace(*this);
    CountedPtr<IUnknown> changed;
    if (record && isChangeOfOneObject(hint)) changed = record->getInterface(IUnknown::iid, false);
    for (const CountedPtr<IUnknown>& sink : changeSinks_.sinks()) {
        if (failed(static_cast<IReportChangeSink&>(*sink).OnChange(static_cast<LONG>(hint), changed.get())))
            break;
    }
}

bool HostedReport::fireNoData() {
    VARIANT_BOOL cancel = VARIANT_FALSE;
    reportEvents_.fire(IReportEvent::NoData, {Variant::byReference(VT_BOOL, &cancel)});
    return cancel != VARIANT_FALSE;
}

void HostedReport::fireBeforeFormatPage(DWORD pageNumber, RecordCursor&) {
    reportEvents_.fire(IReportEvent::BeforeFormatPage, {Variant(static_cast<LONG>(pageNumber))});
}

void HostedReport::fireAfterFormatPage(DWORD pageNumber, RecordCursor&) {
    reportEvents_.fire(IReportEvent::AfterFormatPage, {Variant(static_cast<LONG>(pageNumber))});
}

bool HostedReport::hasFormatListener(const RDSection& section) const {
    return hasFormatSinks(section);
}

bool HostedReport::hasPageListener() const {
    return reportEvents_.hasSinks() ||
           (reportDefinition() &&
            std::ranges::any_of(reportDefinition()->sections(),
                                [](const RDSection* section) { return hasFormatSinks(*section); }));
}

void HostedReport::fireFormatEvent(RDSection& section, RecordCursor&) {
    varnock::fireFormatEvent(section);
}

}  // namespace varnock
