/*
 * Carries out what viewer controls ask of a report: pages, group trees, searches, drilling,
 * printing and exporting. A SourceRequest parses the view and finds its sink when it is
 * constructed; each of its questions then passes a piece of work to answer(), which runs it on the
 * report's idle ExportRequest and sends the outcome to the sink. Printing and exporting return
 * their result directly, and an export also notifies the sinks of exportEvents(). The members
 * share the report's `shownSelection`, which getPage() sets and Print() reads.
 */
#include "automation/viewers/viewer_members.h"

#include "automation/pages/pages_interfaces.h"
#include "automation/viewers/view_texts.h"
#include "model/groups/group_path.h"
#include "platform/com/error_info.h"
#include "platform/hosts/error.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

// The sink receives these numbers as the first argument of OnDataAvailable(), so they are part of
// the contract with the viewer controls and must not change.
enum class AnswerKind : LONG { bytes = 1, pageNumber = 2, drilledView = 3, result = 4, found = 5 };

}  // namespace

// What a sink gets in one OnDataAvailable() call. `parameter` is used by the kinds with a second
// value: the group name of a drilled view, the section instance of a found place and the text of a
// result.
struct SourceRequest::Answer {
    AnswerKind kind;
    Variant data;
    Variant parameter = {};
};

SourceRequest::SourceRequest(HostedReport& report, const IID& caller, std::int64_t cookie, TextView branch,
                             TextView subreportContext, TextView formula)
    : report_(report), caller_(caller), view_(parseView(branch, subreportContext, formula)) {
    // Only compares the cookie with the addresses of sinks, because a number from a host must never become a
    // pointer.
    for (const CountedPtr<IUnknown>& sink : report.sourceEvents().sinks()) {
        // Without a match, `sink_` stays null: the work is still done, but nobody is told. The
        // cast relies on sourceEvents() holding sinks of this interface only.
        if (reinterpret_cast<std::intptr_t>(sink.get()) == cookie) {
            sink_ = static_cast<IVarnockReportSourceEvents*>(sink.get());
        }
    }
}

// Tells the sink of the start, the answer and the end, in this order. An exception doesn't leave
// the work; it becomes a second kind of answer, with the HRESULT and its message. The same happens
// if OnDataAvailable() itself returns a failure, so a sink that refuses the data is then sent a
// `result`. OnStopBinding() follows in either case.
template <class Work>
void SourceRequest::answer(Work&& work) {
    const auto send = [&](const Answer& given) {
        return sink_ ? sink_->OnDataAvailable(Variant(static_cast<LONG>(given.kind)), given.data,
                                              given.parameter)
                     : S_OK;
    };
    if (sink_) sink_->OnStartBinding(0);
    HRESULT result = S_OK;
    {
        // Ends before a failure is sent, but must still exist in the handler, which gets the
        // HRESULT from it.
        const frame::Call call(report_, caller_);
        try {
            result = send(work(report_.idleRequest()));
        } catch (...) {
            result = call.failure();
        }
    }
    if (failed(result))
        send({AnswerKind::result, Variant(result), Variant(fromUtf8(host::Error(result).what()))});
    if (sink_) sink_->OnStopBinding(0, nullptr);
}

template <bool keepsLines>
void SourceRequest::getPage(LONG page, std::int16_t) {
    answer([&](ExportRequest& request) {
        Answer given{AnswerKind::bytes, {}};
        // Remembers the selection of the page on display, so that a later Print(), which gets no
        // formula, prints the same records.
        report_.shownSelection = view_.selection;
        check(request.renderPageEpf(&view_, page, keepsLines, given.data, caller_));
        return given;
    });
}
// The template is defined in this file only, so both variants that the question tables in the
// header use are instantiated here.
template void SourceRequest::getPage<false>(LONG, std::int16_t);
template void SourceRequest::getPage<true>(LONG, std::int16_t);

void SourceRequest::getTotaller(TextView, LONG startingChild, std::int16_t levels, Argument nodeCounts) {
    answer([&](ExportRequest& request) {
        Answer given{AnswerKind::bytes, {}};
        check(request.renderTotallerEtf(&view_, GroupPath(view_.groupPath), startingChild, levels,
                                        nodeCounts.value(), given.data, caller_));
        return given;
    });
}

void SourceRequest::getLastPageNumber(std::int16_t) {
    answer([&](ExportRequest& request) {
        LONG page = 0;
        check(request.getLastPageNumber(&view_, page, caller_));
        return Answer{AnswerKind::pageNumber, Variant(page)};
    });
}

void SourceRequest::findGroup(TextView group, std::int16_t) {
    answer([&](ExportRequest& request) {
        LONG page = 0;
        check(request.getPageNumberForGroup(&view_, GroupPath(parseBranch(group)), page, caller_));
        return Answer{AnswerKind::pageNumber, Variant(page)};
    });
}

// `fromPage` is the start of the search and afterwards the page of the answer. A direction other
// than qvBackward searches forwards.
void SourceRequest::findText(LONG fromPage, LONG, TextView text, host::QVSearchDirection direction,
                             std::int16_t) {
    answer([&](ExportRequest& request) {
        check(request.searchForText(&view_, text, direction == host::qvBackward, fromPage, caller_));
        return Answer{AnswerKind::pageNumber, Variant(fromPage)};
    });
}

void SourceRequest::drill(LONG page, LONG x, LONG y, std::int16_t) {
    answer([&](ExportRequest& request) {
        PageRequestContext drilled;
        check(request.drill(&view_, page, {x, y}, drilled, caller_));
        return Answer{AnswerKind::drilledView, longArrayToVariant(drilled.groupPath),
                      Variant(drilled.groupName)};
    });
}

// `page` and `sectionInstance` serve both ways too: they say where the search starts and then
// where it ended.
void SourceRequest::search(LONG page, LONG sectionInstance, TextView searchFormula) {
    answer([&](ExportRequest& request) {
        check(request.searchWithFormula(&view_, searchFormula, page, sectionInstance, caller_));
        return Answer{AnswerKind::found, Variant(page), Variant(sectionInstance)};
    });
}

// Success is also sent as a `result`, here S_OK with an empty text, so a sink must look at the
// code to tell it from a failure.
void SourceRequest::refresh() {
    answer([&](ExportRequest& request) {
        check(request.refreshData(caller_, true));
        return Answer{AnswerKind::result, Variant(S_OK), Variant(u"")};
    });
}

HRESULT ViewerMembers::Print(HostedReport& report, TextView branch, std::int16_t) {
    const PageRequestContext view = parseView(branch, {}, report.shownSelection);
    return report.idleRequest().printWithDialog(&view, IVarnockReportPrinterPort::iid);
}

HRESULT ViewerMembers::Print(HostedReport& report, TextView branch, std::int16_t, TextView subreportContext) {
    const PageRequestContext view = parseView(branch, subreportContext, report.shownSelection);
    return report.idleRequest().printWithDialog(&view, IVarnockReportPrinterPortEx::iid);
}

// Shows the export dialog over the host's window and reports the outcome twice: as events to the
// sinks and as the returned HRESULT. The view is parsed inside the `try`, so a refused text also
// reaches the sinks as a failed export.
HRESULT ViewerMembers::Export(HostedReport& report, LONG window, TextView branch, TextView subreportContext,
                              TextView formula, Argument) {
    const IID& caller = IVarnockReportExport::iid;
    ExportRequest& request = report.idleRequest();
    // Read before the window is replaced, because it is put back after the export, whether that
    // succeeded or not.
    const Handle formerWindow = request.dialogParentWindow();
    HRESULT result = S_OK;
    {
        const frame::Call call(report, caller);
        try {
            const PageRequestContext view = parseView(branch, subreportContext, formula);
            if (window != 0) check(request.setDialogParentWindow(caller, static_cast<Handle>(window)));
            result = request.exportWithDialog(&view, caller);
        } catch (...) {
            result = call.failure();
        }
    }
    // Saves the error information, because the sinks may make calls that change it.
    const CountedPtr<IErrorInfo> error = getErrorInfo();
    if (window != 0) request.setDialogParentWindow(caller, formerWindow);

    // A failed result outweighs the status of the request, which may not have changed if the
    // failure came before the export began. With a status other than the three below, no event is
    // sent.
    const PrintingProgress status = failed(result) ? PrintingProgress::failed : request.status();
    for (const CountedPtr<IUnknown>& connected : report.exportEvents().sinks()) {
        auto& sink = static_cast<IVarnockReportExportEvents&>(*connected);
        if (status == PrintingProgress::completed) sink.ExportComplete(nullptr, nullptr);
        if (status == PrintingProgress::failed) sink.ExportFailed();
        if (status == PrintingProgress::cancelled) sink.ExportCancelled();
    }
    // Puts the saved information back, so that the host finds the error that belongs to `result`.
    setErrorInfo(error.get());
    return result;
}

}  // namespace varnock
