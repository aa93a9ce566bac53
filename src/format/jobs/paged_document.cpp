#include "format/jobs/paged_document.h"

#include <algorithm>

#include "format/pages/page_store.h"
#include "format/sections/work_lists.h"
#include "foundation/dates/day_numbers.h"
#include "model/report/report_change.h"
#include "records/source/data_source_base.h"

namespace varnock {

VARNOCK_CLASS_RECORD(PagedDocument, DataDocument)

PagedDocument::PagedDocument() = default;

PagedDocument::PagedDocument(PagedDocument& parent, DWORD number) : DataDocument(parent, number) {}

PagedDocument::~PagedDocument() {
    deleteContents();
}

PagedDocument& PagedDocument::of(const DSDataSourceBase& source) noexcept {
    return static_cast<PagedDocument&>(source.document());
}

CZDoc* PagedDocument::createSubdocumentObject(DWORD number) {
    return new PagedDocument(*this, number);
}

void PagedDocument::reportEnding() {
    pageStores_.clear();
    workLists_.reset();
    DataDocument::reportEnding();
}

// --- Page stores

std::shared_ptr<FormattedPageCache> PagedDocument::findViewFormatInfo(
    const DSDataSourceBase& source, const DSReportParameters* parameters) const {
    const auto found = std::ranges::find_if(pageStores_, [&](const auto& store) {
        return store->dataSource() == &source && store->parameters() == parameters && store->fitsSelection();
    });
    return found == pageStores_.end() ? nullptr : *found;
}

bool PagedDocument::hasViewFormatInfos() const {
    return std::ranges::any_of(pageStores_, [](const auto& store) { return store->fitsSelection(); });
}

std::shared_ptr<FormattedPageCache> PagedDocument::getViewFormatInfo(DSDataSourceBase& source,
                                                                     const DSReportParameters* parameters) {
    if (std::shared_ptr<FormattedPageCache> found = findViewFormatInfo(source, parameters)) return found;
    std::erase_if(pageStores_,
                  [](const auto& store) { return !store->dataSource() || !store->fitsSelection(); });
    // Makes `workLists` examine the report's sections again for the new store, because not every change of
    // the report is announced.
    ++rootPaged().changeCount_;
    return pageStores_.emplace_back(std::make_shared<FormattedPageCache>(*this, source, parameters));
}

void PagedDocument::removeViewFormatInfo(const DSDataSourceBase& source,
                                         const DSReportParameters& parameters) {
    const std::size_t removed = std::erase_if(pageStores_, [&](const auto& store) {
        if (store->parameters() != &parameters || (store->dataSource() && store->dataSource() != &source))
            return false;
        store->discardEntriesFrom(1);
        return true;
    });
    if (removed > 0) forgetPrintTimeWithoutPages();
}

void PagedDocument::discardViewFormatInfos() {
    for (CZDoc* subreport : subdocuments()) static_cast<PagedDocument*>(subreport)->discardViewFormatInfos();
    // Empties the discarded stores, because a job may still use one and must not find pages of the old
    // report.
    for (const auto& store : std::exchange(pageStores_, {})) store->discardPagesFrom(1);
    ++rootPaged().changeCount_;
    forgetPrintTimeWithoutPages();
}

void PagedDocument::resetFormattedPages(bool discardPages) {
    for (DataDocument* subreport : subreportDocuments()) {
        static_cast<PagedDocument*>(subreport)->resetFormattedPages(discardPages);
    }
    for (const auto& store : pageStores_) {
        if (discardPages)
            store->discardPagesFrom(1);
        else
            store->discardEntriesFrom(1);
    }
    if (discardPages) ++rootPaged().changeCount_;
    // Drops what is known about the report's sections, because it may include changes that a host has made
    // for a single format event.
    workLists_.reset();
}

void PagedDocument::beginOutput() {
    if (hasPageListeners()) resetFormattedPages(true);
}

bool PagedDocument::hasPageListeners() const {
    return hasPageListener() || std::ranges::any_of(subreportDocuments(), [](const DataDocument* subreport) {
               return static_cast<const PagedDocument*>(subreport)->hasPageListeners();
           });
}

void PagedDocument::pageListenersChanged() {
    PagedDocument& root = rootPaged();
    root.pageListenersChanged_ = root.isProcessing();
    if (!root.isProcessing()) root.discardViewFormatInfos();
}

void PagedDocument::endJob() {
    PagedDocument& root = rootPaged();
    root.resumeSections();
    if (std::exchange(root.pageListenersChanged_, false)) {
        root.discardViewFormatInfos();
    } else if (root.hasPageListeners()) {
        root.resetFormattedPages(false);
    }
}

// Resets the print date and time if no pages are left, so that new pages show the current time. Keeps a date
// or time that the user has set.
void PagedDocument::forgetPrintTimeWithoutPages() {
    if (isSubreport() || !pageStores_.empty() || isPrintDateSet()) return;
    setPrintDate(noDay, false);
    setPrintTime(noTime, false);
}

void PagedDocument::makePreviewPicture() {
    const auto found = std::ranges::find_if(
        pageStores_, [](const auto& store) { return !store->isDrillDownView() && store->fitsSelection(); });
    if (found != pageStores_.end()) (*found)->renderFirstPage();
}

// --- Work lists

std::shared_ptr<const PFReportWorkLists> PagedDocument::workLists() {
    if (!workLists_ || workListsCount_ != rootPaged().changeCount_) {
        workLists_ = std::make_shared<const PFReportWorkLists>(*reportDefinition());
        workListsCount_ = rootPaged().changeCount_;
    }
    return workLists_;
}

void PagedDocument::setModified(bool modified, bool keepStamp) {
    if (modified) ++rootPaged().changeCount_;
    DataDocument::setModified(modified, keepStamp);
}

void PagedDocument::notifyChange(CObject* sender, DWORD hint, CZChangeData* record) {
    PagedDocument& root = rootPaged();
    ++root.changeCount_;
    // Discards pages before a part of the report is deleted, because they point into it. While a job runs,
    // discards only the finished pages, because the job still uses the page stores: it may delete objects
    // itself when it verifies the database.
    using enum ReportChange;
    if (const ReportChange change{hint};
        change == objectDeleted || change == sectionDeleted || change == groupDeleted) {
        if (root.isProcessing())
            root.resetFormattedPages(false);
        else
            root.discardViewFormatInfos();
    }
    DataDocument::notifyChange(sender, hint, record);
}

}  // namespace varnock
