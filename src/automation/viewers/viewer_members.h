// The members that viewer controls call, through the interfaces in viewers.interfaces.
#pragma once

#include "automation/report/report_members.h"
#include "automation/viewers/viewers_interfaces.h"
#include "format/records/page_request.h"

namespace varnock {

namespace host {
// Declared with its underlying type, so that it can be passed by value here without its
// enumerators.
enum QVSearchDirection : LONG;
}

// One request of a viewer control. The answer, even if it is a failure, is sent to the sink whose address is
// the cookie.
class SourceRequest {
public:
    // The texts are parsed at once, so the views passed in are needed for that and for the
    // selection. With the defaults, the request is for the main report without a group, as
    // Refresh() uses it.
    SourceRequest(HostedReport& report, const IID& caller, std::int64_t cookie, TextView branch = {},
                  TextView subreportContext = {}, TextView formula = {});

    // Each of these answers one request of a viewer control. Unnamed parameters have no effect.
    template <bool keepsLines>
    void getPage(LONG page, std::int16_t);
    // Sends the part of the group tree below the group of the view, starting with `startingChild`
    // and going down `levels` levels.
    void getTotaller(TextView, LONG startingChild, std::int16_t levels, Argument nodeCounts);
    void getLastPageNumber(std::int16_t);
    void findGroup(TextView group, std::int16_t);
    void findText(LONG fromPage, LONG, TextView text, host::QVSearchDirection direction, std::int16_t);
    // The answer is the path and the name of the group that lies at this point of the page.
    void drill(LONG page, LONG x, LONG y, std::int16_t);
    void search(LONG page, LONG sectionInstance, TextView searchFormula);
    void refresh();

private:
    // Defined next to the questions, as is the body of answer(), so only that source file can add
    // a question.
    struct Answer;
    template <class Work>
    void answer(Work&& work);

    // The report and the interface ID are only referred to, so both must outlive the request. The
    // callers in this header pass IDs of interfaces and use the request within one expression.
    HostedReport& report_;
    const IID& caller_;
    // Null if the cookie matches no connected sink. Otherwise it holds a reference, so the sink
    // lives until the request is done even if it disconnects meanwhile.
    CountedPtr<IVarnockReportSourceEvents> sink_;
    PageRequestContext view_;
};

// Turns a question of SourceRequest into a member of IVarnockReportSource. The leading arguments
// build a temporary request, and the rest go to the question unchanged: GetPage(report, cookie,
// branch, formula, 3, 0) ends in getPage<false>(3, 0). The order of the parameters must therefore
// match that of the interface.
template <auto question>
struct PlainQuestion {
    void operator()(HostedReport& report, std::int64_t cookie, TextView branch, TextView formula,
                    auto... own) const {
        (SourceRequest(report, IVarnockReportSource::iid, cookie, branch, {}, formula).*question)(own...);
    }
};

// The members of the plain interface, which knows no subreports: the context stays empty.
struct SourceMembers {
    static constexpr PlainQuestion<&SourceRequest::getPage<false>> GetPage{};
    static constexpr PlainQuestion<&SourceRequest::getTotaller> GetTotaller{};
    static constexpr PlainQuestion<&SourceRequest::getLastPageNumber> GetLastPageNumber{};
    static constexpr PlainQuestion<&SourceRequest::findGroup> FindGroup{};
    static constexpr PlainQuestion<&SourceRequest::findText> FindText{};
    static constexpr PlainQuestion<&SourceRequest::drill> DrillGraph{};

    static void Refresh(HostedReport& report, std::int64_t cookie) {
        SourceRequest(report, IVarnockReportSource::iid, cookie).refresh();
    }
    // Creates no SourceRequest, so the sink gets no start, answer or end for a cancellation.
    static void Cancel(HostedReport& report, std::int64_t) { ReportJobMembers::CancelPrinting(report); }
};

// Does the same for IVarnockReportSourceEx, whose calls also carry the subreport context and
// prompting information. The latter is accepted but not used.
template <auto question>
struct ExtendedQuestion {
    void operator()(HostedReport& report, std::int64_t cookie, TextView view, TextView subreportContext,
                    TextView formula, Argument /*promptingInfo*/, auto... own) const {
        (SourceRequest(report, IVarnockReportSourceEx::iid, cookie, view, subreportContext, formula).*
         question)(own...);
    }
};

// Differs from SourceMembers in more than the context: its pages are rendered with `keepsLines`
// set, and it can search with a formula.
struct ExtendedSourceMembers {
    static constexpr ExtendedQuestion<&SourceRequest::getPage<true>> GetPage{};
    static constexpr ExtendedQuestion<&SourceRequest::getTotaller> GetTotaller{};
    static constexpr ExtendedQuestion<&SourceRequest::getLastPageNumber> GetLastPageNumber{};
    static constexpr ExtendedQuestion<&SourceRequest::findGroup> FindGroup{};
    static constexpr ExtendedQuestion<&SourceRequest::findText> FindText{};
    static constexpr ExtendedQuestion<&SourceRequest::drill> DrillGraph{};
    // Maps answer a drill just as graphs do, by the point on the page.
    static constexpr ExtendedQuestion<&SourceRequest::drill> DrillMap{};
    static constexpr ExtendedQuestion<&SourceRequest::search> Search{};

    static HRESULT Export(HostedReport&, auto...) { return E_NOTIMPL; }
    static HRESULT GetExportFormats(HostedReport&, auto...) { return E_NOTIMPL; }
    // The additional arguments are dropped, so the request runs as one of IVarnockReportSource.
    static void Refresh(HostedReport& report, std::int64_t cookie, auto...) {
        SourceMembers::Refresh(report, cookie);
    }
    static void Cancel(HostedReport& report, std::int64_t cookie, auto...) {
        SourceMembers::Cancel(report, cookie);
    }
    // The check comes first, so nothing is discarded if it refuses because of a running job.
    static void Update(HostedReport& report, std::int64_t) {
        requireNoJob(report);
        report.discardViewFormatInfos();
    }
};

// The members for the title, for printing and for exporting.
struct ViewerMembers {
    // A subreport gets an empty title instead of the report title.
    static CString GetTitle(HostedReport& report) {
        return report.isSubreport() ? CString() : ReportOptionMembers::ReportTitle(report);
    }

    static HRESULT Print(HostedReport& report, TextView branch, std::int16_t);
    // The view may be that of a subreport here. Both overloads take the selection from the page
    // shown last.
    static HRESULT Print(HostedReport& report, TextView branch, std::int16_t, TextView subreportContext);
    static constexpr auto GetPrinterName = ReportPaperMembers::PrinterName;
    static constexpr auto GetDriverName = ReportPaperMembers::DriverName;
    static constexpr auto GetPortName = ReportPaperMembers::PortName;
    static constexpr PaperSetting GetPaperOrientation = ReportPaperMembers::PaperOrientation;
    static constexpr PaperSetting GetPaperSize = ReportPaperMembers::PaperSize;

    // `window` is the parent of the dialog for this export only; 0 keeps the current one.
    static HRESULT Export(HostedReport& report, LONG window, TextView branch, TextView subreportContext,
                          TextView formula, Argument);
    // The other members of IVarnockReportExport have no effect: `Export` exports this report, and the user
    // chooses the file and the format.
    static void SetReportSource(HostedReport*, IUnknown*) {}
    // Doesn't use the report, so the pointer may be null, as in the other members around it.
    static CString GetFileName(HostedReport*) { return {}; }
    static void SetFileName(HostedReport*, TextView) {}
    static void GetExportType(HostedReport*, Out<VARIANT>, VARIANT&) {}
    static void SetExportType(HostedReport*, Argument, Argument) {}
};

}  // namespace varnock
