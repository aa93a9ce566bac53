// Random reports, which are made from seeds and checked against laws. A failing report is reduced to a small
// one, and printed as a test.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <iostream>
#include <map>
#include <span>

#include "platform/locale/locale_settings.h"
#include "reports/laws.h"
#include "reports/random_design.h"
#include "support/sql_databases.h"
#include "support/time_limit.h"

namespace varnock::reports {
namespace {

using Tried = std::span<const Law>;
constexpr const char* inMemory = "/dev/shm";  // a folder in memory, which saves waiting for a disk

// Tries each law in this process, and passes its fault to `tell`, or an empty text.
void tryHere(const Design& design, Tried tried, const TempFolder& scratch,
             const std::function<void(const std::string&)>& tell) {
    setUserLocale(design.locale);
    std::unique_ptr<Trial> trial;
    for (const Law& law : tried) {
        std::string fault;
        try {
            if (!trial) trial = std::make_unique<Trial>(design, scratch.path());
            trial->begin();
            law.hold(*trial);
        } catch (const std::exception& error) {
            fault = error.what() + (trial ? "\nafter these steps: " + trial->history : "");
            trial.reset();
        }
        tell(fault);
    }
}

// Returns the fault under each law, or an empty text. Tries the laws in child processes, because they may
// crash or hang. Faults of the same kind have the same first line.
std::vector<std::string> faultsOf(const Design& design, Tried tried) {
    std::cout.flush();
    // Deletes the files that a crashed process leaves behind.
    const TempFolder scratch(inMemory);
    const pid_t child = ::fork();
    if (child == 0) {
        // Ends the child with its parent, because the database servers of the tests run until their last user
        // has ended.
        ::prctl(PR_SET_PDEATHSIG, SIGKILL);
        // Discards the messages that the library writes for users.
        for (const int stream : {STDOUT_FILENO, STDERR_FILENO}) ::dup2(::open("/dev/null", O_WRONLY), stream);
        ::alarm(100);
        std::ofstream told(scratch.path("faults"));
        tryHere(design, tried, scratch, [&](const std::string& fault) {
            told << fault << '\0' << std::flush;
            ::alarm(100);
        });
        ::_exit(0);
    }
    int status = 0;
    ::waitpid(child, &status, 0);
    std::vector<std::string> faults;
    std::istringstream told(scratch.read("faults"));
    for (std::string fault; std::getline(told, fault, '\0');) faults.push_back(fault);
    if (faults.size() < tried.size()) {
        faults.push_back(WTERMSIG(status) == SIGALRM
                             ? "the test hangs"
                             : "the test crashes with signal " + std::to_string(WTERMSIG(status)));
        if (faults.size() < tried.size())
            std::ranges::copy(faultsOf(design, tried.subspan(faults.size())), std::back_inserter(faults));
    }
    return faults;
}

std::string kindOf(const std::string& fault) {
    return fault.substr(0, fault.find_first_of("\n\""));
}

// Returns the fault and a test for it, with the smallest design that has the same fault.
std::string explained(const Design& design, const Law& law, const std::string& kind) {
    Design smallest = design;
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    const auto stillFails = [&] {
        // Tries other random choices as well, because the same seed chooses other steps in a smaller report.
        const int chance = smallest.chance;
        for (int other = 0; other < (law.isByChance ? 4 : 1); ++other) {
            if (std::chrono::steady_clock::now() > end) break;
            if (other > 0) smallest.chance = other;
            if (kindOf(faultsOf(smallest, {&law, 1}).front()) == kind) return true;
        }
        smallest.chance = chance;
        return false;
    };
    while (makeSmaller(smallest, stillFails)) {
    }
    return faultsOf(smallest, {&law, 1}).front() + "\nTEST_F(Reports, ObeyAllLaws) {\n    expectLaws(" +
           written(smallest) + ");\n}\n";
}

void expectLaws(const Design& design) {
    const auto faults = faultsOf(design, laws);
    for (std::size_t i = 0; i < faults.size(); ++i)
        if (!faults[i].empty()) ADD_FAILURE() << written(design) << "\n" << laws[i].name << ": " << faults[i];
}

// Checks only the names of columns, because most other laws ignore the list and would try the same report
// again.
void expectList(const Design& design) {
    const Law law{"exported columns have the headings of the page", columnsHaveTheirNames};
    EXPECT_EQ(faultsOf(design, {&law, 1}).front(), "") << written(design);
}

class Reports : public testing::Test {
protected:
    // Starts the servers once for all child processes, and adds the users and tables that laws need.
    static void SetUpTestSuite() {
        if (!std::getenv("REPORT_SERVERS")) return;
        std::ofstream(sharedPostgresCluster().odbcIni(), std::ios::app)
            << "[Shop]\nDriver=MariaDB Unicode\nSocket=" << sharedMariaDbServer().socket()
            << "\nDatabase=shop\n";
        std::string users, ofMariaDb = "CREATE DATABASE shop CHARACTER SET utf8mb4; USE shop;";
        for (const std::string user : {"ann", "bob", "cat"}) {
            users += "CREATE ROLE " + user + " LOGIN PASSWORD '" + user + "';";
            ofMariaDb += "CREATE USER " + user + " IDENTIFIED BY '" + user + "'; GRANT SELECT ON shop.* TO " +
                         user + ";";
        }
        for (int number = 0; number < 8; ++number) {
            const std::string table = "T" + std::to_string(number);
            users += "CREATE VIEW \"" + table +
                     "\" AS SELECT CAST(current_user AS text) AS who; GRANT SELECT ON \"" + table +
                     "\" TO PUBLIC;";
            ofMariaDb += "CREATE VIEW " + table + " AS SELECT substring_index(user(), '@', 1) AS who;";
        }
        sharedPostgresCluster().run(users);
        sharedMariaDbServer().run(ofMariaDb);
    }
};

TEST_F(Reports, AlertsCountRecordsOfGroupsThatAreAddedLater) {
    expectLaws({.orders = {{}, {.units = 4}}, .groups = {{}}, .alert = "counted"});
}

TEST_F(Reports, AlertsCountRecordsWhereADatabaseCouldGroup) {
    expectLaws({.orders = {{}, {}}, .groups = {{.by = "Id"}}, .alert = "even"});
    expectLaws({.orders = {{}, {}}, .groups = {{}}, .alert = "many"});
}

TEST_F(Reports, FormulasThatCountCanBeAddedToFilesWhoseRecordsTheServerHasGrouped) {
    expectLaws({.orders = {{.units = 3}},
                .selection = "counted",
                .instead = "even",
                .groups = {{}},
                .reportHeader = {.figures = {{.of = "Counted"}}},
                .chance = 121});
}

TEST_F(Reports, FilesHaveSubreportsThatAreLinkedBySqlExpressions) {
    expectLaws({.details = {.subreports = {{.link = "Thrice"}}}});
}

TEST_F(Reports, FilesHaveTheSubreportsOfRepeatedHeaders) {
    expectLaws({.orders = {{.units = 1}, {.units = 2}, {.units = 3}},
                .groups = {{.repeatsHeader = true, .header = {.subreports = {{.link = "Known"}}}}},
                .paperHeight = 700});
}

TEST_F(Reports, SubreportsLinkedByAFormulaStayWhenItNoLongerSortsTheRecords) {
    expectLaws(
        {.customers = {{}, {}},
         .orders = {{.customer = 1, .units = 7}, {.customer = 2, .units = 8}},
         .join = "equal",
         .groups = {{.by = "Units",
                     .isDivided = true,
                     .ordered = "Id",
                     .header = {.figures = {{}, {}}},
                     .footer = {.charts = {{}}}}},
         .sorting = {{.by = "Known", .descends = true}},
         .reportHeader = {.figures = {{}, {}}},
         .reportFooter = {.figures = {{.total = "sum"}},
                          .subreports = {{.link = "Known", .footer = {{.of = "Story", .total = "count"}}}},
                          .keepTogether = true},
         .paperHeight = 932,
         .chance = 217});
}

TEST_F(Reports, DistinctRecordsDependOnTheColumnsThatAreStillUsed) {
    expectLaws({.orders = {{.customer = 4}, {.customer = 4}},
                .isDistinct = true,
                .details = {.figures = {{.of = "Customer"}, {.of = "After"}}}});
    // A total stays in the report after its object is deleted, but then its column no longer makes records
    // different.
    expectLaws({.orders = {{.customer = 2}, {.customer = 2, .units = 3}},
                .isDistinct = true,
                .reportHeader = {.figures = {{.of = "Customer", .total = "count"}}},
                .details = {.figures = {{.of = "Known"}}},
                .reportFooter = {.figures = {{.of = "Known", .total = "distinct"}}},
                .countsPages = true,
                .chance = 3});
}

TEST_F(Reports, WorkbooksHaveNoSignBeforeZero) {
    expectLaws({.orders = {{.units = -1}, {.product = "apple", .units = 0}},
                .reportHeader = {.crossTabs = {{.amounts = {{.shareOf = 0}}}}}});
}

TEST_F(Reports, GroupsAmongTheOthersWithEqualTotalsComeInTheirOwnOrder) {
    expectLaws(
        {.orders = {{.product = "café"}, {.product = "Bread, dark", .price = 1}, {.product = "apple"}},
         .groups = {{.ordered = "Known", .top = 1, .descends = true}, {.by = "Price", .ordered = "Units"}},
         .details = {.figures = {{}}}});
}

TEST_F(Reports, CrossTabsOfTheOtherGroupsIncludeDiscardedInnerGroups) {
    expectLaws(
        {.orders = {{.customer = 1}, {.units = 4, .price = 10}, {.price = 14.93}},
         .groups = {
             {.by = "Customer",
              .ordered = "Thrice",
              .top = 1,
              .footer = {.crossTabs = {{.amounts = {{.of = "Price"}}}}}},
             {.by = "Known", .ordered = "Thrice", .top = 1, .discardsOthers = true, .descends = true}}});
}

TEST_F(Reports, ChartsOfCancelledPagesAreMadeAnew) {
    expectLaws({.orders = {{.units = 6}, {.product = "apple"}},
                .groups = {{.descends = true}},
                .largest = "Known",
                .reportFooter = {.charts = {{.amounts = {{.shareOf = 1}}}}},
                .chance = 3});
}

TEST_F(Reports, AddUpAndCompareDecimalsAsTheyAreWritten) {
    const Band sum{.figures = {{.of = "Price", .total = "sum"}}};
    expectLaws({.orders = {{.product = "apple", .price = 1.101},
                           {.product = "apple", .price = 2.202},
                           {.product = "apple", .price = -3.303},
                           {.product = "café", .price = 12.345678},
                           {.product = "café", .price = 0.000001},
                           {.product = "café", .price = -12.345679},
                           {.price = 1}},
                .groups = {{.footer = sum}},
                .largest = "Price",
                .above = 0});
    std::vector<Order> orders;
    for (int units = 1; units < 40; ++units)
        orders.push_back({.units = units, .price = (units * 11012 + 305) / 10000.0});
    expectLaws({.orders = orders, .selection = "exact", .details = sum, .reportFooter = sum});
    expectLaws({.orders = orders, .groups = {{.by = "Rest", .footer = sum}}, .reportFooter = sum});
    // Long amounts have fewer exact decimals, because the number of digits is limited.
    expectLaws({.orders = {{.price = 10000000.101}, {.price = 20000000.202}, {.price = -30000000.303}},
                .groups = {{.footer = sum}},
                .largest = "Price",
                .above = 0});
}

TEST_F(Reports, TotalsStayWhenNoGroupIsLeft) {
    const Band band{
        .figures = {{.of = "Units", .total = "sum"}, {.of = "Units", .total = "count", .ofGroup = 0}},
        .charts = {{}},
        .crossTabs = {{}}};
    expectLaws({.orders = {{.product = "apple", .units = 3}, {.product = "café", .units = 4}},
                .groups = {{.footer = band}},
                .largest = "Units",
                .reportHeader = band,
                .details = {.figures = {{}}},
                .reportFooter = band});
}

TEST_F(Reports, CrossTabsGoOnToTheNextPageWhenNoGroupIsLeft) {
    expectLaws({.orders = {{}, {.product = "Bread, dark"}},
                .groups = {{}},
                .largest = "Customer",
                .reportFooter = {.crossTabs = {{.amounts = {{}, {}}}}},
                .paperHeight = 922});
}

TEST_F(Reports, WorkbooksHaveFootersOfSubreportsThatAreWiderThanTheReport) {
    expectLaws(
        {.orders = {{}}, .details = {.subreports = {{.details = {{}}, .footer = {{.total = "count"}}}}}});
}

TEST_F(Reports, RowsForHostsEqualTheDetailsEvenIfFootersCountToo) {
    expectLaws({.orders = {{}},
                .groups = {{.footer = {.figures = {{.of = "Striped"}}}}, {.footer = {.isStriped = true}}},
                .details = {.figures = {{.of = "Striped"}}}});
}

TEST_F(Reports, PageFootersBelowRepeatedHeadersCountTheRecordsOfFormerPages) {
    expectLaws({.orders = {{}},
                .groups = {{.header = {.figures = {{}}}, .footer = {.figures = {{}}}},
                           {.header = {.atBottom = true}}},
                .details = {.newPageBefore = true},
                .chance = 1});
    expectLaws({.orders = {{}},
                .groups = {{.footer = {.figures = {{}}}},
                           {.header = {.atBottom = true, .suppressIfBlank = true},
                            .footer = {.newPageBefore = true}}},
                .chance = 1});
}

TEST_F(Reports, FormatsRoundNumbersToTheSameLastDigit) {
    expectLaws(
        {.orders = {{.day = "2023-10-13"}, {.day = "2025-08-06"}},
         .reportFooter = {.crossTabs = {{.rows = {"Story"}, .amounts = {{.of = "Year", .shareOf = 0}}}}}});
}

TEST_F(Reports, RunningTotalsAreSetUpInAnyOrder) {
    expectLaws({.orders = {{.units = 1}, {.units = 5}, {.units = 3}},
                .details = {.figures = {{.of = "Units", .total = "greatest", .runs = "field"}}},
                .chance = 2});
}

TEST_F(Reports, ReadTheRecordsAtWhichHiddenSectionsEndPages) {
    expectLaws(
        {.orders = {{}, {}},
         .groups = {{.repeatsHeader = true, .header = {.figures = {{.of = "Initial", .isInText = true}}}}},
         .details = {.newPageAfter = true},
         .chance = 1});
}

TEST_F(Reports, NoPageIsMadeForSectionsWithoutValues) {
    expectLaws({.reportHeader = {.crossTabs = {{}}, .newPageAfter = true, .suppressIfBlank = true},
                .reportFooter = {.subreports = {{}}}});
    expectLaws({.reportHeader = {.charts = {{}}, .atBottom = true, .suppressIfBlank = true},
                .reportFooter = {.subreports = {{}}}});
    expectLaws({.orders = {{}},
                .groups = {{.header = {.crossTabs = {{.amounts = {}}}}}},
                .reportHeader = {.crossTabs = {{}}},
                .paperHeight = 1192});
    expectLaws({.orders = {{}, {}},
                .groups = {{.by = "Story", .header = {.figures = {{}}}}, {}},
                .reportFooter = {.figures = {{.of = "Customer"}}},
                .paperHeight = 1224});
    expectLaws({.orders = {{}},
                .groups = {{}},
                .largest = "Id",
                .reportHeader = {.charts = {{.amounts = {{.shareOf = 1}, {}}}}, .newPageAfter = true},
                .reportFooter = {.figures = {{.isInText = true}}}});
}

// Exported tables name each column as a reader of the page would, if the page makes the names clear.
TEST_F(Reports, NameTheColumnsOfTablesAsPagesDo) {
    // The key figures in the report header have labels of their own, which don't name columns.
    expectList({.list = {{.section = "RH", .text = "Entries"},
                         {.section = "RH", .of = "N0", .total = "count", .top = 300},
                         {.section = "RH", .text = "Sum", .left = 3000},
                         {.section = "RH", .of = "N0", .total = "sum", .left = 3000, .top = 300},
                         {.section = "RH", .text = "Most", .left = 5000},
                         {.section = "RH", .of = "N1", .total = "sum", .left = 5000, .top = 300},
                         {.section = "PH", .text = "Text"},
                         {.section = "PH", .text = "Debit", .left = 3000},
                         {.of = "T0"},
                         {.of = "N0", .left = 3000}}});
    // A record has two lines, and so have the headings.
    expectList({.list = {{.section = "PH", .text = "No.", .left = 500, .width = 500, .isRight = true},
                         {.section = "PH", .text = "Debit", .left = 3000},
                         {.section = "PH", .text = "Text", .top = 240},
                         {.of = "N0"},
                         {.of = "N1", .left = 3000},
                         {.of = "T0", .top = 240, .width = 2000}}});
    // The second line has more headings, which would also fit the first line of the record with its unit.
    expectList({.list = {{.section = "PH", .text = "Amount", .width = 1300},
                         {.section = "PH", .text = "Town", .left = 1400, .width = 1300},
                         {.section = "PH", .text = "Name", .top = 240, .width = 800},
                         {.section = "PH", .text = "Age", .left = 850, .top = 240, .width = 500},
                         {.section = "PH", .text = "Street", .left = 1400, .top = 240, .width = 1300},
                         {.of = "N0", .width = 900},
                         {.text = "EUR", .left = 900, .width = 400},
                         {.of = "T0", .left = 1400, .width = 1300},
                         {.of = "T1", .top = 240, .width = 800},
                         {.of = "N1", .left = 850, .top = 240, .width = 500},
                         {.of = "T2", .left = 1400, .top = 240, .width = 1300}}});
    // The only headings are those of the record's first line, and there are titles above them.
    expectList({.list = {{.section = "PH", .text = "Sales", .width = 4000, .isTitle = true},
                         {.section = "PH", .text = "Leeds", .left = 7000, .isTitle = true},
                         {.section = "PH", .text = "Name", .top = 240, .width = 2000},
                         {.section = "PH", .text = "Town", .left = 2100, .top = 240, .width = 2000},
                         {.of = "T0", .width = 2000},
                         {.of = "T1", .left = 2100, .width = 2000},
                         {.of = "T2", .top = 240, .width = 2000},
                         {.of = "T3", .left = 2100, .top = 240, .width = 2000},
                         {.of = "T4", .left = 7000, .top = 240, .width = 2000}}});
    // A remark stands below the headings, after an empty line.
    expectList({.list = {{.section = "PH", .text = "Name", .width = 2000},
                         {.section = "PH", .text = "Price", .left = 2100, .width = 2000},
                         {.section = "PH", .text = "All prices are without taxes, in EUR", .top = 600},
                         {.of = "T0", .width = 2000},
                         {.of = "N0", .left = 2100, .width = 2000}}});
    // There are as many titles as headings.
    expectList({.list = {{.section = "PH", .text = "Phones", .width = 2000, .isTitle = true},
                         {.section = "PH", .text = "Leeds", .left = 2100, .width = 2000, .isTitle = true},
                         {.section = "PH", .text = "Name", .top = 240, .width = 2000},
                         {.section = "PH", .text = "Phone", .left = 2100, .top = 240, .width = 2000},
                         {.of = "T0", .width = 2000},
                         {.of = "T1", .left = 2100, .width = 2000},
                         {.of = "T2", .top = 240, .width = 2000},
                         {.of = "T3", .left = 2100, .top = 240, .width = 2000}}});
    // There is some room between the two lines of headings.
    expectList({.list = {{.section = "PH", .text = "Name", .width = 2000},
                         {.section = "PH", .text = "Town", .left = 2100, .width = 2000},
                         {.section = "PH", .text = "Phone", .top = 320, .width = 2000},
                         {.section = "PH", .text = "Street", .left = 2100, .top = 320, .width = 2000},
                         {.of = "T0", .width = 2000},
                         {.of = "T1", .left = 2100, .width = 2000},
                         {.of = "T2", .top = 240, .width = 2000},
                         {.of = "T3", .left = 2100, .top = 240, .width = 2000}}});
    // The page header has two titles, and the group header has three headings.
    expectList({.list = {{.section = "PH", .text = "Sales", .isTitle = true},
                         {.section = "PH", .text = "Leeds", .left = 5000, .isTitle = true},
                         {.section = "GH1", .text = "Name"},
                         {.section = "GH1", .text = "Town", .left = 1000},
                         {.section = "GH1", .text = "Amount", .left = 2000},
                         {.of = "T0"},
                         {.of = "T1", .left = 1000},
                         {.of = "N0", .left = 2000},
                         {.of = "N1", .left = 3000},
                         {.of = "N2", .left = 4000},
                         {.of = "N3", .left = 5000}}});
    // A total begins near the indented heading of a column, and the amount has a unit behind it.
    expectList({.list = {{.section = "PH", .text = "Name", .width = 2200},
                         {.section = "PH", .text = "Town", .left = 2700, .width = 2200},
                         {.section = "PH", .text = "Amount", .left = 5000, .width = 2050, .isRight = true},
                         {.of = "T0", .width = 2400},
                         {.of = "T1", .left = 2500, .width = 2400},
                         {.of = "N0", .left = 5000, .width = 1500},
                         {.text = "EUR", .left = 6550, .width = 500},
                         {.section = "RF", .of = "N1", .total = "count", .left = 2800, .width = 1500}}});
    // A subreport stands above a value in the next line of the record.
    expectList({.list = {{.section = "PH", .text = "#T0"},
                         {.section = "PH", .text = "#N1", .left = 2600},
                         {.section = "PH", .text = "#N2", .left = 2600, .top = 240},
                         {.of = "T0"},
                         {.of = "N1", .left = 2600, .isInList = true},
                         {.of = "N2", .left = 2600, .top = 240}}});
    // The list shows only the totals of two groups, and no records.
    expectList({.list = {{.section = "RH", .text = "#N0", .left = 2200},
                         {.section = "GH1", .of = "Kind"},
                         {.section = "GH2", .of = "Town", .left = 1000},
                         {.section = "GF2", .of = "N0", .total = "sum", .left = 2200}}});
    // A title, the name of a group and the label of a total stand at the left of the first column.
    expectList({.list = {{.section = "RH", .text = "Sales", .width = 4000, .isTitle = true},
                         {.section = "GH1", .of = "Kind"},
                         {.of = "N0", .left = 600},
                         {.of = "T1", .left = 2600},
                         {.section = "GF1", .text = "Total", .width = 600},
                         {.section = "GF1", .of = "N0", .total = "sum", .left = 600}}});
    // The name of a group and its label stand above one column.
    expectList({.list = {{.section = "PH", .text = "#N0", .width = 2300},
                         {.section = "PH", .text = "#T1", .left = 2550},
                         {.section = "GH1", .text = "Kind:", .width = 700},
                         {.section = "GH1", .of = "Kind", .left = 700},
                         {.of = "N0", .width = 2300},
                         {.of = "T1", .left = 2550}}});
    // A text object shows a value behind a word.
    expectList({.list = {{.section = "PH", .text = "#T0", .width = 600},
                         {.section = "PH", .text = "#N1", .left = 1950},
                         {.section = "GH1", .text = "Kind:", .width = 700},
                         {.section = "GH1", .of = "Kind", .left = 700},
                         {.text = "~", .of = "T0", .width = 1800},
                         {.of = "N1", .left = 1950}}});
    // The second section of the details has a sum, which is as wide as the amount and its unit.
    expectList({.list = {{.section = "PH", .text = "#N0", .left = 600, .width = 1800, .isRight = true},
                         {.section = "PH", .text = "#N1", .left = 2850},
                         {.of = "N0", .left = 600, .width = 1550},
                         {.text = "EUR", .left = 2150, .width = 450},
                         {.of = "N1", .left = 2850},
                         {.section = "D2", .text = "Sum", .width = 600},
                         {.section = "D2", .of = "N2", .left = 600, .width = 2000}}});
    // The headings of the third line would also fit the second line, which has a value without a heading.
    expectList({.list = {{.section = "PH", .text = "#N0"},
                         {.section = "PH", .text = "#T1", .top = 240},
                         {.section = "PH", .text = "#T3", .top = 480},
                         {.section = "PH", .text = "#N4", .left = 1500, .top = 480},
                         {.of = "N0"},
                         {.of = "T1", .top = 240},
                         {.of = "N2", .left = 1500, .top = 240},
                         {.of = "T3", .top = 480},
                         {.of = "N4", .left = 1500, .top = 480}}});
    // The heading is aligned with the end of the unit, but names the amount.
    expectList({.list = {{.section = "PH", .text = "#N1", .left = 1200, .width = 2300, .isRight = true},
                         {.of = "N1", .left = 1200, .width = 1850},
                         {.of = "Unit", .left = 3050, .width = 450}}});
}

TEST_F(Reports, LooksKeepHeadingsInSeveralLinesAboveTheirValues) {
    // The second line has more values than the first.
    expectLaws({.list = {{.section = "PH", .text = "#N0"},
                         {.section = "PH", .text = "#T1", .left = 2400},
                         {.section = "PH", .text = "#T2", .top = 240, .width = 600},
                         {.section = "PH", .text = "#N3", .left = 1650, .top = 240, .width = 600},
                         {.section = "PH", .text = "#N4", .left = 4000, .top = 240},
                         {.of = "N0", .width = 2100},
                         {.of = "T1", .left = 2300, .width = 1600},
                         {.of = "T2", .top = 240, .width = 1500},
                         {.of = "N3", .left = 1550, .top = 240, .width = 2350},
                         {.of = "N4", .left = 4000, .top = 240}}});
    // Only a few values have headings.
    expectLaws({.list = {{.of = "T1", .left = 2600, .width = 1900},
                         {.section = "GH1", .text = "#N2", .left = 4550},
                         {.section = "GH1", .text = "#T4"},
                         {.of = "T5", .left = 1800, .top = 240, .width = 1800},
                         {.of = "N6", .left = 3850, .top = 240, .width = 1200}}});
}

TEST_F(Reports, LooksKeepTitlesAboveSubreportsOnThePage) {
    expectLaws({.list = {{.section = "PH", .text = "Sales"},
                         {.section = "PH", .text = "Leeds", .left = 7000},
                         {.of = "T0"},
                         {.of = "T1", .left = 2500},
                         {.of = "N2", .left = 4050},
                         {.of = "N3", .left = 5450},
                         {.of = "N4", .left = 6700, .width = 900, .isInList = true}}});
}

TEST_F(Reports, LooksKeepTheOrderOfTotalsWhoseValuesShareAColumn) {
    expectLaws({.list = {{.of = "N0"},
                         {.of = "N1", .left = 2400},
                         {.of = "N2", .top = 240},
                         {.of = "T3", .left = 3300, .top = 240},
                         {.of = "T4", .left = 4650, .top = 240},
                         {.section = "RF", .of = "N1", .total = "count"},
                         {.section = "RF", .of = "N2", .total = "count", .left = 2050}}});
}

TEST_F(Reports, LooksKeepNamesOfGroupsInTheirLine) {
    expectLaws({.chance = 993,
                .list = {{.of = "N0"},
                         {.section = "GH1", .of = "Kind"},
                         {.section = "GH1", .text = "Kind:", .left = 3000}}});
}

TEST_F(Reports, LooksKeepACountBesideTheNameOfItsGroup) {
    expectLaws({.chance = 5648,
                .list = {{.of = "T1", .left = 2050, .width = 2400},
                         {.of = "N3", .left = 2050, .top = 240, .width = 1950},
                         {.of = "Unit", .left = 4000, .top = 240, .width = 450}}});
}

TEST_F(Reports, LooksKeepTheOrderOfValuesWhereAnotherLineIsFuller) {
    expectLaws({.list = {{.of = "N0"},
                         {.of = "N1", .left = 2150},
                         {.of = "N4", .left = 2800, .top = 240},
                         {.of = "N6", .left = 7200, .top = 240},
                         {.text = "EUR", .left = 8350, .top = 240}}});
}

TEST_F(Reports, LooksAppliedAgainMoveNothingWhereTotalsAreFarFromTheirValues) {
    expectLaws({.list = {{.of = "N4"},
                         {.of = "N5", .top = 240},
                         {.of = "N6", .left = 4900},
                         {.text = "EUR", .left = 6550},
                         {.section = "GF1", .of = "N4", .total = "count", .left = 7100, .width = 700},
                         {.section = "GF1", .of = "N5", .total = "count", .left = 8050},
                         {.section = "GF1", .of = "N6", .total = "count", .left = 10250}}});
}

// Tries a few seeds, or those in REPORT_SEEDS: "1000 50" stands for 1000 to 1049. FUZZ_SECONDS limits the
// time. With REPORT_SERVERS, PostgreSQL and MariaDB read the same rows. REPORT_LAW selects the laws whose
// names contain this text.
TEST_F(Reports, FromSeedsObeyAllLaws) {
    unsigned first = 2, count = 4;
    if (const char* const seeds = std::getenv("REPORT_SEEDS")) std::istringstream(seeds) >> first >> count;
    const char* const seconds = std::getenv("FUZZ_SECONDS");
    const auto end =
        std::chrono::steady_clock::now() + std::chrono::seconds(seconds ? std::atoi(seconds) : 1'000'000);
    std::vector<Law> laws = reports::laws;
    if (const char* const name = std::getenv("REPORT_LAW"))
        std::erase_if(laws,
                      [&](const Law& law) { return std::string(law.name).find(name) == std::string::npos; });
    // Tries an empty report first, so that the child processes have all modules loaded.
    tryHere({}, laws, TempFolder(inMemory), [](const std::string& fault) { EXPECT_EQ(fault, ""); });
    std::map<std::string, int> kinds;
    for (unsigned seed = first; seed - first < count && std::chrono::steady_clock::now() < end; ++seed) {
        restartTimeLimit();
        const Design design = RandomDesign(seed).design();
        const std::vector<std::string> faults = faultsOf(design, laws);
        for (std::size_t i = 0; i < faults.size(); ++i) {
            const std::string kind = kindOf(faults[i]);
            if (kind.empty()) continue;
            ADD_FAILURE() << "seed " << seed << ", " << laws[i].name << ": "
                          << (++kinds[laws[i].name + kind] <= 3 ? explained(design, laws[i], kind) : kind);
        }
    }
}

}  // namespace
}  // namespace varnock::reports
