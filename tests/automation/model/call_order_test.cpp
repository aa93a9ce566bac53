// Calls whose order must not matter, calls that must change nothing, and calls during a change.
#include "platform/locale/locale_settings.h"
#include "support/change_listener.h"
#include "support/ledger_report.h"

namespace varnock {
namespace {

using namespace host;

class HostCalls : public LedgerTest {};

TEST_F(HostCalls, HaveTheSameEffectInEitherOrder) {
    const auto total = [&] { return report.RunningTotalFields()["Most"]; };
    const auto chart = [&] { return objectOf<GraphObject>(report, "RH", 1); };
    const auto number = [&] { return report.ParameterFields()["Number"]; };
    const struct {
        std::function<void()> first, second;
        std::function<std::string()> outcome;
    } cases[] = {
        {[&] { report.SQLQueryString("SELECT * FROM \"L\" WHERE \"Id\" > 118"); },
         [&] { put("D", "{L.Id}"); }, [&] { return std::to_string(printedRows(report).size()); }},
        {[&] { total().SummaryType(qvSTMaximum); }, [&] { total().SetSummarizedField("{L.Weight}"); },
         [&] { return std::to_string(total().SummaryType()); }},
        {[&] { chart().EnableSummarizeValues(false); },
         [&] { chart().SummaryFields().Add("{L.Weight}").Add("{L.Amount}"); },
         [&] { return std::string(chart().EnableSummarizeValues() ? "sums" : "values"); }},
        {[&] { number().MinimumValue(-30); }, [&] { number().MaximumValue(40); },
         [&] { return std::to_string(number().NumberOfDefaultValues()); }},
        {[&] { report.SavePreviewPicture(true); }, [&] { printedRows(report); },
         [&] {
             report.Save(folder.path("preview.rpt"));
             const std::string size =
                 runShell("gsf cat " + folder.path("preview.rpt") + " '\5SummaryInformation' | wc -c");
             return std::string(std::stoi(size) > 5000 ? "a picture" : "none");
         }},
    };
    for (const auto& one : cases) {
        std::vector<std::string> outcomes;
        for (const bool isTurned : {false, true}) {
            report = newReport({"L"});
            report.RunningTotalFields().Add("Most");
            sectionOf(report, "RH").AddGraphObject(qvDetailGraph, 0, 0);
            addParameter(report, "Number", qvNumberField)
                .AddDefaultValue(-5)
                .AddDefaultValue(10)
                .AddDefaultValue(50);
            (isTurned ? one.second : one.first)();
            (isTurned ? one.first : one.second)();
            outcomes.push_back(one.outcome());
        }
        EXPECT_EQ(outcomes[0], outcomes[1]) << &one - cases;
    }
}

struct GermanUser {
    GermanUser() { setUserLocale("de-DE"); }
    ~GermanUser() { setUserLocale("en-US"); }
};
class HostCallsInGermany : GermanUser, public LedgerTest {};

TEST_F(HostCallsInGermany, FormatValuesInEitherOrder) {
    addFormula(report, "Day", "Date(2025, 3, 4)");
    addFormula(report, "Moment", "DateTime(2025, 3, 4, 14, 5, 6)");
    addFormula(report, "Loss", "-1234.5");
    addFormula(report, "Costs", "CCur(10)");
    areaOf(report, "D").Suppress(true);
    using Put = void (*)(const FieldObject&);
    constexpr Put ownDates = [](const FieldObject& f) {
        f.DateWindowsDefaultType(qvNotUsingWindowsDefaults);
    };
    constexpr Put longDates = [](const FieldObject& f) { f.DateWindowsDefaultType(qvUseWindowsLongDate); };
    constexpr Put yearFirst = [](const FieldObject& f) { f.DateOrder(qvYearMonthDay); };
    constexpr Put noSeconds = [](const FieldObject& f) { f.SecondType(qvNumericNoSecond); };
    constexpr Put withSymbol = [](const FieldObject& f) { f.CurrencySymbolType(qvCSTFloatingSymbol); };
    constexpr Put symbolFirst = [](const FieldObject& f) {
        f.CurrencyPositionType(qvLeadingCurrencyOutsideNegative);
    };
    constexpr Put francs = [](const FieldObject& f) { f.CurrencySymbol("CHF"); };
    constexpr Put euros = [](const FieldObject& f) { f.CurrencySymbol("€"); };
    constexpr Put oneDecimal = [](const FieldObject& f) { f.DecimalPlaces(1); };
    const struct {
        const char* field;
        Put first, second;
        const char* shown;
    } cases[] = {{"{@Day}", yearFirst, ownDates, "2025.03.04"},
                 {"{@Moment}", yearFirst, ownDates, "2025.03.04 14:05:06"},
                 {"{@Moment}", noSeconds, longDates, "Dienstag, 4. März 2025 14:05"},
                 {"{@Loss}", oneDecimal, withSymbol, "-€ 1.234,5"},
                 {"{@Loss}", francs, withSymbol, "-CHF1.234,50"},
                 {"{@Loss}", euros, withSymbol, "-€1.234,50"},
                 {"{@Costs}", francs, symbolFirst, "CHF|10,00"},
                 {"{@Loss}", symbolFirst, withSymbol, "-€ 1.234,50"}};
    Rows expected;
    for (const auto& one : cases) {
        for (const bool isTurned : {false, true}) {
            const auto field = sectionOf(report, "RF").AddFieldObject(one.field, 0, expected.size() * 300);
            field.Width(5000);
            (isTurned ? one.second : one.first)(field);
            (isTurned ? one.first : one.second)(field);
            expected.push_back(one.shown);
        }
    }
    EXPECT_EQ(printedRows(report), expected);
    EXPECT_EQ(printedRows(reopened(report)), expected);
}

TEST_F(HostCallsInGermany, GiveAmountsACurrencyThatOtherUsersSeeToo) {
    addFormula(report, "Loss", "-1234.5");
    addFormula(report, "Costs", "CCur(10)");
    for (const char* field : {"{@Loss}", "{@Costs}"})
        put("RF", field).Width(3000).CurrencySymbolType(qvCSTFloatingSymbol).CurrencySymbol("€");
    // Sets two decimals, which this user's locale has anyway. Users of other locales must see them, too.
    put("RF", "{@Costs}").Width(3000).DecimalPlaces(2);
    areaOf(report, "D").Suppress(true);
    const Rows before = printedRows(report);
    EXPECT_THAT(before, testing::Each(testing::HasSubstr("€")));
    for (const char* locale : {"en-US", "ja-JP"}) {
        setUserLocale(locale);
        EXPECT_EQ(printedRows(reopened(report)), before) << locale;
    }
}

// Swedish sorts "Ö" after "Z", and German before it, so the saved groups are in the wrong order for a Swede.
TEST_F(HostCallsInGermany, SaveGroupsThatAreSortedAgainForAnotherLocale) {
    runSqlite(database,
              "CREATE TABLE Shelf (Name VARCHAR(9), Pieces INTEGER);"
              "INSERT INTO Shelf VALUES ('Zucker', 1), ('Öl', 20), ('Äpfel', 300), ('Nudeln', 4000)");
    report = newReport({"Shelf"});
    report.AddGroup(0, "{Shelf.Name}", qvGCAnyValue, qvAscendingOrder);
    addFormula(report, "Line", "{Shelf.Name} + ToText(Sum({Shelf.Pieces}, {Shelf.Name}), '0')");
    put("GF1", "{@Line}");
    areaOf(report, "D").Suppress(true);
    EXPECT_THAT(printedRows(report), testing::ElementsAre("Äpfel300", "Nudeln4000", "Öl20", "Zucker1"));
    report.Save(folder.path("shelf.rpt"));
    setUserLocale("sv-SE");
    report = application.OpenReport(folder.path("shelf.rpt"));
    report.RecordSortFields().Add("{Shelf.Pieces}", qvDescendingOrder);
    EXPECT_THAT(printedRows(report), testing::ElementsAre("Nudeln4000", "Zucker1", "Äpfel300", "Öl20"));
}

TEST_F(HostCalls, KeepALimitOfGroupsUntilTheirOrderIsSet) {
    report.AddGroup(0, "{L.Region}", qvGCAnyValue, qvAscendingOrder);
    areaOf(report, "D").Suppress(true);
    put("GF1", "{L.Region}");
    summarize(1, "{L.Weight}", qvSTSum);
    const auto most = summarize(1, "{L.Id}", qvSTMaximum);
    const auto group = areaOf(report, "GH1");
    const std::string figures = "SELECT Region, sum(Weight), max(Id) FROM L GROUP BY Region ORDER BY ";
    group.TopOrBottomNGroupSortOrder(qvAllGroupsSorted);
    expectFigures(figures + "Region");
    group.NumberOfTopOrBottomNGroups(2).DiscardOtherGroups(true);
    areaOf(report, "GF1").TopOrBottomNSortField(most);
    expectFigures(figures + "Region");
    EXPECT_EQ(group.NumberOfTopOrBottomNGroups(), 2);
    group.TopOrBottomNGroupSortOrder(qvTopNGroups);
    expectFigures(figures + "max(Id) DESC LIMIT 2");
    group.TopOrBottomNGroupSortOrder(qvAllGroupsUnsorted);
    expectFigures(figures + "Region");
    EXPECT_EQ(group.NumberOfTopOrBottomNGroups(), 0);
}

TEST_F(HostCalls, ThatDoNothingLeaveThePagesAsTheyAre) {
    put("D", "{L.Id}");
    addFormula(report, "Late", "WhilePrintingRecords; {L.Weight}");
    const auto row = addCrossTab("RH", {"{L.City}"}, {}, "{L.Weight}").RowGroups().Item(1);
    const auto chart = sectionOf(report, "RF").AddGraphObject(qvDetailGraph, 0, 300);
    chart.ConditionFields().Add("{L.City}");
    const ObjectSummaryFieldDefinitions shares = chart.SummaryFields();
    shares.Add("{L.Weight}");
    shares.Item(1).SummaryType(qvSTDPercentage);
    const auto inner = addSubreport(report, "RF", "Inner").OpenSubreport();
    const std::function<void()> calls[] = {
        [&] { row.Condition(qvGCMonthly); },
        [&] { row.SortDirection(qvSpecifiedOrder); },
        [&] { chart.ConditionFieldSortOrder(1, qvSpecifiedOrder); },
        [&] { chart.AutoRangeSeriesAxis(false).MaxSeriesAxisValue(10).SeriesAxisDivisionNumber(10); },
        [&] { chart.LegendPosition(qvPlaceCustom); },
        [&] { shares.Item(1).SetSecondarySummarizedField("{L.Kind}"); },
        [&] { report.RecordSortFields().Add("{@Late}", qvDescendingOrder); },
        [&] { addParameter(report, "Year", qvNumberField).EditMask("0000"); },
        [&] { addFormula(report, "@Total", "1"); },
        [&] { inner.MorePrintEngineErrorMessages(!report.MorePrintEngineErrorMessages()); },
        [&] { report.SQLQueryString("SELECT DISTINCT * FROM L"); }};
    const Rows before = printedRows(report);
    for (const auto& call : calls) {
        EXPECT_EQ(failureOf(call).text, "") << &call - calls;
        EXPECT_EQ(printedRows(report), before) << &call - calls;
    }
    EXPECT_EQ(printedRows(reopened(report)), before);
}

TEST_F(HostCalls, ChangeTheQueryButNotTheSelection) {
    showPlainly(report, "D", {"{L.Id}"});
    addFormula(report, "Kind", "{L.Kind} + '!'");
    report.ParameterFields().Add("Region", qvStringField);
    report.RecordSelectionFormula("{L.Region} = {?Region} and {@Kind} = 'tea!'");
    const auto region = report.ParameterFields()["Region"];
    const auto expectRows = [&](const std::string& name, const std::string& rest) {
        region.SetCurrentValue(name);
        EXPECT_EQ(printedRows(report),
                  sqlRows("SELECT Id FROM L WHERE Region = '" + name + "' AND Kind = 'tea'" + rest));
    };
    region.SetCurrentValue("East");
    const std::string own = report.SQLQueryString();
    report.SQLQueryString(own + " ORDER BY L.Id DESC");
    for (const char* name : {"East", "West"}) expectRows(name, " ORDER BY Id DESC");
    region.SetCurrentValue("East");
    report.SQLQueryString(own + " AND L.Id > 20");
    for (const char* name : {"East", "West"}) expectRows(name, " AND Id > 20");

    const std::string changed = own.substr(0, own.find("WHERE")) + "WHERE L.Id < 10";
    EXPECT_THAT(failureOf([&] { report.SQLQueryString(changed); }).text,
                testing::HasSubstr("another WHERE would remove"));
}

TEST_F(HostCalls, GiveTheReportAQueryOfTheirOwnWhateverItHadSelected) {
    showPlainly(report, "D", {"{L.Id}"});
    addFormula(report, "Kind", "{L.Kind} + '!'");
    for (const char* selection :
         {"{L.Region} = 'West'", "{@Kind} = 'tea!'", "{L.Region} = 'West' and {@Kind} = 'tea!'"}) {
        for (const char* rest : {" WHERE Id < 10", ""}) {
            report.RecordSelectionFormula(selection);
            report.SQLQueryString(std::string("SELECT * FROM L") + rest);
            EXPECT_EQ(report.RecordSelectionFormula(), "") << selection << rest;
            EXPECT_EQ(printedRows(report), sqlRows(std::string("SELECT Id FROM L") + rest));
        }
    }
}

TEST_F(HostCalls, ReadDistinctRecordsByTheReportsOwnOptionOnly) {
    put("D", "{L.Region}");
    report.SQLQueryString("SELECT DISTINCT * FROM \"L\" WHERE \"Id\" > 20");
    const auto expectCount = [&](const char* counted) {
        EXPECT_EQ(std::to_string(printedRows(report).size()) + "\n",
                  runSqlite(database, std::string("SELECT count(") + counted + ") FROM L WHERE Id > 20"));
    };
    expectCount("*");
    report.EnableSelectDistinctRecords(true).DiscardSavedData();
    expectCount("DISTINCT Region");
}

TEST_F(HostCalls, MayDiscardTheRecordsWheneverTheReportChanges) {
    put("D", "{L.Id}");
    put("RF", "Sum({L.Weight})");
    const Rows all = printedRows(report);
    int depth = 0;
    const ChangeListener listener(report, [&](LONG) {
        if (++depth < 5) failureOf([&] { report.DiscardSavedData(); });
        --depth;
    });
    report.DiscardSavedData();
    EXPECT_EQ(printedRows(report), all);
    report.RecordSelectionFormula("{L.Id} > 0");
    report.Save(folder.path("saved.rpt"));
    EXPECT_EQ(printedRows(report), all);
}

}  // namespace
}  // namespace varnock
