// What hosts tell of tables takes effect, or is refused.
#include "support/ledger_report.h"

namespace varnock {
namespace {

using namespace host;
using testing::HasSubstr;

using TablesOfHosts = LedgerTest;

TEST_F(TablesOfHosts, AreLinkedByTheirOwnFields) {
    report = newReport({"Orders", "Customers"});
    const auto link = [&](const Value& from, const Value& to) {
        report.Database().Links().Add(tablesOf(report)[1], tablesOf(report)[2], from, to, qvJTEqual,
                                      qvLTLookupParallel, false, 0);
    };
    // Both tables have a column "Id".
    EXPECT_THAT(
        failureOf([&] { link("{Customers.Id}", "{Orders.Id}"); }).text,
        HasSubstr("\"Orders\" has no such field. Each field belongs to the table in the same place."));
    EXPECT_EQ(report.Database().Links().Count(), 0);
    link("{Orders.Id}", "{Customers.Id}");
    EXPECT_EQ(report.Database().Links().Count(), 1);
}

TEST_F(TablesOfHosts, MissTheDriverThatTheyAreGiven) {
    report = newReport({"Orders"});
    show(report, "D", {"{Orders.Id}"});
    const auto before = printedRows(report);
    tablesOf(report)[1].DllName("lost.dll");
    report.DiscardSavedData();
    EXPECT_THAT(failureOf([&] { printedRows(report); }).text, HasSubstr("no database driver \"lost.dll\""));
    tablesOf(report)[1].DllName("qvdb_sqlite.dll");
    EXPECT_EQ(printedRows(report), before);
}

}  // namespace
}  // namespace varnock
