// Numbers that reports print after changes, failures and refreshes, compared with SQL.
#include <thread>

#include "support/full_report.h"
#include "support/host_rows.h"
#include "support/shown_messages.h"

namespace varnock {
namespace {

using namespace host;
using testing::ElementsAre;
using testing::HasSubstr;

class Figures : public ModelTest {
protected:
    void groupBy(const char* column, int number = 0) const {
        report.AddGroup(number, columnOf(report, column), qvGCAnyValue, qvAscendingOrder);
    }
    void sortBy(const char* column) const {
        report.RecordSortFields().Add(columnOf(report, column), qvAscendingOrder);
    }
    // Makes a report of the customers, with a subreport of each customer's orders in the given section.
    Report customersWithOrders(const char* section, const char* link = "{Customers.Id}") {
        report = newReport({"Customers"});
        addFormula(report, "Key", "{Customers.Id} * 1");
        groupBy("Id");
        const auto object = addSubreport(report, section, "Orders");
        object.Links().Add(link, "{Orders.CustomerId}");
        return object.OpenSubreport();
    }

    // Makes the next run format its pages again instead of showing those of the last run.
    void forgetPages() const { report.TopMargin(report.TopMargin()); }

    // Makes the first page, which reads only the subreports on that page.
    void readFirstPage() const {
        report.PageEngine().CreatePageGenerator(arrayOf()).Pages().Item(1).RenderHTML(
            false, qvPlainPageStyle, qvToolbarRefreshButton, "", qvUISafeArrayType);
    }

    // Adds `number` to a variable that the report shares with its subreports, each time the section is
    // printed.
    static void addUp(Report subreport, const char* section, const std::string& number) {
        const std::string text = "WhilePrintingRecords; Shared NumberVar all := all + " + number + "; ''";
        addFormula(subreport, "Add", text.c_str());
        show(subreport, section, {"{@Add}"});
    }
    void showWhatIsAddedUp() const {
        addFormula(report, "All", "WhilePrintingRecords; Shared NumberVar all");
        showPlainly(report, "RF", {"{@All}"});
    }

    // Checks that printing fails when it reads an order that meets the condition, then repairs the table.
    void failAt(const std::string& condition) const {
        // For such an order, the view calculates the absolute value of the smallest integer, which is an
        // error in SQLite.
        runSqlite(database,
                  "ALTER TABLE Orders RENAME TO Kept; CREATE VIEW Orders AS SELECT * FROM Kept WHERE "
                  "abs(-9223372036854775807 - (" +
                      condition + "))");
        EXPECT_THAT(failureOf([&] { exportTo(report, pdf); }).text, HasSubstr("overflow"));
        runSqlite(database, "DROP VIEW Orders; ALTER TABLE Kept RENAME TO Orders");
    }

    // Makes and prints a report of the first customers and, in subreports, their orders. Then changes all
    // customers and orders in the database, so that rows from before and after the change differ.
    std::vector<std::string> printedBeforeAChange() {
        showPlainly(customersWithOrders("D"), "D", {"{Orders.Id}"});
        showPlainly(report, "GH1", {"{Customers.Name}"});
        report.RecordSelectionFormula(firstCustomers);
        std::vector<std::string> rows = printedRows(report);
        runSqlite(database, "UPDATE Customers SET Name = Name || '+'; UPDATE Orders SET Id = Id + 1000");
        return rows;
    }

    static constexpr const char* firstCustomers = "{Customers.Id} <= 8";
    Report report = newReport({"Orders"});
};

TEST_F(Figures, SubreportsShowRecordsOfTheSameReadAsTheReport) {
    const Report inner = customersWithOrders("GF1");
    showPlainly(inner, "RF", {"Sum({Orders.Quantity})"});
    const auto expected = [&](int customers) {
        return sqlRows("SELECT sum(Quantity) FROM Orders WHERE CustomerId <= " + std::to_string(customers) +
                       " GROUP BY CustomerId");
    };
    report.RecordSelectionFormula("{Customers.Id} <= 2");
    const std::vector<std::string> former = expected(2);
    EXPECT_EQ(printedRows(report), former);
    // The report still needs the same records, so it must not read the changed ones.
    runSqlite(database, "UPDATE Orders SET Quantity = Quantity + 1");
    forgetPages();
    EXPECT_EQ(printedRows(report), former);

    // If one subreport fails, the report and its other subreports must get their former records back.
    report.RecordSelectionFormula("{Customers.Id} <= 3");
    failAt("CustomerId = 2");
    report.RecordSelectionFormula("{Customers.Id} <= 2");
    EXPECT_EQ(printedRows(report), former);
    report.RecordSelectionFormula("{Customers.Id} <= 3");
    EXPECT_EQ(printedRows(report), expected(3));
    runSqlite(database, "UPDATE Orders SET Quantity = Quantity + 1");
    show(report, "GH1", {"{Customers.Name}"});
    EXPECT_THAT(printedRows(report), testing::IsSupersetOf(expected(3)));
}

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

TEST_F(Figures, NewRowsOfAHostTakeThePlaceOfItsOldOnes) {
    showPlainly(report, "D", {"{Orders.Id}"});
    showPlainly(report, "RF", {"Sum({Orders.Id})"});
    showPlainly(addSubreport(report, "RF", "Again").OpenSubreport(), "D", {"{Orders.Id}"});
    printedRows(report);
    for (const LONG id : {7, 8, 9}) {
        if (id == 9) report = reopened(report);
        HostRows::Data rows{{{u"Id", VT_I4}}, {{Variant(id)}}};
        const CountedPtr<IDispatch> object(new HostRows(rows));
        tablesOf(report).Item(1).SetDataSource(Variant(object.get()));
        EXPECT_THAT(printedRows(report), testing::ElementsAreArray(std::vector(3, std::to_string(id))));
    }
}

TEST_F(Figures, RowsThatAHostGivesToASubreportTooChangeWithTheReport) {
    std::vector<HostRows::Data> rows(3, {{{u"Id", VT_I4}}, {}});
    std::vector<CountedPtr<IDispatch>> objects;
    for (HostRows::Data& each : rows) {
        each.values = {{Variant(static_cast<LONG>(objects.size()))}};
        objects.emplace_back(new HostRows(each));
    }
    report = newReport({});
    const auto innerIn = [&](const char* section) {
        return sectionOf(report, section).AddSubreportObject(section, 0, 0).OpenSubreport();
    };
    for (const auto& [part, number] : {std::pair(report, 0), {innerIn("RF"), 0}, {innerIn("RH"), 1}}) {
        tablesOf(part).Add("T", omitted, Variant(objects[static_cast<std::size_t>(number)].get()));
        showPlainly(part, "D", {"{T.Id}"});
    }
    EXPECT_THAT(printedRows(report), ElementsAre("1", "0", "0"));
    report.Database().SetDataSource(Variant(objects[2].get()));
    EXPECT_THAT(printedRows(report), ElementsAre("1", "2", "2"));
}

TEST_F(Figures, RowsOfAHostWithOtherNamesAreTakenByPositionInSubreportsToo) {
    showPlainly(report, "D", {"{Orders.Id}"});
    showPlainly(addSubreport(report, "RF", "Again").OpenSubreport(), "D", {"{Orders.Id}"});
    HostRows::Data rows{{{u"Number", VT_R8}}, {{Variant(7.0)}}};
    const CountedPtr<IDispatch> object(new HostRows(rows));
    tablesOf(report).Item(1).SetDataSource(Variant(object.get()));
    EXPECT_THAT(printedRows(report), ElementsAre("7", "7"));
}

TEST_F(Figures, RowsOfAHostAreReadAgainOnceTheFormerOnesAreDiscarded) {
    showPlainly(report, "D", {"{Orders.Id}"});
    HostRows::Data rows{{{u"Id", VT_I4}}, {{Variant(LONG{7})}}};
    const CountedPtr<IDispatch> object(new HostRows(rows));
    tablesOf(report).Item(1).SetDataSource(Variant(object.get()));
    EXPECT_THAT(printedRows(report), ElementsAre("7"));
    rows.values = {{Variant(LONG{8})}, {Variant(LONG{9})}};
    report.DiscardSavedData();
    EXPECT_THAT(printedRows(report), ElementsAre("8", "9"));
    rows.values.clear();
    report.DiscardSavedData();
    EXPECT_THAT(printedRows(report), ElementsAre());
    rows = {{{u"Name", VT_BSTR}, {u"ID", VT_I4}}, {{Variant(u"Al"), Variant(LONG{10})}}};
    report.DiscardSavedData();
    EXPECT_THAT(printedRows(report), ElementsAre("10"));
    rows.columns.pop_back();
    report.DiscardSavedData();
    EXPECT_THAT(failureOf([&] { printedRows(report); }).text, HasSubstr("other fields"));
}

TEST_F(Figures, RowsOfAHostHaveTheTypesThatTheyHaveNow) {
    show(report, "D", {"{Orders.Quantity}"});
    HostRows::Data rows;
    const auto replaceBy = [&](VARTYPE type, Variant value) {
        rows = {{{u"Quantity", type}}, {{std::move(value)}}};
        report.DiscardSavedData();
    };
    replaceBy(VT_I4, Variant(LONG{7}));
    const CountedPtr<IDispatch> object(new HostRows(rows));
    tablesOf(report).Item(1).SetDataSource(Variant(object.get()));
    EXPECT_THAT(printedRows(report), ElementsAre("7"));
    report.VerifyOnEveryPrint(false);
    replaceBy(VT_R8, Variant(1.5));
    EXPECT_THAT(printedRows(report), ElementsAre("1.50"));
    // Some hosts take the type of a column from its values, so a column without values has no type. Later
    // values may then have any type.
    replaceBy(VT_EMPTY, {});
    EXPECT_THAT(printedRows(report), ElementsAre());
    replaceBy(VT_BSTR, Variant(u"x1"));
    EXPECT_THAT(printedRows(report), ElementsAre("x1"));
    report.RecordSelectionFormula("{Orders.Quantity} = 'x1'");
    replaceBy(VT_I4, Variant(LONG{7}));
    EXPECT_THAT(failureOf([&] { printedRows(report); }).text, HasSubstr("Quantity has another type now"));
}

TEST_F(Figures, ThreadsReadAllRowsOfAHostThatTheyShare) {
    HostRows::Data rows{{{u"Id", VT_I4}}, std::vector(300, std::vector{Variant(LONG{1})})};
    const CountedPtr<IDispatch> object(new HostRows(rows));
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            const Application own;
            const Report shared = own.NewReport().DisplayProgressDialog(false);
            tablesOf(shared).Add(database, "Orders");
            show(shared, "D", {"{Orders.Id}"});
            tablesOf(shared).Item(1).SetDataSource(Variant(object.get()));
            for (int run = 0; run < 10; ++run) {
                shared.DiscardSavedData();
                shared.ReadRecords();
                EXPECT_EQ(shared.PrintingStatus().NumberOfRecordSelected(), 300);
            }
        });
    }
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

TEST_F(Figures, ARunningTotalInAFooterMayUseOtherTotalsInItsCondition) {
    runSqlite(database,
              "INSERT INTO Orders SELECT Id + 1000, CustomerId, Ordered, Product, 90, Price FROM Orders");
    report.RunningTotalFields()
        .Add("Large")
        .SetSummarizedField("{Orders.Quantity}")
        .EvaluateConditionFormula("{Orders.Quantity} > Average({Orders.Quantity})");
    showPlainly(report, "RF", {"{#Large}"});
    EXPECT_EQ(
        printedRows(report),
        sqlRows("SELECT sum(Quantity) FROM Orders WHERE Quantity > (SELECT avg(Quantity) FROM Orders)"));
}

TEST_F(Figures, ARunningTotalInAPageFooterEndsWithTheLastLineAboveIt) {
    runSqlite(database, "CREATE TABLE Days AS SELECT value AS Day FROM generate_series(1, 40)");
    const auto rowsOfFirstPage = [&] {
        exportTo(report, pdf);
        const std::string text = textOfPdf(pdf);
        return rowsOfText(text.substr(0, text.find('\f')));
    };
    for (const std::string line : {"GH1", "D", "GF1"}) {
        report = newReport({"Days"});
        groupBy("Day");
        report.RunningTotalFields().Add("Last").SetSummarizedField("{Days.Day}").SummaryType(qvSTMaximum);
        for (const char* other : {"RH", "PH", "D", "GF1", "RF"})
            sectionOf(report, other).Suppress(line != other);
        show(report, line.c_str(), {"{Days.Day}"});
        show(report, "PF", {"{#Last}"});
        // A high second section makes most pages end below the first section of a header.
        areaOf(report, "GH1").Sections().Add().Height(3000).AddTextObject("More", 0, 0);
        const std::vector<std::string> rows = rowsOfFirstPage();
        EXPECT_EQ(rows.back(), rows[rows.size() - 2]) << line;
        if (line == "GH1") continue;
        areaOf(report, "GH1").NewPageAfter(true);
        EXPECT_EQ(rowsOfFirstPage(), std::vector<std::string>{"More"}) << line;
    }

    // If a group's footer only has a line, the total includes the group on the page with its header, even if
    // the footer comes on the next page.
    report = newReport({"Days"});
    groupBy("Day");
    report.RunningTotalFields().Add("Last").SetSummarizedField("{Days.Day}").SummaryType(qvSTMaximum);
    for (const char* other : {"RH", "PH", "D", "RF"}) sectionOf(report, other).Suppress(true);
    show(report, "GH1", {"{Days.Day}"});
    show(report, "PF", {"{#Last}"});
    sectionOf(report, "GF1").Height(3000).AddLineObject(0, 100, 5000, 100);
    const std::vector<std::string> rows = rowsOfFirstPage();
    EXPECT_EQ(rows.back(), rows[rows.size() - 2]);
}

TEST_F(Figures, APageFooterAddsUpWhatStandsAboveIt) {
    runSqlite(database,
              "CREATE TABLE Bookings(Name TEXT, Amount INTEGER); "
              "INSERT INTO Bookings VALUES ('Adams', 5), ('Adams', 1), ('Baker', 2), ('Baker', 3)");
    const auto pages = [&](bool showsDetails, const char* hidden = "") {
        report = newReport({"Bookings"});
        groupBy("Name");
        const auto total = [&](const char* name) {
            return report.RunningTotalFields().Add(name).SetSummarizedField("{Bookings.Amount}");
        };
        total("All");
        total("Own").ResetGroupNumber(1);
        for (const char* other : {"RH", "PH", "GF1", "RF"}) sectionOf(report, other).Suppress(true);
        sectionOf(report, "GH1").NewPageAfter(true).AddTextObject("Letter", 0, 0);
        sectionOf(report, "D").Suppress(!showsDetails).AddTextObject("Booking", 0, 0);
        sectionOf(report, "GH1").ConditionFormula(qvSectionAreaEnableSuppressConditionFormulaType, hidden);
        areaOf(report, "GH1").NewPageBefore(true);
        show(report, "PF", {"{Bookings.Name}", "{#All}", "{#Own}"});
        return printedRows(report);
    };
    EXPECT_THAT(pages(true), ElementsAre("Letter", "Adams", "Booking", "Booking", "Adams|6.00|6.00", "Letter",
                                         "Baker|6.00", "Booking", "Booking", "Baker|11.00|5.00"));
    EXPECT_THAT(pages(false), ElementsAre("Letter", "Adams|6.00|6.00", "Letter", "Baker|11.00|5.00"));
    EXPECT_THAT(pages(false, "{Bookings.Name} = 'Baker'"), ElementsAre("Letter", "Adams|6.00|6.00"));

    // Every page of a longer letter shows the same balance. The next letter begins on the last page.
    pages(false);
    areaOf(report, "GH1").NewPageBefore(false);
    for (int page = 2; page <= 3; ++page)
        areaOf(report, "GH1").Sections().Add().NewPageBefore(true).AddTextObject("Terms", 0, 0);
    EXPECT_THAT(printedRows(report),
                ElementsAre("Letter", "Adams|6.00|6.00", "Terms", "Adams|6.00|6.00", "Terms", "Letter",
                            "Baker|11.00|5.00", "Terms", "Baker|11.00|5.00", "Terms", "Baker|11.00|5.00"));

    // The first page has room for Baker's header, but this shows nothing: it only resets a variable.
    for (const char* reset : {"WhilePrintingRecords; NumberVar n := 0; ''", "0"}) {
        pages(true);
        areaOf(report, "GH1").NewPageBefore(false);
        const Section header = sectionOf(report, "GH1").NewPageAfter(false);
        header.ReportObjects().Item(1).as<TextObject>().Suppress(true);
        addFormula(report, "Reset", reset);
        header.AddFieldObject("{@Reset}", 0, 0).Suppress(reset == std::string("0"));
        sectionOf(report, "D").Height(5500);
        EXPECT_THAT(printedRows(report), ElementsAre("Booking", "Booking", "Adams|6.00|6.00", "Booking",
                                                     "Booking", "Baker|11.00|5.00"));
    }
}

// The total includes the hidden records of the last group, but the formula has the value of the record in its
// header.
TEST_F(Figures, APageFooterShowsTheFormulaThatResetsATotalAsTheLastHeaderDoes) {
    groupBy("Product");
    addFormula(report, "Number", "WhilePrintingRecords; NumberVar n := n + 1");
    report.RunningTotalFields()
        .Add("Quantity")
        .SetSummarizedField("{Orders.Quantity}")
        .SetResetConditionField("{@Number}");
    for (const char* other : {"PH", "D", "GF1", "RF"}) sectionOf(report, other).Suppress(true);
    show(report, "RF", {"{#Quantity}"});
    for (const char* shown : {"GH1", "PF"}) showPlainly(report, shown, {"{@Number}"});
    const std::vector<std::string> rows = printedRows(report);
    EXPECT_EQ(rows.back(), rows[rows.size() - 2]);
}

TEST_F(Figures, TheConditionOfARunningTotalCountsEachRecordOnce) {
    report.RunningTotalFields()
        .Add("Odd")
        .SetSummarizedField("{Orders.Quantity}")
        .EvaluateConditionFormula("WhilePrintingRecords; NumberVar n := n + 1; n mod 2 = 1");
    showPlainly(report, "D", {"{#Odd}"});
    EXPECT_EQ(printedRows(report), sqlRows("SELECT sum(Quantity * (n % 2)) OVER (ORDER BY n) FROM "
                                           "(SELECT Quantity, row_number() OVER () n FROM Orders)"));
}

TEST_F(Figures, ARunningTotalBeginsAnewWhenAFormulaThatCountsChanges) {
    // The total must stay right if the header or footer of the page reads the variable as well.
    const std::pair<const char*, const char*> places[] = {{"PH", "{@Number}"}, {"PF", "{@Last}"}};
    for (const auto& [section, field] : places) {
        report = newReport({"Orders"});
        sortBy("Product");
        addFormula(report, "Number",
                   "WhilePrintingRecords; NumberVar n; "
                   "if OnFirstRecord or {Orders.Product} <> Previous({Orders.Product}) then n := n + 1; n");
        addFormula(report, "Last", "WhilePrintingRecords; NumberVar n; n");
        report.RunningTotalFields()
            .Add("Quantity")
            .SetSummarizedField("{Orders.Quantity}")
            .SetResetConditionField("{@Number}");
        showPlainly(report, section, {field});
        showPlainly(report, "D", {"{@Number}", "{#Quantity}"});
        auto rows = printedRows(report);
        std::erase_if(rows, [](const std::string& row) { return row.find('|') == std::string::npos; });
        EXPECT_EQ(rows,
                  sqlRows("SELECT dense_rank() OVER (ORDER BY Product), sum(Quantity) OVER (PARTITION BY "
                          "Product ORDER BY Id) FROM Orders ORDER BY Product, Id"))
            << section;
    }
}

TEST_F(Figures, ACounterThatAHeaderResetsIsNotChangedByARunningTotal) {
    groupBy("Product");
    addFormula(report, "Zero", "WhilePrintingRecords; NumberVar n := 0; ''");
    addFormula(report, "Place", "WhilePrintingRecords; NumberVar n; n := n + 1");
    report.RunningTotalFields()
        .Add("Quantity")
        .SetSummarizedField("{Orders.Quantity}")
        .SetResetConditionField("{@Place}");
    show(report, "GH1", {"{@Zero}"});
    showPlainly(report, "D", {"{@Place}"});
    sectionOf(report, "RF").AddFieldObject("{#Quantity}", 0, 0).Suppress(true);
    EXPECT_EQ(printedRows(report),
              sqlRows("SELECT row_number() OVER (PARTITION BY Product ORDER BY Id) FROM Orders "
                      "ORDER BY Product, Id"));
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

TEST_F(Figures, RecordsAreKeptWhileTheOnlyFieldIsDeletedAndAddedAgain) {
    showPlainly(report, "D", {"{Orders.Id}"});
    const std::vector<std::string> all = printedRows(report);
    std::filesystem::rename(database, folder.path("away.db"));
    sectionOf(report, "D").DeleteObject(1);
    EXPECT_NE(printedRows(report), all);
    showPlainly(report, "D", {"{Orders.Id}"});
    EXPECT_EQ(printedRows(report), all);
}

TEST_F(Figures, SqlExpressionsNeedNoDatabaseWhenTheirTableIsUsedByNothingElse) {
    report.SQLExpressionFields().Add("Twice", "2 * \"Orders\".\"Id\"");
    showPlainly(report, "D", {"{%Twice}"});
    report.RecordSortFields().Add("{Orders.Id}", qvAscendingOrder);
    const std::vector<std::string> all = printedRows(report);
    std::filesystem::rename(database, folder.path("away.db"));
    report.RecordSortFields().Delete(1);
    EXPECT_THAT(printedRows(report), testing::UnorderedElementsAreArray(all));
}

TEST_F(Figures, SubreportsThatAreLeftOutComeBackWithoutTheDatabase) {
    const std::string away = folder.path("away.db");
    const std::string file = folder.path("kept.rpt");
    const std::function<void(bool)> ways[] = {
        [&](bool leaves) { report.RecordSelectionFormula(leaves ? "{Customers.Id} > 3" : ""); },
        [&](bool leaves) { sectionOf(report, "D").Suppress(leaves); },
        [&](bool leaves) {
            sectionOf(report, "D")
                .ConditionFormula(qvSectionAreaEnableSuppressConditionFormulaType,
                                  leaves ? "{Customers.Id} > 3" : "");
        }};
    for (const char* link : {"{Customers.Id}", "{@Key}"}) {
        showPlainly(customersWithOrders("D", link), "D", {"{Orders.Id}"});
        const std::vector<std::string> all = printedRows(report);
        std::filesystem::rename(database, away);
        for (const auto& leaveOut : ways) {
            for (const bool isSaved : {false, true}) {
                SCOPED_TRACE(link + std::to_string(&leaveOut - ways) + std::to_string(isSaved));
                leaveOut(true);
                EXPECT_NE(printedRows(report), all);
                if (isSaved) {
                    report.Save(file);
                    report = application.OpenReport(file, qvOpenReportByTempCopy);
                }
                leaveOut(false);
                EXPECT_EQ(printedRows(report), all);
            }
        }
        std::filesystem::rename(away, database);
    }
}

TEST_F(Figures, AHiddenSubreportThatHasChangedIsSavedWithItsRecords) {
    const auto orders = customersWithOrders("D");
    showPlainly(orders, "D", {"{Orders.Id}"});
    const std::vector<std::string> all = printedRows(report);
    std::filesystem::rename(database, folder.path("away.db"));
    const auto hide = [&](const char* condition) {
        sectionOf(report, "D").ConditionFormula(qvSectionAreaEnableSuppressConditionFormulaType, condition);
    };
    hide("{Customers.Id} > 0");
    showPlainly(orders, "D", {"{Orders.Quantity}"});
    report.Save(folder.path("kept.rpt"));
    report = application.OpenReport(folder.path("kept.rpt"), qvOpenReportByTempCopy);
    sectionOf(report.OpenSubreport("Orders"), "D").DeleteObject(2);
    hide("");
    EXPECT_EQ(printedRows(report), all);
}

TEST_F(Figures, AreRightAfterADatabaseErrorAtAnyRecord) {
    for (const char* failing : {"10001", "10070", "10140"}) {
        for (const bool inSubreport : {false, true}) {
            SCOPED_TRACE(failing + std::to_string(inSubreport));
            report = newReport({"Orders"});
            if (inSubreport) {
                showPlainly(customersWithOrders("D"), "RF", {"Sum({Orders.Quantity})"});
            } else {
                showPlainly(report, "D", {"{Orders.Quantity}"});
            }
            failAt(std::string("Id = ") + failing);
            EXPECT_EQ(printedRows(report),
                      sqlRows(inSubreport ? "SELECT sum(Quantity) FROM Orders GROUP BY CustomerId"
                                          : "SELECT Quantity FROM Orders"));
        }
    }
}

TEST_F(Figures, ALinkedSubreportHasItsRecordsAgainWhenOnlySomeWereReadAnew) {
    const std::string copy = folder.path("copy.db");
    const std::string away = folder.path("away.db");
    std::filesystem::copy_file(database, copy);
    const auto failAtThird = [&] { failAt("CustomerId = 3"); };
    const auto showFirstPage = [&] { readFirstPage(); };
    struct Case {
        std::function<void()> changeMain, read, takeBack;
    };
    const Case cases[] = {{[] {}, showFirstPage, [] {}},
                          {[] {}, failAtThird, [] {}},
                          {[&] { groupBy("Region"); }, failAtThird, [&] { report.DeleteGroup(1); }},
                          {[&] { tablesOf(report).Item(1).Location(copy); }, failAtThird,
                           [&] { tablesOf(report).Item(1).Location(database); }},
                          {[&] { tablesOf(report).Item(1).Location(copy); }, showFirstPage,
                           [&] {
                               tablesOf(report).Item(1).Location(database);
                               EXPECT_TRUE(report.HasSavedData());
                           }}};
    for (const Case& each : cases) {
        SCOPED_TRACE(&each - cases);
        const auto orders = customersWithOrders("D");
        tablesOf(orders).Item(1).Location(database);  // so that the subreport doesn't move with the report
        showPlainly(orders, "D", {"{Orders.Id}"});
        const std::vector<std::string> before = printedRows(report);
        each.changeMain();
        show(orders, "D", {"{Orders.Quantity}"});
        each.read();
        each.takeBack();
        sectionOf(orders, "D").DeleteObject(2);
        std::filesystem::rename(database, away);
        EXPECT_EQ(printedRows(report), before);
        EXPECT_EQ(printedRows(reopened(report)), before);
        std::filesystem::rename(away, database);
    }
}

TEST_F(Figures, AllFormerRecordsStayWhenOnlySomeCouldBeRefreshed) {
    showPlainly(customersWithOrders("D"), "D", {"{Orders.Id}"});
    const std::vector<std::string> before = printedRows(report);
    throwIfFailed(report.as<IVarnockReportSource>()->Refresh(0));
    failAt("CustomerId = 3");
    std::filesystem::rename(database, folder.path("away.db"));
    EXPECT_EQ(printedRows(report), before);
    EXPECT_EQ(printedRows(reopened(report)), before);
}

TEST_F(Figures, AFileNeverMixesFormerRecordsWithTheNewOnesOfTheFirstPage) {
    const std::string away = folder.path("away.db");
    for (const bool isRefreshed : {true, false}) {
        SCOPED_TRACE(isRefreshed);
        const std::vector<std::string> before = printedBeforeAChange();
        if (isRefreshed) {
            throwIfFailed(report.as<IVarnockReportSource>()->Refresh(0));
        } else {
            report.RecordSelectionFormula("");
        }
        readFirstPage();
        // The save can't read the subreports of the later pages, so it must write only former records.
        std::filesystem::rename(database, away);
        const Report saved = reopened(report);
        saved.RecordSelectionFormula(firstCustomers);
        EXPECT_EQ(printedRows(saved), before);
        std::filesystem::rename(away, database);
    }
}

TEST_F(Figures, AFileNeverMixesNewRecordsWithFormerOnesOfSubreports) {
    showPlainly(customersWithOrders("D"), "D", {"{Orders.Id}"});
    const auto last = report.ParameterFields().Add("Last", qvNumberField);
    report.RecordSelectionFormula("{Customers.Id} <= {?Last}");
    for (const int customers : {8, 9}) {
        last.SetCurrentValue(8);
        printedRows(report);
        runSqlite(database, "UPDATE Orders SET Id = Id + 1000");
        // Both changes need other records. The save must read them, because the report isn't printed before.
        if (customers == 8) show(report, "GH1", {"{Customers.Region}"});
        last.SetCurrentValue(customers);
        const std::vector<std::string> saved = printedRows(reopened(report));
        report.DiscardSavedData();
        last.SetCurrentValue(customers);
        EXPECT_EQ(saved, printedRows(report));
    }
}

TEST_F(Figures, AFileLacksHiddenSubreportsThatAreOlderThanTheReport) {
    showPlainly(customersWithOrders("D"), "D", {"{Orders.Id}"});
    printedRows(report);
    // The new column makes the report read the customers again, but not the orders, which are hidden.
    sectionOf(report, "D").Suppress(true);
    show(report, "GH1", {"{Customers.Region}"});
    const std::vector<std::string> before = printedRows(report);
    // Reads nothing, although the database is there.
    const Report saved = reopened(report);
    std::filesystem::rename(database, folder.path("away.db"));
    EXPECT_EQ(printedRows(saved), before);
    sectionOf(saved, "D").Suppress(false);
    EXPECT_THAT(failureOf([&] { printedRows(saved); }).text, HasSubstr("not found"));
}

TEST_F(Figures, AViewOfAGroupChangesNoSubreportsOfTheWholeReport) {
    const std::string away = folder.path("away.db");
    for (const bool readsItsOwn : {true, false}) {
        SCOPED_TRACE(readsItsOwn);
        showPlainly(customersWithOrders("GF1"), "D", {"{Orders.Id}"});
        show(report, "D", {"{Customers.Name}"});
        report.Areas().Item("D").HideForDrillDown(true);
        report.PerformGroupingOnServer(readsItsOwn);
        const std::vector<std::string> before = printedRows(report);
        runSqlite(database, "UPDATE Orders SET Id = Id + 1000");
        if (!readsItsOwn) throwIfFailed(report.as<IVarnockReportSource>()->Refresh(0));
        EXPECT_GT(report.PageEngine().CreatePageGenerator(arrayOf(1)).Pages().Count(), 0);
        std::filesystem::rename(database, away);
        forgetPages();
        // The refreshed report lacks the other groups' subreports, so it returns to its former records.
        if (!readsItsOwn) {
            EXPECT_THAT(failureOf([&] { printedRows(report); }).text, HasSubstr("not found"));
        }
        EXPECT_EQ(printedRows(report), before);
        EXPECT_EQ(printedRows(reopened(report)), before);
        std::filesystem::rename(away, database);
    }
}

TEST_F(Figures, SubreportsReturnToTheirFormerRecordsTogetherWithTheReport) {
    const std::vector<std::string> before = printedBeforeAChange();
    // Reads the changed customers, and the orders of the first ones, until the user cancels.
    report.RecordSelectionFormula("");
    {
        int customers = 0;
        const auto listener = sectionOf(report, "GH1").format([&] {
            if (++customers == 4) report.CancelPrinting();
        });
        exportTo(report, pdf);
    }
    report.RecordSelectionFormula(firstCustomers);
    EXPECT_EQ(printedRows(report), before);
}

TEST_F(Figures, FormerRecordsCanBePrintedAfterASaveWithoutTheDatabase) {
    const std::vector<std::string> before = printedBeforeAChange();
    throwIfFailed(report.as<IVarnockReportSource>()->Refresh(0));
    readFirstPage();
    std::filesystem::rename(database, folder.path("away.db"));
    report.Save(folder.path("saved.rpt"));
    // The first attempt fails, because the refresh can't read the database. The next one uses the former
    // records.
    EXPECT_THAT(failureOf([&] { printedRows(report); }).text, HasSubstr("was not found"));
    EXPECT_EQ(printedRows(report), before);
}

TEST_F(Figures, ASaveCompletesARefreshOfAnOpenedReport) {
    const std::vector<std::string> before = printedBeforeAChange();
    report = reopened(report);
    throwIfFailed(report.as<IVarnockReportSource>()->Refresh(0));
    EXPECT_NE(printedRows(reopened(report)), before);
}

TEST_F(Figures, FormerRecordsDontReturnWithAParameterValueForWhichAGroupWasOpened) {
    report = newReport({"Customers"});
    groupBy("Id");
    showPlainly(report, "D", {"{Customers.Name}"});
    const auto last = report.ParameterFields().Add("Last", qvNumberField);
    report.RecordSelectionFormula("{Customers.Id} <= {?Last}");
    last.SetCurrentValue(8);
    const std::vector<std::string> before = printedRows(report);
    EXPECT_GT(report.PageEngine().CreatePageGenerator(arrayOf(1)).Pages().Count(), 0);
    last.SetCurrentValue(9);
    printedRows(report);
    runSqlite(database, "UPDATE Customers SET Name = Name || '+'");
    last.SetCurrentValue(8);
    EXPECT_NE(printedRows(report), before);
}

TEST_F(Figures, FormerRecordsDontReturnAfterAnXmlExport) {
    showPlainly(customersWithOrders("D"), "D", {"{Orders.Id}"});
    const std::vector<std::string> before = printedRows(report);
    runSqlite(database, "UPDATE Orders SET Id = Id + 1000");
    showPlainly(report, "GH1", {"{Customers.Region}"});
    exportTo(report, folder.path("report.xml"), qvEFTXML);
    sectionOf(report, "GH1").DeleteObject(1);
    EXPECT_NE(printedRows(report), before);
}

TEST_F(Figures, AFileHasTheNewColumnEvenIfTheSaveReadsForLong) {
    showPlainly(customersWithOrders("RF"), "D", {"{Orders.Id}"});
    showPlainly(report, "D", {"{Customers.Name}"});
    printedRows(report);
    sectionOf(report, "D").DeleteObject(1);
    showPlainly(report, "D", {"{Customers.Region}"});
    // Makes each query take more than a second, so that the print time changes during the save.
    runSqlite(
        database,
        "ALTER TABLE Customers RENAME TO Kept; CREATE VIEW Customers AS SELECT Kept.* FROM Kept, (WITH "
        "RECURSIVE Numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM Numbers WHERE n < 12000000) SELECT "
        "count(*) FROM Numbers)");
    const Report saved = reopened(report);
    std::filesystem::rename(database, folder.path("away.db"));
    EXPECT_EQ(printedRows(saved), printedRows(report));
}

TEST_F(Figures, ASaveAfterASearchReadsNothing) {
    showPlainly(customersWithOrders("D"), "D", {"{Orders.Id}"});
    const std::vector<std::string> before = printedRows(report);
    // Searches in a column that the report doesn't use.
    throwIfFailed(report.as<IVarnockReportSourceEx>()->Search(1, nullptr, nullptr, nullptr, {}, 1, 0,
                                                              Bstr(u"{Customers.Region} <> ''").get()));
    runSqlite(database, "UPDATE Orders SET Id = Id + 1000");
    EXPECT_EQ(printedRows(reopened(report)), before);
    EXPECT_EQ(printedRows(report), before);
}

TEST_F(Figures, AFileHasTheRecordsOfTheCustomersThatAreShown) {
    const auto orders = customersWithOrders("GF1");
    showPlainly(orders, "D", {"{Orders.Id}"});
    printedRows(report);
    report.GroupSelectionFormula("Maximum({Customers.Id}, {Customers.Id}) > 3");
    printedRows(report);
    showPlainly(orders, "D", {"{Orders.Quantity}"});
    const std::vector<std::string> before = printedRows(report);
    const auto saved = reopened(report);
    std::filesystem::rename(database, folder.path("away.db"));
    EXPECT_EQ(printedRows(saved), before);
}

TEST_F(Figures, AFileHasSubreportsThatWereFirstReadForAnotherColumn) {
    const auto orders = customersWithOrders("D");
    showPlainly(orders, "D", {"{Orders.Id}"});
    const auto hide = [&](const char* condition) {
        sectionOf(report, "D").ConditionFormula(qvSectionAreaEnableSuppressConditionFormulaType, condition);
    };
    hide("{Customers.Id} = 2");
    printedRows(report);
    hide("");
    show(orders, "D", {"{Orders.Quantity}"});
    failAt("CustomerId = 3");
    sectionOf(orders, "D").DeleteObject(2);
    const std::vector<std::string> before = printedRows(report);
    std::filesystem::rename(database, folder.path("away.db"));
    EXPECT_EQ(printedRows(reopened(report)), before);
}

}  // namespace
}  // namespace varnock
