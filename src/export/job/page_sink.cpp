#include "export/job/page_sink.h"

#include "export/export_errors.h"
#include "format/jobs/paged_document.h"
#include "format/pages/formatted_page.h"

namespace varnock {

PageExportSink::PageExportSink(ExportJob& job, DSDataSourceBase& source, void* context)
    : ExportSink(job, source, context) {
    const WORD version = module_.getVersion();
    const ExportFormatJobInfo& wishes = job.session().format().info();
    const auto wished = [&](DWORD bits, DWORD value) { return wishes.pageOptions & bits ? value : 0; };
    wantsData_ = !(wishes.pageOptions & exportPagesWithoutData);
    DWORD values = wished(exportPagesWithLines, pageOption::richStrings) |
                   wished(exportPagesWithUncountedStrings, pageOption::uncountedStrings) |
                   wished(exportPagesWithTextsOnly, pageOption::textsOnly) |
                   wished(exportPagesWithEmptyCells, pageOption::emptyCells);
    if (version > ExportFormatModule::versionWithKinds)
        values |= wished(exportPagesWithValues | exportPagesWithStyleNames, pageOption::rawValues);
    dataOptions_.setAt(pageOption::values, values);
    dataOptions_.setAt(pageOption::image,
                       pageOption::bitmapImages | (wishes.imageOptions & exportImagesSecondSetting));
    job.options.rawOutput = values & pageOption::rawValues;
}

ErrorNumber PageExportSink::runRecords(bool& done, const bool* pause) {
    done = false;
    const WORD rangeCount = module_.invoke(entries_.getNPageRanges, context_);
    for (; range_ < std::max<WORD>(rangeCount, 1); ++range_, pageNumber_ = 0) {
        DWORD first = 0;
        DWORD last = 0;
        if (rangeCount > 0) {
            if (ErrorNumber error = callModule(entries_.getNthPageRange, range_, &first, &last)) return error;
        }
        if (pageNumber_ == 0) pageNumber_ = std::max<DWORD>(first, 1);
        bool isThrough = false;
        if (ErrorNumber error =
                runRange(last, last == 0 && (rangeCount == 0 || entries_.pageNeeded), isThrough, pause))
            return error;
        if (!isThrough) return errors::none;
    }
    if (pagesExported_ == 0) return setError(errors::noPagesExported);
    done = true;
    return errors::none;
}

ErrorNumber PageExportSink::runRange(DWORD last, bool asks, bool& done, const bool* pause) {
    for (bool isLast = false; !isLast && (last == 0 || pageNumber_ <= last); ++pageNumber_) {
        if (pause && *pause) return errors::none;
        if (job_.pollCancel()) return setError(errors::userCancelled);
        std::int32_t isNeeded = true;
        if (asks) {
            if (ErrorNumber error = callModule(entries_.pageNeeded, pageNumber_, &isNeeded)) return error;
        }
        if (ErrorNumber error = isNeeded ? exportPage(isLast) : skipPage(isLast)) return error;
    }
    done = true;
    return errors::none;
}

ErrorNumber PageExportSink::skipPage(bool& isLast) {
    PFPageGenerator* generator = nullptr;
    if (ErrorNumber error = job_.getGenerator(generator)) return error;
    if (ErrorNumber error = generator->formatPagesUntil({.requestedPage = pageNumber_ + 1})) return error;
    isLast = generator->pageStore().getLastPageNumber() <= pageNumber_;
    return errors::none;
}

ErrorNumber PageExportSink::exportPage(bool& isLast) {
    DWORD reached = pageNumber_;
    ErrorNumber error = job_.getPage(reached, page_);
    isLast = true;
    if (!error && page_ && reached == pageNumber_) {
        isLast = page_->isLastPage();
        const std::optional<DWORD> lastRecord = page_->lastRecordNumber();
        error = handOverPage(isLast);
        ++pagesExported_;
        if (lastRecord) job_.noteProgress(std::min(*lastRecord + 1, totalRecords_), totalRecords_);
    }
    page_.reset();
    // Frees the page before this one, whose photographs may take much memory. This page stays until the next
    // one exists: otherwise the C library would return the memory to the kernel after each page, and request
    // it again.
    FormattedPageCache* store = nullptr;
    if (!error) error = job_.getPageStore(store);
    if (!error && pageNumber_ > 1) store->discardUsedEntry(pageNumber_ - 1);
    return error;
}

ErrorNumber PageExportSink::handOverPage(bool isLast) {
    const PageDataRequest request{.pageNumber = pageNumber_, .options = &dataOptions_};
    PageDataResult result;
    if (entries_.processMemPage) {
        GlobalBlockPtr data;
        if (wantsData_) {
            if (ErrorNumber error = job_.writePageState(request, data, result)) return error;
        }
        const bool asHandle = job_.mode() == ExportMode::pagesInBlocks;
        const ScopedHandle handle(asHandle ? data : nullptr);
        const auto memory = asHandle || !data ? static_cast<std::uintptr_t>(handle.get())
                                              : reinterpret_cast<std::uintptr_t>(data->data());
        return callModule(entries_.processMemPage, pageNumber_, isLast, memory,
                          static_cast<DWORD>(data ? data->size() : 0));
    }
    if (!wantsData_) return callModule(entries_.processPage, pageNumber_, isLast, nullptr);
    if (ErrorNumber error = dataFile_.isOpen() ? dataFile_.seekToBegin() : dataFile_.createTemporary())
        return error;
    if (ErrorNumber error = job_.writePageState(request, dataFile_, result)) return error;
    // Cuts off the rest of a longer earlier page. The file isn't emptied before writing, because file systems
    // write an emptied file to the disk as soon as the module closes it.
    if (ErrorNumber error = dataFile_.setLength(dataFile_.getPosition())) return error;
    return callModule(entries_.processPage, pageNumber_, isLast, dataFile_.name().c_str());
}

ExportStatus PageExportSink::getRecordPosition(ExportRecordPosition* position) {
    if (!position) return exportInvalid;
    if (!page_) return exportFailed;
    const std::optional<DWORD> first = totalRecords_ ? page_->firstRecordNumber() : std::nullopt;
    *position = {sizeof *position, first ? *first + 1 : 0, 0xFFFF, 0xFFFF, false};
    return exportDone;
}

ExportStatus PageExportSink::printPage(ExportHandle deviceContext) {
    DeviceContextPtr device = HandleTable::instance().find<DeviceContext>(deviceContext);
    if (!device || !page_) return exportInvalid;
    if (!printer_ || printer_->device() != device.get())
        printer_.emplace(std::move(device), *job_.document().reportDefinition());
    if (printer_->print(*page_)) return exportDone;
    return isJobCancelled() ? exportCancelled : exportFailed;
}

}  // namespace varnock
