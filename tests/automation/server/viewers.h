// A fixture with a report whose pages are requested one at a time, also as viewer controls do it.
#pragma once

#include "automation/viewers/viewers_interfaces.h"
#include "platform/com/interface_object.h"
#include "support/host_report.h"

namespace varnock {

// The event sink of a viewer control. Notes the report's answers.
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
    // Registers the sink, and returns the cookie by which requests name it.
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
    // Returns the first page as HTML.
    static std::string firstPageOf(const host::PageGenerator& view) { return pageOf(view, 1); }
    static std::string pageOf(const host::PageGenerator& view, LONG number) {
        return view.Pages()
            .Item(number)
            .RenderHTML(false, host::qvPlainPageStyle, host::qvToolbarRefreshButton, "",
                        host::qvUISafeArrayType)
            .as<std::string>();
    }
    // Returns the number of the first page with this text, which must exist. Page numbers start at 1.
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
