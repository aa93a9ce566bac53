// Running totals, also in page footers.
#include "automation/server/figures.h"

namespace varnock {
namespace {

using namespace host;
using testing::ElementsAre;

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
    const std::vector<std::string> letters = pages(true);
    EXPECT_THAT(letters, ElementsAre("Letter", "Adams", "Booking", "Booking", "Adams|6.00|6.00", "Letter",
                                     "Baker|6.00", "Booking", "Booking", "Baker|11.00|5.00"));
    EXPECT_THAT(pages(false), ElementsAre("Letter", "Adams|6.00|6.00", "Letter", "Baker|11.00|5.00"));
    EXPECT_THAT(pages(false, "{Bookings.Name} = 'Baker'"), ElementsAre("Letter", "Adams|6.00|6.00"));

    // The page footers are the same if the bookings are headers of inner groups.
    pages(false);
    groupBy("Amount", 1);
    sectionOf(report, "GH2").AddTextObject("Booking", 0, 0);
    sectionOf(report, "GF2").Suppress(true);
    EXPECT_EQ(printedRows(report), letters);

    // Every page of a longer letter shows the same balance. The next letter begins on the last page.
    pages(true);
    areaOf(report, "D").HideForDrillDown(true);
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

TEST_F(Figures, APageFooterBelowAGroupHeaderNumbersTheGroupAsTheHeaderDoes) {
    runSqlite(database,
              "CREATE TABLE Bookings(Name TEXT, Amount INTEGER); "
              "INSERT INTO Bookings VALUES ('Adams', 5), ('Adams', 1), ('Baker', 2), ('Baker', 3)");
    for (const bool isByField : {false, true}) {
        report = newReport({"Bookings"});
        const auto countGroups = [&](const char* column, short group) {
            groupBy(column, group - 1);
            const auto total = report.RunningTotalFields().Add(column);
            total.SetSummarizedField("{Bookings.Amount}").SummaryType(qvSTCount);
            if (isByField)
                total.SetEvaluateConditionField(columnOf(report, column));
            else
                total.EvaluateGroupNumber(group);
        };
        countGroups("Name", 1);
        countGroups("Amount", 2);
        for (const char* other : {"RH", "PH", "GH2", "GF2", "GF1", "RF"})
            sectionOf(report, other).Suppress(true);
        areaOf(report, "GH1").NewPageBefore(true).NewPageAfter(true);
        sectionOf(report, "D").AddTextObject("Booking", 0, 0);
        show(report, "GH1", {"{#Name}"});
        show(report, "PF", {"{#Name}", "{#Amount}"});
        EXPECT_THAT(printedRows(report), ElementsAre("1", "1", "Booking", "Booking", "1|2", "2", "2|2",
                                                     "Booking", "Booking", "2|4"));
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

}  // namespace
}  // namespace varnock
