// A report whose pages are asked for one at a time, also by viewer controls.
#pragma once

#include "automation/viewers/viewers_interfaces.h"
#include "platform/com/interface_object.h"
#include "support/host_report.h"

namespace varnock {

// Hears the answers.
struct ViewerSink : InterfaceObject<IVarnockReportSourceEvents> {
    HRESULT OnStartBinding(LONG) override { return heard.push_back("start"), S_OK; }
    HRESULT OnStopBinding(LONG, BSTR) override { return heard.push_back("stop"), S_OK; }
    HRESULT OnDataAvailable(VARIANT kind, VARIANT data, VARIANT text) override {
        heard.push_back(std::to_string(kind.i4) + (kind.i4 == 2 ? ": " + std::to_string(data.i4) : ""));
        lastText = text.vt == VT_BSTR ? TextView(text.text) : TextView();
        return S_OK;
    }
    std::vector<std::string> heard;
    CString lastText;
};

class Viewers : public HostTest {
protected:
    // By which the report knows the sink.
    std::int64_t connect(ViewerSink& sink) const { return connect(sink, report); }
    static std::int64_t connect(ViewerSink& sink, const host::Report& to) {
        CountedPtr<IConnectionPoint> point;
        DWORD connection = 0;
        throwIfFailed(to.as<IConnectionPointContainer>()->FindConnectionPoint(IVarnockReportSourceEvents::iid,
                                                                              point.out()));
        throwIfFailed(point->Advise(&sink, &connection));
        return reinterpret_cast<std::int64_t>(static_cast<IVarnockReportSourceEvents*>(&sink));
    }
    void withoutDatabase(const std::function<void()>& ask) const {
        const std::string away = folder.path("away.db");
        std::filesystem::rename(database, away);
        ask();
        std::filesystem::rename(away, database);
    }
    // As HTML.
    static std::string firstPageOf(const host::PageGenerator& view) { return pageOf(view, 1); }
    static std::string pageOf(const host::PageGenerator& view, LONG number) {
        return view.Pages()
            .Item(number)
            .RenderHTML(false, host::qvPlainPageStyle, host::qvToolbarRefreshButton, "",
                        host::qvUISafeArrayType)
            .as<std::string>();
    }
    // From 1; the text must be there.
    LONG pdfPageWith(const std::string& text) const {
        exportTo(report, pdf);
        const std::string all = textOfPdf(pdf);
        return 1 + static_cast<LONG>(std::ranges::count(all.substr(0, all.find(text)), '\f'));
    }

    host::Report report = ordersByProduct();
    host::PageEngine engine = report.PageEngine();
    host::PageGenerator whole = engine.CreatePageGenerator(host::arrayOf());
};

}  // namespace varnock
