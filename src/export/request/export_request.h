// What a host has done with a whole report: printing, exporting, reading its records, rendering its pages for
// a viewer. The document that runs a report owns one request.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <span>

#include "export/options/export_option_values.h"
#include "foundation/containers/option_map.h"
#include "foundation/errors/error_number.h"
#include "platform/com/variant.h"
#include "platform/memory/handle_table.h"

namespace varnock {

class PagedDocument;
class CZTempFile;
class DSReportParameters;
class ExportPageJobContext;
class GroupPath;
class RDFieldDefinition;
class RDReportDefinition;
class RowWalk;
class RunningReport;
struct BoundModules;
struct PageRequestContext;
struct PrintOptions;
struct SearchPlace;

enum class PrintingProgress : LONG {
    notStarted = 1,
    inProgress = 2,
    completed = 3,
    failed = 4,
    cancelled = 5,
    halted = 6
};

// Operations that answer an HRESULT leave error information in the name of `caller`, and their outcome in the
// status. A user's cancel is no failure. A `view` of none is the whole report. Only `cancelPrinting` may be
// called from another thread.
class ExportRequest {
public:
    explicit ExportRequest(PagedDocument& document);
    ~ExportRequest();
    ExportRequest(const ExportRequest&) = delete;
    ExportRequest& operator=(const ExportRequest&) = delete;

    // --- State. The document's sections are suspended while the status is `inProgress`.
    PrintingProgress status() const noexcept { return status_; }
    void setStatus(PrintingProgress status);
    // Of the job that runs, or else of the last one.
    LONG getRecordsRead();
    LONG getRecordsSelected();
    LONG getRecordsPrinted();
    void cancelPrinting();

    // 0 for none.
    HRESULT setDialogParentWindow(const IID& caller, Handle window);
    Handle dialogParentWindow() const noexcept { return parentWindow_; }
    bool enableParameterPrompting = true;
    bool displayProgressDialog = true;

    // --- Export.
    ExportOptionValues& getExportOptionValues() noexcept { return options_; }
    HRESULT promptForExportOptions(const IID& caller);
    // The user is asked when `promptUser` is missing.
    HRESULT exportReport(const VARIANT& promptUser, const IID& caller);
    HRESULT exportWithDialog(const PageRequestContext* view, const IID& caller);
    HRESULT exportToArray(const PageRequestContext* view, VARIANT& bytes, const IID& caller);

    // --- Printing; into a file when one is named.
    HRESULT printOut(const VARIANT& promptUser, const VARIANT& numberOfCopy, const VARIANT& collated,
                     const VARIANT& startPageN, const VARIANT& stopPageN, const IID& caller,
                     TextView printFileName = {});
    HRESULT printWithDialog(const PageRequestContext* view, const IID& caller);

    // --- Records and the query.
    // The values of the report's parameters, made or brought up to date.
    ErrorNumber getParameters(bool prompt, DSReportParameters*& parameters);
    HRESULT refreshData(const IID& caller, bool anew);
    void discardSavedData();
    HRESULT countPages(const IID& caller, LONG& count);
    // An empty text gets the query; any other becomes the query.
    HRESULT sqlQueryString(const IID& caller, CString& text);
    // Rows count from 1. The columns are those that are listed, then the formulas that are in use. They are
    // asked for once the run has checked the database, as columns that are gone from there go from the
    // report.
    using ListFields = std::function<std::vector<RDFieldDefinition*>(const RDReportDefinition&)>;
    HRESULT getNextRows(LONG startRowN, LONG& rowCount, VARIANT& rows, const ListFields& listFields);

    // --- Pages for viewers.
    DWORD getImageOptions() const;
    void setImageOptions(DWORD options);
    DWORD getValueFormatOptions() const;
    void setValueFormatOptions(DWORD options);
    DWORD getPlaceHolderOptions() const;
    void setPlaceHolderOptions(DWORD options);
    void setExtendedRenderOptions(bool on);

    // With `keepsLines`, wrapped texts keep theirs, whatever the options say of values.
    HRESULT renderPageEpf(const PageRequestContext* view, LONG page, bool keepsLines, VARIANT& bytes,
                          const IID& caller);
    // For a `PageTranslator`, which shows all lines of a text also where the host's own readers of page data
    // can't.
    HRESULT writePageFile(const PageRequestContext* view, LONG page, CZTempFile& file, const IID& caller);
    // `page` becomes the one that was reached.
    HRESULT formatToPage(const PageRequestContext* view, LONG& page, const IID& caller);
    HRESULT getLastPageNumber(const PageRequestContext* view, LONG& page, const IID& caller);
    HRESULT isTotalPageCountMissing(const PageRequestContext* view, LONG page, bool& missing,
                                    const IID& caller);
    // 0 for a group that isn't there.
    HRESULT getPageNumberForGroup(const PageRequestContext* view, const GroupPath& group, LONG& page,
                                  const IID& caller);
    HRESULT searchForText(const PageRequestContext* view, TextView text, bool backward, LONG& page,
                          const IID& caller);
    // `object` is a place among the page's sections: where the search begins, and where it ended.
    HRESULT searchWithFormula(const PageRequestContext* view, TextView searchFormula, LONG& page,
                              LONG& object, const IID& caller);
    HRESULT drill(const PageRequestContext* view, LONG page, POINT point, PageRequestContext& drilled,
                  const IID& caller);
    // `nodeCounts` is missing, or an array with the most nodes for each level.
    HRESULT renderTotallerEtf(const PageRequestContext* view, const GroupPath& root, LONG startingChild,
                              LONG levelCount, const VARIANT& nodeCounts, VARIANT& bytes, const IID& caller);
    HRESULT writeTotallerFile(const PageRequestContext* view, const GroupPath& root, LONG startingChild,
                              LONG levelCount, const VARIANT& nodeCounts, CZTempFile& file,
                              const IID& caller);

private:
    using Work = std::function<ErrorNumber()>;
    using PageWork = std::function<ErrorNumber(ExportPageJobContext&)>;

    // The status is `inProgress` meanwhile, and then tells how it went.
    HRESULT run(const PageRequestContext* view, const IID& caller, const Work& work);
    HRESULT runOnPages(const PageRequestContext* view, const IID& caller, const PageWork& work);
    // A cancel is no failure, unless the host waits for an answer: "no pages" would be a wrong one.
    HRESULT requireAnswer(const IID& caller, HRESULT result) const;
    ErrorNumber replaceQuery(const CString& text);
    // On those of the view that has been set up.
    ErrorNumber workOnPages(const PageWork& work);
    // Sets the status for a failure or a cancel, and answers its result. `run` does so itself.
    HRESULT fail(const IID& caller, ErrorNumber error);
    HRESULT failWithMessage(const IID& caller, ErrorNumber message);

    ErrorNumber pickModules(BoundModules& modules);
    HRESULT exportByOptions(ExportOptionValues& options, const PageRequestContext* view, const IID& caller);
    HRESULT runExport(const PageRequestContext* view, const BoundModules& modules, const IID& caller);
    HRESULT print(const PageRequestContext* view, PrintOptions options, bool prompt, const IID& caller);
    HRESULT writePageFile(const PageRequestContext* view, LONG page, CZMapDWordToDWord& options,
                          CZTempFile& file, const IID& caller);
    // DISP_E_BADINDEX for a page behind the last one, in whose place the last was reached.
    HRESULT requirePage(HRESULT result, LONG wanted, DWORD reached);
    // The file becomes the result, unless its writing has failed.
    HRESULT finishRender(HRESULT written, const CZTempFile& file, VARIANT& bytes);
    // `work` moves the place; `page` becomes that of the match, or 0.
    HRESULT search(SearchPlace& place, LONG& page, ErrorNumber notFound, const IID& caller,
                   const std::function<HRESULT()>& work);
    DWORD getRenderOption(DWORD key) const;

    PagedDocument& document_;
    // Hosts may watch it from another thread.
    std::atomic<PrintingProgress> status_ = PrintingProgress::notStarted;
    Handle parentWindow_ = 0;
    ExportOptionValues options_;
    CZMapDWordToDWord renderOptions_;
    std::unique_ptr<RunningReport> report_;
    // Where the last call for rows has ended.
    std::unique_ptr<RowWalk> rowWalk_;
};

// The file's bytes as an array; the file is removed. Only VT_ARRAY | VT_UI1 is served.
HRESULT makeRenderResult(TextView path, VARIANT& result, VARTYPE resultType);

// Ends and forgets the export modules; the next export looks for them again.
void unloadExportModules();

}  // namespace varnock
