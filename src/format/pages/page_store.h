// The cache for one view of a report: the states of its pages, and a few finished pages.
#pragma once

#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "format/pages/page_state.h"
#include "foundation/objects/observed_ptr.h"
#include "platform/memory/global_blocks.h"

namespace varnock {

class DSDataSourceBase;
class DSReportParameters;
class PFFormattedPage;
class PagedDocument;
class RDArea;
class RDFormulaFieldDefinition;

// Options for making a page.
struct PageOptions {
    // Whether the page may be made before all pages are counted. It then lacks the total in "Page N of M".
    bool allowsMissingPageCount = false;
    bool rawOutput = false;
};

// A few finished pages: the first, the last, and the three others that were used last.
class PFPageCache {
public:
    using PagePtr = std::shared_ptr<const PFFormattedPage>;

    // Stores the page, replacing one with the same number.
    void store(PagePtr page);
    PagePtr find(DWORD number);
    void drop(DWORD number);
    void dropFrom(DWORD number);

private:
    PagePtr first_;
    PagePtr last_;
    std::vector<PagePtr> others_;  // the newest first
};

// Bitmaps of pictures that are the same on all pages, kept for writing further pages as data.
using PageImages = std::map<std::pair<const void*, COLORREF>, GlobalBlockPtr>;

class FormattedPageCache {
public:
    FormattedPageCache(PagedDocument& document, DSDataSourceBase& source,
                       const DSReportParameters* parameters);
    ~FormattedPageCache();
    FormattedPageCache(const FormattedPageCache&) = delete;
    FormattedPageCache& operator=(const FormattedPageCache&) = delete;

    PagedDocument& document() const noexcept { return document_; }
    // Returns null once the data source is deleted.
    DSDataSourceBase* dataSource() const noexcept;
    // Returns the run's parameters, which identify the view and are only compared.
    const DSReportParameters* parameters() const noexcept { return parameters_; }
    bool isDrillDownView() const;
    // Whether the report still selects its records by the same formula as for these pages.
    bool fitsSelection() const;

    // --- The states of pages.
    const PFPageList& pageList() const noexcept { return states_; }
    const std::shared_ptr<PFPageFormatState>& findPage(DWORD number) const noexcept {
        return states_.findPage(number);
    }
    const std::shared_ptr<PFPageFormatState>& returnTo(DWORD number) { return states_.returnTo(number); }
    void addPage(std::shared_ptr<PFPageFormatState> state);
    // Drops the states and the finished pages from `number` on.
    void discardPagesFrom(DWORD number);
    bool isLastPageKnown() const noexcept { return states_.isLastPageKnown(); }
    DWORD getLastPageNumber() const noexcept { return states_.getLastPageNumber(); }
    // Returns how many pages have a known end.
    DWORD getKnownPageCount() const noexcept { return getLastPageNumber() - (isLastPageKnown() ? 0 : 1); }
    // Drops all pages after this one, which has turned out to be the last, and sets the page counts in the
    // states.
    void endAt(DWORD number);
    // Whether the states have page counts. This stays true if a page later ends elsewhere than when it was
    // counted.
    bool hasCountedPages() const noexcept { return hasCountedPages_; }
    // Whether the page counts are final: another count has confirmed them, or none is necessary.
    bool arePageCountsSettled() const noexcept { return arePageCountsSettled_; }
    void settlePageCounts() noexcept { arePageCountsSettled_ = true; }
    // Returns true once, when page 1 is made for the first time after the pages were discarded.
    bool takeFirstPageFlag() noexcept { return std::exchange(isNew_, false); }

    // --- Finished pages.
    PFPageCache::PagePtr findEntry(DWORD number) { return pages_.find(number); }
    // Returns null if the page isn't cached or doesn't satisfy the options. In the latter case, drops it from
    // the cache.
    PFPageCache::PagePtr findUsableEntry(DWORD number, const PageOptions& options);
    void storePage(PFPageCache::PagePtr page);
    void discardEntriesFrom(DWORD number);
    // Drops a page that is hardly needed again, except page 1, which may still become the preview picture.
    void discardUsedEntry(DWORD number) {
        if (number != 1) pages_.drop(number);
    }
    // Makes page 1 the document's preview picture, if the page is cached and the document wants a picture.
    void renderFirstPage();

    PageImages& getPageImages() noexcept { return images_; }

private:
    PagedDocument& document_;
    ObservedPtr<CZObjectWithDependencies> source_;
    const DSReportParameters* parameters_;
    const RDFormulaFieldDefinition* selection_;  // the selection formula of these pages, only compared
    PFPageList states_;
    PFPageCache pages_;
    PageImages images_;
    bool isNew_ = true;
    bool hasCountedPages_ = false;
    bool arePageCountsSettled_ = false;
};

}  // namespace varnock
