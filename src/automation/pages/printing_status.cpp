#include "automation/frame/automation_objects.h"
#include "automation/pages/page_objects.h"
#include "automation/pages/pages_faces.h"
#include "automation/report/hosted_report.h"

namespace varnock {

namespace {

// The counts and the progress may be read from any thread while a job runs.
struct PrintingStatusMembers {
    static HostedReport* Parent(OfHostedReport& status) { return status.document(); }
    static LONG NumberOfRecordRead(OfHostedReport& status) { return status.request().getRecordsRead(); }
    static LONG NumberOfRecordSelected(OfHostedReport& status) {
        return status.request().getRecordsSelected();
    }
    static LONG NumberOfRecordPrinted(OfHostedReport& status) { return status.request().getRecordsPrinted(); }
    static PrintingProgress Progress(OfHostedReport& status) { return status.request().status(); }
    static LONG NumberOfPages(OfHostedReport& status) {
        require(!status.document()->isSubreport(), E_NOTIMPL);
        LONG count = 0;
        check(status.idleRequest().countPages(IPrintingStatus::iid, count));
        return count;
    }
};

using CMPrintingStatus = Wrapper<OfHostedReport, IPrintingStatusFace, PrintingStatusMembers>;

}  // namespace

CountedPtr<CCmdTarget> createPrintingStatus(HostedReport& report) {
    // Creates the request now, so that a thread that watches the job never has to.
    report.exportRequest();
    return makeObject<CMPrintingStatus>(report);
}

}  // namespace varnock
