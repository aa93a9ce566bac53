// Processes that fork after they have loaded the library and logged on, as many servers do.
#include <ctime>

#include "support/forked_child.h"
#include "support/sql_databases.h"

namespace varnock {
namespace {

using host::omitted;

class Forking : public HostTest {
protected:
    using Server = PostgresCluster;

    // Saves a report of the table `days`, and logs on for all reports, before any test forks.
    void SetUp() override {
        if (!childrenCanHaveThreads) GTEST_SKIP();
        server.run("DROP TABLE IF EXISTS days; CREATE TABLE days AS SELECT generate_series(1, 5000) AS day;");
        const auto made = newReport({});
        tablesOf(made).Add("days", omitted, omitted, omitted, "qvdb_odbc.dll", Server::dataSource, omitted,
                           Server::database, Server::user, Server::password);
        show(made, "D", {"{days.day}"});
        made.Save(folder.path("days.rpt"));
        application.LogOnServer("qvdb_odbc.dll", Server::dataSource, Server::database, Server::user,
                                Server::password);
    }
    host::Report opened() const {
        return application.OpenReport(folder.path("days.rpt")).DisplayProgressDialog(false);
    }

    const Server& server = sharedPostgresCluster();
};

TEST_F(Forking, ParentAndChildrenReportAtOnce) {
    host::Report report = opened();
    exportTo(report, pdf);
    const std::string expected = textOfPdf(pdf);
    const std::string before = server.sessions();
    ASSERT_NE(before, "");

    std::vector<ForkedChild> children;
    for (const std::string name : {"a", "b", "c"}) {
        children.emplace_back([&] {
            report = nullptr;
            exportTo(ordersByProduct(), folder.path(name + "_orders.pdf"));
            for (int time = 0; time < 3; ++time) exportTo(opened(), folder.path(name + ".pdf"));
            application = nullptr;
        });
    }
    std::filesystem::remove(pdf);
    for (int time = 0; time < 5; ++time) exportTo(opened(), pdf);
    for (const ForkedChild& child : children) EXPECT_TRUE(child.succeeds());
    EXPECT_TRUE(textOfPdf(pdf) == expected);
    const std::vector<std::string> ownOrders = printedRows(ordersByProduct());
    for (const std::string name : {"a", "b", "c"}) {
        EXPECT_TRUE(textOfPdf(folder.path(name + ".pdf")) == expected) << name;
        EXPECT_EQ(rowsOfText(textOfPdf(folder.path(name + "_orders.pdf"))), ownOrders);
    }

    // The children must not end the parent's session, nor keep its threads busy.
    EXPECT_EQ(server.sessions(), before);
    const std::clock_t start = std::clock();
    ::usleep(300'000);
    EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC / 10);
}

using ForkedReports = HostTest;

TEST_F(ForkedReports, LeaveRecordsInFilesToTheProcessThatReadThem) {
    if (!childrenCanHaveThreads) GTEST_SKIP();
    runSqlite(
        database,
        "CREATE TABLE Notes AS WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < "
        "20000) SELECT i, printf('%0360d', i) AS Note FROM n");
    const host::Report report = newReport({"Notes"});
    show(report, "D", {"{Notes.i}", "{Notes.Note}"});
    report.ReadRecords();
    const ForkedChild child([&] {
        report.RecordSelectionFormula("{Notes.i} < 3");
        const HostFailure failure = failureOf([&] { exportTo(report, pdf); });
        if (failure.text.find("forked") == std::string::npos) throw host::Error(E_FAIL, failure.text.c_str());
        exportTo(report.DiscardSavedData(), pdf);
    });
    EXPECT_TRUE(child.succeeds());
    EXPECT_EQ(rowsOfText(textOfPdf(pdf)).size(), 2u);
    report.RecordSelectionFormula("{Notes.i} < 4");
    EXPECT_EQ(printedRows(report).size(), 3u);
}

}  // namespace
}  // namespace varnock
