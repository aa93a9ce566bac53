// Makes the pages of one view on demand. To reach a page it goes on from the nearest known one, and makes
// those in between only far enough to see where they end.
#pragma once

#include <functional>
#include <memory>

#include "format/pages/page_store.h"
#include "foundation/objects/observed_use.h"

namespace varnock {

class DSStatusSink;
class RecordCursor;

// How far a counting run goes: by default to the last page.
struct CountingLimits {
    DWORD requestedPage = 0;
    DWORD mostPages = 0;
    // Once true, it ends the run after any page, but only where `mostPages` is set.
    const bool* stopFlag = nullptr;
};

// Cheap to make: all that lasts is in the page store. Paper and margins are the report's. Every operation
// answers userCancelled when the data source is cancelled or halted, and the pages reached so far stay.
class PFPageGenerator {
public:
    // The source has been checked for changes of the report. Subreports need the run's parameters.
    PFPageGenerator(DSDataSourceBase& source, std::shared_ptr<FormattedPageCache> store,
                    const DSReportParameters* parameters);
    ~PFPageGenerator();
    PFPageGenerator(const PFPageGenerator&) = delete;
    PFPageGenerator& operator=(const PFPageGenerator&) = delete;

    PageOptions options;
    // Hears of each page that is passed on the way to a later one.
    std::function<void(DWORD number)> onPassingPage;
    void setStatusSink(DSStatusSink* sink);
    FormattedPageCache& pageStore() const noexcept { return *store_; }

    // A number beyond the end becomes that of the last page. No page, and no error, when a host has turned
    // down a report without records.
    ErrorNumber getPage(DWORD& number, std::shared_ptr<const PFFormattedPage>& page);
    // Finds where pages begin, from the last known one on.
    ErrorNumber formatPagesUntil(const CountingLimits& limits = {});
    // Finds where all pages begin, in a report that shows their count.
    ErrorNumber countPagesIfNeeded();
    // Finds where that page ends; `next` is none after the last one.
    ErrorNumber formatNextPage(std::shared_ptr<PFPageFormatState> state,
                               std::shared_ptr<PFPageFormatState>& next);

private:
    // Whether pages can be shown before all are counted: their records don't depend on the count.
    bool mayStopEarly() const;
    // Once all pages are counted: counts them again while sections that depend on the count change it.
    ErrorNumber settlePageCounts();
    ErrorNumber reachPage(DWORD number, std::shared_ptr<PFPageFormatState>& state);
    // Counts pages from `state` on, which becomes that of the wanted page, or of the last one.
    ErrorNumber passPages(DWORD number, std::shared_ptr<PFPageFormatState>& state);
    ErrorNumber finishPage(const std::shared_ptr<PFPageFormatState>& state,
                           std::shared_ptr<const PFFormattedPage>& page);
    // Without `page`, the page is only counted.
    ErrorNumber formatPage(PFPageFormatState& state, std::shared_ptr<const PFFormattedPage>* page);
    ErrorNumber checkCancel() const;

    ObservedUse<DSDataSourceBase> source_;
    std::shared_ptr<FormattedPageCache> store_;
    const DSReportParameters* parameters_;
    CountedPtr<DSStatusSink> sink_;
    // The report shows its page count, or has alerts, which must have seen all records.
    bool needsPageCount_;
};

}  // namespace varnock
