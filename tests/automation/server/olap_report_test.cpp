// The report of examples/olap_report.cpp, run by a host.
#include <regex>

#include "host_commands.h"
#include "support/host_report.h"

namespace varnock {
namespace {

class OlapReport : public HostTest {
protected:
    OlapReport() {
        runSqliteFile(database, PROJECT_SOURCES "/examples/sales_cube.sql");
        runShell(PROJECT_BUILD "/bin/olap_report " + database + " " + folder.path("cube.rpt"));
    }
    host::Report open(const std::string& name) const {
        return application.OpenReport(folder.path(name)).DisplayProgressDialog(false);
    }
};

TEST_F(OlapReport, ShowsTheSumsOfTheDatabaseAlsoWithoutIt) {
    const auto report = open("cube.rpt");
    const std::vector<std::string> rows = printedRows(report);
    std::vector<std::string> shown;
    const std::regex ofInterest(R"([0-9,]+\.[0-9]{2}|Customer = [A-Za-z ]+[a-z])");
    for (auto row = std::ranges::find(rows, "Measures = Amount"); row != rows.end(); ++row) {
        for (std::sregex_iterator found(row->begin(), row->end(), ofInterest), end; found != end; ++found)
            std::erase(shown.emplace_back(found->str()), ',');
    }
    EXPECT_EQ(shown, sqlRows(R"(CREATE TEMP TABLE two AS SELECT 0 AS deep UNION SELECT 1;
        SELECT printf('%.2f', sum(Amount)) FROM Sales, two c, two p, two t
            GROUP BY Region, iif(c.deep, CustomerId, NULL), iif(p.deep, Product, NULL), iif(t.deep, Year, NULL);
        SELECT iif(l.deep, printf('%.2f', sum(Quantity)), 'Customer = ' || Region) FROM Sales, two l, two p
            GROUP BY Region, l.deep, iif(l.deep AND p.deep, Product, NULL), iif(l.deep, Year, NULL)
            ORDER BY Region, l.deep, iif(l.deep AND p.deep, Product, NULL), iif(l.deep, Year, NULL);)"));
    EXPECT_GT(std::ranges::count(rows, "Measures = Amount"), 2);

    report.Save(folder.path("saved.rpt"));
    std::filesystem::remove(database);
    EXPECT_EQ(printedRows(open("saved.rpt")), rows);
}

TEST_F(OlapReport, HasEveryHeaderAndLabelInSeparatedValues) {
    exportTo(open("cube.rpt"), folder.path("out"), host::qvEFTCommaSeparatedValues);
    EXPECT_THAT(runShell("tr -d '\"\r' <" + folder.path("out")),
                testing::HasSubstr("Measures = Amount\n,,,,All,All,All\n,,,,,2024,2025\n"
                                   "Americas,,All,,99566.95,48797.2,50769.75\n"
                                   "Americas,,All,Arabica beans, 5 kg,29490.5,16308.5,13182\n"));
}

TEST_F(OlapReport, LetsHostsFormatItsGrids) {
    const auto report = open("cube.rpt");
    const auto grid = sectionOf(report, "GH1").ReportObjects().Item(1).as<host::OlapGridObject>();
    EXPECT_EQ(grid.Kind(), host::qvOlapGridObject);
    EXPECT_EQ(failureOf([&] { grid.ConditionFormula(66); }).result, E_INVALIDARG);
    grid.ConditionFormula("suppress", "{Customers.Region} <> 'Europe'");
    const std::vector<std::string> rows = printedRows(report);
    EXPECT_EQ(
        std::ranges::count_if(rows, [](const std::string& row) { return row.starts_with("Customer = "); }),
        1);
}

TEST_F(OlapReport, TakesItsCubeAlongToTheDatabaseOfAnotherCustomer) {
    const std::string other = folder.path("other.db");
    std::filesystem::copy_file(database, other);
    runSqlite(other, "UPDATE Customers SET Region = 'North'; UPDATE Orders SET Quantity = 3 * Quantity");
    runShell(PROJECT_BUILD "/bin/olap_report " + other + " " + folder.path("other.rpt"));
    const std::vector<std::string> ofOther = printedRows(open("other.rpt"));
    const auto report = open("cube.rpt");
    const std::vector<std::string> own = printedRows(report);
    const auto table = tablesOf(report).Item(1);
    for (const bool byLogon : {true, false}) {
        const auto moveTo = [&](const std::string& file) {
            if (byLogon) {
                table.SetLogOnInfo(file);
            } else {
                table.Location(file);
            }
        };
        moveTo(other);
        EXPECT_EQ(printedRows(report), ofOther);
        moveTo(database);
        EXPECT_EQ(printedRows(report), own);
    }
}

TEST_F(OlapReport, FindsItsCubeAsAPartOfAReportElsewhere) {
    runShell("cd " + folder.path() + " && " PROJECT_BUILD "/bin/olap_report sales.db cube.rpt");
    const auto main = newReport({});
    sectionOf(main, "RF").ImportSubreport(folder.path("cube.rpt"), 0, 0);
    EXPECT_THAT(printedRows(main), testing::Contains("Americas|All|99,566.95|48,797.20|50,769.75"));
}

}  // namespace
}  // namespace varnock
