#include "format/generator/page_generator.h"

#include "format/generator/page_builder.h"
#include "format/generator/page_errors.h"
#include "format/jobs/paged_document.h"
#include "foundation/logs/diagnostics_log.h"
#include "model/report/report_definition.h"
#include "records/source/data_source_base.h"
#include "rows/context/report_context.h"
#include "rows/progress/status_sinks.h"

namespace varnock {

namespace {

// Sets the error of the failed step, or userCancelled if a cancel has caused the failure.
ErrorNumber failedUnlessCancelled(ErrorNumber step, ErrorNumber error) {
    if (!error || error == errors::userCancelled) return error;
    const CZErrorInfoPtr chain = getCurrentError();
    const bool isCancel = chain && chain->code() == error && chain->hasCode(errors::userCancelled);
    return isCancel ? setError(errors::userCancelled) : setError(step, error);
}

}  // namespace

PFPageGenerator::PFPageGenerator(DSDataSourceBase& source, std::shared_ptr<FormattedPageCache> store,
                                 const DSReportParameters* parameters)
    : source_(&source),
      store_(std::move(store)),
      parameters_(parameters),
      needsPageCount_(source.reportContext().hasActiveAlerts() ||
                      source.document().reportDefinition()->usesTotalPageCountOrAlerts()) {}

PFPageGenerator::~PFPageGenerator() = default;

void PFPageGenerator::setStatusSink(DSStatusSink* sink) {
    sink_ = sink;
}

ErrorNumber PFPageGenerator::checkCancel() const {
    if (!source_) return setError(errors::notSupported);
    return source_->poll() || source_->isHalted() ? setError(errors::userCancelled) : errors::none;
}

ErrorNumber PFPageGenerator::getPage(DWORD& number, std::shared_ptr<const PFFormattedPage>& page) {
    page.reset();
    number = std::max<DWORD>(number, 1);
    ErrorNumber error =
        options.allowsMissingPageCount && mayStopEarly() ? errors::none : countPagesIfNeeded();
    std::shared_ptr<PFPageFormatState> state;
    if (!error) error = reachPage(number, state);
    if (!error) {
        number = state->pageNumber;
        page = store_->findUsableEntry(number, options);
        if (page) return errors::none;
        state = store_->returnTo(number);
        error = passPages(number, state);
        number = state->pageNumber;
        if (!error) error = finishPage(state, page);
    }
    if (sink_) sink_->reset();
    return failedUnlessCancelled(pageErrors::pageRequest, error);
}

ErrorNumber PFPageGenerator::reachPage(DWORD number, std::shared_ptr<PFPageFormatState>& state) {
    state = store_->findPage(number);
    if (ErrorNumber error = passPages(number, state)) return error;
    if (!state->isLastPage) return errors::none;
    const ErrorNumber error = settlePageCounts();
    state = store_->findPage(number);
    return error;
}

ErrorNumber PFPageGenerator::passPages(DWORD number, std::shared_ptr<PFPageFormatState>& state) {
    while (state->pageNumber < number && !state->isLastPage) {
        if (sink_) sink_->generatingPage(state->pageNumber);
        if (onPassingPage) onPassingPage(state->pageNumber);
        std::shared_ptr<PFPageFormatState> next;
        if (ErrorNumber error = formatNextPage(state, next)) return error;
        if (next) state = std::move(next);
    }
    return errors::none;
}

ErrorNumber PFPageGenerator::finishPage(const std::shared_ptr<PFPageFormatState>& state,
                                        std::shared_ptr<const PFFormattedPage>& page) {
    if (sink_) sink_->formattingPage(state->pageNumber);
    if (ErrorNumber error = formatPage(*state, &page); error || !page) return error;
    // If this was the last page, all pages are counted now, so the page can show their number.
    if (page->traits.isMissingPageCount && store_->hasCountedPages()) {
        if (ErrorNumber error = settlePageCounts()) return error;
        const std::shared_ptr<PFPageFormatState> counted = store_->findPage(state->pageNumber);
        if (ErrorNumber error = formatPage(*counted, &page); error || !page) return error;
    }
    store_->storePage(page);
    return errors::none;
}

ErrorNumber PFPageGenerator::countPagesIfNeeded() {
    return needsPageCount_ && !store_->arePageCountsSettled() ? formatPagesUntil() : errors::none;
}

ErrorNumber PFPageGenerator::formatPagesUntil(const CountingLimits& limits) {
    std::optional<DiagnosticsEvent> event;
    for (DWORD done = 0; !store_->isLastPageKnown(); ++done) {
        if (limits.requestedPage != 0 && store_->getLastPageNumber() >= limits.requestedPage &&
            mayStopEarly()) {
            break;
        }
        if (limits.maxPages != 0 &&
            (done == limits.maxPages || (done > 0 && limits.stopFlag && *limits.stopFlag))) {
            break;
        }
        if (!event && sink_ && source_ && source_->isDataComplete()) {
            sink_->stageNotice(StatusStage::countingPages);
            event.emplace(u"Determining total page count");
        }
        std::shared_ptr<PFPageFormatState> next;
        if (ErrorNumber error = formatNextPage(store_->pageList().getLastPage(), next)) {
            return failedUnlessCancelled(pageErrors::counting, error);
        }
    }
    return failedUnlessCancelled(pageErrors::counting, settlePageCounts());
}

bool PFPageGenerator::mayStopEarly() const {
    return store_->arePageCountsSettled() || !store_->document().workLists()->pageCountMovesSections();
}

ErrorNumber PFPageGenerator::settlePageCounts() {
    if (!store_->isLastPageKnown() || store_->arePageCountsSettled()) return errors::none;
    constexpr int maxRounds = 5;
    bool isSettled = !store_->document().workLists()->pageCountMovesSections();
    for (int round = 1; !isSettled; ++round) {
        const std::vector<DWORD> counts = store_->pageList().runPageCounts();
        std::vector<DWORD> assumed;
        std::shared_ptr<PFPageFormatState> next;
        for (std::shared_ptr<PFPageFormatState> state = store_->findPage(1); state; state = next) {
            assumed.push_back(state->runPageCount);
            if (ErrorNumber error = formatNextPage(state, next)) return error;
        }
        const std::vector<DWORD>& found = store_->pageList().runPageCounts();
        if (found == counts) break;
        store_->discardEntriesFrom(1);
        // After some rounds, accepts the higher count, because some counts never settle. For example, a
        // section that is only on the last page may itself need one more page.
        isSettled = round >= maxRounds && found > counts;
        for (DWORD page = 1; isSettled && page <= assumed.size(); ++page)
            store_->findPage(page)->assumedPageCount = assumed[page - 1];
    }
    store_->settlePageCounts();
    return errors::none;
}

ErrorNumber PFPageGenerator::formatNextPage(std::shared_ptr<PFPageFormatState> state,
                                            std::shared_ptr<PFPageFormatState>& next) {
    next.reset();
    if (ErrorNumber error = formatPage(*state, nullptr)) return error;
    if (!state->isLastPage) next = store_->findPage(state->pageNumber + 1);
    return errors::none;
}

ErrorNumber PFPageGenerator::formatPage(PFPageFormatState& state,
                                        std::shared_ptr<const PFFormattedPage>* page) {
    if (ErrorNumber error = checkCancel()) return error;
    PagedDocument& document = store_->document();
    const TimingScope timing(document.timingStatistics(), TimingCategory::pageGeneration);
    // Gives this run a new number, so that subreport sources that only earlier runs have used can be released
    // after the last page.
    if (state.pageNumber == 1 && store_->takeFirstPageFlag()) source_->startGeneration();

    // Keeps this state alive, because the page made here may replace it in the list.
    const std::shared_ptr<PFPageFormatState> following = store_->findPage(state.pageNumber + 1);
    const SIZE contentSize = contentSizeOf(*document.reportDefinition());
    PageSetup setup{.source = *source_,
                    .parameters = parameters_,
                    .statusSink = sink_.get(),
                    .contentSize = contentSize,
                    .sheets = {sheetWidthOf(*document.reportDefinition())},
                    .options = options,
                    .countingOnly = !page,
                    .pageCount = {},
                    .assumedPageCount = state.assumedPageCount};
    if (setup.contentSize.cx <= 0) return setError(pageErrors::nothingFits);
    if (store_->hasCountedPages()) {
        setup.pageCount = state.runPageCount;
        if (following->pageNumber > state.pageNumber) setup.countedNextPage = following.get();
    }

    PageBuilder builder(setup, state);
    ErrorNumber error = builder.build();
    if (!error) error = checkCancel();
    if (!error && builder.isStuck()) error = setError(pageErrors::nothingFits);
    if (error) {
        // A page that wasn't completed isn't the last one.
        if (!store_->pageList().isFinal()) state.isLastPage = false;
        return error;
    }
    // Stops if an event handler has caused the pages to be discarded.
    if (store_->findPage(state.pageNumber).get() != &state) return setError(errors::userCancelled);

    if (std::shared_ptr<PFPageFormatState> next = builder.takeNextState()) {
        store_->addPage(std::move(next));
    } else if (state.isLastPage) {
        store_->endAt(state.pageNumber);
        source_->releaseSubreportDataSources(true);
        source_->releaseObjectInstances(true);
    }
    if (page) {
        std::unique_ptr<PFFormattedPage> made = builder.takePage();
        if (made) made->traits.isMissingPageCount = needsPageCount_ && !setup.pageCount;
        *page = std::move(made);
    }
    return errors::none;
}

}  // namespace varnock
