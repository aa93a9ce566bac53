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
    // The output goes there in place of the printer.
    CString fileName;
};

class ExportPrintJobContext final : public ExportPageJobContext {
public:
    ExportPrintJobContext(DSDataSourceBase& source, const DSReportParameters* parameters);
    ~ExportPrintJobContext() override;

    // Whether the printer takes such a job, for callers that have much to do before it.
    static ErrorNumber checkPrinter(const Printer& printer, const PrintOptions& how);

    // Copies are made by the printer where it can. After a cancel, which is userCancelled, and after a
    // failure the job that was under way prints nothing.
    ErrorNumber print(const PrintOptions& how);

    // Hears of each copy and page, beside the data source's own sink; may be none.
    CountedPtr<DSStatusSink> progress;
    DWORD recordsPrinted() const noexcept { return recordsPrinted_; }

private:
    // Prints one job that holds the copies of `how`; the printer makes `printerCopies` of the whole job.
    ErrorNumber printJob(const Printer& target, const PrintOptions& how, WORD printerCopies);
    ErrorNumber printPages(PagePrinter& printer, const PrintOptions& how, WORD copiesOfEach);

    DWORD recordsPrinted_ = 0;
};

}  // namespace varnock
