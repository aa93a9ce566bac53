#include "format/pages/page_store.h"

#include <algorithm>

#include "format/jobs/paged_document.h"
#include "format/pages/formatted_page.h"
#include "foundation/errors/error_chain.h"
#include "model/report/report_definition.h"
#include "records/source/data_source_base.h"

namespace varnock {

namespace {

constexpr std::size_t otherCachedPages = 3;

const RDFormulaFieldDefinition* recordSelectionOf(const PagedDocument& document) {
    return document.reportDefinition()->getSpecialFormula(SpecialFormula::recordSelection);
}

}  // namespace

void PFPageCache::store(PagePtr page) {
    drop(page->pageNumber());
    if (page->pageNumber() == 1) {
        first_ = std::move(page);
    } else if (page->isLastPage()) {
        last_ = std::move(page);
    } else {
        if (others_.size() == otherCachedPages) others_.pop_back();
        others_.insert(others_.begin(), std::move(page));
    }
}

PFPageCache::PagePtr PFPageCache::find(DWORD number) {
    if (number == 1) return first_;
    if (last_ && last_->pageNumber() == number) return last_;
    const auto found = std::ranges::find(others_, number, &PFFormattedPage::pageNumber);
    if (found == others_.end()) return nullptr;
    std::rotate(others_.begin(), found, found + 1);
    return others_.front();
}

void PFPageCache::drop(DWORD number) {
    if (number == 1) first_.reset();
    if (last_ && last_->pageNumber() == number) last_.reset();
    std::erase_if(others_, [&](const PagePtr& page) { return page->pageNumber() == number; });
}

void PFPageCache::dropFrom(DWORD number) {
    if (number <= 1) first_.reset();
    if (last_ && last_->pageNumber() >= number) last_.reset();
    std::erase_if(others_, [&](const PagePtr& page) { return page->pageNumber() >= number; });
}

// --- The store

FormattedPageCache::FormattedPageCache(PagedDocument& document, DSDataSourceBase& source,
                                       const DSReportParameters* parameters)
    : document_(document),
      source_(&source),
      parameters_(parameters),
      selection_(recordSelectionOf(document)) {}

FormattedPageCache::~FormattedPageCache() = default;

DSDataSourceBase* FormattedPageCache::dataSource() const noexcept {
    return static_cast<DSDataSourceBase*>(source_.get());
}

bool FormattedPageCache::isDrillDownView() const {
    return dataSource() && dataSource()->hasDrillDownParameters();
}

bool FormattedPageCache::fitsSelection() const {
    return selection_ == recordSelectionOf(document_);
}

void FormattedPageCache::addPage(std::shared_ptr<PFPageFormatState> state) {
    const DWORD number = state->pageNumber;
    if (!states_.addPage(std::move(state))) pages_.dropFrom(number);
}

void FormattedPageCache::discardPagesFrom(DWORD number) {
    discardEntriesFrom(number);
    states_.discardFrom(number);
    if (number > 2) return;
    // Replaces the state of page 1 as well, because the page may end elsewhere now.
    states_.discardFrom(1);
    isNew_ = true;
    hasCountedPages_ = arePageCountsSettled_ = false;
}

void FormattedPageCache::endAt(DWORD number) {
    pages_.dropFrom(number + 1);
    states_.discardFrom(number + 1);
    states_.finalise();
    hasCountedPages_ = true;
}

PFPageCache::PagePtr FormattedPageCache::findUsableEntry(DWORD number, const PageOptions& options) {
    PFPageCache::PagePtr page = pages_.find(number);
    if (!page) return nullptr;
    const bool lacksCount =
        page->traits.isMissingPageCount && (!options.allowsMissingPageCount || hasCountedPages_);
    if (!lacksCount && (!options.rawOutput || page->traits.rawOutput)) {
        return page;
    }
    pages_.drop(number);
    return nullptr;
}

void FormattedPageCache::storePage(PFPageCache::PagePtr page) {
    const bool isFirst = page->pageNumber() == 1;
    pages_.store(std::move(page));
    if (isFirst) renderFirstPage();
}

void FormattedPageCache::discardEntriesFrom(DWORD number) {
    images_.clear();
    pages_.dropFrom(number);
}

void FormattedPageCache::renderFirstPage() {
    const PFPageCache::PagePtr page = pages_.find(1);
    // Ignores errors, because the pages are useful without the picture.
    if (page && !isDrillDownView()) guarded([&] { return page->renderThumbnail(); }).ignore();
}

}  // namespace varnock
