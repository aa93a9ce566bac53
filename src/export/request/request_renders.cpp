// Renders pages and group trees for viewers, and answers their questions about pages.
#include "export/export_errors.h"
#include "export/printing/page_searches.h"
#include "export/request/export_request.h"
#include "export/request/running_report.h"
#include "export/request/variant_arguments.h"
#include "fields/definitions/formula_field.h"
#include "format/jobs/paged_document.h"
#include "format/records/format_registry.h"
#include "foundation/automation/com_errors.h"
#include "foundation/files/temp_file.h"
#include "model/report/report_definition.h"
#include "platform/com/safe_array.h"
#include "records/source/data_source_base.h"
#include "totals/spill/totaller_errors.h"
#include "totals/tree/totaller.h"

namespace varnock {

namespace {

constexpr VARTYPE byteArray = VT_ARRAY | VT_UI1;

// Returns the page number for a host's number. Negative numbers mean a page after the last one.
DWORD pageNumberFrom(LONG page) {
    return page < 0 ? 0xFFFFFFFF : std::max<DWORD>(page, 1);
}

// Whether viewers may get pages before the number of pages is known.
bool showsUncountedPages(const ExportRequest& request) {
    return request.getPlaceHolderOptions() & (pageOption::delayPageCount | pageOption::allowPlaceholders);
}

// Whether neither group contains the other.
bool isBeside(const GroupPath& a, const GroupPath& b) {
    const WORD common = std::min(a.count(), b.count());
    return !std::ranges::equal(a.numbers().first(common), b.numbers().first(common));
}

HRESULT readNodeCounts(const VARIANT& argument, std::vector<WORD>& counts) {
    const Variant value = argumentValue(argument);
    if (isLeftOut(value)) return S_OK;
    const auto type = static_cast<VARTYPE>(value.vt & ~VT_ARRAY);
    if (!(value.vt & VT_ARRAY) || (type != VT_I2 && type != VT_I4 && type != VT_VARIANT))
        return DISP_E_TYPEMISMATCH;
    const std::uint64_t count =
        value.array ? std::min<std::uint64_t>(value.array->elementCount(), GroupPath::deepest) : 0;
    for (std::uint64_t i = 0; i < count; ++i) {
        Variant number;
        void* element = static_cast<BYTE*>(value.array->data) + i * value.array->elementSize;
        const HRESULT result = variantChangeType(number, Variant::byReference(type, element), 0, VT_I2);
        if (failed(result)) return result;
        counts.push_back(static_cast<WORD>(number.i2));
    }
    return S_OK;
}

}  // namespace

HRESULT makeRenderResult(TextView path, VARIANT& result, VARTYPE resultType) {
    CZFile file;
    ErrorNumber error = file.open(path, CFile::modeRead | CFile::shareDenyNone);
    if (resultType != byteArray) return returnHResult(E_NOTIMPL);
    Variant bytes;
    if (!error) {
        const std::uint32_t length = file.getLength();
        bytes.array = safeArrayCreateVector(VT_UI1, 0, length);
        if (!bytes.array) return returnHResult(E_OUTOFMEMORY);
        bytes.vt = byteArray;
        std::uint32_t read = 0;
        error = file.read(bytes.array->data, length, read);
        if (!error && read != length) error = errors::endOfFile;
    }
    if (error) return setComErrorFromEngineError({}, error);
    result = bytes.detach();
    return S_OK;
}

DWORD ExportRequest::getRenderOption(DWORD key) const {
    DWORD value = 0;
    renderOptions_.lookup(key, value);
    return value;
}

DWORD ExportRequest::getImageOptions() const {
    return getRenderOption(pageOption::image);
}

void ExportRequest::setImageOptions(DWORD options) {
    renderOptions_.setAt(pageOption::image, (getImageOptions() & 0xFF00) | options);
}

DWORD ExportRequest::getValueFormatOptions() const {
    return getRenderOption(pageOption::values);
}

void ExportRequest::setValueFormatOptions(DWORD options) {
    renderOptions_.setAt(pageOption::values, options);
}

DWORD ExportRequest::getPlaceHolderOptions() const {
    return getRenderOption(pageOption::placeholders);
}

void ExportRequest::setPlaceHolderOptions(DWORD options) {
    renderOptions_.setAt(pageOption::placeholders, options);
}

void ExportRequest::setExtendedRenderOptions(bool on) {
    for (const auto& [key, mode] : {std::pair{pageOption::chartImages, ImageMode::metafile},
                                    {pageOption::mapImages, ImageMode::metafile},
                                    {pageOption::pictureImages, ImageMode::both},
                                    {pageOption::blobImages, ImageMode::bitmap}}) {
        renderOptions_.setAt(key, on ? static_cast<DWORD>(mode) : 0);
    }
}

HRESULT ExportRequest::finishRender(HRESULT written, const CZTempFile& file, VARIANT& bytes) {
    if (failed(written)) return written;
    const HRESULT result = makeRenderResult(file.name(), bytes, byteArray);
    if (failed(result)) setStatus(PrintingProgress::failed);
    return result;
}

HRESULT ExportRequest::writePageFile(const PageRequestContext* view, LONG page, CZTempFile& file,
                                     const IID& caller) {
    CZMapDWordToDWord options;
    options.setAll(renderOptions_);
    options.setAt(pageOption::values, getValueFormatOptions() | pageOption::richStrings);
    return writePageFile(view, page, options, file, caller);
}

HRESULT ExportRequest::writePageFile(const PageRequestContext* view, LONG page, CZMapDWordToDWord& options,
                                     CZTempFile& file, const IID& caller) {
    // Replaces the host's image type, which may be one that isn't supported.
    options.setAt(pageOption::image, pageOption::bitmapImages);
    PageDataResult written;
    const HRESULT result = runOnPages(view, caller, [&](ExportPageJobContext& job) {
        if (ErrorNumber error = file.createTemporary()) return error;
        return job.writePageState({.pageNumber = pageNumberFrom(page), .options = &options, .context = view},
                                  file, written);
    });
    return requirePage(result, page, written.pageNumber);
}

HRESULT ExportRequest::requirePage(HRESULT result, LONG wanted, DWORD reached) {
    if (failed(result) || wanted <= static_cast<LONG>(reached)) return result;
    setStatus(PrintingProgress::failed);
    return returnHResult(DISP_E_BADINDEX);
}

HRESULT ExportRequest::renderPageEpf(const PageRequestContext* view, LONG page, bool keepsLines,
                                     VARIANT& bytes, const IID& caller) {
    CZMapDWordToDWord options;
    options.setAll(renderOptions_);
    // Keeps the lines of wrapped texts even without `keepsLines` if the host has set no options for values.
    if (keepsLines || getValueFormatOptions() == 0)
        options.setAt(pageOption::values, pageOption::richStrings);
    CZTempFile file;
    const HRESULT written = writePageFile(view, page, options, file, caller);
    return finishRender(written, file, bytes);
}

HRESULT ExportRequest::formatToPage(const PageRequestContext* view, LONG& page, const IID& caller) {
    const DWORD wanted = pageNumberFrom(std::exchange(page, 0));
    return runOnPages(view, caller, [&](ExportPageJobContext& job) {
        job.options.allowsMissingPageCount = true;
        DWORD reached = wanted;
        std::shared_ptr<const PFFormattedPage> made;
        const ErrorNumber error =
            wanted < job.getLastPageNumber() ? errors::none : job.getPage(reached, made);
        if (!error) page = static_cast<LONG>(reached);
        return error;
    });
}

HRESULT ExportRequest::getLastPageNumber(const PageRequestContext* view, LONG& page, const IID& caller) {
    page = -1;
    return formatToPage(view, page, caller);
}

HRESULT ExportRequest::isTotalPageCountMissing(const PageRequestContext* view, LONG page, bool& missing,
                                               const IID& caller) {
    missing = false;
    DWORD number = pageNumberFrom(page);
    const HRESULT result = runOnPages(view, caller, [&](ExportPageJobContext& job) {
        job.options.allowsMissingPageCount = showsUncountedPages(*this);
        std::shared_ptr<const PFFormattedPage> made;
        const ErrorNumber error = job.getPage(number, made);
        missing = made && made->traits.isMissingPageCount;
        return error;
    });
    return requirePage(result, page, number);
}

HRESULT ExportRequest::getPageNumberForGroup(const PageRequestContext* view, const GroupPath& group,
                                             LONG& page, const IID& caller) {
    page = 0;
    const GroupPath shown = view ? GroupPath(view->groupPath) : GroupPath();
    DWORD found = 0;
    const HRESULT result = runOnPages(view, caller, [&](ExportPageJobContext& job) -> ErrorNumber {
        // Finds no page for a group outside the view's group, and page 1 for a group that contains the view's
        // group.
        if (isBeside(shown, group)) return errors::none;
        if (group.count() >= shown.count()) return findPageOfGroup(job, group, found);
        found = 1;
        return errors::none;
    });
    page = static_cast<LONG>(found);
    if (found == 0 && succeeded(result)) setStatus(PrintingProgress::failed);
    return result;
}

HRESULT ExportRequest::search(SearchPlace& place, LONG& page, ErrorNumber notFound, const IID& caller,
                              const std::function<HRESULT()>& work) {
    place.page = pageNumberFrom(std::exchange(page, 0));
    if (const HRESULT result = requireAnswer(caller, work()); failed(result)) return result;
    if (!place.isMatch) return failWithMessage(caller, notFound);
    page = static_cast<LONG>(place.page);
    return S_OK;
}

HRESULT ExportRequest::searchForText(const PageRequestContext* view, TextView text, bool backward, LONG& page,
                                     const IID& caller) {
    // Page 0 means that a search has continued backward from page 1, so there is nothing left to find.
    if (backward && page == 0) return failWithMessage(caller, errors::searchedTextNotFound);
    SearchPlace place;
    if (backward) place.position = {-1, -1, -1};
    return search(place, page, errors::searchedTextNotFound, caller, [&] {
        return runOnPages(view, caller, [&](ExportPageJobContext& job) {
            job.options.allowsMissingPageCount = showsUncountedPages(*this);
            return findTextOnPages(job, {text}, backward, place);
        });
    });
}

HRESULT ExportRequest::searchWithFormula(const PageRequestContext* view, TextView searchFormula, LONG& page,
                                         LONG& object, const IID& caller) {
    SearchPlace place;
    place.position.section = std::max(object, 0);
    const HRESULT result = search(place, page, errors::searchedRecordNotFound, caller, [&] {
        return run(view, caller, [&] {
            const auto findRecord = [&](RDFormulaFieldDefinition& condition) {
                return workOnPages([&](ExportPageJobContext& job) {
                    return findRecordOnPages(job, condition, false, place);
                });
            };
            return report_->searchView(view, enableParameterPrompting, searchFormula, findRecord);
        });
    });
    if (place.isMatch) object = place.position.section;
    return result;
}

HRESULT ExportRequest::drill(const PageRequestContext* view, LONG page, POINT point,
                             PageRequestContext& drilled, const IID& caller) {
    PageRequestContext target;
    if (view) {
        target.containingGroupPath = view->groupPath;
        target.containingGroupName = view->groupName;
    }
    bool hasTarget = false;
    const HRESULT result = runOnPages(view, caller, [&](ExportPageJobContext& job) {
        job.options.allowsMissingPageCount = true;
        ErrorNumber error = job.drillDownAt(pageNumberFrom(page), point, target);
        if (!error && !target.groupPath.empty())
            error = job.dataSource()->getGroupKeys(GroupPath(target.groupPath), target.groupKeys);
        hasTarget = !error && (!target.groupPath.empty() || target.isOfSubreport());
        return isJobCancelled() ? error : errors::none;
    });
    if (failed(result)) return result;
    if (!hasTarget) return failWithMessage(caller, errors::nothingToDrillInto);
    // In a view of a subreport, the group belongs to that subreport.
    if (view && !target.groupPath.empty() && view->isOfSubreport()) {
        PageRequestContext group = *view;
        group.groupPath = std::move(target.groupPath);
        group.groupName = std::move(target.groupName);
        group.groupKeys = std::move(target.groupKeys);
        target = std::move(group);
    }
    target.drillDownLevel = static_cast<WORD>(target.groupPath.size() + 1);
    drilled = std::move(target);
    return S_OK;
}

HRESULT ExportRequest::writeTotallerFile(const PageRequestContext* view, const GroupPath& root,
                                         LONG startingChild, LONG levelCount, const VARIANT& nodeCounts,
                                         CZTempFile& file, const IID& caller) {
    std::vector<WORD> maxNodesPerLevel;
    if (const HRESULT result = readNodeCounts(nodeCounts, maxNodesPerLevel); failed(result)) {
        setStatus(PrintingProgress::failed);
        return returnHResult(result);
    }
    const GroupPath shown = view ? GroupPath(view->groupPath) : GroupPath();
    return runOnPages(view, caller, [&](ExportPageJobContext& job) {
        if (isBeside(shown, root)) return setError(totallerErrors::groupNotFound);
        GroupTreeRequest request;
        // Lists no groups outside the view's group, even if the source has the records of all groups.
        request.openPath = root.count() < shown.count() ? &shown : &root;
        request.viewLevels = shown.count();
        request.startChild = static_cast<DWORD>(std::max(startingChild, 1) - 1);
        request.levelsPastOpen = static_cast<WORD>(std::clamp<LONG>(levelCount, 0, GroupPath::deepest));
        request.maxNodesPerLevel = maxNodesPerLevel;
        FormatRegistry stream;
        GlobalBlockPtr block;
        if (ErrorNumber error = job.dataSource()->exportSummaryValues(stream, request)) return error;
        if (ErrorNumber error = stream.takeBytes(block)) return error;
        if (ErrorNumber error = file.createTemporary()) return error;
        return file.write(block->data(), static_cast<DWORD>(block->size()));
    });
}

HRESULT ExportRequest::renderTotallerEtf(const PageRequestContext* view, const GroupPath& root,
                                         LONG startingChild, LONG levelCount, const VARIANT& nodeCounts,
                                         VARIANT& bytes, const IID& caller) {
    CZTempFile file;
    const HRESULT written =
        writeTotallerFile(view, root, startingChild, levelCount, nodeCounts, file, caller);
    return finishRender(written, file, bytes);
}

}  // namespace varnock
