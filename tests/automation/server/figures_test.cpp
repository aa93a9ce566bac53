// Numbers that reports print after changes, compared with SQL.
#include "automation/server/figures.h"
#include "support/shown_messages.h"

namespace varnock {
namespace {

using namespace host;
using testing::ElementsAre;
using testing::HasSubstr;

TEST_F(Figures, AVariableIsReadWhereItsFormulaStands) {
    groupBy("CustomerId");
    addFormula(report, "Add", "WhilePrintingRecords; NumberVar sum := sum + {Orders.Quantity}; ''");
    addFormula(report, "Show", "WhilePrintingRecords; NumberVar sum");
    addFormula(report, "Reset", "WhilePrintingRecords; NumberVar sum := 0; ''");
    show(report, "D", {"{@Add}"});
    showPlainly(report, "GF1", {"{@Show}", "{@Reset}"});
    for (int run = 0; run < 2; ++run) {
        EXPECT_EQ(printedRows(report), sqlRows("SELECT sum(Quantity) FROM Orders GROUP BY CustomerId"));
        forgetPages();
    }
}

TEST_F(Figures, AReportWithoutTablesHasOneRecordOrNone) {
    report = newReport({});
    addFormula(report, "Word", "WhileReadingRecords; 'once'");
    report.AddGroup(0, "{@Word}", qvGCAnyValue, qvAscendingOrder);
    for (const char* section : {"GH1", "D", "GF1"}) sectionOf(report, section).AddTextObject(section, 0, 0);
    EXPECT_THAT(printedRows(report), ElementsAre("GH1", "D", "GF1"));
    report.RecordSelectionFormula("1 = 2");
    EXPECT_THAT(printedRows(report), ElementsAre());
}

TEST_F(Figures, AReportThatCanNotComeOutRightIsRefusedButCanBeSaved) {
    const auto formula = [&](const char* text) { return addFormula(report, "F", text); };
    const auto makeLate = [](FormulaFieldDefinition field) {
        field.Text("WhilePrintingRecords; {Orders.Quantity}");
    };
    const std::pair<std::function<void()>, LONG> cases[] = {
        {[&] { sectionOf(report, "PH").Height(20000); }, 29826},
        {[&] {
             const auto field = formula("{Orders.Quantity}");
             report.AddGroup(0, field, qvGCAnyValue, qvAscendingOrder);
             makeLate(field);
         },
         29827},
        {[&] {
             const auto field = formula("{Orders.Quantity}");
             sectionOf(report, "RF").AddSummaryFieldObject(field, qvSTSum, 0, 0);
             makeLate(field);
         },
         29830},
        {[&] {
             report.RunningTotalFields()
                 .Add("OfPage")
                 .SetSummarizedField("{Orders.Quantity}")
                 .SetResetConditionField("PageNumber");
             show(report, "D", {"{#OfPage}"});
         },
         29848},
        {[&] {
             const auto total = report.RunningTotalFields().Add("Sofar");
             total.SetSummarizedField("{Orders.Quantity}");
             show(report, "D", {"{#Sofar}"});
             printedRows(report);
             total.ResetConditionFormula("{#Sofar} > 100");
         },
         29277}};
    for (const auto& [spoil, error] : cases) {
        report = newReport({"Orders"});
        show(report, "D", {"{Orders.Id}"});
        report.ReadRecords();
        spoil();
        EXPECT_EQ(failureOf([&] { printedRows(report); }).result, resultOfError(error)) << error;
        report.ReportTitle("Another");
        EXPECT_EQ(failureOf([&] { printedRows(report); }).result, resultOfError(error)) << error;
        report = reopened(report);
        EXPECT_EQ(failureOf([&] { printedRows(report); }).result, resultOfError(error)) << error;
    }
}

TEST_F(Figures, FormulasThatCountWhileReadingSeeTheReportsOrder) {
    enum { unread, read, saved };
    for (const int state : {unread, read, saved}) {
        report = newReport({"Orders"});
        sortBy("Quantity");
        sortBy("Id");
        showPlainly(report, "D", {"{Orders.Id}"});
        if (state != unread) printedRows(report);
        if (state == saved) report = reopened(report);
        sectionOf(report, "D").DeleteObject(1);
        addFormula(report, "Rank", "WhileReadingRecords; NumberVar n := n + 1");
        showPlainly(report, "D", {"{@Rank}", "{Orders.Id}"});
        const auto ranks =
            sqlRows("SELECT row_number() OVER (ORDER BY Quantity, Id), Id FROM Orders ORDER BY 1");
        EXPECT_EQ(printedRows(report), ranks);
        // The second formula adds to the same variable, so it changes the ranks until it is deleted.
        addFormula(report, "More", "WhileReadingRecords; NumberVar n := n + 1; ''");
        showPlainly(report, "D", {"{@More}"});
        EXPECT_NE(printedRows(report), ranks);
        sectionOf(report, "D").DeleteObject(3);
        EXPECT_EQ(printedRows(report), ranks);
    }
}

TEST_F(Figures, SumsThatWereAddedUpWhileReadingAreKnownOnTheFirstPage) {
    report = newReport({"Orders"});
    addFormula(report, "Add", "WhileReadingRecords; NumberVar sum := sum + {Orders.Quantity}");
    addFormula(report, "Sum", "WhilePrintingRecords; NumberVar sum");
    showPlainly(report, "RH", {"{@Sum}"});
    showPlainly(report, "RF", {"{@Add}"});
    const std::string sum = sqlRows("SELECT sum(Quantity) FROM Orders")[0];
    EXPECT_THAT(printedRows(report), testing::ElementsAre(sum, sum));
}

TEST_F(Figures, TheQueryThatAHostReadsHasTheReportsOrder) {
    groupBy("CustomerId");
    showPlainly(report, "GF1", {"Sum({Orders.Quantity}, {Orders.CustomerId})"});
    for (int time = 0; time < 2; ++time) EXPECT_THAT(report.SQLQueryString(), HasSubstr("ORDER BY"));
    report.UseIndexForSpeed(false);
    EXPECT_EQ(printedRows(report), sqlRows("SELECT sum(Quantity) FROM Orders GROUP BY CustomerId"));
}

TEST_F(Figures, GroupsInOriginalOrderFollowTheDatabaseWhoeverHasSortedTheRecords) {
    const auto count = [&] {
        addFormula(report, "Count", "WhileReadingRecords; NumberVar n := n + 1");
        show(report, "RH", {"{@Count}"});
        sectionOf(report, "RH").Suppress(true);
    };
    const std::function<void()> beginnings[] = {[&] { report.SQLQueryString(); },
                                                [&] {
                                                    printedRows(report);
                                                    count();
                                                },
                                                [&] {
                                                    count();
                                                    printedRows(report);
                                                    report = reopened(report);
                                                }};
    const std::string away = folder.path("away.db");
    for (const auto& begin : beginnings) {
        report = newReport({"Orders"});
        groupBy("Product");
        showPlainly(report, "D", {"{Orders.Id}"});
        begin();
        const std::vector<std::string> sorted = printedRows(report);
        const auto order = [&](QVSortDirection direction) { areaOf(report, "GH1").SortDirection(direction); };

        std::filesystem::rename(database, away);
        order(qvOriginalOrder);
        EXPECT_THROW(printedRows(report), Error);
        order(qvAscendingOrder);
        EXPECT_EQ(printedRows(report), sorted);
        std::filesystem::rename(away, database);

        order(qvOriginalOrder);
        EXPECT_EQ(printedRows(report), sqlRows("SELECT Id FROM Orders"));
    }
}

TEST_F(Figures, FormulasFollowThePrintDate) {
    addFormula(report, "Year", "Year(CurrentDate)");
    addFormula(report, "Age", "Year(CurrentDate) - Year({Orders.Ordered})");
    showPlainly(report, "RF", {"{@Year}", "Sum({@Age})"});
    const auto subreport = sectionOf(report, "RF").AddSubreportObject("Inner", 0, 300).OpenSubreport();
    for (const auto& [day, year] : {std::pair(47500.0, "2030"), {48000.0, "2031"}, {49000.0, "2034"}}) {
        if (day == 49000) report = reopened(report);
        (day == 48000 ? subreport : report).PrintDate(day);
        EXPECT_EQ(printedRows(report), sqlRows(std::string("SELECT y, sum(y - strftime('%Y', Ordered)) FROM "
                                                           "Orders, (SELECT ") +
                                               year + " y)"));
    }
}

TEST_F(Figures, FormulasFollowTheNameOfTheFileThatIsOpened) {
    addFormula(report, "File", "Filename");
    sectionOf(report, "RF").AddFieldObject("{@File}", 0, 0).Width(11000);
    for (const char* name : {"1.rpt", "2.rpt"}) {
        printedRows(report);
        report = reopened(report);
        EXPECT_THAT(printedRows(report), ElementsAre(folder.path(name)));
    }
}

TEST_F(Figures, AnAlertCountsItsRecordsWhateverChangesAfterARun) {
    showPlainly(report, "D", {"{Orders.Quantity}"});
    printedRows(report);
    const auto alert = report.ReportAlerts().Add("Large", "", true, "{Orders.Quantity} > 55");
    for (const std::string limit : {"55", "20", "30"}) {
        alert.ConditionFormula("{Orders.Quantity} > " + limit);
        if (limit == "30") groupBy("Product");
        printedRows(report);
        const LONG count = alert.AlertInstances().Count();
        EXPECT_THAT(sqlRows("SELECT count(*) FROM Orders WHERE Quantity > " + limit),
                    ElementsAre(std::to_string(count)));
    }
}

TEST_F(Figures, AnAlertOnTheReportsTotalFiresAlsoWithoutAnyGroup) {
    groupBy("Product");
    showPlainly(report, "RF", {"Sum({Orders.Quantity})"});
    const auto alert = report.ReportAlerts().Add("Total", "", true, "Sum({Orders.Quantity}) > 0");
    const auto total = printedRows(report);
    for (const char* selection : {"Sum({Orders.Quantity}, {Orders.Product}) < 0", ""}) {
        report.GroupSelectionFormula(selection);
        EXPECT_EQ(printedRows(report), total);
        EXPECT_EQ(alert.AlertInstances().Count(), 1) << selection;
    }
}

TEST_F(Figures, AFormulaFindsAnAlertByItsPresentName) {
    const auto alerts = report.ReportAlerts();
    alerts.Add("Some", "", true, "True");
    addFormula(report, "Count",
               "WhilePrintingRecords; NumberVar n; if IsAlertTriggered('Some') then n := n + 1; n");
    showPlainly(report, "D", {"{@Count}"});
    for (const std::string limit : {"55", "20"}) {
        printedRows(report);
        alerts.Delete("Some");
        alerts.Add("Some", "", true, "{Orders.Quantity} > " + limit);
        EXPECT_EQ(printedRows(report).back(),
                  sqlRows("SELECT count(*) FROM Orders WHERE Quantity > " + limit)[0]);
    }
    alerts.Delete("Some");
    EXPECT_THAT(failureOf([&] { printedRows(report); }).text, HasSubstr("@Count"));
}

TEST_F(Figures, TotalsFromTheServerFollowAFormulaOfTheSelection) {
    groupBy("CustomerId");
    const auto least = addFormula(report, "Least", "10");
    report.RecordSelectionFormula("{Orders.Quantity} > {@Least}");
    const auto factor = addFormula(report, "Factor", "1");
    showPlainly(report, "GF1", {"Sum({Orders.Quantity}, {Orders.CustomerId})", "{@Factor}"});
    areaOf(report, "D").HideForDrillDown(true);
    report.PerformGroupingOnServer(true);
    EXPECT_THAT(report.SQLQueryString(), HasSubstr("GROUP BY"));
    const auto sums = [&](const std::string& limit, const std::string& second) {
        return sqlRows("SELECT sum(Quantity), " + second + " FROM Orders WHERE Quantity > " + limit +
                       " GROUP BY CustomerId");
    };
    EXPECT_EQ(printedRows(report), sums("10", "1"));
    factor.Text("2");
    EXPECT_EQ(printedRows(report), sums("10", "2"));
    least.Text("5");
    EXPECT_EQ(printedRows(report), sums("5", "2"));
}

TEST_F(Figures, SubreportsHandTheirTotalsBackAlsoFromSavedData) {
    const auto orders = customersWithOrders("GH1");
    addFormula(orders, "Count", "WhilePrintingRecords; NumberVar n := n + 1; ''");
    addFormula(
        orders, "Hand",
        "WhilePrintingRecords; NumberVar n; Shared NumberVar own := Sum({Orders.Quantity}) + 1000 * n; "
        "Shared NumberVar all := all + n; ''");
    show(orders, "D", {"{@Count}"});
    show(orders, "RF", {"{@Hand}"});
    addFormula(report, "Own", "Shared NumberVar own");
    addFormula(report, "All", "Shared NumberVar all");
    showPlainly(report, "GF1", {"{Customers.Id}", "{@Own}", "{@All}"});
    const auto expected = sqlRows(
        "SELECT CustomerId, sum(Quantity) + 1000 * count(*), sum(count(*)) OVER (ORDER BY CustomerId) FROM "
        "Orders GROUP BY 1");
    EXPECT_EQ(printedRows(report), expected);
    forgetPages();
    EXPECT_EQ(printedRows(report), expected);
    const auto lastOfRows = [&] {
        const auto cells = report.GetNextRows(1, static_cast<int>(expected.size())).result;
        return std::to_string(cells.as<std::vector<Value>>().back().as<int>());
    };
    EXPECT_THAT(sqlRows("SELECT count(*) FROM Orders"), ElementsAre(lastOfRows()));
    const auto leaveOut = [&](const char* formula) {
        sectionOf(report, "GH1").ConditionFormula(qvSectionAreaEnableSuppressConditionFormulaType, formula);
    };
    leaveOut("{Customers.Id} = 2");
    EXPECT_THAT(sqlRows("SELECT count(*) FROM Orders WHERE CustomerId <> 2"), ElementsAre(lastOfRows()));
    leaveOut("");
    EXPECT_EQ(printedRows(report), expected);
    const ShownMessages questions;
    const auto saved = reopened(report);
    EXPECT_THAT(questions.texts, testing::IsEmpty());
    runSqlite(database, "DROP TABLE Orders; DROP TABLE Customers");
    EXPECT_EQ(printedRows(saved), expected);
}

TEST_F(Figures, ASharedTotalCountsASubreportOnceIfItsFooterMovesToTheNextPage) {
    report = newReport({"Customers"});
    const auto object = addSubreport(report, "D", "Orders").KeepTogether(false);
    object.Links().Add("{Customers.Id}", "{Orders.CustomerId}");
    sectionOf(report, "D").KeepTogether(false);
    addUp(object.OpenSubreport(), "RF", "Sum({Orders.Quantity})");
    showWhatIsAddedUp();
    for (const int height : {9900, 10500, 11100}) {
        sectionOf(report, "RH").Height(height);
        EXPECT_EQ(printedRows(report), sqlRows("SELECT sum(Quantity) FROM Orders")) << height;
    }
}

TEST_F(Figures, ASharedTotalCountsASubreportOnceInARepeatedGroupHeader) {
    groupBy("CustomerId");
    report.Areas().Item("GH1").RepeatGroupHeader(true);
    const auto object = addSubreport(report, "GH1", "Orders");
    object.Links().Add("{Orders.CustomerId}", "{Orders.CustomerId}");
    addUp(object.OpenSubreport(), "RF", "Sum({Orders.Quantity})");
    showWhatIsAddedUp();
    EXPECT_EQ(printedRows(report), sqlRows("SELECT sum(Quantity) FROM Orders"));
}

TEST_F(Figures, SubreportsSideBySideAddToOneSharedTotalOverManyPages) {
    report.RecordSelectionFormula("{Orders.Id} = 10001");
    sectionOf(report, "D").KeepTogether(false);
    for (const char* name : {"Left", "Right"}) {
        const auto object = addSubreport(report, "D", name).KeepTogether(false).Width(4000);
        if (*name == 'R') object.Left(5000);
        addUp(object.OpenSubreport(), "D", "{Orders.Quantity}");
    }
    showWhatIsAddedUp();
    EXPECT_EQ(printedRows(report), sqlRows("SELECT 2 * sum(Quantity) FROM Orders"));
}

TEST_F(Figures, ASubreportThatIsPrintedAloneHasItsOwnSharedVariables) {
    const auto orders = addSubreport(report, "RF", "Orders").OpenSubreport();
    addFormula(orders, "So far", "Shared NumberVar all := all + {Orders.Quantity}");
    showPlainly(orders, "D", {"{@So far}"});
    const auto sums = sqlRows("SELECT sum(Quantity) OVER (ORDER BY Id) FROM Orders");
    for (const Report& printed : {report, orders, orders}) {
        EXPECT_EQ(printedRows(printed), sums);
        forgetPages();
    }
}

TEST_F(Figures, ASubreportThatIsPrintedAloneHasTheValuesOfItsParameters) {
    const auto orders = addSubreport(report, "RF", "Orders").OpenSubreport();
    const auto least = addParameter(orders, "Least", qvNumberField);
    orders.RecordSelectionFormula("{Orders.Quantity} > {?Least}");
    showPlainly(orders, "RF", {"Count({Orders.Id})"});
    for (const char* value : {"2", "1"}) {
        least.SetCurrentValue(std::atoi(value));
        const auto count = sqlRows(std::string("SELECT count(*) FROM Orders WHERE Quantity > ") + value);
        for (const Report& printed : {orders, report}) EXPECT_EQ(printedRows(printed), count);
    }
    least.ClearCurrentValueAndRange();
    for (const Report& printed : {orders, report})
        EXPECT_THAT(failureOf([&] { printedRows(printed); }).text, HasSubstr("Least"));
}

TEST_F(Figures, ASubreportThatIsPrintedAloneDoesNotUseTheRecordOfAView) {
    const auto orders = customersWithOrders("D");
    showPlainly(orders, "RF", {"Count({Orders.Id})"});
    printedRows(report);
    const auto view = report.PageEngine().CreatePageGenerator(arrayOf()).DrillOnSubreport(1, 1000, 2500);
    EXPECT_GT(view.Pages().Count(), 0);
    const Report saved = reopened(report);
    for (const Report& alone : {orders, saved.OpenSubreport("Orders")})
        EXPECT_THAT(failureOf([&] { printedRows(alone); }).text, HasSubstr("has no value"));
}

TEST_F(Figures, LinkedSubreportsFollowParametersAndChanges) {
    const auto orders = customersWithOrders("D");
    showPlainly(orders, "RF", {"Sum({Orders.Quantity})"});
    const auto last = addParameter(report, "Last", qvNumberField);
    report.RecordSelectionFormula("{Customers.Id} <= {?Last}");
    const auto sums = [&](const std::string& what, int limit) {
        return sqlRows("SELECT " + what + " FROM Orders WHERE CustomerId <= " + std::to_string(limit) +
                       " GROUP BY CustomerId");
    };
    for (const int limit : {3, 7, 2}) {
        last.SetCurrentValue(limit);
        EXPECT_FALSE(report.HasSavedData());
        // Saving a report that has run before also brings its data up to date.
        EXPECT_EQ(reopened(report).HasSavedData(), limit != 3);
        EXPECT_EQ(printedRows(report), sums("sum(Quantity)", limit));
    }
    sectionOf(orders, "RF").DeleteObject(1);
    showPlainly(orders, "RF", {"Maximum({Orders.Id})"});
    EXPECT_EQ(printedRows(report), sums("max(Id)", 2));
    runSqlite(database, "UPDATE Orders SET Id = Id + 500");
    report.DiscardSavedData();
    last.SetCurrentValue(2);
    EXPECT_EQ(printedRows(report), sums("max(Id)", 2));
}

}  // namespace
}  // namespace varnock
