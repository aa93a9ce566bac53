// What exports by record make of a report whose sections a host changes as they come.
#include "support/full_report.h"

namespace varnock {
namespace {

using namespace host;

using HostedExports = ModelTest;

TEST_F(HostedExports, KeepAColumnForWhatOnlyAnEventShows) {
    const Report report = newReport({"Orders"});
    report.RecordSelectionFormula("{Orders.Id} <= 10003");
    show(report, "D", {"{Orders.Id}", "{Orders.Product}", "{Orders.CustomerId}"});
    const auto id = objectOf<FieldObject>(report, "D", 1);
    const auto product = objectOf<FieldObject>(report, "D", 2).Suppress(true);
    int footers = 0;
    const auto details = sectionOf(report, "D").format([&](const Object&) {
        if (id.Value().as<int>() == 10002) product.Suppress(false);
    });
    report.Areas().Item("RF").Suppress(true);
    const auto footer = sectionOf(report, "RF").format([&](const Object&) { ++footers; });
    const std::string file = folder.path("values");
    exportTo(report, file, qvEFTCommaSeparatedValues);
    EXPECT_EQ(runShell("tr -d '\"\r' <" + file),
              runSqlite(database,
                        "SELECT Id || ',' || iif(Id = 10002, Product, '') || ',' || CustomerId FROM Orders "
                        "WHERE Id <= 10003"));
    EXPECT_EQ(footers, 1);
    exportTo(report, file, qvEFTRecordStyle);
    EXPECT_THAT(rowsOfText(folder.read("values")),
                testing::ElementsAre("10001|3\r", "10002 Olive oil, 5 l|10\r", "10003|11\r"));
    exportTo(report, file, qvEFTExcel97);
    EXPECT_EQ(runShell("/usr/bin/python3 -c 'import xlrd; print(xlrd.open_workbook(\"" + file +
                       "\").sheets()[0].ncols)'"),
              "3\n");
}

}  // namespace
}  // namespace varnock
