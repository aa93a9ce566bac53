// What is kept of one view of a report between requests for its pages.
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

// How a page is wanted.
struct PageOptions {
    // It needn't wait until all pages are counted, and then has no "of M".
    bool allowsMissingPageCount = false;
    bool rawOutput = false;
};

// A few finished pages: the first, the last, and the three others that were used last.
class PFPageCache {
public:
    using PagePtr = std::shared_ptr<const PFFormattedPage>;

    // In the place of a page of the same number.
    void store(PagePtr page);
    PagePtr find(DWORD number);
    void drop(DWORD number);
    void dropFrom(DWORD number);

private:
    PagePtr first_;
    PagePtr last_;
    std::vector<PagePtr> others_;  // the newest first
};

// The bitmaps that page data has made of pictures that are the same on all pages.
using PageImages = std::map<std::pair<const void*, COLORREF>, GlobalBlockPtr>;

class FormattedPageCache {
public:
    FormattedPageCache(PagedDocument& document, DSDataSourceBase& source,
                       const DSReportParameters* parameters);
    ~FormattedPageCache();
    FormattedPageCache(const FormattedPageCache&) = delete;
    FormattedPageCache& operator=(const FormattedPageCache&) = delete;

    PagedDocument& document() const noexcept { return document_; }
    // None once it has ended.
    DSDataSourceBase* dataSource() const noexcept;
    // The view's key; it is only compared.
    const DSReportParameters* parameters() const noexcept { return parameters_; }
    bool isDrillDownView() const;
    // False while the report selects its records by another formula than it did for these pages.
    bool fitsSelection() const;

    // --- The states of pages.
    const PFPageList& pageList() const noexcept { return states_; }
    const std::shared_ptr<PFPageFormatState>& findPage(DWORD number) const noexcept {
        return states_.findPage(number);
    }
    const std::shared_ptr<PFPageFormatState>& returnTo(DWORD number) { return states_.returnTo(number); }
    void addPage(std::shared_ptr<PFPageFormatState> state);
    // With the finished pages from `number` on.
    void discardPagesFrom(DWORD number);
    bool isLastPageKnown() const noexcept { return states_.isLastPageKnown(); }
    DWORD getLastPageNumber() const noexcept { return states_.getLastPageNumber(); }
    // Those that have been made to their end.
    DWORD getKnownPageCount() const noexcept { return getLastPageNumber() - (isLastPageKnown() ? 0 : 1); }
    // That page has turned out to be the last one: the pages get their counts.
    void endAt(DWORD number);
    // The states have page counts. That stays so when a page later ends elsewhere than it was counted.
    bool hasCountedPages() const noexcept { return hasCountedPages_; }
    // They have stood the test of another count, or needn't.
    bool arePageCountsSettled() const noexcept { return arePageCountsSettled_; }
    void settlePageCounts() noexcept { arePageCountsSettled_ = true; }
    // True once, when page 1 is made for the first time since the pages were discarded.
    bool takeFirstPageFlag() noexcept { return std::exchange(isNew_, false); }

    // --- Finished pages.
    PFPageCache::PagePtr findEntry(DWORD number) { return pages_.find(number); }
    // None when the page lacks something that the options don't allow it to lack; it then leaves the cache.
    PFPageCache::PagePtr findUsableEntry(DWORD number, const PageOptions& options);
    void storePage(PFPageCache::PagePtr page);
    void discardEntriesFrom(DWORD number);
    // Of a page that is hardly wanted again. Page 1 may still become the preview picture.
    void discardUsedEntry(DWORD number) {
        if (number != 1) pages_.drop(number);
    }
    // Page 1 becomes the document's preview picture, if it is at hand and one is wanted.
    void renderFirstPage();

    PageImages& getPageImages() noexcept { return images_; }

private:
    PagedDocument& document_;
    ObservedPtr<CZObjectWithDependencies> source_;
    const DSReportParameters* parameters_;
    const RDFormulaFieldDefinition* selection_;  // only compared
    PFPageList states_;
    PFPageCache pages_;
    PageImages images_;
    bool isNew_ = true;
    bool hasCountedPages_ = false;
    bool arePageCountsSettled_ = false;
};

}  // namespace varnock
