// Dates before the year 1, which formulas can't make, but databases may contain.
#include "support/host_report.h"
#include "support/sql_databases.h"

namespace varnock {
namespace {

using host::omitted;

TEST_F(HostTest, ExportsDaysBeforeTheYearOneAsPagesShowThem) {
    using Server = PostgresCluster;
    sharedPostgresCluster().run("CREATE TABLE ides AS SELECT date '0044-03-15 BC' AS day");
    const host::Report report = newReport({});
    tablesOf(report).Add("ides", omitted, omitted, omitted, "qvdb_odbc.dll", Server::dataSource, omitted,
                         Server::database, Server::user, Server::password);
    show(report, "D", {"{ides.day}"});
    EXPECT_EQ(printedRows(report), std::vector<std::string>{"3/15/-44"});
    exportTo(report, folder.path("values"), host::qvEFTCommaSeparatedValues);
    EXPECT_EQ(folder.read("values"), "-0044-03-15\r\n");
}

}  // namespace
}  // namespace varnock
