#include "export/printing/print_job.h"

#include "export/export_errors.h"
#include "export/printing/page_printer.h"
#include "format/generator/page_generator.h"
#include "format/jobs/paged_document.h"
#include "format/pages/formatted_page.h"
#include "foundation/files/disk_file.h"
#include "foundation/text/message_texts.h"
#include "model/report/report_definition.h"
#include "platform/files/native_path.h"
#include "platform/files/replacement_file.h"
#include "records/source/data_source_base.h"
#include "rows/progress/status_sinks.h"

namespace varnock {

namespace {

// Sets the error of a failed job. If the job prints to a file, reports why the file can't be written instead
// of a failure of the printer.
ErrorNumber setJobError(TextView file) {
    if (file.empty()) return setError(errors::printJobFailed);
    const int failure = ReplacementFile().create(nativePath(file));
    if (ErrorNumber error = setFileError(CFileException::causeFromErrno(failure, file), file)) return error;
    return setError(errors::exportStreamFailed, errors::none,
                    u"\"" + CString(file) + u"\" can't be written.");
}

// Returns the title of a print job. A file gets only the report's own title, which readers see above the
// pages. In a print queue, the application's name comes first, then the report's title or, without one, the
// file's name.
CString titleOfJob(const RDReportDocument& report, bool isFile) {
    constexpr LONG applicationName = 57344;
    const CZSummaryInfo* summary = report.summaryInfo();
    const CString own = summary ? summary->getTitle() : CString();
    if (isFile) return own;
    return messageText(applicationName) + u" - " + (report.title().empty() ? own : report.title());
}

// Uses the built-in printer if the report's printer isn't available but the job names a file.
DeviceContextPtr createJobContext(const Printer& printer, const PrintOptions& how, WORD printerCopies) {
    DeviceContextPtr device = printer.createPrintContext(printerCopies, how.collated);
    if (device || how.fileName.empty()) return device;
    const PrintDevice& toFile = builtInPrinter();
    const std::optional<DEVMODEW>& settings = printer.settings();
    return createPrinterContext(toFile.name, toFile.port, settings ? &*settings : nullptr, PrinterUse::print);
}

}  // namespace

ExportPrintJobContext::ExportPrintJobContext(DSDataSourceBase& source, const DSReportParameters* parameters)
    : ExportPageJobContext(source, parameters) {}

ExportPrintJobContext::~ExportPrintJobContext() = default;

ErrorNumber ExportPrintJobContext::checkPrinter(const Printer& printer, const PrintOptions& how) {
    if (!how.fileName.empty() || !printer.writesOnlyFiles() || printer.queueInPlaceOfFiles())
        return errors::none;
    return setError(errors::printJobFailed, errors::none,
                    u"The report's printer only writes files, or its queue no longer exists or can't be "
                    u"reached. Choose another printer with SelectPrinter, or name the file with PrintOutEx.");
}

ErrorNumber ExportPrintJobContext::print(const PrintOptions& how) {
    const Printer* printer = document().reportDefinition()->page().printer();
    if (!printer) return setError(errors::printJobFailed);
    document().beginOutput();
    const std::unique_ptr<Printer> queue = how.fileName.empty() ? printer->queueInPlaceOfFiles() : nullptr;
    const Printer& target = queue ? *queue : *printer;
    const WORD most = how.fileName.empty() ? target.getMaxCopies() : WORD{1};
    if (most == 1 || (!how.collated && how.copies > most)) return printJob(target, how, 1);
    PrintOptions once = how;
    once.copies = 1;
    for (WORD left = how.copies; left > 0; left -= std::min(left, most)) {
        if (ErrorNumber error = printJob(target, once, std::min(left, most))) return error;
    }
    return errors::none;
}

ErrorNumber ExportPrintJobContext::printJob(const Printer& target, const PrintOptions& how,
                                            WORD printerCopies) {
    const RDReportDefinition& report = *document().reportDefinition();
    const DeviceContextPtr device = createJobContext(target, how, printerCopies);
    const CString title = titleOfJob(document().rootReport(), !how.fileName.empty());
    if (!device || !device->startJob(title, how.fileName)) return setJobError(how.fileName);
    PagePrinter printer(device, report);
    const WORD passes = how.collated ? how.copies : WORD{1};
    for (WORD pass = 0; pass < passes; ++pass) {
        if (progress) progress->printingCopy(pass + 1);
        if (ErrorNumber error = printPages(printer, how, how.collated ? WORD{1} : how.copies)) {
            device->abortJob();
            return error;
        }
    }
    return device->endJob() ? errors::none : setJobError(how.fileName);
}

ErrorNumber ExportPrintJobContext::printPages(PagePrinter& printer, const PrintOptions& how,
                                              WORD copiesOfEach) {
    if (ErrorNumber error = readRecords()) return error;
    if (progress) {
        PFPageGenerator* generator = nullptr;
        if (ErrorNumber error = getGenerator(generator)) return error;
        generator->onPassingPage = [this](DWORD number) { progress->generatingPage(number); };
    }
    for (DWORD wanted = how.startPage; wanted <= how.stopPage; ++wanted) {
        DWORD number = wanted;
        std::shared_ptr<const PFFormattedPage> page;
        if (progress) progress->formattingPage(number);
        if (ErrorNumber error = getPage(number, page)) return error;
        if (pollCancel()) return setError(errors::userCancelled);
        // The host has rejected the report because it has no records.
        if (!page) return setError(errors::userCancelled);
        if (number < wanted)
            return wanted == how.startPage ? setError(errors::firstPageBeyondEnd) : errors::none;
        if (progress) progress->printingPage(number);
        for (WORD copy = 0; copy < copiesOfEach; ++copy) {
            if (progress && copiesOfEach > 1) progress->printingCopy(copy + 1);
            if (!printer.print(*page))
                return isJobCancelled() ? setError(errors::userCancelled) : setJobError(how.fileName);
        }
        if (const std::optional<DWORD> last = page->lastRecordNumber())
            recordsPrinted_ = std::min(*last + 1, dataSource()->getSavedRecordCount());
        if (page->isLastPage()) break;
        // Frees the memory of the page, which may have large photographs, unless further copies of the whole
        // report need the page again.
        FormattedPageCache* store = nullptr;
        if (ErrorNumber error = getPageStore(store)) return error;
        if (!how.collated || how.copies == 1) store->discardUsedEntry(number);
    }
    return errors::none;
}

}  // namespace varnock
