// The generator of pages, which makes any page on request from a small state instead of the pages before it.
//
// A viewer may ask for page 700 and then for page 7. Where a page begins depends on all pages before it, but
// keeping 700 finished pages would take too much memory, and making the earlier ones for each request too
// much time. So only a state is kept for each page (format/pages/page_state.h): the record and the section
// with which the page begins, and what printing has computed up to there, such as running totals and the
// variables of formulas. From a state, `PageBuilder` makes the page and the next state:
//
//     state 1 --> state 2 --> state 3 --> ... --> state 700     kept for all pages reached so far
//        |           |           |                    |
//        v           v           v                    v
//     page 1      page 2      page 3              page 700      made on request; only a few are kept
//
// To count a page means to find only where it ends. `PageBuilder` does this in the same way, but skips most
// objects that can change neither the height of their section nor a variable. If page 7 is requested first,
// pages 1 to 6 are only counted. If the report prints the number of pages, as in "Page 7 of 700", all pages
// are counted before any is made, unless the caller accepts a page without this number. If sections may
// appear or grow because of the number, counting is repeated until the number stays the same. If it never
// does, the higher number is used after some rounds.
//
// If the variables are large, only some states keep them, and a page between these is reached by counting
// from the last such state before it. If a subreport continues on the next page, its own state is part of
// that page's state. Editing or refreshing the report drops all states.
//
// What must always hold:
// - Whatever earlier pages have computed must reach a page through its state. Page 7 is therefore the same
//   whether page 6 has been made, only counted, or made again. Charts of values that are known only while
//   printing, such as running totals, are an exception: `DSGridManager` keeps these values for each group.
// - Counting ends a page exactly where making it does. If a page ends elsewhere than before, for instance
//   because a host's event handler has hidden a section, the states of later pages are dropped.
#pragma once

#include <functional>
#include <memory>

#include "format/pages/page_store.h"
#include "foundation/objects/observed_use.h"

namespace varnock {

class DSStatusSink;
class RecordCursor;

// How far a run counts pages: by default, to the last one.
struct CountingLimits {
    DWORD requestedPage = 0;
    DWORD maxPages = 0;
    // Ends the run after the current page when it becomes true. Ignored if `maxPages` is 0.
    const bool* stopFlag = nullptr;
};

// Makes the pages of a view in the report's paper size and margins. Cheap to create, because everything
// permanent is in the page store. If the data source is cancelled or halted, no further pages are made:
// operations that need one return userCancelled, and the pages reached so far are kept.
class PFPageGenerator {
public:
    // `source` must be up to date with the report (see `DataSourceManager::checkForDataSourceChanges`).
    // `parameters` are those of the run, which subreports need.
    PFPageGenerator(DSDataSourceBase& source, std::shared_ptr<FormattedPageCache> store,
                    const DSReportParameters* parameters);
    ~PFPageGenerator();
    PFPageGenerator(const PFPageGenerator&) = delete;
    PFPageGenerator& operator=(const PFPageGenerator&) = delete;

    PageOptions options;
    // Called for each page that is passed on the way to a later one.
    std::function<void(DWORD number)> onPassingPage;
    void setStatusSink(DSStatusSink* sink);
    FormattedPageCache& pageStore() const noexcept { return *store_; }

    // Makes the page, or gets it from the cache. Sets `number` to that of the last page if it is too high.
    // Leaves `page` null, without an error, if the host has rejected a report without records.
    ErrorNumber getPage(DWORD& number, std::shared_ptr<const PFFormattedPage>& page);
    // Finds where pages begin, from the last known page up to the limits.
    ErrorNumber formatPagesUntil(const CountingLimits& limits = {});
    // Finds where all pages begin, if the report shows their number or has alerts.
    ErrorNumber countPagesIfNeeded();
    // Finds where the page of `state` ends. Sets `next` to null after the last page.
    ErrorNumber formatNextPage(std::shared_ptr<PFPageFormatState> state,
                               std::shared_ptr<PFPageFormatState>& next);

private:
    // Whether pages can be shown before all are counted, because no section depends on their number or the
    // number is final.
    bool mayStopEarly() const;
    // After all pages are counted, counts them again until sections that depend on their number no longer
    // change it.
    ErrorNumber settlePageCounts();
    ErrorNumber reachPage(DWORD number, std::shared_ptr<PFPageFormatState>& state);
    // Finds where the pages from `state` on end, until `state` is that of page `number` or of the last page.
    ErrorNumber passPages(DWORD number, std::shared_ptr<PFPageFormatState>& state);
    ErrorNumber finishPage(const std::shared_ptr<PFPageFormatState>& state,
                           std::shared_ptr<const PFFormattedPage>& page);
    // Makes the page. If `page` is null, only finds where it ends.
    ErrorNumber formatPage(PFPageFormatState& state, std::shared_ptr<const PFFormattedPage>* page);
    ErrorNumber checkCancel() const;

    ObservedUse<DSDataSourceBase> source_;
    std::shared_ptr<FormattedPageCache> store_;
    const DSReportParameters* parameters_;
    CountedPtr<DSStatusSink> sink_;
    // Whether all pages must be counted first: the report shows their number, or has alerts, which must have
    // checked all records.
    bool needsPageCount_;
};

}  // namespace varnock
