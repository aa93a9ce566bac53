// Changes that a host makes to a report that has already been printed.
#include "support/ledger_report.h"

namespace varnock {
namespace {

using namespace host;

class ChangedReport : public LedgerTest {
protected:
    static constexpr const char* amounts = "Sum({L.Amount}, {L.Region})";

    // Checks what the report prints, now and after it has been saved and reopened.
    void expectPrinted(testing::Matcher<Rows> expected) {
        EXPECT_THAT(printedRows(report), expected);
        EXPECT_THAT(printedRows(reopened(report)), expected) << "after the report was saved and reopened";
    }
};

// Compares with a new report, because a changed one could keep figures or records from before the change.
TEST_F(ChangedReport, ShowsWhatANewReportWould) {
    const auto link = [&](QVLinkJoinType join) {
        report.Database().Links().Add(tablesOf(report)[1], tablesOf(report)[2], columnOf(report, "Id"),
                                      columnOf(report, "Id", 2), join);
    };
    const auto joinCustomers = [&] {
        tablesOf(report).Add(database, "Customers");
        link(qvJTEqual);
        summarize(1, "{Customers.Id}", qvSTCount);
    };
    const auto linkAgain = [&](QVLinkJoinType join) {
        report.Database().Links().Delete(1);
        link(join);
    };
    const struct {
        const char* name;
        std::function<void()> before, change;
    } cases[] = {
        {"the direction of groups that are sorted by a total",
         [&] { report.GroupSortFields().Add(amounts, qvAscendingOrder); },
         [&] { report.GroupSortFields()[1].SortDirection(qvDescendingOrder); }},
        {"whether letter case matters",
         [&] {
             runSqlite(database, "UPDATE L SET Kind = upper(Kind) WHERE Id % 2 = 0");
             addFormula(report, "Is tea", "if {L.Kind} = 'tea' then 1 else 0");
             summarize(1, "{@Is tea}", qvSTSum);
             report.RunningTotalFields().Add("Kinds").SetSummarizedField("{L.Kind}");
             report.RunningTotalFields()[1].SummaryType(qvSTDistinctCount);
             put("GF1", "{#Kinds}");
         },
         [&] { report.CaseInsensitiveSQLData(!report.CaseInsensitiveSQLData()); }},
        {"the title",
         [&] {
             report.ReportTitle("First");
             sectionOf(report, "RF").AddSpecialVarFieldObject(qvSVTReportTitle, 5000, 0);
         },
         [&] { report.ReportTitle("Second"); }},
        {"the first value of a variable that changes while printing",
         [&] {
             addFormula(report, "First", "BeforeReadingRecords; NumberVar n := 1");
             addFormula(report, "Next", "WhilePrintingRecords; NumberVar n := n + 1");
             put("RH", "{@First}");
             put("RF", "{@Next}");
         },
         [&] {
             report.FormulaFields()["First"].Text("BeforeReadingRecords; NumberVar n := 100");
             printedRows(report);
             report.TopMargin(report.TopMargin());  // discards the pages, so that they are made again
         }},
        {"which rows without a match a link keeps", joinCustomers, [&] { linkAgain(qvJTLeftOuter); }},
        {"how a link compares columns", joinCustomers, [&] { linkAgain(qvJTGreaterThan); }},
    };
    for (const auto& [name, before, change] : cases) {
        const auto make = [&] {
            report = newReport({"L"});
            groupBy({"Region"});
            summarize(1, "{L.Amount}", qvSTSum);
            before();
        };
        make();
        change();
        const Rows expected = printedRows(report);
        for (const bool isOpened : {false, true}) {
            SCOPED_TRACE(name + std::string(isOpened ? ", opened" : ""));
            make();
            EXPECT_NE(printedRows(report), expected);
            if (isOpened) report = reopened(report);
            change();
            EXPECT_EQ(printedRows(report), expected);
        }
    }
}

TEST_F(ChangedReport, HasNewPagesWhenFormatHandlersComeOrGo) {
    const auto details = sectionOf(report, "D");
    const auto id = put("D", "{L.Id}").DecimalPlaces(0);
    details.Height(600);
    const auto all = sqlRows("SELECT Id FROM L ORDER BY Id");
    ASSERT_EQ(printedRows(report), all);
    {
        const auto listener = details.format([&] { details.Suppress(id.Value().as<int>() % 3 != 0); });
        EXPECT_EQ(printedRows(report), sqlRows("SELECT Id FROM L WHERE Id % 3 = 0 ORDER BY Id"));
    }
    EXPECT_EQ(printedRows(report), all);
    // A handler may decide differently in each run, so the pages of an earlier run must not be shown again.
    int least = 0;
    sectionOf(report, "PF").AddSpecialVarFieldObject(qvSVTPageNofM, 0, 0);
    const auto listener = details.format([&] { details.Suppress(id.Value().as<int>() < least); });
    const Rows first = printedRows(report);
    least = 115;
    EXPECT_THAT(printedRows(report),
                testing::ElementsAre("115", "116", "117", "118", "119", "120", "Page 1 of 1"));
    least = 0;
    report.PrintOutEx(false, 1, true, 1, 99, pdf);
    EXPECT_EQ(rowsOfText(textOfPdf(pdf)), first);
}

TEST_F(ChangedReport, KeepsTheValuesOfAParameterThatNothingUsesForAWhile) {
    const auto chosen = addParameter(report, "Chosen", qvNumberField);
    chosen.EnableMultipleValues(true);
    put("D", "{L.Id}").DecimalPlaces(0);
    report.RecordSelectionFormula("{L.Id} = {?Chosen}");
    chosen.AddCurrentValue(3).AddCurrentValue(5);
    // What a host may do while nothing uses the parameter. Its values must come back as soon as a formula
    // uses it again.
    const std::function<void()> pastimes[] = {
        [] {}, [&] { reopened(report); }, [&] { printedRows(report); },
        [&] { addSubreport(report, "RF", "Others").Links().Add("{L.Id}", "{Orders.Id}"), reopened(report); }};
    for (const auto& pass : pastimes) {
        report.RecordSelectionFormula("");
        pass();
        EXPECT_EQ(chosen.NumberOfCurrentValues(), 0);
        report.RecordSelectionFormula("{L.Id} = {?Chosen}");
        EXPECT_EQ(printedRows(report), sqlRows("SELECT Id FROM L WHERE Id IN (3, 5) ORDER BY Id"));
    }
}

TEST_F(ChangedReport, AsksAgainForAPasswordSinceItsFileHasNone) {
    const auto key = addParameter(report, "Key", qvStringField).EditMask("Password").SetCurrentValue("hush!");
    put("D", "{L.Id}").DecimalPlaces(0);
    report.RecordSelectionFormula("{L.Id} <= Length({?Key})");
    addSubreport(report, "RF", "Inner").Links().Add("{?Key}", "{Orders.Product}");
    const Rows expected = printedRows(report);
    ASSERT_EQ(expected.size(), 5u);

    const Report opened = reopened(report);
    EXPECT_EQ(folder.read("1.rpt").find(std::string("h\0u\0s\0h", 7)), std::string::npos);
    // Most texts in files are scrambled, so only a reopened report shows whether its file contains the
    // password.
    EXPECT_FALSE(reopened(report).ParameterFields()["Key"].EditMask("").IsCurrentValueSet());
    EXPECT_EQ(printedRows(opened), expected);
    opened.EnableParameterPrompting(true);
    EXPECT_THROW(printedRows(opened), Error);
    opened.ParameterFields()["Key"].SetCurrentValue("hush!");
    EXPECT_EQ(printedRows(opened), expected);
    EXPECT_EQ(printedRows(report), expected);
}

TEST_F(ChangedReport, KeepsItsRecordsWhileAParameterComesAndGoes) {
    put("D", "{L.Id}").DecimalPlaces(0);
    const Rows all = printedRows(report);
    std::filesystem::rename(database, database + ".away");
    const auto least = addParameter(report, "Least", qvNumberField);
    const auto leaveOut = [&](const char* formula) {
        sectionOf(report, "D").ConditionFormula(qvSectionAreaEnableSuppressConditionFormulaType, formula);
    };
    for (int time = 0; time < 2; ++time) {
        leaveOut("{?Least} > 0");
        if (!least.IsCurrentValueSet()) least.SetCurrentValue(1);
        EXPECT_EQ(printedRows(report), Rows{});
        leaveOut("");
        EXPECT_FALSE(least.IsCurrentValueSet());
        EXPECT_EQ(printedRows(report), all);
    }
    const Report opened = reopened(report);
    tablesOf(opened).Item(1).Location(database + ".away").Location(database);
    EXPECT_EQ(printedRows(opened), all);
    opened.ParameterFields().Delete(1);
    EXPECT_EQ(printedRows(opened), all);
    least.EnableMultipleValues(true).EnableMultipleValues(false);
    EXPECT_EQ(printedRows(report), all);
    least.SetCurrentValue(0);
    EXPECT_EQ(printedRows(report), all);
    // The parameter has a new value, so the records must be read again, but the database is gone.
    leaveOut("{?Least} > 0");
    EXPECT_THROW(printedRows(report), Error);
}

TEST_F(ChangedReport, KeepsItsRecordsThroughSavesWithAFormulaThatCannotBeCompiled) {
    const auto group = [&] { report.AddGroup(0, columnOf(report, "City"), qvGCAnyValue, qvAscendingOrder); };
    put("D", "{L.Id}").DecimalPlaces(0);
    report.FormulaFields().Add("Twice", "{L.Id} * 2");
    put("D", "{@Twice}");
    group();
    const Rows before = printedRows(report);
    std::filesystem::remove(database);
    report.FormulaFields().Item(1).Text("{L.Id} *");
    report.DeleteGroup(1);
    report = reopened(report);
    group();
    report = reopened(report);
    report.FormulaFields().Item(1).Text("{L.Id} * 2");
    EXPECT_EQ(printedRows(report), before);
}

TEST_F(ChangedReport, KeepsTheRecordsOfACommandThoughItWantsDistinctOnes) {
    report = newReport({});
    report.Database().AddADOCommand("Data Source=" + database, "SELECT Region, Kind FROM L");
    report.EnableSelectDistinctRecords(true);
    const std::string command = tablesOf(report).Item(1).Name();
    put("D", "{" + command + ".Kind}");
    const auto all = printedRows(report);
    EXPECT_GT(all.size(), 20u);
    const auto region = put("D", "{" + command + ".Region}");
    printedRows(report);
    std::filesystem::remove(database);
    sectionOf(report, "D").DeleteObject(region);
    EXPECT_EQ(printedRows(report), all);
}

TEST_F(ChangedReport, HasAllRecordsAgainWhenDistinctOnesNoLongerFit) {
    for (const bool isOpened : {false, true}) {
        report = newReport({"L"});
        report.EnableSelectDistinctRecords(true);
        put("D", "{L.Region}");
        put("D", "{L.Kind}");
        printedRows(report);
        if (isOpened) report = reopened(report);
        report.EnableSelectDistinctRecords(false);
        sectionOf(report, "D").DeleteObject(2);
        EXPECT_EQ(printedRows(report), sqlRows("SELECT Region FROM L")) << isOpened;
    }
}

TEST_F(ChangedReport, KeepsThePageBreaksOfAnAreaWhileASectionComesAndGoes) {
    put("D", "{L.Id}").DecimalPlaces(0);
    const auto pages = [&](Report of) {
        printedRows(of);
        return textOfPdf(pdf);
    };
    const std::string whole = pages(report);
    sectionOf(report, "D")
        .ConditionFormula(qvSectionAreaEnableNewPageBeforeConditionFormulaType, "{L.Id} mod 20 = 1");
    const std::string divided = pages(report);
    EXPECT_NE(divided, whole);
    report.Sections().Delete(areaOf(report, "D").Sections().Add("D").Name());
    EXPECT_EQ(pages(report), divided);
}

TEST_F(ChangedReport, SharesPageBreaksBetweenAnAreaAndItsOnlySection) {
    put("D", "{L.Id}").DecimalPlaces(0);
    report.RecordSelectionFormula("{L.Id} < 5");
    constexpr auto breaks = qvSectionAreaEnableNewPageAfterConditionFormulaType;
    const char* const afterSecond = "{L.Id} = 2";
    using Step = std::function<void(Section, Area)>;
    // Each step changes the report that the steps before it have left.
    const std::tuple<Step, int, bool> steps[] = {
        {[](Section section, Area) { section.NewPageAfter(true); }, 4, true},
        {[&](Section section, Area) { section.ConditionFormula(breaks, afterSecond); }, 2, true},
        {[](Section section, Area) { section.ConditionFormula(breaks, ""); }, 4, true},
        {[](Section section, Area) { section.NewPageAfter(false); }, 1, false},
        {[](Section, Area area) { area.NewPageAfter(true); }, 4, true},
        {[](Section section, Area) { section.NewPageAfter(false); }, 1, false},
        {[](Section section, Area) { section.NewPageAfter(true); }, 4, true},
        {[&](Section, Area area) { area.ConditionFormula(breaks, afterSecond); }, 2, true},
        {[](Section section, Area) { section.NewPageAfter(true); }, 4, true},
        {[](Section, Area area) { area.NewPageAfter(false); }, 1, false}};
    int number = 0;
    for (const auto& [step, pages, isTicked] : steps) {
        SCOPED_TRACE(++number);
        step(sectionOf(report, "D"), areaOf(report, "D"));
        report = reopened(report);
        EXPECT_EQ(report.PageEngine().CreatePageGenerator(arrayOf()).Pages().Count(), pages);
        EXPECT_EQ(sectionOf(report, "D").NewPageAfter(), isTicked);
        EXPECT_EQ(areaOf(report, "D").NewPageAfter(), isTicked);
    }
}

TEST_F(ChangedReport, HasNoRecordsLeftOfTheLinksOfARemovedTable) {
    put("D", "{L.Id}").DecimalPlaces(0);
    const auto tables = tablesOf(report);
    tables.Add(database, "L");
    report.Database().Links().Add(tables.Item(1), tables.Item(2), columnOf(report, "City"),
                                  columnOf(report, "City", 2), qvJTEqual, qvLTLookupParallel, false, 0);
    EXPECT_GT(printedRows(report).size(), 1000u);
    tables.Delete(2);
    EXPECT_EQ(printedRows(report), sqlRows("SELECT Id FROM L ORDER BY Id"));
}

// A summary or running total needs its table even if no object shows it.
TEST_F(ChangedReport, KeepsItsRecordsWhenATableCannotBeDeleted) {
    const std::function<void()> uses[] = {
        [&] { report.SummaryFields().Add(0, "{Orders.Quantity}", qvSTSum); },
        [&] { report.RunningTotalFields().Add("So far").SetSummarizedField("{Orders.Quantity}"); },
        [&] { put("D", "{%Twice}"); }};
    for (const auto& use : uses) {
        report = newReport({"L", "Orders"});
        report.SQLExpressionFields().Add("Twice", "Orders.Quantity * 2");
        put("D", "{L.Id}");
        use();
        printedRows(report);
        EXPECT_EQ(failureOf([&] { tablesOf(report).Delete(2); }).result, resultOfError(31817));
        EXPECT_TRUE(report.HasSavedData());
    }
}

// The footer and the formula share one summary. Changing it in the footer must not change the formula.
TEST_F(ChangedReport, KeepsTheTotalsThatItsFormulasName) {
    groupBy({"Region"});
    addFormula(report, "Named", amounts);
    const auto total = summarize(1, "{L.Amount}", qvSTSum);
    put("GF1", "{@Named}");
    report.GroupSelectionFormula(std::string(amounts) + " > 400");
    const auto expectBeside = [&](const std::string& figure) {
        SCOPED_TRACE(figure);
        expectFigures("SELECT Region, " + figure +
                      ", sum(Amount) FROM L GROUP BY 1 HAVING sum(Amount) > 400");
    };
    expectBeside("sum(Amount)");
    total.SummaryType(qvSTMaximum);
    expectBeside("max(Amount)");
    total.SetSummarizedField("{L.Weight}");
    expectBeside("max(Weight)");
}

TEST_F(ChangedReport, LosesATotalWithTheObjectThatShowedIt) {
    const Section footer = sectionOf(report, "RF");
    const auto total = footer.AddSummaryFieldObject("{L.Amount}", qvSTSum, 0, 0);
    EXPECT_EQ(printedRows(report).size(), 1u);
    footer.DeleteObject(total);
    EXPECT_EQ(report.SummaryFields().Count(), 0);
}

TEST_F(ChangedReport, ShowsDecimalsOnceACountBecomesAnAverage) {
    groupBy({"Region"});
    const auto total = summarize(1, "{L.Amount}", qvSTCount);
    // Gives the count a format of its own, which must still get decimals when the count becomes an average.
    objectOf<FieldObject>(report, "GF1", 2).ThousandsSeparators(false);
    total.SummaryType(qvSTAverage);
    addCrossTab("RF", {"{L.Region}"}, {}, "{L.Weight}");
    const auto cells = objectOf<CrossTabObject>(report, "RF", 1).SummaryFields();
    cells.Item(1).as<SummaryFieldDefinition>().SummaryType(qvSTCount).SummaryType(qvSTAverage);
    const auto of = [&](const char* figure) {
        return sqlRows("SELECT Region || '|' || printf('%.2f', " + std::string(figure) +
                       ") FROM L GROUP BY Region ORDER BY Region");
    };
    Rows expected = of("avg(Amount)");
    for (const std::string& cell : of("avg(Weight)")) expected.push_back(cell);
    expectPrinted(testing::IsSupersetOf(expected));
}

// Both field objects and fields within texts must follow the new type.
TEST_F(ChangedReport, FormatsValuesByTheTypeThatTheyHaveNow) {
    runSqlite(database, "DELETE FROM L WHERE Id > 1");
    const auto formula = addFormula(report, "Day", "'text'");
    const auto shown = put("D", "{@Day}");
    put("D", "{L.Amount}").CurrencySymbol("EUR ").CurrencySymbolType(qvCSTFloatingSymbol);
    const auto elements = sectionOf(report, "D").AddTextObject("", 6000, 0).Width(6000).FieldElements();
    elements.Add(0, "{@Day}");
    formula.Text("Date(2024, 1, 8)");
    expectPrinted(testing::ElementsAre(testing::MatchesRegex("1/8/2024\\|EUR -?[0-9.]+\\|1/8/2024")));
    elements.Item(1).DateWindowsDefaultType(qvUseWindowsLongDate);
    expectPrinted(testing::ElementsAre(testing::HasSubstr("|Monday, January 8, 2024")));
    formula.Text("CCur(2.5)");
    shown.DecimalPlaces(3);
    expectPrinted(testing::ElementsAre(testing::StartsWith("$2.500|")));
}

TEST_F(ChangedReport, FormatsAndTotalsNumbersAsBeforeWhenTheyWereTextsForAWhile) {
    const auto formula = addFormula(report, "Figure", "{L.Amount}");
    put("D", "{@Figure}").DecimalPlaces(3).SuppressIfDuplicated(true);
    const auto elements = sectionOf(report, "D").AddTextObject("", 6000, 0).Width(6000).FieldElements();
    elements.Add(0, "{@Figure}");
    elements.Item(1).DecimalPlaces(1);
    sectionOf(report, "RF").AddSummaryFieldObject("{@Figure}", qvSTSum, 0, 0).DecimalPlaces(4);
    const Rows before = printedRows(report);
    for (const char* text : {"{L.Region}", "{L.Day}"}) {
        formula.Text(text);
        EXPECT_NE(printedRows(report), before);
        formula.Text("{L.Amount}");
        EXPECT_EQ(printedRows(report), before) << text;
    }
}

TEST_F(ChangedReport, FormatsNumbersAndAmountsAsBeforeWhenTheyChangeBack) {
    const char* const texts[] = {"{L.Amount}", "CCur({L.Amount})", "{L.Region}"};
    for (const int first : {0, 1}) {
        const auto formula = addFormula(report, first ? "Cost" : "Figure", texts[first]);
        const std::string name = first ? "{@Cost}" : "{@Figure}";
        put("D", name);
        for (const auto type : {qvSTSum, qvSTMaximum})
            sectionOf(report, "RF").AddSummaryFieldObject(name, type, 0, 0).Width(4000).DecimalPlaces(3);
        const Rows before = printedRows(report);
        for (const int other : {1 - first, 2}) {
            formula.Text(texts[other]);
            EXPECT_NE(printedRows(report), before);
            formula.Text(texts[first]);
            EXPECT_EQ(printedRows(report), before) << first << other;
        }
    }
    const auto formula = addFormula(report, "Edited", texts[0]);
    const auto edited = put("D", "{@Edited}");
    formula.Text(texts[1]);
    edited.DecimalPlaces(1);
    formula.Text(texts[0]);
    EXPECT_EQ(edited.DecimalPlaces(), 1) << "the host has set the decimals meanwhile";
}

TEST_F(ChangedReport, KeepsACountThatTheHostHasAskedForWhenTextsBecomeNumbers) {
    const auto formula = addFormula(report, "Figure", "{L.Amount}");
    const auto footer = sectionOf(report, "RF");
    footer.AddSummaryFieldObject("{@Figure}", qvSTSum, 0, 0);
    footer.AddSummaryFieldObject("{@Figure}", qvSTAverage, 3000, 0);
    formula.Text("{L.Region}");
    report.SummaryFields().Item(2).SummaryType(qvSTCount);
    footer.AddSummaryFieldObject("{@Figure}", qvSTCount, 6000, 0);
    formula.Text("{L.Amount}");
    std::vector<QVSummaryType> types;
    for (int i = 1; i <= report.SummaryFields().Count(); ++i)
        types.push_back(report.SummaryFields().Item(i).SummaryType());
    EXPECT_THAT(types, testing::ElementsAre(qvSTSum, qvSTCount));
}

TEST_F(ChangedReport, TotalsNumbersAgainAlsoIfItWasSavedWhileTheyWereTexts) {
    addFormula(report, "Figure", "{L.Amount}");
    sectionOf(report, "RF").AddSummaryFieldObject("{@Figure}", qvSTSum, 0, 0);
    const Rows before = printedRows(report);
    report.FormulaFields()["Figure"].Text("{L.Region}");
    EXPECT_NE(printedRows(report), before);
    const Report saved = reopened(report);
    saved.FormulaFields()["Figure"].Text("{L.Amount}");
    EXPECT_EQ(printedRows(saved), before);
}

TEST_F(ChangedReport, ShowsTheUsersCurrencySymbolWhereTheHostNamesNone) {
    runSqlite(database, "DELETE FROM L WHERE Id > 1");
    put("D", "{L.Amount}").DecimalPlaces(1).CurrencySymbolType(qvCSTFloatingSymbol);
    expectPrinted(testing::ElementsAre(testing::StartsWith("$")));
}

TEST_F(ChangedReport, NamesGroupsByTheTypeOfTheirNewField) {
    groupBy({"Region"});
    areaOf(report, "GF1").GroupConditionField(columnOf(report, "Day")).GroupCondition(qvGCMonthly);
    expectPrinted(testing::AllOf(testing::Contains("1/2024"), testing::Contains("8/2025")));
}

// The saved records were read with the former field, but must not keep it from being deleted.
TEST_F(ChangedReport, NoLongerUsesTheFormerFieldOfAGroup) {
    addFormula(report, "Twice", "2 * {L.Amount}");
    put("D", "{L.Region}");
    report.AddGroup(0, "{@Twice}", qvGCAnyValue, qvAscendingOrder);
    const auto rowSize = [&] { return report.GetNextRows(0, 1).result.as<std::vector<Value>>().size(); };
    EXPECT_EQ(rowSize(), 3u);
    areaOf(report, "GF1").GroupConditionField(columnOf(report, "Region"));
    EXPECT_EQ(rowSize(), 1u);
    report.FormulaFields().Delete("Twice");
}

TEST_F(ChangedReport, KeepsTheLinesOfATextAndTheirSpacing) {
    const auto text = sectionOf(report, "RH").AddTextObject("Street 1\r\nTown\nLand", 0, 0);
    text.Height(1000).SetLineSpacing(0, qvMultipleSpacing);
    sectionOf(report, "D").Suppress(true);
    expectPrinted(testing::ElementsAre("Street 1", "Town", "Land"));
}

// Groups that end at each "yes" have no order, so setting an order removes this condition, and vice versa.
TEST_F(ChangedReport, KeepsEitherTheOrderOrTheConditionOfABooleanGroup) {
    const auto tea = addFormula(report, "Tea", "{L.Kind} = 'tea'");
    report.AddGroup(0, tea, qvGCEveryYes, qvAscendingOrder);
    const auto expect = [&](QVGroupCondition condition, QVSortDirection direction) {
        for (const Report& one : {report, reopened(report)}) {
            const auto area = areaOf(one, "GH1");
            EXPECT_EQ(area.GroupCondition(), condition);
            EXPECT_EQ(area.SortDirection(), direction);
        }
    };
    expect(qvGCEveryYes, qvOriginalOrder);
    areaOf(report, "GH1").SortDirection(qvDescendingOrder);
    expect(qvGCAnyValue, qvDescendingOrder);
    areaOf(report, "GH1").GroupCondition(qvGCNextIsNo);
    expect(qvGCNextIsNo, qvOriginalOrder);
    areaOf(report, "GH1").GroupConditionField(columnOf(report, "City"));
    expect(qvGCAnyValue, qvAscendingOrder);
}

TEST_F(ChangedReport, RunsWithAChartOfTotalsOnceOpened) {
    const auto chart = sectionOf(report, "RH").AddGraphObject(qvDetailGraph, 0, 0);
    chart.ConditionFields().Add("Sum({L.Amount})");
    chart.SummaryFields().Add("{L.Weight}");
    expectPrinted(testing::_);
}

TEST_F(ChangedReport, FindsADatabaseWhosePathSpeaksOfPasswords) {
    const std::string odd = folder.path("Password=x.db");
    std::filesystem::copy_file(database, odd);
    report = application.NewReport().DisplayProgressDialog(false);
    tablesOf(report).Add(odd, "L");
    put("D", "{L.City}");
    expectPrinted(testing::Contains("Aton"));
}

TEST_F(ChangedReport, PutsObjectsWithNegativePositionsAtTheEdge) {
    const auto header = sectionOf(report, "RH");
    header.AddTextObject("whole", -900, -300);
    header.AddBoxObject(700, 400, -900, -300);
    for (const Report& one : {report, reopened(report)}) {
        for (const LONG index : {1, 2}) {
            const auto object = objectOf<host::ReportObject>(one, "RH", index);
            EXPECT_EQ(object.Left(), 0);
            EXPECT_EQ(object.Top(), 0);
        }
        EXPECT_EQ(objectOf<BoxObject>(one, "RH", 2).Right(), 700);
        EXPECT_EQ(objectOf<BoxObject>(one, "RH", 2).Bottom(), 400);
    }
}

TEST_F(ChangedReport, MovesBothEndsOfALineOrBoxByLeftAndTop) {
    groupBy({"Region"});
    const auto header = sectionOf(report, "GH1"), footer = sectionOf(report, "GF1");
    const auto box = header.AddBoxObject(100, 20, 900, 180);
    const auto line = header.AddLineObject(50, 10, 50, 150, footer);
    const auto moved = [](auto drawing) {
        return drawing.template as<host::ReportObject>().Left(600).Top(1000);
    };
    moved(box).Width(500).Height(400);
    moved(line);
    const auto expectPlaces = [&](const Report& of, LONG endOfLine) {
        const auto drawn = objectOf<BoxObject>(of, "GH1", 1);
        EXPECT_EQ(drawn.Top(), 1000);
        EXPECT_EQ(drawn.Right(), 1100);
        EXPECT_EQ(drawn.Bottom(), 1400);
        EXPECT_GE(sectionOf(of, "GH1").Height(), 1400);
        const auto rule = objectOf<LineObject>(of, "GH1", 2);
        EXPECT_EQ(rule.Left(), 600);
        EXPECT_EQ(rule.Right(), 600);
        EXPECT_EQ(rule.Bottom(), endOfLine);
    };
    expectPlaces(report, 150);
    expectPlaces(reopened(report), 150);
    EXPECT_EQ(footer.AddLineObject(0, 40, 900, 40).Bottom(80).Top(), 80);

    // If the section in which the line ends is deleted, the line ends at the bottom of the section before it
    // in the area.
    areaOf(report, "GF1").Sections().Add(0).Height(300);
    report.Sections().Delete("GF1b");
    expectPlaces(report, 300);
    expectPlaces(reopened(report), 300);
    // If the area's first section is deleted instead, the line ends at the top of the next section.
    areaOf(report, "GF1").Sections().Add("GF1");
    report.Sections().Delete("GF1a");
    expectPlaces(report, 0);
    expectPlaces(reopened(report), 0);
}

TEST_F(ChangedReport, ClosesABoxAtPageBreaksAsItIsTold) {
    report.AddGroup(0, addFormula(report, "All", "If {L.Id} > 0 Then 1"), qvGCAnyValue, qvAscendingOrder);
    put("D", "{L.Id}");
    sectionOf(report, "D").Height(600);
    const auto box = sectionOf(report, "GH1").AddBoxObject(100, 20, 9000, 180, sectionOf(report, "GF1"));
    const auto expectEdges = [&](const char* edges) {
        printedRows(report);
        EXPECT_EQ(runShell("pdftoppm -gray -r 72 " + pdf +
                           " | /usr/bin/python3 -c \"\n"
                           "import sys\n"
                           "page = sys.stdin.buffer.read().split(b'255\\n', 1)[1]\n"
                           "print(page.count(bytes(400)))\""),
                  edges);
    };
    expectEdges("10\n");
    box.CloseAtPageBreak(false);
    expectEdges("2\n");
    box.as<host::ReportObject>().ConditionFormula(qvEnableCloseAtPageBreakConditionFormulaType, "True");
    expectEdges("10\n");
}

TEST_F(ChangedReport, KeepsLinesAndBoxesBetweenGroupsThatChangePlaces) {
    groupBy({"Region", "City", "Kind"});
    const auto draw = [&](const char* from, const char* to) {
        sectionOf(report, from).AddBoxObject(100, 20, 900, 180, sectionOf(report, to));
    };
    draw("GH1", "GH2");
    draw("GH1", "GF1");
    draw("GF3", "GF1");
    const auto drawn = [&] {
        std::string all;
        for (const std::string name : {"GH1", "GH2", "GH3", "GF3", "GF2", "GF1"}) {
            const auto objects = sectionOf(report, name.c_str()).ReportObjects();
            for (int index = 1; index <= objects.Count(); ++index) {
                if (objects[index].as<host::ReportObject>().Kind() != qvBoxObject) continue;
                const auto box = objects[index].as<BoxObject>();
                all += name + " " + std::to_string(box.Top()) + " to " + box.BottomRightSection().Name() +
                       " " + std::to_string(box.Bottom()) + "\n";
            }
        }
        return all;
    };
    const std::string before = drawn();
    report.SwapGroups(1, 3);
    // Sections keep their names when their groups are swapped.
    EXPECT_EQ(drawn(),
              "GH2 180 to GroupHeaderSection1 20\n"
              "GH3 20 to GroupFooterSection1 180\n"
              "GF3 180 to GroupFooterSection3 20\n");
    report.SwapGroups(1, 3);
    EXPECT_EQ(drawn(), before);
}

}  // namespace
}  // namespace varnock
