/*
 * Gives export jobs access to the records and formatted pages of a data source. The base class
 * reads the records and reports cancellation; the class for jobs with pages adds a page generator,
 * which getGenerator creates when it is first needed. Requests for a page go through getPage,
 * whether they serve a point on the page or its page data. The data source can become null during
 * a job, so it is tested before use, and again after the records are read.
 */
#include "format/jobs/job_context.h"

#include "format/jobs/paged_document.h"
#include "format/pages/formatted_page.h"
#include "format/records/format_registry.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/file_base.h"
#include "model/areas/section.h"
#include "model/report/report_definition.h"
#include "records/source/data_source_base.h"
#include "rows/progress/status_sinks.h"

namespace varnock {

namespace {

constexpr ErrorNumber pageNotDelivered{31558};
constexpr ErrorNumber pointNotServed{31559};
constexpr ErrorNumber pointOutsidePage{31561};

// Success and cancellation pass unchanged, so that a caller can still tell a cancelled job from a
// failed one. Other errors become the cause of the step that failed.
ErrorNumber causeOf(ErrorNumber step, ErrorNumber error) {
    return !error || error == errors::userCancelled ? error : setError(step, error);
}

void setSinkIdle(DSStatusSink* sink, bool isIdle) {
    if (sink) sink->setIdle(isIdle);
}

}  // namespace

ExportJobContext::ExportJobContext(DSDataSourceBase& source, const DSReportParameters* parameters)
    : document_(PagedDocument::of(source)), source_(&source), parameters_(parameters) {}

// Ends the busy state that attachStatusSink began; a job without a sink is allowed.
ExportJobContext::~ExportJobContext() {
    setSinkIdle(sink_.get(), true);
}

void ExportJobContext::attachStatusSink(DSStatusSink* sink) {
    sink_ = sink;
    setSinkIdle(sink, false);
}

// A job that no longer has a data source counts as cancelled.
bool ExportJobContext::pollCancel() const {
    return !dataSource() || dataSource()->poll();
}

ErrorNumber ExportJobContext::readRecords() {
    if (!dataSource()) return setError(errors::notSupported);
    // A completed pass is reused and its formatted pages are kept; they are reset only when a new
    // pass is about to start.
    if (dataSource()->isFirstPassComplete()) return errors::none;
    document().resetFormattedPages(true);
    if (ErrorNumber error = dataSource()->startBackgroundProcessing()) return error;
    // The processing can return without an error although the job was cancelled or lost its data
    // source, so both are checked afterwards.
    return isJobCancelled() || !dataSource() ? setError(errors::userCancelled) : errors::none;
}

// --- Jobs with pages

ExportPageJobContext::ExportPageJobContext(DSDataSourceBase& source, const DSReportParameters* parameters)
    : ExportJobContext(source, parameters) {}

ExportPageJobContext::~ExportPageJobContext() = default;

DWORD ExportPageJobContext::getFormattedPageCount() const {
    const auto store = dataSource() ? document().findViewFormatInfo(*dataSource(), parameters()) : nullptr;
    return store ? store->getLastPageNumber() : 0;
}

DWORD ExportPageJobContext::getLastPageNumber() const {
    const auto store = dataSource() ? document().findViewFormatInfo(*dataSource(), parameters()) : nullptr;
    return store ? store->getKnownPageCount() : 0;
}

// The context keeps ownership of the generator. The pointer is valid until a later call replaces
// the generator, and it stays null on failure.
ErrorNumber ExportPageJobContext::getGenerator(PFPageGenerator*& generator) {
    generator = nullptr;
    if (!dataSource()) return setError(errors::notSupported);
    return guarded([&] {
        std::shared_ptr<FormattedPageCache> store = document().getViewFormatInfo(*dataSource(), parameters());
        // A generator is tied to one page store, so it is replaced once the document returns a
        // different store for these parameters.
        if (!generator_ || &generator_->pageStore() != store.get()) {
            generator_ = std::make_unique<PFPageGenerator>(*dataSource(), std::move(store), parameters());
        }
        // Set on each call, because a reused generator would otherwise keep the options and the
        // sink of an earlier request.
        generator_->options = options;
        generator_->setStatusSink(statusSink());
        generator = generator_.get();
    });
}

ErrorNumber ExportPageJobContext::getPageStore(FormattedPageCache*& store) {
    PFPageGenerator* generator = nullptr;
    const ErrorNumber error = getGenerator(generator);
    store = error ? nullptr : &generator->pageStore();
    return error;
}

// `number` is passed on by reference, so the generator can change it; makePageData reports the
// value that comes back. The page is reset first and is null if the job is cancelled.
ErrorNumber ExportPageJobContext::getPage(DWORD& number, std::shared_ptr<const PFFormattedPage>& page) {
    page.reset();
    if (isJobCancelled()) return setError(errors::userCancelled);
    PFPageGenerator* generator = nullptr;
    if (ErrorNumber error = getGenerator(generator)) return error;
    return guarded([&] { return generator->getPage(number, page); });
}

// --- Points on pages

ErrorNumber ExportPageJobContext::getPageAt(DWORD pageNumber, POINT point,
                                            std::shared_ptr<const PFFormattedPage>& page) {
    if (ErrorNumber error = getPage(pageNumber, page)) return causeOf(pageNotDelivered, error);
    // The generator can succeed without a page. That must become an error here, because the
    // callers use the page without testing it.
    return !page || point.x < 0 || point.y < 0 ? setError(pointOutsidePage) : errors::none;
}

ErrorNumber ExportPageJobContext::drillDownAt(DWORD pageNumber, POINT point, PageRequestContext& target) {
    std::shared_ptr<const PFFormattedPage> page;
    if (ErrorNumber error = getPageAt(pageNumber, point, page)) return error;
    // Only a failure of the page itself is reported as pointNotServed; errors from getPageAt
    // already name their own step.
    return causeOf(pointNotServed, guarded([&] { return page->drillDownAt(point, target); }));
}

ErrorNumber ExportPageJobContext::makeSubreportParameters(const PageRequestContext& view,
                                                          DSDataSourceParameters& subreportParameters) {
    // Tested before the page is requested, so that no page is formatted for a call that can't
    // succeed.
    if (!parameters()) return setError(errors::notSupported);
    std::shared_ptr<const PFFormattedPage> page;
    if (ErrorNumber error = getPageAt(view.drillPageNumber, view.drillPoint, page)) return error;
    return causeOf(pointNotServed, guarded([&] {
                       return page->makeSubreportParameters(view, *parameters(), subreportParameters);
                   }));
}

// --- Page data

ErrorNumber ExportPageJobContext::makePageData(const PageDataRequest& request, GlobalBlockPtr& block,
                                               PageDataResult& result) {
    FormattedPageCache* store = nullptr;
    if (ErrorNumber error = getPageStore(store)) return error;
    // False if the request has no options or lacks the key. One of the given bits is enough, so
    // delayPageCount alone allows a missing page count.
    const auto isSet = [&](DWORD key, DWORD bits) {
        DWORD word = 0;
        return request.options && request.options->lookup(key, word) && (word & bits) != 0;
    };
    // The options of the request apply to this one page. They are put back straight after getPage,
    // before its error is examined, so a failed request doesn't change later ones.
    const PageOptions former = std::exchange(
        options, {.allowsMissingPageCount = isSet(pageOption::placeholders,
                                                  pageOption::delayPageCount | pageOption::allowPlaceholders),
                  .rawOutput = isSet(pageOption::values, pageOption::rawValues)});
    result = {};
    DWORD number = request.pageNumber;
    std::shared_ptr<const PFFormattedPage> page;
    ErrorNumber error = getPage(number, page);
    options = former;
    // Fetched again, since getPage may have replaced the generator and with it the store. The call
    // also hands the former options back to the generator.
    if (!error) error = getPageStore(store);
    if (error) return error;

    result.hasPage = page != nullptr;
    if (page) {
        result.pageNumber = number;
        result.isLastPage = page->isLastPage();
        result.isMissingPageCount = page->traits.isMissingPageCount;
    } else {
        // A request without a page still yields page data, written from a substitute page.
        // `hasPage` stays false, which is how the caller can tell.
        page = std::make_shared<PFFormattedPage>(1, *dataSource(),
                                                 contentSizeOf(*document().reportDefinition()), 0);
    }
    FormatRegistry registry(&store->getPageImages());
    if (request.options) registry.options().setAll(*request.options);
    // The page count is read after getPage, so that it takes in what formatting this page has
    // added to the store.
    error = registry.writePage(*page, {store->getLastPageNumber(), store->isLastPageKnown()}, request.context,
                               request.origin);
    if (!error) error = registry.takeBytes(block);
    if (error) return error;

    // Known only once the page has been written, so these flags keep their defaults if writing
    // fails.
    result.hasPageTimeObjects = registry.hasPageTimeObjects();
    result.wroteBitmap = registry.wroteBitmap();
    result.wroteMetafile = registry.wroteMetafile();
    return errors::none;
}

// The page data is completed in memory first, so a page that can't be made writes nothing to the
// file.
ErrorNumber ExportPageJobContext::writePageState(const PageDataRequest& request, CZFileBase& file,
                                                 PageDataResult& result) {
    return causeOf(pageNotDelivered, guarded([&] {
                       GlobalBlockPtr block;
                       if (ErrorNumber error = makePageData(request, block, result)) return error;
                       return file.write(block->data(), static_cast<DWORD>(block->size()));
                   }));
}

ErrorNumber ExportPageJobContext::writePageState(const PageDataRequest& request, GlobalBlockPtr& block,
                                                 PageDataResult& result) {
    // Keeps a block from an earlier call from being taken for the result of a failed one.
    block.reset();
    return causeOf(pageNotDelivered, guarded([&] { return makePageData(request, block, result); }));
}

}  // namespace varnock
