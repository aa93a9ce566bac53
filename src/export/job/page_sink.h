// Exports a report page by page.
#pragma once

#include "export/job/export_sink.h"
#include "export/printing/page_printer.h"
#include "foundation/containers/option_map.h"
#include "foundation/files/temp_file.h"

namespace varnock {

class PageExportSink final : public ExportSink {
public:
    PageExportSink(ExportJob& job, DSDataSourceBase& source, void* context);

    ExportStatus getRecordPosition(ExportRecordPosition* position) override;
    ExportStatus printPage(ExportHandle deviceContext) override;

private:
    ErrorNumber runRecords(bool& done, const bool* pause) override;
    // Exports the pages from the current one to `last`; 0 means the report's last page. With `asks`, asks the
    // module which pages it needs.
    ErrorNumber runRange(DWORD last, bool asks, bool& done, const bool* pause);
    // Both set `isLast` to whether the report ends with the current page, or has ended before it.
    ErrorNumber exportPage(bool& isLast);
    ErrorNumber skipPage(bool& isLast);
    ErrorNumber handOverPage(bool isLast);

    bool wantsData_ = true;
    CZMapDWordToDWord dataOptions_;
    CZTempFile dataFile_;
    std::optional<PagePrinter> printer_;

    WORD range_ = 0;
    DWORD pageNumber_ = 0;                         // 0 between ranges
    std::shared_ptr<const PFFormattedPage> page_;  // only while the module processes it
    DWORD pagesExported_ = 0;
};

}  // namespace varnock
