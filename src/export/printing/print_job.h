// Prints the pages of a view on the report's printer.
#pragma once

#include "format/jobs/job_context.h"

namespace varnock {

class PagePrinter;
class Printer;

struct PrintOptions {
    DWORD startPage = 1;
    DWORD stopPage = 0xFFFFFFFF;
    bool collated = true;
    WORD copies = 1;
    // If set, the job prints to this file instead of the printer.
    CString fileName;
};

class ExportPrintJobContext final : public ExportPageJobContext {
public:
    ExportPrintJobContext(DSDataSourceBase& source, const DSReportParameters* parameters);
    ~ExportPrintJobContext() override;

    // Returns an error if the printer can't print with these options, so that callers know it before they do
    // much work.
    static ErrorNumber checkPrinter(const Printer& printer, const PrintOptions& how);

    // The printer makes the copies if it can. After a cancel, which returns userCancelled, or after an error,
    // the current job prints nothing.
    ErrorNumber print(const PrintOptions& how);

    // Is notified of each copy and page, in addition to the data source's own sink. May be null.
    CountedPtr<DSStatusSink> progress;
    DWORD recordsPrinted() const noexcept { return recordsPrinted_; }

private:
    // Prints one job that contains the pages `how.copies` times. The printer makes `printerCopies` of this
    // job.
    ErrorNumber printJob(const Printer& target, const PrintOptions& how, WORD printerCopies);
    ErrorNumber printPages(PagePrinter& printer, const PrintOptions& how, WORD copiesOfEach);

    DWORD recordsPrinted_ = 0;
};

}  // namespace varnock
