// What a job that runs a report works under: its view, its listener, and its way to the pages.
#pragma once

#include <functional>

#include "format/generator/page_generator.h"
#include "format/records/page_request.h"

namespace varnock {

class CZFileBase;
class CZMapDWordToDWord;
class DSDataSourceParameters;
class PFFormattedReportObject;

// By itself for jobs that need no pages.
class ExportJobContext {
public:
    // The source has been checked for changes of the report. The parameters are those of the run; with the
    // source they name the view, and they outlive the job.
    ExportJobContext(DSDataSourceBase& source, const DSReportParameters* parameters);
    virtual ~ExportJobContext();
    ExportJobContext(const ExportJobContext&) = delete;
    ExportJobContext& operator=(const ExportJobContext&) = delete;

    PagedDocument& document() const noexcept { return document_; }
    // None once it has ended.
    DSDataSourceBase* dataSource() const noexcept { return source_.get(); }
    const DSReportParameters* parameters() const noexcept { return parameters_; }

    void attachStatusSink(DSStatusSink* sink);
    DSStatusSink* statusSink() const noexcept { return sink_.get(); }
    // True when the job must stop. Also lets the host handle its messages.
    bool pollCancel() const;
    // To the last one: a query that outlives its job shuts out whoever writes to its tables.
    ErrorNumber readRecords();

    // The pages whose beginning is known, and those that have been made to their end.
    virtual DWORD getFormattedPageCount() const { return 0; }
    virtual DWORD getLastPageNumber() const { return 0; }

private:
    PagedDocument& document_;
    ObservedUse<DSDataSourceBase> source_;
    const DSReportParameters* parameters_;
    CountedPtr<DSStatusSink> sink_;
};

// One page as data (docs/page-data.md).
struct PageDataRequest {
    DWORD pageNumber = 1;
    // On top of the usual ones; the keys are those of `pageOption`.
    const CZMapDWordToDWord* options = nullptr;
    const PageRequestContext* context = nullptr;
    const RequestOrigin* origin = nullptr;
};

struct PageDataResult {
    // That of the last page for a request beyond it; 1 for a view without pages.
    DWORD pageNumber = 1;
    bool hasPage = false;
    bool isLastPage = false;
    bool isMissingPageCount = false;
    bool hasPageTimeObjects = false;
    bool wroteBitmap = false;
    bool wroteMetafile = false;
};

// Serves exports, renders, searches and print-outs alike.
class ExportPageJobContext : public ExportJobContext {
public:
    ExportPageJobContext(DSDataSourceBase& source, const DSReportParameters* parameters);
    ~ExportPageJobContext() override;

    // How `getPage` wants its pages.
    PageOptions options;

    DWORD getFormattedPageCount() const override;
    DWORD getLastPageNumber() const override;

    // The view's page store, made when there is none, and a generator on it with the job's options and sink.
    // Both are valid until either function is called again. notSupported when the data source has ended.
    ErrorNumber getPageStore(FormattedPageCache*& store);
    ErrorNumber getGenerator(PFPageGenerator*& generator);

    // Like `PFPageGenerator::getPage`.
    ErrorNumber getPage(DWORD& number, std::shared_ptr<const PFFormattedPage>& page);

    // Points are twips from the corner of the page's content.
    ErrorNumber drillDownAt(DWORD pageNumber, POINT point, PageRequestContext& target);
    // The values with which the view's subreport is run. It fails when the subreport stands elsewhere by now.
    ErrorNumber makeSubreportParameters(const PageRequestContext& view, DSDataSourceParameters& parameters);

    // The request's options decide how the page is wanted. The data goes to the file's present position, or
    // into a new block.
    ErrorNumber writePageState(const PageDataRequest& request, CZFileBase& file, PageDataResult& result);
    ErrorNumber writePageState(const PageDataRequest& request, GlobalBlockPtr& block, PageDataResult& result);

private:
    ErrorNumber getPageAt(DWORD pageNumber, POINT point, std::shared_ptr<const PFFormattedPage>& page);
    ErrorNumber makePageData(const PageDataRequest& request, GlobalBlockPtr& block, PageDataResult& result);

    std::unique_ptr<PFPageGenerator> generator_;
};

}  // namespace varnock
