// Values and widths of cross-tabs that hosts make and change.
#include "support/ledger_report.h"

namespace varnock {
namespace {

using namespace host;
using testing::HasSubstr;
using testing::IsSupersetOf;

class HostCrossTabs : public LedgerTest {
protected:
    HostCrossTabs() { report.PaperOrientation(qvLandscape); }

    // Returns the SQL for the lines of a cross-tab that has a column for each kind. In `figures`, # stands
    // for the condition of the column.
    static std::string byKind(const std::string& rows, const std::vector<std::string>& figures,
                              const std::string& from = "L") {
        std::string lines;
        for (const bool isTotal : {false, true}) {
            for (std::size_t i = 0; i < figures.size(); ++i) {
                lines += (lines.empty() ? "SELECT " : " UNION ALL SELECT ") + (isTotal ? "'~'" : rows) +
                         " k, " + std::to_string(i) + " i, " +
                         (i > 0     ? "''"
                          : isTotal ? "'Total'"
                                    : rows);
                for (const char* test : {"Kind = 'oil'", "Kind = 'salt'", "Kind = 'tea'", "1"}) {
                    std::string figure = figures[i];
                    while (figure.find('#') != figure.npos) figure.replace(figure.find('#'), 1, test);
                    lines += " || '|' || coalesce(" + figure + ", 0)";
                }
                lines += " line FROM " + from + (isTotal ? "" : " GROUP BY 1");
            }
        }
        return "SELECT 'oil salt tea Total'; SELECT line FROM (" + lines + ") ORDER BY k, i;";
    }
    static SummaryFieldDefinition summaryOf(CrossTabObject crossTab, int position) {
        return crossTab.SummaryFields().Item(position);
    }

    const std::string sum = "sum(Amount) FILTER (WHERE #)";
    const std::string weights = "sum(Weight) FILTER (WHERE #)";
};

TEST_F(HostCrossTabs, FollowEveryChangeOfASavedReport) {
    runSqlite(database, "DELETE FROM L WHERE Region = 'East' AND Kind = 'tea'");
    // Adds these fields to the details, so that the saved data contains their values for the changes below.
    for (const char* field : {"{L.Weight}", "{L.City}", "{L.Amount}", "{L.Region}"}) put("D", field);
    areaOf(report, "D").Suppress(true);
    addCrossTab("RH", {"{L.Region}"}, {"{L.Kind}"}, "{L.Amount}");
    expectFigures(byKind("Region", {sum}));

    CrossTabObject crossTab = nullptr;
    const auto summaries = [&] { return crossTab.SummaryFields(); };
    const auto rows = [&] { return crossTab.RowGroups(); };
    // Cells without records show 0 as their sum, but no maximum.
    const std::string largest = "coalesce(max(Weight) FILTER (WHERE #), '')";
    const struct {
        std::function<void()> change;
        std::string figures;
    } steps[] = {
        {[&] { summaries().Add("{L.Weight}"); }, byKind("Region", {sum, weights})},
        {[&] { summaryOf(crossTab, 2).SummaryType(qvSTMaximum); }, byKind("Region", {sum, largest})},
        {[&] { summaries().Delete(1); }, byKind("Region", {largest})},
        {[&] { rows().Item(1).Field("{L.City}"); }, byKind("City", {largest})},
        {[&] { summaryOf(crossTab, 1).SummaryType(qvSTCount); },
         byKind("City", {"count(Weight) FILTER (WHERE #)"})},
        {[&] { summaryOf(crossTab, 1).SummaryType(qvSTDPercentage); },
         byKind("City", {"100 * count(*) FILTER (WHERE #) / (SELECT count(*) FROM L WHERE #)"})},
    };
    for (const auto& [change, figures] : steps) {
        report = reopened(report);
        crossTab = objectOf<CrossTabObject>(report, "RH", 1);
        change();
        expectFigures(figures);
    }
}

TEST_F(HostCrossTabs, LeaveOutOnlyTheTotalsAndLabelsThatTheHostTurnsOff) {
    runSqlite(database,
              "DELETE FROM L; INSERT INTO L (Region, City, Kind, Weight) VALUES ('East', 'Aton', 'oil', 1), "
              "('East', 'Bton', 'tea', 2), ('West', 'Aton', 'tea', 4)");
    const auto crossTab = addCrossTab("RH", {"{L.Region}", "{L.City}"}, {"{L.Kind}"}, "{L.Weight}");
    const CrossTabGroup region = crossTab.RowGroups()[1];
    const struct {
        std::function<void(bool)> leaveOut;
        Rows rest;
    } cases[] = {
        {[&](bool on) { crossTab.EnableSuppressRowGrandTotals(on); },
         {"oil|tea", "East|Aton|1.00|0.00", "Bton|0.00|2.00", "Total|1.00|2.00", "West|Aton|0.00|4.00",
          "Total|0.00|4.00", "Total|1.00|6.00"}},
        {[&](bool on) { crossTab.EnableSuppressColumnGrandTotals(on); },
         {"oil|tea|Total", "East|Aton|1.00|0.00|1.00", "Bton|0.00|2.00|2.00", "Total|1.00|2.00|3.00",
          "West|Aton|0.00|4.00|4.00", "Total|0.00|4.00|4.00"}},
        {[&](bool on) { region.EnableSuppressSubtotal(on); },
         {"oil|tea|Total", "East|Aton|1.00|0.00|1.00", "Bton|0.00|2.00|2.00", "West|Aton|0.00|4.00|4.00",
          "Total|1.00|6.00|7.00"}},
        {[&](bool on) { region.EnableSuppressLabel(on); },
         {"oil|tea|Total", "Aton|1.00|0.00|1.00", "Bton|0.00|2.00|2.00", "Total|1.00|2.00|3.00",
          "Aton|0.00|4.00|4.00", "Total|0.00|4.00|4.00", "Total|1.00|6.00|7.00"}},
    };
    for (const auto& [leaveOut, rest] : cases) {
        leaveOut(true);
        EXPECT_EQ(printedRows(report), rest);
        leaveOut(false);
    }
}

TEST_F(HostCrossTabs, AndChartsKeepPercentagesOfAGroupWhenAnotherIsDeleted) {
    runSqlite(database,
              "DELETE FROM L; INSERT INTO L (Region, City, Kind, Amount) VALUES ('East', 'Aton', 'oil', 10), "
              "('East', 'Aton', 'tea', 30), ('West', 'Aton', 'oil', 40), ('West', 'Bton', 'oil', 60)");
    const auto crossTab = addCrossTab("RH", {"{L.Region}", "{L.City}", "{L.Kind}"}, {}, "{L.Amount}");
    const auto chart = sectionOf(report, "RF").AddGraphObject(qvDetailGraph, 0, 0);
    for (const char* field : {"{L.Region}", "{L.City}"}) chart.ConditionFields().Add(field);
    chart.SummaryFields().Add("{L.Amount}");
    const auto shareOf = [](SummaryFieldDefinition summary, const char* whole) {
        summary.SummaryType(qvSTDPercentage).SetSecondarySummarizedField(whole);
        EXPECT_EQ(summary.SecondarySummarizedField().as<FieldDefinition>().Name(), whole);
        return summary;
    };
    shareOf(summaryOf(crossTab, 1), "{L.Region}");
    EXPECT_THAT(printedRows(report), IsSupersetOf({"West|Aton|oil|40.00%", "Bton|oil|60.00%"}));
    shareOf(summaryOf(crossTab, 1), "{L.City}");
    EXPECT_THAT(printedRows(report), IsSupersetOf({"East|Aton|oil|25.00%", "West|Aton|oil|100.00%"}));
    crossTab.RowGroups().Delete(1);
    EXPECT_THAT(printedRows(report), IsSupersetOf({"Aton|oil|62.50%", "tea|37.50%", "Bton|oil|100.00%"}));

    const auto inChart = shareOf(chart.SummaryFields()[1], "{L.Region}");
    chart.ConditionFields().Delete(1);
    EXPECT_FALSE(inChart.SecondarySummarizedField());
}

TEST_F(HostCrossTabs, AndChartsShowOneColumnInTwoWays) {
    const auto crossTab = addCrossTab("RH", {"{L.Region}"}, {"{L.Kind}"}, "{L.Weight}");
    const auto chart = sectionOf(report, "RF").AddGraphObject(qvDetailGraph, 0, 0);
    chart.ConditionFields().Add("{L.Region}");
    chart.SummaryFields().Add("{L.Weight}");
    for (const auto& summaries : {crossTab.SummaryFields(), chart.SummaryFields()}) {
        summaries.Add("{L.Weight}");
        summaries[2].as<SummaryFieldDefinition>().SummaryType(qvSTCount);
        summaries.Add("{L.Weight}");
    }
    report = reopened(report);
    const auto shown = objectOf<GraphObject>(report, "RF", 1).SummaryFields();
    shown[3].as<SummaryFieldDefinition>().SummaryType(qvSTMaximum);
    for (const auto& [position, type] : {std::pair(1, qvSTSum), {2, qvSTCount}, {3, qvSTMaximum}})
        EXPECT_EQ(shown[position].as<SummaryFieldDefinition>().SummaryType(), type);
    sectionOf(report, "RF").DeleteObject(1);
    expectFigures(byKind("Region", {weights, "count(*) FILTER (WHERE #)", weights}));
}

TEST_F(HostCrossTabs, TakeTotalsWithTheirNumberOrSecondField) {
    runSqlite(
        database,
        "DELETE FROM L; INSERT INTO L (Region, Weight, Amount) VALUES ('East', 1, 10), ('East', 3, 20), "
        "('East', 6, 40)");
    const auto crossTab = addCrossTab("RH", {"{L.Region}"}, {}, "NthLargest(2, {L.Amount})");
    EXPECT_THAT(printedRows(report), testing::Contains("East|20.00"));
    crossTab.SummaryFields().Add("WeightedAverage({L.Amount}, {L.Weight})");
    crossTab.SummaryFields().Add("Maximum({L.Amount})");
    crossTab.SummaryFields().Delete(3);
    crossTab.SummaryFields().Delete(1);
    EXPECT_THAT(printedRows(report), testing::Contains("East|31.00"));
}

TEST_F(HostCrossTabs, InFootersShowTheRecordsOfTheirGroupEvenIfItIsOthers) {
    groupBy({"City"});
    summarize(1, "{L.Amount}", qvSTSum);
    areaOf(report, "GH1")
        .TopOrBottomNGroupSortOrder(qvTopNGroups)
        .NumberOfTopOrBottomNGroups(1)
        .NewPageBefore(true);
    addCrossTab("GF1", {"{L.Region}"}, {"{L.Kind}"}, "{L.Amount}");
    const std::string top = "(SELECT City FROM L GROUP BY 1 ORDER BY sum(Amount) DESC LIMIT 1)";
    expectFigures("SELECT City, sum(Amount) FROM L WHERE City = " + top + ";" +
                  byKind("Region", {sum}, "L WHERE City = " + top) +
                  "SELECT 'Others', sum(Amount) FROM L WHERE City <> " + top + ";" +
                  byKind("Region", {sum}, "L WHERE City <> " + top));
}

TEST_F(HostCrossTabs, ShowValuesThatAreKnownOnlyWhilePrinting) {
    const auto share = addFormula(report, "Share", "{L.Weight}");
    addCrossTab("RF", {"{L.Region}"}, {"{L.Kind}"}, "{@Share}");
    share.Text("100 * {L.Weight} / Sum({L.Weight})");
    expectFigures(byKind("Region", {"100.0 * " + weights + " / (SELECT sum(Weight) FROM L)"}));

    const auto factor = addFormula(report, "Factor", "WhilePrintingRecords; NumberVar f := 2; ''");
    put("RH", "{@Factor}");
    share.Text("WhilePrintingRecords; NumberVar f; f * {L.Weight}");
    expectFigures(byKind("Region", {"2 * " + weights}));
    factor.Text("WhilePrintingRecords; NumberVar f := 3; ''");
    expectFigures(byKind("Region", {"3 * " + weights}));

    report = newReport({"L"});
    report.RecordSortFields().Add(columnOf(report, "Id"), qvAscendingOrder);
    addCrossTab("RF", {"{L.Region}"}, {"{L.Kind}"}, "{L.Weight}")
        .RowGroups()
        .Item(1)
        .SortDirection(qvSpecifiedOrder)
        .SpecifiedGroups(specifiedGroups({{u"First", u"RecordNumber < 40"}}));
    expectFigures(
        byKind("iif(Id < (SELECT Id FROM L ORDER BY 1 LIMIT 1 OFFSET 39), 'First', 'Others')", {weights}));
}

TEST_F(HostCrossTabs, AndChartsCannotBeGroupedByPageNumbers) {
    const auto row = addFormula(report, "Row", "{L.Region}");
    const auto bar = addFormula(report, "Bar", "{L.Region}");
    addCrossTab("RF", {"{@Row}"}, {"{L.Kind}"}, "{L.Weight}");
    const auto chart = sectionOf(report, "RF").AddGraphObject(qvDetailGraph, 0, 4000);
    const FieldDefinitions bars = chart.ConditionFields();
    bars.Add("{@Bar}");
    const ObjectSummaryFieldDefinitions figures = chart.SummaryFields();
    figures.Add("{L.Weight}");
    for (const auto& [formula, text] :
         {std::pair(row, "ToText (PageNumber, 0)"), std::pair(bar, "PageNofM")}) {
        formula.Text(text);
        EXPECT_EQ(failureOf([&] { printedRows(report); }).result, resultOfError(29827)) << text;
        formula.Text("{L.Region}");
    }
    printedRows(report);
}

TEST_F(HostCrossTabs, AndChartsSayHowToAddPercentages) {
    report.AddGroup(0, "{L.Region}", qvGCAnyValue, qvAscendingOrder);
    const char* share = "PercentOfSum({L.Weight}, {L.Region})";
    const auto crossTab = addCrossTab("RF", {"{L.Kind}"}, {}, "{L.Weight}");
    const auto chart = sectionOf(report, "RF").AddGraphObject(qvDetailGraph, 0, 4000);
    for (const std::function<void()>& add :
         {std::function<void()>([&] { crossTab.SummaryFields().Add(share); }),
          std::function<void()>([&] { chart.SummaryFields().Add(share); })})
        EXPECT_THAT(failureOf(add).text, HasSubstr("qvSTDPercentage"));
}

TEST_F(HostCrossTabs, TakeTextsOfAnyLength) {
    runSqlite(database,
              "CREATE TABLE Notes (Note VARCHAR(40000), N REAL);"
              "INSERT INTO Notes VALUES ('short', 2), ('x' || replace(hex(zeroblob(16500)), '0', '-'), 5)");
    report = newReport({"Notes"});
    addCrossTab("RH", {}, {"{Notes.Note}"}, "{Notes.N}");
    const auto printed = printedRows(report);
    EXPECT_EQ(printed.back(), "Total|2.00|5.00|7.00");
    EXPECT_EQ(printedRows(reopened(report)), printed);
}

TEST_F(HostCrossTabs, AlignLabelsWithTheTextsBelowThem) {
    addCrossTab("RF", {"{L.Region}"}, {}, "Maximum({L.Kind})");
    exportTo(report, pdf);
    const std::string words = textOfPdf(pdf, "-bbox");
    const auto endOf = [&](const std::string& word) {
        const std::size_t place = words.rfind("xMax=", words.find(">" + word + "<"));
        return words.substr(place, words.find(' ', place) - place);
    };
    EXPECT_EQ(endOf("tea"), endOf("Total")) << words;
}

TEST_F(HostCrossTabs, KeepTheColourOfTheirTotalsBesideColouredGroups) {
    const auto crossTab = addCrossTab("RH", {"{L.Region}"}, {"{L.Kind}"}, "{L.Amount}");
    crossTab.ColumnGrandTotalColor(0x0000FF);
    const auto countRedDots = [&] {
        exportTo(report, pdf);
        return runShell("pdftoppm -r 72 -l 1 " + pdf + " | od -An -v -tx1 -w3 -j15 | grep -c 'ff 00 00'");
    };
    const std::string red = countRedDots();
    crossTab.ColumnGroups()[1].BackColor(0xC0C0C0);
    EXPECT_EQ(countRedDots(), red);
}

// Text that is copied from a PDF file must have the name of each row before its values.
TEST_F(HostCrossTabs, AreDrawnRowByRow) {
    runSqlite(database, "DELETE FROM L WHERE Kind <> 'tea' OR Region NOT IN ('East', 'West')");
    areaOf(report, "D").Suppress(true);
    addCrossTab("RF", {"{L.Region}"}, {"{L.Kind}"}, "Count({L.Amount})");
    exportTo(report, pdf);
    EXPECT_THAT(textOfPdf(pdf, "-raw"),
                testing::ContainsRegex("tea\\s+Total\\s+East\\s+[0-9]+\\s+[0-9]+\\s+West\\s+[0-9]"));
}

TEST_F(HostCrossTabs, HaveRoomForTheirLabelsAndNeverCutANumber) {
    runSqlite(database, "UPDATE Orders SET Price = Price * 3000");
    report = newReport({"Orders"});
    report.RecordSelectionFormula("{Orders.Product} > 'W'");
    addCrossTab("RH", {"{Orders.Product}"}, {"{Orders.Ordered}"}, "{Orders.Price}")
        .ColumnGroups()
        .Item(1)
        .Condition(qvGCAnnually);
    const std::string sums =
        "sum(Price) FILTER (WHERE Ordered < '2025-'), sum(Price) FILTER (WHERE Ordered > '2025-'), "
        "sum(Price) "
        "FROM Orders WHERE Product > 'W';";
    expectFigures("SELECT '2024 2025 Total'; SELECT Product, " + sums + "SELECT 'Total', " + sums);

    runSqlite(database,
              "UPDATE Orders SET Price = iif(Id = (SELECT max(Id) FROM Orders WHERE Product > 'W'), "
              "-88888888.88, 0)");
    exportTo(report.DiscardSavedData(), pdf);
    EXPECT_THAT(textOfPdf(pdf), testing::AllOf(HasSubstr("88,888,888.88"), testing::Not(HasSubstr("#"))));
    runSqlite(database, "UPDATE Orders SET Price = 9000000000");
    exportTo(report.DiscardSavedData(), pdf);
    EXPECT_THAT(textOfPdf(pdf),
                testing::AllOf(HasSubstr(" 99,000,000,000.00"), testing::Not(HasSubstr("#"))));
    runSqlite(database, "UPDATE Orders SET Price = 90000000000000");
    exportTo(report.DiscardSavedData(), pdf);
    EXPECT_THAT(textOfPdf(pdf), testing::AllOf(HasSubstr("###"), testing::Not(HasSubstr("990,"))));

    runSqlite(database, "UPDATE Orders SET Ordered = '2025-12-28'");
    addCrossTab("RH", {}, {"{Orders.Ordered}"}, "Maximum({Orders.Product})");
    exportTo(report.DiscardSavedData(), pdf);
    EXPECT_THAT(textOfPdf(pdf), HasSubstr("12/28/2025"));

    addFormula(report, "Large", "{Orders.Id} * -4200000");
    addCrossTab("RH", {"{@Large}"}, {}, "{Orders.Id}");
    addCrossTab("RH", {}, {"{@Large}"}, "{Orders.Id}");
    addFormula(report, "Moment", "CDateTime ({Orders.Ordered}, CTime (7, 8, 9))");
    addCrossTab("RH", {}, {"{@Moment}"}, "{Orders.Id}").ColumnGroups().Item(1).Condition(qvGCByHour);
    exportTo(report, pdf);
    EXPECT_THAT(textOfPdf(pdf), testing::AllOf(HasSubstr("7:00:00AM"), HasSubstr("\n-42,004,200,000.00 ")));
}

TEST_F(HostCrossTabs, HaveFourQuartersTheirTotalAndLongNamesOnOneSheet) {
    runSqlite(database,
              "CREATE TABLE S (Name VARCHAR(60), Quarter VARCHAR(2), Amount DECIMAL(10,2));"
              "INSERT INTO S SELECT column1, 'Q' || value, 1 FROM generate_series(1, 4), (VALUES"
              " ('Department of Finance and Controlling EU'),"
              " ('Kraftfahrzeug-Haftpflichtversicherung mit Teilkasko'))");
    for (const auto paper : {qvPaperLetter, qvPaperA4}) {
        report = newReport({"S"}).PaperSize(paper);
        addCrossTab("RH", {"{S.Name}"}, {"{S.Quarter}"}, "{S.Amount}");
        exportTo(report, pdf);
        const std::string text = textOfPdf(pdf);
        EXPECT_EQ(std::ranges::count(text, '\f'), 1);
        // A name that would be too small in one line is wrapped, also after a hyphen.
        EXPECT_THAT(text, testing::AllOf(HasSubstr("Department of Finance"), HasSubstr("Controlling EU"),
                                         HasSubstr("Total"), testing::Not(HasSubstr("-Haft"))));
    }
}

TEST_F(HostCrossTabs, HaveColumnsWhoseLongNamesAreToldApart) {
    addFormula(report, "Kind",
               "'Shops of the northern region ' & if {L.Amount} > 2 then 'with' else 'without'");
    addCrossTab("RH", {"{L.Region}"}, {"{@Kind}"}, "{L.Amount}");
    for (const bool isLow : {false, true}) {
        // On a low page, the names are cut, because further lines would take most of the page.
        if (isLow)
            report.PaperOrientation(qvPortrait).TopMargin(0).BottomMargin(0).SetUserPaperSize(300, 2100);
        exportTo(report, pdf);
        EXPECT_THAT(textOfPdf(pdf), testing::AllOf(HasSubstr("northern"), HasSubstr("East")));
        EXPECT_EQ(textOfPdf(pdf).find("without") == std::string::npos, isLow);
    }
}

TEST_F(HostCrossTabs, RatherShowAllRowsThanWholeNamesInAFrameThatMayNotGrow) {
    const Report outer = report;
    report = sectionOf(outer, "RF")
                 .AddSubreportObject("Inner", 0, 0)
                 .CanGrow(false)
                 .Height(3400)
                 .Width(9000)
                 .OpenSubreport();
    tablesOf(report).Add(database, "L");
    addFormula(report, "Kind", "'Shops of the northern region and of the islands: ' & {L.Kind}");
    addCrossTab("RH", {"{L.Region}"}, {"{@Kind}"}, "{L.Amount}");
    exportTo(outer, pdf);
    EXPECT_THAT(textOfPdf(pdf), HasSubstr("West"));
}

TEST_F(HostCrossTabs, HaveOuterNamesThatAreToldApartInOneRowOrColumn) {
    addFormula(
        report, "Kind",
        "'All the shops of the northern region and the islands, ' & if {L.Amount} > 2 then 'with' else "
        "'without'");
    addFormula(report, "One", "iif({L.Amount} > 0, 'one', 'one')");
    for (const bool isRow : {true, false}) {
        const auto crossTab = isRow ? addCrossTab("RH", {"{@Kind}", "{@One}"}, {}, "{L.Amount}")
                                    : addCrossTab("RH", {}, {"{@Kind}", "{@One}"}, "{L.Amount}");
        (isRow ? crossTab.RowGroups() : crossTab.ColumnGroups()).Item(1).EnableSuppressSubtotal(true);
        exportTo(report, pdf);
        EXPECT_THAT(textOfPdf(pdf), HasSubstr("without")) << isRow;
        sectionOf(report, "RH").DeleteObject(1);
    }
}

TEST_F(HostCrossTabs, WriteLongTextsSmaller) {
    report = newReport({"Orders"});
    report.RecordSelectionFormula("{Orders.Product} > 'W'");
    addCrossTab("RH", {}, {"{Orders.CustomerId}"}, "Maximum({Orders.Product})");
    exportTo(report, pdf);
    EXPECT_THAT(textOfPdf(pdf), HasSubstr("Wildflower honey, 6 kg"));

    // Cells don't show the second line of a text, so it must not change the size of the letters.
    const auto text = addFormula(report, "Text", "{Orders.Product}");
    addCrossTab("RH", {}, {"{Orders.CustomerId}"}, "Maximum({@Text})");
    report.ExportOptions().HTMLFileName(folder.path("cells.html"));
    const auto shown = [&](const char* formula) {
        text.Text(formula);
        exportTo(report, folder.path("cells.html"), qvEFTHTML40);
        return folder.read("cells.html");
    };
    EXPECT_EQ(shown("Left({Orders.Product}, 4) & ChrW(10) & 'of several plants'"),
              shown("Left({Orders.Product}, 4)"));
}

TEST_F(HostCrossTabs, NeverCutANumberThatTakesThePlaceOfAnotherValue) {
    report.RecordSelectionFormula("{L.Id} = 1");
    addFormula(report, "Long", "{L.Id} + 12345678901233");
    const auto label = addFormula(report, "Label", "Left({L.City}, 8)");
    const auto crossTab = addCrossTab("RH", {"{L.Region}"}, {}, "Count({@Long})");
    const std::function<void()> changes[] = {
        [&] { summaryOf(crossTab, 1).SummaryType(qvSTDPercentage).SummaryType(qvSTSum); },
        [&] {
            summaryOf(crossTab, 1).SummaryType(qvSTCount);
            crossTab.RowGroups().Item(1).Field("{@Long}");
        },
        [&] {
            crossTab.RowGroups().Item(1).Field("{@Label}");
            label.Text("{@Long}");
        },
    };
    for (const auto& change : changes) {
        change();
        exportTo(report, pdf);
        EXPECT_THAT(textOfPdf(pdf), testing::ContainsRegex("[ \n]12,345,678,901,234.00[ \n]"))
            << "change " << &change - changes;
    }
}

TEST_F(HostCrossTabs, GiveNewRowsAndColumnsTheFormatsOfTheOthers) {
    const auto crossTab = addCrossTab("RH", {"{L.Region}"}, {}, "{L.Weight}");
    summaryOf(crossTab, 1).SummaryType(qvSTDPercentage);
    crossTab.RowGroups().Add("{L.City}");
    crossTab.ColumnGroups().Add("{L.Kind}");
    exportTo(report, pdf);
    const std::string shares = textOfPdf(pdf);
    EXPECT_EQ(std::ranges::count(shares, '%'), std::ranges::count(shares, '.')) << shares;
}

TEST_F(HostCrossTabs, MakeRoomForValuesOfAnotherType) {
    const auto figure = addFormula(report, "Figure", "{L.Weight} > 2");
    const struct {
        const char* first;
        std::function<void(SummaryFieldDefinition)> change;
        const char* last;
    } cases[] = {
        {"Count({L.Amount})", [](auto summary) { summary.SummaryType(qvSTSum); }, "{L.Amount}"},
        {"Maximum({@Figure})", [&](auto) { figure.Text("CDateTime ({L.Day}, CTime (7, 8, 9))"); },
         "Maximum({@Figure})"},
    };
    for (const auto& [first, change, last] : cases) {
        const auto changed = addCrossTab("RH", {"{@Figure}"}, {"{L.Kind}"}, first);
        change(summaryOf(changed, 1));
        EXPECT_EQ(changed.Width(), addCrossTab("RF", {"{@Figure}"}, {"{L.Kind}"}, last).Width()) << last;
    }
    const auto changed = addCrossTab("RH", {"{L.Kind}"}, {"{L.Kind}"}, "Count({L.Id})");
    changed.ColumnGroups().Item(1).Field("{L.Day}");
    EXPECT_EQ(changed.Width(), addCrossTab("RF", {"{L.Kind}"}, {"{L.Day}"}, "Count({L.Id})").Width());
}

TEST_F(HostCrossTabs, ShowShortLabelsAndValuesWhole) {
    addFormula(report, "Dear", "{L.Amount} > 20");
    addFormula(report, "Moment", "CDateTime ({L.Day}, CTime (22, 28, 48))");
    addFormula(report, "Time", "CTime (22, 28, 48) + 0 * {L.Id}");
    addFormula(report, "Word", "If {L.Id} > 0 Then 'blue mountains' Else {L.City}");
    const auto named = [](CrossTabGroup group) {
        group.SortDirection(qvSpecifiedOrder)
            .SpecifiedGroups(specifiedGroups({{u"Above all others", u"{@Dear}"}}));
    };
    const struct {
        const char *row, *column, *shown;
        std::function<void(CrossTabObject)> change;
    } cases[] = {
        {"{@Dear}", "{L.Kind}", "Above all others", [&](auto made) { named(made.RowGroups()[1]); }},
        {"{L.Kind}", "{@Dear}", "others", [&](auto made) { named(made.ColumnGroups()[1]); }},
        {"{L.Kind}", "{@Time}", "10:28:48PM", [](auto) {}},
        {"{L.Kind}", "{@Moment}", "10:28:48PM",
         [](auto made) { made.ColumnGroups().Item(1).Condition(qvGCBySecond); }},
        {"{L.Kind}", "{L.Kind}", "blue mountains",
         [](auto made) {
             made.SummaryFields().Add("Maximum({@Word})");
             made.SummaryFields().Add("Maximum({@Dear})");
         }},
    };
    for (const auto& [row, column, shown, change] : cases) {
        change(addCrossTab("RH", {row}, {column}, "Count({L.Id})"));
        exportTo(report, pdf);
        EXPECT_THAT(textOfPdf(pdf), HasSubstr(shown)) << row << column;
        sectionOf(report, "RH").DeleteObject(1);
    }
    // A value that is too wide loses its beginning, so a date could be taken for another one.
    for (const auto& [field, latest] : {std::pair("{L.Day}", "Maximum({L.Day})"),
                                        {"{@Time}", "Maximum({@Time})"},
                                        {"{@Dear}", "Maximum({@Dear})"}}) {
        const auto below = addCrossTab("RH", {"{L.Kind}"}, {"{L.Kind}"}, latest);
        EXPECT_GE(below.Width(), addCrossTab("RF", {"{L.Kind}"}, {field}, "Count({L.Id})").Width()) << field;
    }
}

}  // namespace
}  // namespace varnock
