// The pages of one view. They store only their numbers: each call lays out the page again, or finds it in the
// report's cache.
#include "automation/frame/automation_objects.h"
#include "automation/pages/page_views.h"
#include "automation/pages/pages_faces.h"
#include "foundation/files/temp_file.h"

namespace varnock {

namespace {

// Holds the generator, which in turn holds the engine. A host may therefore release both and still
// use the pages.
struct OfPages : OfHostedReport {
    explicit OfPages(HeldPlace<OfPageGenerator> owner)
        : OfHostedReport(*owner->document()), generator(std::move(owner)) {}

    // Asks the request each time instead of storing the number, so the answer follows the report's
    // current state.
    LONG lastPageNumber(const IID& caller) const {
        LONG last = 0;
        check(idleRequest().getLastPageNumber(&generator->view, last, caller));
        return last;
    }

    HeldPlace<OfPageGenerator> generator;
};

// Derives from the collection's data to reuse the generator and `lastPageNumber`. `Item` copies
// that data, so a page doesn't need the collection to stay alive.
struct OfPage : OfPages {
    LONG number;
};

struct PageMembers {
    // The parent of a page is the generator, not the collection that returned the page.
    static CCmdTarget& Parent(OfPage& page) {
        const CallLogEntry entry = page.generator->log(u"IPage::get_Parent");
        return *page.generator.object;
    }
    static LONG PageNumber(OfPage& page) {
        const CallLogEntry entry = page.generator->log(u"IPage::get_PageNumber");
        return page.number;
    }
    static bool IsLastPage(OfPage& page) {
        const CallLogEntry entry = page.generator->log(u"IPage::get_IsLastPage");
        const LONG last = page.lastPageNumber(IPage::iid);
        // The number was valid when the page was created, but the count is fetched anew. If page 5
        // is asked after the report has shrunk to 4 pages, this fails with a bad index instead of
        // returning false.
        require(page.number <= last, DISP_E_BADINDEX);
        return page.number == last;
    }
    static bool IsMissingTotalPageCount(OfPage& page) {
        const CallLogEntry entry = page.generator->log(u"IPage::get_IsMissingTotalPageCount");
        bool missing = false;
        check(page.idleRequest().isTotalPageCountMissing(&page.generator->view, page.number, missing,
                                                         IPage::iid));
        return missing;
    }

    static Variant RenderEPF(OfPage& page, host::QVRenderResultType) {
        const CallLogEntry entry = page.generator->log(u"IPage::RenderEPF");
        Variant bytes;
        check(page.idleRequest().renderPageEpf(&page.generator->view, page.number, true, bytes, IPage::iid));
        return bytes;
    }
    static Variant RenderHTML(OfPage& page, bool drillDownLinks, host::QVHTMLPageStyle style, LONG toolbar,
                              TextView baseUrl, host::QVRenderResultType resultType) {
        const CallLogEntry entry = page.generator->log(u"IPage::RenderHTML");
        ExportRequest& request = page.idleRequest();
        // The style and toolbar are checked before the page is written, so wrong arguments cost no
        // layout. The toolbar needs at least one flag: 0 is refused.
        requireMember(style);
        requireBetween(toolbar, 1, host::qvToolbarRefreshButton | host::qvToolbarSearchBox);
        const PageRequestContext& view = page.generator->view;
        CZTempFile file;
        check(request.writePageFile(&view, page.number, file, IPage::iid));
        return page.generator->engine->toHtml(
            file, static_cast<VARTYPE>(resultType), [&](PageTranslator& translator, auto... files) {
                return translator.translatePage(files..., view.groupPath, style, toolbar, drillDownLinks,
                                                baseUrl);
            });
    }
};
using CMPage = Wrapper<OfPage, IPageFace, PageMembers>;

struct PagesMembers {
    // Returns a new collection over the same generator, so an enumeration doesn't use the object
    // that the host already holds.
    static CountedPtr<CZCollection> _NewEnum(OfPages& pages) {
        const CallLogEntry entry = pages.generator->log(u"IPages::get__NewEnum");
        return createPages(pages.generator);
    }
    static CCmdTarget& Parent(OfPages& pages) {
        const CallLogEntry entry = pages.generator->log(u"IPages::get_Parent");
        return *pages.generator.object;
    }
    static LONG Count(OfPages& pages) {
        const CallLogEntry entry = pages.generator->log(u"IPages::get_Count");
        return pages.lastPageNumber(IPages::iid);
    }
    // Finds out whether the page exists by laying out the report up to it, without asking for the
    // last page number.
    static CountedPtr<CCmdTarget> Item(OfPages& pages, LONG index) {
        const CallLogEntry entry = pages.generator->log(u"IPages::get_Item");
        ExportRequest& request = pages.idleRequest();
        require(index >= 1, DISP_E_BADINDEX);
        LONG reached = index;
        check(request.formatToPage(&pages.generator->view, reached, IPages::iid));
        // `formatToPage` replaces `reached` with the page it got to. If page 7 is requested and
        // the layout ends at page 5, the numbers differ and the index is refused.
        require(reached == index, DISP_E_BADINDEX);
        return makeObject<CMPage>(OfPage{pages, index});
    }
};
using CMPages = Collection<OfPages, IPagesFace, PagesMembers>;

}  // namespace

// Also used by `_NewEnum`, which passes a copy of its held generator and so adds a reference.
CountedPtr<CZCollection> createPages(HeldPlace<OfPageGenerator> generator) {
    return makeObject<CMPages>(OfPages(std::move(generator)));
}

}  // namespace varnock
