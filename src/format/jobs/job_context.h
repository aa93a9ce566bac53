// The context of a job that runs a report: its data source and parameters, its status sink, and access to its
// pages.
#pragma once

#include <functional>

#include "format/generator/page_generator.h"
#include "format/records/page_request.h"

namespace varnock {

class CZFileBase;
class CZMapDWordToDWord;
class DSDataSourceParameters;
class PFFormattedReportObject;

// The context of jobs that need no pages. `ExportPageJobContext` adds the pages.
class ExportJobContext {
public:
    // `source` must be up to date with the report (see `DataSourceManager::checkForDataSourceChanges`).
    // `parameters` are those of the run, and must outlive the job.
    ExportJobContext(DSDataSourceBase& source, const DSReportParameters* parameters);
    virtual ~ExportJobContext();
    ExportJobContext(const ExportJobContext&) = delete;
    ExportJobContext& operator=(const ExportJobContext&) = delete;

    PagedDocument& document() const noexcept { return document_; }
    // Returns null once the data source is deleted.
    DSDataSourceBase* dataSource() const noexcept { return source_.get(); }
    const DSReportParameters* parameters() const noexcept { return parameters_; }

    void attachStatusSink(DSStatusSink* sink);
    DSStatusSink* statusSink() const noexcept { return sink_.get(); }
    // Whether the job must stop. Also lets the host process its messages.
    bool pollCancel() const;
    // Reads all records, because a query that stays open after its job would block others from writing to its
    // tables.
    ErrorNumber readRecords();

    // Return how many pages have a known beginning, and how many also have a known end.
    virtual DWORD getFormattedPageCount() const { return 0; }
    virtual DWORD getLastPageNumber() const { return 0; }

private:
    PagedDocument& document_;
    ObservedUse<DSDataSourceBase> source_;
    const DSReportParameters* parameters_;
    CountedPtr<DSStatusSink> sink_;
};

// A request for the data of one page (docs/page-data.md).
struct PageDataRequest {
    DWORD pageNumber = 1;
    // Set in addition to the default options; may be null. The keys are those of `pageOption`.
    const CZMapDWordToDWord* options = nullptr;
    const PageRequestContext* context = nullptr;
    const RequestOrigin* origin = nullptr;
};

struct PageDataResult {
    // The number of the page, which is the last one if the requested number is too high; 1 for a view without
    // pages.
    DWORD pageNumber = 1;
    bool hasPage = false;
    bool isLastPage = false;
    bool isMissingPageCount = false;
    bool hasPageTimeObjects = false;
    bool wroteBitmap = false;
    bool wroteMetafile = false;
};

// The context of jobs that need pages: exports, rendering, searches and printing.
class ExportPageJobContext : public ExportJobContext {
public:
    ExportPageJobContext(DSDataSourceBase& source, const DSReportParameters* parameters);
    ~ExportPageJobContext() override;

    // The options for pages from `getPage`.
    PageOptions options;

    DWORD getFormattedPageCount() const override;
    DWORD getLastPageNumber() const override;

    // Return the view's page store, creating it if necessary, and a generator for it that has the job's
    // options and sink. Both are valid until either function is called again. Fail with notSupported if the
    // data source is deleted.
    ErrorNumber getPageStore(FormattedPageCache*& store);
    ErrorNumber getGenerator(PFPageGenerator*& generator);

    // See `PFPageGenerator::getPage`.
    ErrorNumber getPage(DWORD& number, std::shared_ptr<const PFFormattedPage>& page);

    // Finds what drilling down at the point leads to. Points are in twips from the corner of the page's
    // content.
    ErrorNumber drillDownAt(DWORD pageNumber, POINT point, PageRequestContext& target);
    // Gets the parameters for running the view's subreport by itself. Fails if the subreport is no longer at
    // the same place.
    ErrorNumber makeSubreportParameters(const PageRequestContext& view, DSDataSourceParameters& parameters);

    // Write the data of a page to the file's current position or into a new block. The options in the request
    // replace those of the job.
    ErrorNumber writePageState(const PageDataRequest& request, CZFileBase& file, PageDataResult& result);
    ErrorNumber writePageState(const PageDataRequest& request, GlobalBlockPtr& block, PageDataResult& result);

private:
    ErrorNumber getPageAt(DWORD pageNumber, POINT point, std::shared_ptr<const PFFormattedPage>& page);
    ErrorNumber makePageData(const PageDataRequest& request, GlobalBlockPtr& block, PageDataResult& result);

    std::unique_ptr<PFPageGenerator> generator_;
};

}  // namespace varnock
