// Tables that follow when a host logs on to another table, or moves it.
#include "support/host_report.h"

namespace varnock {
namespace {

using namespace host;

class Companions : public HostTest {
protected:
    std::string fileOf(const std::string& owner) const { return folder.path(owner + ".db"); }
};

// The tables P and Q, and R and S in a subreport, show the name of their database, which is first "a". A step
// such as "P:b" logs on to P in the database "b".
TEST_F(Companions, AreTheTablesThatSharedALogonInTheLastRun) {
    for (const std::string owner : {"a", "b", "c"}) {
        std::string rows;
        for (const std::string table : {"P", "Q", "R", "S"})
            rows += "CREATE TABLE " + table + " AS SELECT '" + owner + "' AS who;";
        runSqlite(fileOf(owner), rows);
    }
    struct Case {
        const char* steps;
        const char* shown;
    };
    static constexpr Case cases[] = {
        // If all tables share a logon, a new logon to any of them applies to all.
        {"P:b", "bbbb"},
        {"P:b run Q:c", "cccc"},
        {"P:b Q:b R:b run P:c", "cccc"},
        // After a logon to each of them, P and Q stay separate, even while both use the same database.
        {"P:b Q:c", "bcbb"},
        {"P:b Q:c run P:a", "acaa"},
        {"P:b Q:c run P:c run P:a", "acaa"},
        {"P:b Q:b run Q:b P:c", "cbbb"},
        // Tables that got the same logon at different times share it, so a new one applies to all of them.
        {"P:b run R:b run P:c", "cccc"},
        {"Q:c P:c Q:c P:b Q:c", "bccc"},
        // A logon that was given only to the subreport stays with it.
        {"R:a run P:b", "bbaa"},
        {"R:a P:b run P:a run P:b", "bbaa"},
        {"P:c R:b S:c run Q:b R:a", "bbab"},
        {"P:c R:b S:c run R:a Q:b", "bbab"},
        // A new logon to a table also applies to those that share its former logon, even before the first
        // run.
        {"P:b Q:b P:c", "cccc"},
        {"R:b P:b P:c", "cccc"},
        {"P:b Q:c P:a", "acaa"},
        {"R:b P:b R:c P:c P:a", "aaaa"},
        {"P:b Q:b P:c Q:c Q:a", "aaaa"},
        {"P:b Q:c P:c Q:a", "cacc"},
        {"P:b Q:c P:c P:a", "aaaa"},
        {"P:b R:c P:c run P:a", "aaaa"},
    };
    for (const auto& [steps, shown] : cases) {
        const Report report = newReport({});
        const Report inner = sectionOf(report, "RF").AddSubreportObject("Inner", 0, 0).OpenSubreport();
        for (const char* table : {"P", "Q"}) tablesOf(report).Add(fileOf("a"), table);
        for (const char* table : {"R", "S"}) tablesOf(inner).Add(fileOf("a"), table);
        show(report, "D", {"{P.who}", "{Q.who}"});
        show(inner, "D", {"{R.who}", "{S.who}"});
        std::istringstream words(steps);
        for (std::string step; words >> step;) {
            if (step == "run") {
                printedRows(report);
                continue;
            }
            const Report part = step[0] < 'R' ? report : inner;
            tablesOf(part)[step[0] == 'P' || step[0] == 'R' ? 1 : 2].SetLogOnInfo(fileOf(step.substr(2)));
        }
        std::string rows;
        for (const std::string& row : printedRows(report)) rows += row;
        std::erase(rows, '|');
        EXPECT_EQ(rows, shown) << steps;
    }
}

// The report names its database by a path relative to its own file.
TEST_F(Companions, FollowAReportThatWasOpenedWithARelativePath) {
    for (const std::string place : {"A", "B"}) {
        std::filesystem::create_directory(folder.path(place));
        runSqlite(folder.path(place + "/pay.db"),
                  "CREATE TABLE E AS SELECT '" + place + "' AS who; CREATE TABLE L AS SELECT * FROM E");
    }
    const std::string file = folder.path("A/pay.rpt"), empty = folder.path("A/empty.rpt");
    newReport({}).Save(empty);
    const auto opened = [&](const std::string& path) {
        return application.OpenReport(path).DisplayProgressDialog(false);
    };
    {
        const Report made = opened(empty);
        const Report inner = sectionOf(made, "RF").AddSubreportObject("Inner", 0, 0).OpenSubreport();
        for (const auto& [part, table] : {std::pair(made, "E"), {inner, "L"}}) {
            tablesOf(part).Add("pay.db", table);
            show(part, "D", {("{" + std::string(table) + ".who}").c_str()});
        }
        made.Save(file);
    }
    const std::string other = folder.path("B/pay.db");
    const std::function<void(DatabaseTable)> ways[] = {
        [&](DatabaseTable table) { table.Location(other); },
        [&](DatabaseTable table) { table.SetLogOnInfo(other); }};
    for (const auto& move : ways) {
        const Report report = opened(file);
        EXPECT_EQ(tablesOf(report)[1].Location(), "pay.db");
        move(tablesOf(report)[1]);
        EXPECT_THAT(printedRows(report), testing::ElementsAre("B", "B"));
    }
    // A path that the host has set stays the same when the report is saved elsewhere, also in subreports.
    const std::string same = folder.path("A/pay.db");
    const std::function<void(DatabaseTable)> names[] = {
        [&](DatabaseTable table) { table.Location(same); },
        [&](DatabaseTable table) { table.SetLogOnInfo(same); }};
    for (const auto& name : names) {
        const Report report = opened(file);
        name(tablesOf(report)[1]);
        report.Save(folder.path("B/pay.rpt"));
        EXPECT_THAT(printedRows(opened(folder.path("B/pay.rpt"))), testing::ElementsAre("A", "A"));
    }
}

}  // namespace
}  // namespace varnock
