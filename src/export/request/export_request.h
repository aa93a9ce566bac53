// Runs the jobs of a host for a whole report: printing, exporting, reading the records, and rendering pages
// for a viewer. The document that runs a report owns one request.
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

// Functions that return an HRESULT set the error information for `caller` and store their outcome in the
// status. If the user cancels, only those that return data fail (see `requireAnswer`). A null `view` means
// the whole report. Another thread may only call `cancelPrinting`, `status` and the functions for the numbers
// of records.
class ExportRequest {
public:
    explicit ExportRequest(PagedDocument& document);
    ~ExportRequest();
    ExportRequest(const ExportRequest&) = delete;
    ExportRequest& operator=(const ExportRequest&) = delete;

    // --- State
    // While the status is `inProgress`, hosts can't change the report (see `suspendSections`).
    PrintingProgress status() const noexcept { return status_; }
    void setStatus(PrintingProgress status);
    // Return the counts of the current job or, if none is running, of the last one.
    LONG getRecordsRead();
    LONG getRecordsSelected();
    LONG getRecordsPrinted();
    void cancelPrinting();

    // Sets the parent window for dialogs; 0 means none.
    HRESULT setDialogParentWindow(const IID& caller, Handle window);
    Handle dialogParentWindow() const noexcept { return parentWindow_; }
    bool enableParameterPrompting = true;
    bool displayProgressDialog = true;

    // --- Export
    ExportOptionValues& getExportOptionValues() noexcept { return options_; }
    HRESULT promptForExportOptions(const IID& caller);
    // Asks the user for the options unless `promptUser` is false.
    HRESULT exportReport(const VARIANT& promptUser, const IID& caller);
    HRESULT exportWithDialog(const PageRequestContext* view, const IID& caller);
    HRESULT exportToArray(const PageRequestContext* view, VARIANT& bytes, const IID& caller);

    // --- Printing
    // Prints to a file if `printFileName` isn't empty.
    HRESULT printOut(const VARIANT& promptUser, const VARIANT& numberOfCopy, const VARIANT& collated,
                     const VARIANT& startPageN, const VARIANT& stopPageN, const IID& caller,
                     TextView printFileName = {});
    HRESULT printWithDialog(const PageRequestContext* view, const IID& caller);

    // --- Records and the query
    // Gets the values of the report's parameters, and creates or updates them first.
    ErrorNumber getParameters(bool prompt, DSReportParameters*& parameters);
    HRESULT refreshData(const IID& caller, bool anew);
    void discardSavedData();
    HRESULT countPages(const IID& caller, LONG& count);
    // If `text` is empty, returns the query in it. Otherwise, `text` replaces the query.
    HRESULT sqlQueryString(const IID& caller, CString& text);
    // `getNextRows` reads rows, which are numbered from 1. The columns are the fields that `listFields`
    // returns, then the formulas in use. `listFields` is called after the check of the database, which may
    // remove fields from the report.
    using ListFields = std::function<std::vector<RDFieldDefinition*>(const RDReportDefinition&)>;
    HRESULT getNextRows(LONG startRowN, LONG& rowCount, VARIANT& rows, const ListFields& listFields);

    // --- Pages for viewers
    DWORD getImageOptions() const;
    void setImageOptions(DWORD options);
    DWORD getValueFormatOptions() const;
    void setValueFormatOptions(DWORD options);
    DWORD getPlaceHolderOptions() const;
    void setPlaceHolderOptions(DWORD options);
    void setExtendedRenderOptions(bool on);

    // With `keepsLines`, the data has the lines of wrapped texts, even if the host's options leave them out.
    HRESULT renderPageEpf(const PageRequestContext* view, LONG page, bool keepsLines, VARIANT& bytes,
                          const IID& caller);
    // Writes the data of a page for a `PageTranslator`. Includes the lines of wrapped texts, even if the
    // host's options leave them out.
    HRESULT writePageFile(const PageRequestContext* view, LONG page, CZTempFile& file, const IID& caller);
    // Formats the pages up to `page`, which then is the page that was reached.
    HRESULT formatToPage(const PageRequestContext* view, LONG& page, const IID& caller);
    HRESULT getLastPageNumber(const PageRequestContext* view, LONG& page, const IID& caller);
    HRESULT isTotalPageCountMissing(const PageRequestContext* view, LONG page, bool& missing,
                                    const IID& caller);
    // Sets `page` to 0 if there is no such group.
    HRESULT getPageNumberForGroup(const PageRequestContext* view, const GroupPath& group, LONG& page,
                                  const IID& caller);
    HRESULT searchForText(const PageRequestContext* view, TextView text, bool backward, LONG& page,
                          const IID& caller);
    // Despite its name, `object` is the index of a section on the page: of the first one to search and,
    // afterwards, of the one with the match.
    HRESULT searchWithFormula(const PageRequestContext* view, TextView searchFormula, LONG& page,
                              LONG& object, const IID& caller);
    HRESULT drill(const PageRequestContext* view, LONG page, POINT point, PageRequestContext& drilled,
                  const IID& caller);
    // `nodeCounts` is missing, or an array with the maximum number of nodes for each level.
    HRESULT renderTotallerEtf(const PageRequestContext* view, const GroupPath& root, LONG startingChild,
                              LONG levelCount, const VARIANT& nodeCounts, VARIANT& bytes, const IID& caller);
    HRESULT writeTotallerFile(const PageRequestContext* view, const GroupPath& root, LONG startingChild,
                              LONG levelCount, const VARIANT& nodeCounts, CZTempFile& file,
                              const IID& caller);

private:
    using Work = std::function<ErrorNumber()>;
    using PageWork = std::function<ErrorNumber(ExportPageJobContext&)>;

    // Runs `work`. The status is `inProgress` meanwhile, and afterwards shows the outcome.
    HRESULT run(const PageRequestContext* view, const IID& caller, const Work& work);
    HRESULT runOnPages(const PageRequestContext* view, const IID& caller, const PageWork& work);
    // Returns an error after a cancel. `run` returns S_OK for it, which hosts would take for a result, such
    // as 0 pages.
    HRESULT requireAnswer(const IID& caller, HRESULT result) const;
    ErrorNumber replaceQuery(const CString& text);
    // Runs `work` on the pages of the view that was set up last.
    ErrorNumber workOnPages(const PageWork& work);
    // Sets the status for a failure or a cancel, and returns the result for the host. `run` calls this
    // itself.
    HRESULT fail(const IID& caller, ErrorNumber error);
    HRESULT failWithMessage(const IID& caller, ErrorNumber message);

    ErrorNumber pickModules(BoundModules& modules);
    HRESULT exportByOptions(ExportOptionValues& options, const PageRequestContext* view, const IID& caller);
    HRESULT runExport(const PageRequestContext* view, const BoundModules& modules, const IID& caller);
    HRESULT print(const PageRequestContext* view, PrintOptions options, bool prompt, const IID& caller);
    HRESULT writePageFile(const PageRequestContext* view, LONG page, CZMapDWordToDWord& options,
                          CZTempFile& file, const IID& caller);
    // Returns DISP_E_BADINDEX if `wanted` is after the last page, which was reached instead.
    HRESULT requirePage(HRESULT result, LONG wanted, DWORD reached);
    // Returns the bytes of the file, unless writing it has failed.
    HRESULT finishRender(HRESULT written, const CZTempFile& file, VARIANT& bytes);
    // `work` moves `place`. Sets `page` to the page of the match, or to 0.
    HRESULT search(SearchPlace& place, LONG& page, ErrorNumber notFound, const IID& caller,
                   const std::function<HRESULT()>& work);
    DWORD getRenderOption(DWORD key) const;

    PagedDocument& document_;
    // Atomic, because hosts may read it from another thread.
    std::atomic<PrintingProgress> status_ = PrintingProgress::notStarted;
    Handle parentWindow_ = 0;
    ExportOptionValues options_;
    CZMapDWordToDWord renderOptions_;
    std::unique_ptr<RunningReport> report_;
    // The position at which the last `getNextRows` has ended.
    std::unique_ptr<RowWalk> rowWalk_;
};

// Returns the bytes of the file as an array. Supports only VT_ARRAY | VT_UI1 as `resultType`.
HRESULT makeRenderResult(TextView path, VARIANT& result, VARTYPE resultType);

// Unloads the export modules. The next export searches for them again.
void unloadExportModules();

}  // namespace varnock
