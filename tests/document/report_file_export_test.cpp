#include "document/report_document/running_document.h"
#include "export/request/export_request.h"
#include "format/designs.h"
#include "support/outside_readers.h"

namespace varnock {
namespace {

TEST(ReportFileExport, OpensAgainAndGivesTheSamePagesWithoutTheDatabase) {
    PagedSales<RunningDocument> sales(150, 1);
    sales.addField(sales.field(u"Orders.Id"), sales.details(), designs::column(0));
    sales.addField(sales.total(1), sales.footer(1), designs::column(1));
    SalesReport<RunningDocument>& data = sales.data();
    const auto exportAs = [&](ExportFormatType type, const std::string& name) {
        ExportRequest& request = data.document->exportRequest();
        ExportOptionValues& options = request.getExportOptionValues();
        options.formatType = type;
        options.destinationType = ExportDestinationType::diskFile;
        options.diskFileName = data.folder.text(name);
        EXPECT_EQ(request.exportReport(Variant(false), {}), S_OK) << lastErrorChain();
        return data.folder.path(name);
    };
    exportAs(ExportFormatType::report, "exported.rpt");
    const std::string pages = textOfPdf(exportAs(ExportFormatType::portableDocFormat, "before.pdf"));
    data.takeDatabaseAway();
    ASSERT_EQ(data.reopen("exported.rpt"), errors::none) << lastErrorChain();
    EXPECT_EQ(textOfPdf(exportAs(ExportFormatType::portableDocFormat, "after.pdf")), pages);
}

}  // namespace
}  // namespace varnock
