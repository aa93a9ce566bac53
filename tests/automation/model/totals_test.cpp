// Values of summaries, running totals and groups, compared with SQL.
#include "support/ledger_report.h"

namespace varnock {
namespace {

using namespace host;

class HostTotals : public LedgerTest {
protected:
    // Returns a query with a row for each city, each region and the whole report. `figure` computes the value
    // of a row from the table G, which has the records of that city, that region or the whole report.
    static std::string atEveryLevel(const std::string& figure) {
        return "WITH S(r, c) AS (SELECT Region, City FROM L UNION SELECT Region, NULL FROM L UNION SELECT "
               "NULL, "
               "NULL) SELECT coalesce(c, r), (WITH G AS (SELECT * FROM L WHERE Amount NOT NULL AND Region = "
               "coalesce(r, Region) AND City = coalesce(c, City)) " +
               figure + ") FROM S ORDER BY r NULLS LAST, c NULLS LAST";
    }
    RunningTotalFieldDefinition addRunningTotal(const std::string& name, QVSummaryType type) {
        const auto total =
            report.RunningTotalFields().Add(name).SetSummarizedField("{L.Amount}").SummaryType(type);
        put("D", "{#" + name + "}");
        return total;
    }
    void limit(int level, QVTopBottomNGroupSortOrder order, int count, bool discardOthers) {
        areaOf(report, ("GH" + std::to_string(level)).c_str())
            .TopOrBottomNGroupSortOrder(order)
            .NumberOfTopOrBottomNGroups(count)
            .DiscardOtherGroups(discardOthers);
    }
    // Returns the first page of each group, as a viewer opens it.
    std::string groupsAt(std::initializer_list<Value> paths) const {
        std::string pages;
        for (const Value& path : paths)
            pages += report.PageEngine()
                         .CreatePageGenerator(path)
                         .Pages()[1]
                         .RenderHTML(false, qvPlainPageStyle, qvToolbarRefreshButton, "", qvUISafeArrayType)
                         .as<std::string>();
        return pages;
    }
};

TEST_F(HostTotals, EqualSqlForEveryOperationAndLevel) {
    const std::string squares = "(sum(Amount * Amount) - sum(Amount) * avg(Amount))";
    const std::string products = "(avg(Amount * Weight) - avg(Amount) * avg(Weight))";
    const std::string sample = "coalesce(" + squares + " / (count(*) - 1), 0)";
    const auto percentile = [](const std::string& p) {
        const std::string place = "max(1, min(n, " + p + " * (n + 1) / 100.0))";
        return "SELECT avg(Amount) FROM (SELECT Amount, row_number() OVER (ORDER BY Amount) i, count(*) OVER "
               "() n "
               "FROM G) WHERE i IN (floor(" +
               place + "), ceil(" + place + "))";
    };
    const auto of = [](const std::string& aggregate) { return "SELECT " + aggregate + " FROM G"; };
    const struct {
        QVSummaryType type;
        std::string figure;
        int parameter = 0;
    } cases[] = {
        {qvSTSum, of("sum(Amount)")},
        {qvSTAverage, of("avg(Amount)")},
        {qvSTSampleVariance, of(sample)},
        {qvSTSampleStandardDeviation, of("sqrt(" + sample + ")")},
        {qvSTMaximum, of("max(Amount)")},
        {qvSTMinimum, of("min(Amount)")},
        {qvSTCount, of("count(*)")},
        {qvSTPopVariance, of(squares + " / count(*)")},
        {qvSTPopStandardDeviation, of("sqrt(" + squares + " / count(*))")},
        {qvSTDistinctCount, of("count(DISTINCT Amount)")},
        {qvSTDCorrelation, of(products + " / sqrt(" + squares +
                              " / count(*) * (avg(Weight * Weight) - avg(Weight) * avg(Weight)))")},
        {qvSTDCovariance, of(products)},
        {qvSTDWeightedAvg, of("1.0 * sum(Amount * Weight) / sum(Weight)")},
        {qvSTDMedian, percentile("50")},
        {qvSTDPercentile, percentile("80"), 80},
        {qvSTDNthLargest, "SELECT Amount FROM G ORDER BY 1 DESC LIMIT 1 OFFSET 3", 4},
        {qvSTDNthSmallest, "SELECT Amount FROM G ORDER BY 1 LIMIT 1 OFFSET 1", 2},
        {qvSTDMode, "SELECT Amount FROM G GROUP BY 1 ORDER BY count(*) DESC, 1 LIMIT 1"},
        {qvSTDNthMostFrequent, "SELECT Amount FROM G GROUP BY 1 ORDER BY count(*) DESC, 1 LIMIT 1 OFFSET 2",
         3},
    };
    for (const auto& [type, figure, parameter] : cases) {
        report = newReport({"L"});
        groupBy({"Region", "City"});
        for (const int level : {0, 1, 2}) {
            if (parameter != 0) {
                summarize(level, "{L.Amount}", type, parameter);
            } else if (type >= qvSTDCorrelation && type <= qvSTDWeightedAvg) {
                summarize(level, "{L.Amount}", type, "{L.Weight}");
            } else {
                summarize(level, "{L.Amount}", type);
            }
        }
        expectFigures(atEveryLevel(figure));
        report.DiscardSavedData().PerformGroupingOnServer(true);
        expectFigures(atEveryLevel(figure));
    }
}

TEST_F(HostTotals, TextsAreSummarizedToo) {
    groupBy({"Region"});
    for (const QVSummaryType type : {qvSTMinimum, qvSTMaximum, qvSTDistinctCount, qvSTDMode})
        summarize(1, "{L.City}", type);
    expectFigures(
        "SELECT Region, min(City), max(City), count(DISTINCT City), (SELECT City FROM L WHERE Region = "
        "O.Region "
        "GROUP BY 1 ORDER BY count(*) DESC, 1 LIMIT 1) FROM L O GROUP BY 1");
}

TEST_F(HostTotals, PercentagesCompareWithOuterGroups) {
    groupBy({"Region", "City"});
    areaOf(report, "GF1").Suppress(true);
    put("GF2", "PercentOfSum({L.Amount}, {L.City})");
    put("GF2", "PercentOfSum({L.Amount}, {L.City}, {L.Region})");
    summarize(2, "{L.Amount}", qvSTCount).SummaryType(qvSTDPercentage);
    summarize(2, "Count({L.Amount}, {L.City})", qvSTDPercentage, 1);
    expectFigures(
        "SELECT City, 100.0 * s / sum(s) OVER (), 100.0 * s / sum(s) OVER (PARTITION BY Region), 100.0 "
        "* n / "
        "sum(n) OVER (), 100.0 * n / sum(n) OVER (PARTITION BY Region) FROM (SELECT Region, City, "
        "sum(Amount) s, count(Amount) n FROM L GROUP BY 1, 2) "
        "ORDER "
        "BY Region, City");
}

TEST_F(HostTotals, PercentagesKeepTheirWholeWhenGroupsMove) {
    groupBy({"Region", "City", "Kind"});
    for (const char* footer : {"GF1", "GF2"}) areaOf(report, footer).Suppress(true);
    const std::string formula = "PercentOfSum({L.Amount}, {L.Kind}, {L.City})";
    addFormula(report, "Share", formula.c_str());
    for (const std::string& share : {formula, std::string("{@Share}")}) put("GF3", share);
    const auto expectShares = [&](const std::string& groups, const std::string& city) {
        const std::string share = "100.0 * s / sum(s) OVER (PARTITION BY " + city + ")";
        expectFigures("SELECT Kind, " + share + ", " + share + " FROM (SELECT " + groups +
                      ", sum(Amount) s FROM L GROUP BY " + groups + ") ORDER BY " + groups);
    };
    expectShares("Region, City, Kind", "Region, City");
    report.SwapGroups(1, 2);
    expectShares("City, Region, Kind", "City");
    report.AddGroup(0, columnOf(report, "Weight"), qvGCAnyValue, qvAscendingOrder);
    areaOf(report, "GF1").Suppress(true);
    expectShares("Weight, City, Region, Kind", "Weight, City");
    report.DeleteGroup(3);
    expectShares("Weight, City, Kind", "Weight, City");
}

TEST_F(HostTotals, PercentagesKeepTheirWholeInAFileOfSwappedGroups) {
    groupBy({"Region", "City"});
    areaOf(report, "GF1").Suppress(true);
    put("GF2", "PercentOfSum({L.Amount}, {L.City}, {L.Region})");
    const Rows shares = printedRows(report);
    report.SwapGroups(1, 2);
    report = reopened(report);
    report.SwapGroups(1, 2);
    EXPECT_EQ(printedRows(report), shares);
}

TEST_F(HostTotals, TotalsByAColumnAreThoseOfItsOutermostGroup) {
    groupBy({"Weight", "Kind", "City", "City", "Region"});
    for (const char* footer : {"GF1", "GF2", "GF3", "GF4"}) areaOf(report, footer).Suppress(true);
    addFormula(report, "Total", "Sum({L.Amount}, {L.City})");
    put("GF5", "{@Total}");
    const auto expectTotals = [&](const std::string& groups, const std::string& summed) {
        expectFigures("SELECT Region, sum(sum(Amount)) OVER (PARTITION BY " + summed + ") FROM L GROUP BY " +
                      groups + " ORDER BY " + groups);
    };
    expectTotals("Weight, Kind, City, Region", "Weight, Kind, City");
    report.SwapGroups(1, 4);
    expectTotals("City, Kind, Weight, Region", "City");
    areaOf(report, "GH1").GroupConditionField(columnOf(report, "Weight"));
    expectTotals("Weight, Kind, City, Region", "Weight, Kind, City");
    areaOf(report, "GH1").GroupConditionField(columnOf(report, "City"));
    expectTotals("City, Kind, Weight, Region", "City");
}

TEST_F(HostTotals, GroupNameFindsTheOutermostGroupOfAColumn) {
    groupBy({"Region", "Region", "City"});
    const auto names = report.GroupNameFields();
    names.Item(1).GroupNameConditionFormula("'first'");
    names.Item(2).GroupNameConditionFormula("'second'");
    addFormula(report, "Name", "GroupName({L.Region})");
    put("GH1", "{@Name}");
    EXPECT_EQ(printedRows(report).front(), "first");
    report.SwapGroups(1, 3);
    EXPECT_EQ(printedRows(report).front(), "second");
}

TEST_F(HostTotals, EqualSqlForTopGroupsOnTwoLevels) {
    groupBy({"Region", "City"});
    for (const int level : {0, 1, 2}) summarize(level, "{L.Amount}", qvSTSum);
    for (const int level : {1, 2}) summarize(level, "{L.Amount}", qvSTDistinctCount);
    const auto figures = [](const std::string& kept) {
        return "WITH R AS (SELECT Region, min(3, rank() OVER (ORDER BY sum(Amount) DESC)) r FROM L GROUP BY "
               "1), "
               "A AS (SELECT r, iif(r = 3, 'Others', Region) rn, City, Amount FROM L JOIN R USING (Region)), "
               "C AS (SELECT r, City, min(3, rank() OVER (PARTITION BY r ORDER BY sum(Amount))) c FROM A "
               "GROUP BY "
               "1, 2), B AS (SELECT * FROM A JOIN C USING (r, City)) "
               "SELECT n, s, d FROM (SELECT r, c, iif(c = 3, 'Others', City) n, sum(Amount) s, "
               "count(DISTINCT "
               "Amount) d FROM B GROUP BY r, c UNION ALL SELECT r, 4, rn, sum(Amount), count(DISTINCT "
               "Amount) FROM "
               "B GROUP BY r UNION ALL SELECT 4, 4, NULL, sum(Amount), NULL FROM B) WHERE " +
               kept + " ORDER BY r, c";
    };
    limit(1, qvTopNGroups, 2, false);
    limit(2, qvBottomNGroups, 2, false);
    expectFigures(figures("1"));
    limit(2, qvBottomNGroups, 2, true);
    expectFigures(figures("c <> 3"));
    limit(1, qvTopNGroups, 2, true);
    expectFigures(figures("c <> 3 AND r <> 3"));
}

TEST_F(HostTotals, SpecifiedGroupsComeInTheirOrder) {
    groupBy({"Region"});
    summarize(1, "{L.Amount}", qvSTSum);
    areaOf(report, "GH1").SortDirection(qvSpecifiedOrder);
    const Variant groups =
        specifiedGroups({{u"Warm", u"{L.Region} in ['South', 'West']"}, {u"Cold", u"{L.Region} = 'North'"}});
    areaOf(report, "GH1").SpecifiedGroups(groups);
    const std::string figures =
        "SELECT n, sum(Amount) FROM (SELECT *, iif(Region IN ('South', 'West'), 'Warm', iif(Region = "
        "'North', 'Cold', 'Others')) n FROM L) GROUP BY 1 ORDER BY instr('WarmColdOthers', n)";
    expectFigures(figures);
    for (const char16_t* late : {u"{L.Amount} < Average ({L.Amount})", u"RecordNumber < 4",
                                 u"(Shared NumberVar n; n < {L.Amount})"}) {
        areaOf(report, "GH1").SpecifiedGroups(specifiedGroups({{u"Low", late}}));
        EXPECT_EQ(failureOf([&] { printedRows(report); }).result, resultOfError(29827));
    }
    // Formulas can't refer to a formula with a brace in its name, but groups can.
    areaOf(report, "GH1").GroupConditionField(addFormula(report, "a}b", "{L.Region}"));
    areaOf(report, "GH1").SpecifiedGroups(groups);
    expectFigures(figures);
}

TEST_F(HostTotals, AGroupWithoutValuesHasACountOf0) {
    runSqlite(database, "UPDATE L SET City = NULL WHERE Region = 'West'");
    groupBy({"Region"});
    for (const QVSummaryType type : {qvSTCount, qvSTDistinctCount}) summarize(1, "{L.City}", type);
    expectFigures("SELECT Region, count(City), count(DISTINCT City) FROM L GROUP BY 1");
    report.GroupSelectionFormula("Count({L.City}, {L.Region}) = 0");
    expectFigures("SELECT 'West', 0, 0");
}

TEST_F(HostTotals, ConditionsOfHiddenSectionsWorkWithGroupingOnTheServer) {
    const std::tuple<const char*, const char*, bool> cases[] = {
        {"D", "{L.Amount} < 2", false},
        {"GF2", "Sum({L.Amount}, {L.City}) < 100", true},
        {"D", "Sum({L.Amount}, {L.Region}) < 100", true},
        {"D", "RecordNumber < 4", true}};
    for (const auto& [section, condition, isGrouped] : cases) {
        report = newReport({"L"});
        groupBy({"Region", "City"});
        summarize(1, "{L.Amount}", qvSTSum);
        for (const char* hidden : {"D", "GH2", "GF2"}) areaOf(report, hidden).HideForDrillDown(true);
        sectionOf(report, section)
            .ConditionFormula(qvSectionAreaBackgroundColorConditionFormulaType,
                              "if " + std::string(condition) + " then qvRed else DefaultAttribute");
        report.PerformGroupingOnServer(true);
        EXPECT_EQ(report.SQLQueryString().find("GROUP BY") != std::string::npos, isGrouped) << condition;
        expectFigures("SELECT Region, sum(Amount) FROM L GROUP BY 1");
    }
}

// In the SQL, R is the table with numbers for its records (n) and cities (g). A region is on the page whose
// number is one more than the number of page breaks before it.
TEST_F(HostTotals, PagesShowTheSameWithGroupingOnTheServer) {
    const std::string numbered =
        "WITH R AS (SELECT *, row_number() OVER (ORDER BY Region, City, Id) n, dense_rank() OVER (ORDER BY "
        "Region, City) g, row_number() OVER (PARTITION BY Region ORDER BY City DESC, Id DESC) back FROM L) ";
    const auto pageAfter = [](const std::string& asks) {
        return "SELECT Region, 1 + sum(max(" + asks + ")) OVER (ORDER BY Region) FROM R GROUP BY 1";
    };
    const struct {
        const char* newPageAfter;
        const char* shown;
        std::string figures;
        bool isGrouped;
    } cases[] = {
        {"GroupNumber mod 7 = 0", "PageNumber", pageAfter("g % 7 = 0"), true},
        {"RecordNumber = 40", "PageNumber", pageAfter("n = 40"), false},
        {"{L.Id} = 60", "PageNumber", pageAfter("Id = 60"), false},
        {"not OnFirstRecord", "PageNumber", pageAfter("n > 1"), false},
        {"NumberVar x; x := x + 1; x = 40", "PageNumber", pageAfter("n = 40"), false},
        {"", "Previous({L.Id})", "SELECT Region, Id FROM R WHERE back = 2 ORDER BY 1", false},
        {"", "Previous({L.Region})", "SELECT Region, Region FROM R GROUP BY 1", false},
        {"", "OnLastRecord",
         "SELECT Region, iif(max(n) = (SELECT max(n) FROM R), 'True', 'False') FROM R GROUP BY 1", true}};
    for (const auto& [newPageAfter, shown, figures, isGrouped] : cases) {
        for (const bool onServer : {false, true}) {
            report = newReport({"L"});
            groupBy({"Region", "City"});
            for (const char* hidden : {"GH2", "GF2"}) areaOf(report, hidden).HideForDrillDown(true);
            addFormula(report, "Shown", shown);
            put("GF1", "{@Shown}");
            // Without this line, the first page would be empty, and so wouldn't exist.
            sectionOf(report, "GH1").AddLineObject(0, 0, 1000, 0);
            sectionOf(report, "D")
                .ConditionFormula(qvSectionAreaEnableNewPageAfterConditionFormulaType, newPageAfter);
            report.PerformGroupingOnServer(onServer);
            EXPECT_EQ(report.SQLQueryString().find("GROUP BY") != std::string::npos, onServer && isGrouped)
                << newPageAfter << shown;
            expectFigures(numbered + figures);
        }
    }
}

TEST_F(HostTotals, DrillDownsShowTheSameWithGroupingOnTheServer) {
    const std::pair<const char*, const char*> cases[] = {
        {"GF2", "PercentOfSum({L.Amount}, {L.City})"},
        {"GF2", "PercentOfSum({L.Amount}, {L.City}, {L.Region})"},
        {"D", "Sum({L.Amount}, {L.Region})"}};
    for (const auto& [section, total] : cases) {
        std::string pages[2];
        for (const bool onServer : {false, true}) {
            report = newReport({"L"});
            groupBy({"Region", "City"});
            put(section, total);
            summarize(1, "{L.Weight}", qvSTSum);
            limit(1, qvTopNGroups, 1, false);
            areaOf(report, "D").Suppress(false);
            for (const char* hidden : {"D", "GH2", "GF2"}) areaOf(report, hidden).HideForDrillDown(true);
            report.PerformGroupingOnServer(onServer);
            pages[onServer] = groupsAt({arrayOf(0), arrayOf(0, 1), arrayOf(1), arrayOf(1, 1)});
        }
        EXPECT_EQ(pages[1], pages[0]) << total;
    }
}

TEST_F(HostTotals, GroupsOfAnyPeriodHaveTheSameRecordsWithGroupingOnTheServer) {
    runSqlite(database,
              "CREATE TABLE Moments (Id INTEGER, Moment DATETIME, Hour TIME); INSERT INTO Moments SELECT "
              "value, m, time(m) FROM (SELECT value, datetime('2023-12-31 22:10', (value * value * 9) || "
              "' minutes') AS m FROM generate_series(1, 90))");
    const auto expectSame = [&](const char* column, QVGroupCondition period) {
        std::string pages[2];
        for (const bool onServer : {false, true}) {
            report = newReport({"Moments"});
            report.AddGroup(0, column, period, qvAscendingOrder);
            put("D", "{Moments.Id}");
            areaOf(report, "D").HideForDrillDown(true);
            report.PerformGroupingOnServer(onServer);
            pages[onServer] = groupsAt({arrayOf(0), arrayOf(1)});
        }
        EXPECT_EQ(pages[1], pages[0]) << column << " " << period;
    };
    for (const auto period : {qvGCDaily, qvGCWeekly, qvGCBiweekly, qvGCSemimonthly, qvGCMonthly,
                              qvGCQuarterly, qvGCSemiAnnually, qvGCAnnually})
        expectSame("{Moments.Moment}", period);
    for (const auto period : {qvGCBySecond, qvGCByMinute, qvGCByHour, qvGCByAMPM})
        for (const char* column : {"{Moments.Moment}", "{Moments.Hour}"}) expectSame(column, period);
}

TEST_F(HostTotals, RunningTotalsThatHideDuplicatesShowEachNewValue) {
    addRunningTotal("Records", qvSTCount).SetSummarizedField("{L.Id}");
    objectOf<FieldObject>(report, "D", 1).SuppressIfDuplicated(true);
    expectFigures("SELECT row_number() OVER () FROM L");
}

TEST_F(HostTotals, HiddenRecordsPassTheirSumToSubreportsWithGroupingOnTheServer) {
    for (const bool onServer : {false, true}) {
        report = newReport({"L"});
        groupBy({"Region"});
        addFormula(report, "Adds", "WhilePrintingRecords; Shared NumberVar s := s + {L.Weight}");
        put("D", "{@Adds}");
        const auto subreport = addSubreport(report, "GF1", "Sum").Left(3000).Top(0).OpenSubreport();
        addFormula(subreport, "Sum", "WhilePrintingRecords; Shared NumberVar s");
        show(subreport, "RH", {"{@Sum}"});
        report.PerformGroupingOnServer(onServer);
        expectFigures("SELECT Region, sum(sum(Weight)) OVER (ORDER BY Region) FROM L GROUP BY 1");
    }
}

TEST_F(HostTotals, AParameterChangesTheSelectionWithGroupingOnTheServer) {
    groupBy({"Region"});
    summarize(1, "{L.Weight}", qvSTSum);
    const auto isShort = addParameter(report, "Short", qvBooleanField);
    report.RecordSelectionFormula("If {?Short} Then Length({L.Region}) = 4 Else {L.Region} = 'North'");
    report.PerformGroupingOnServer(true);
    for (const bool wanted : {false, true}) {
        isShort.SetCurrentValue(wanted);
        expectFigures("SELECT Region, sum(Weight) FROM L WHERE " +
                      std::string(wanted ? "length(Region) = 4" : "Region = 'North'") + " GROUP BY 1");
    }
}

TEST_F(HostTotals, AHierarchyComesDepthFirstAndSumsUpItsBranches) {
    runSqlite(
        database,
        "ALTER TABLE L ADD Boss INTEGER; UPDATE L SET Boss = nullif(Id / 3, 0); DELETE FROM L WHERE Id > 40");
    report = newReport({"L"});
    groupBy({"Id"});
    summarize(1, "{L.Weight}", qvSTSum);
    areaOf(report, "GH1")
        .EnableHierarchicalGroupSorting(true)
        .SetInstanceIDField("{L.Id}")
        .SetParentIDField("{L.Boss}");
    sectionOf(report, "GF1").Suppress(true);
    put("GH1", "{L.Id}");
    put("GH1", "Sum({L.Weight}, {L.Id})");
    const std::string tree =
        "WITH RECURSIVE T(Id, Weight, p) AS (SELECT Id, Weight, printf('%03d', Id) FROM L WHERE Boss IS NULL "
        "OR "
        "Boss NOT IN (SELECT Id FROM L) UNION ALL SELECT L.Id, L.Weight, p || printf('%03d', L.Id) FROM L "
        "JOIN T "
        "ON Boss = T.Id) SELECT Id, ";
    expectFigures(tree + "Weight FROM T ORDER BY p");
    objectOf<FieldObject>(report, "GH1", 2)
        .Field()
        .as<SummaryFieldDefinition>()
        .HierarchicalSummaryType(qvSummaryAcrossHierarchy);
    expectFigures(tree + "(SELECT sum(Weight) FROM T B WHERE B.p LIKE T.p || '%') FROM T ORDER BY p");
}

TEST_F(HostTotals, TheRecordThatWasReadFirstNamesTheParentOfItsGroup) {
    runSqlite(database,
              "ALTER TABLE L ADD Boss VARCHAR(8); UPDATE L SET Boss = 'Dton' WHERE City = 'Bton' AND Id > "
              "(SELECT min(Id) FROM L WHERE City = 'Bton')");
    report = newReport({"L"});
    groupBy({"City"});
    report.RecordSortFields().Add(columnOf(report, "Id"), qvDescendingOrder);
    areaOf(report, "GH1")
        .EnableHierarchicalGroupSorting(true)
        .SetInstanceIDField("{L.City}")
        .SetParentIDField("{L.Boss}");
    expectFigures("SELECT City FROM L GROUP BY 1");
    // For the new total, the library goes through the saved records again, but in the order in which they are
    // printed.
    summarize(1, "{L.Weight}", qvSTSum);
    expectFigures("SELECT City, sum(Weight) FROM L GROUP BY 1");
}

TEST_F(HostTotals, RunningTotalsFollowTheirConditionsOverThePages) {
    for (const char* name : {"Region", "City"})
        report.AddGroup(-1, columnOf(report, name), qvGCAnyValue, qvAscendingOrder);
    report.RecordSortFields().Add(columnOf(report, "Id"), qvAscendingOrder);
    put("D", "{L.Id}");
    addRunningTotal("All", qvSTSum);
    addRunningTotal("InRegion", qvSTAverage).ResetGroupNumber(1);
    addRunningTotal("InCity", qvSTMaximum).SetResetConditionField("{L.City}");
    addRunningTotal("Tea", qvSTCount).EvaluateConditionFormula("{L.Kind} = 'tea'");
    addRunningTotal("Firsts", qvSTSum).SetEvaluateConditionField("{L.City}");
    addRunningTotal("Different", qvSTDistinctCount).ResetConditionFormula("{L.Weight} = 9");
    expectFigures(
        "WITH N AS (SELECT *, row_number() OVER w i, City IS NOT lag(City) OVER w first FROM L WINDOW w AS "
        "(ORDER "
        "BY Region, City, Id)), M AS (SELECT *, sum(first) OVER (ORDER BY i) run FROM N) SELECT Id, "
        "sum(Amount) OVER (ORDER BY i), avg(Amount) OVER (PARTITION BY Region "
        "ORDER BY i), max(Amount) OVER (PARTITION BY run ORDER BY i), nullif(count(iif(Kind = 'tea', "
        "Amount, NULL)) OVER (ORDER BY i), 0), sum(iif(first, Amount, NULL)) OVER (ORDER BY i), (SELECT "
        "count(DISTINCT Amount) FROM N B WHERE B.i <= M.i) FROM M ORDER BY i");
}

// These weights add up to zero, except for the rounding error of binary numbers, which is no weight.
TEST_F(HostTotals, WeightsThatCancelOutHaveNoAverage) {
    runSqlite(
        database,
        "CREATE TABLE W (Rate DECIMAL(8,4), Amount DECIMAL(12,4)); INSERT INTO W VALUES (1.1, 100.1011), "
        "(1.2, 250.2027), (1.1, -100.1011), (1.25, -250.2027)");
    report = newReport({"W"});
    const auto end = sectionOf(report, "RF");
    end.AddSummaryFieldObject("{W.Amount}", qvSTSum, 0, 0);
    end.AddSummaryFieldObject("{W.Rate}", qvSTDWeightedAvg, 3000, 0, "{W.Amount}").Width(6000);
    exportTo(report, pdf);
    EXPECT_THAT(rowsOfText(textOfPdf(pdf)), testing::ElementsAre("0.00"));
}

TEST_F(HostTotals, AreRightToTheLastDigitThatExportsHave) {
    runSqlite(database,
              "CREATE TABLE W (X DECIMAL(8,2), Y DECIMAL(8,2), Large DECIMAL(9,1), Half DECIMAL(8,4), Rate "
              "DECIMAL(8,3)); WITH A(x) AS (VALUES (0.1), (0.2), (0.6)), B(y) AS (VALUES (1), (1.1), (1.7), "
              "(2.4)) INSERT INTO W SELECT x, y, 1000000 + y, iif(y < 1.5, -97.1234, 96.8648), 24.021 FROM "
              "A, B");
    report = newReport({"W"});
    const auto end = sectionOf(report, "RF");
    end.AddSummaryFieldObject("{W.X}", qvSTDCovariance, 0, 0, "{W.Y}");
    end.AddSummaryFieldObject("{W.X}", qvSTDCorrelation, 2000, 0, "{W.Y}");
    end.AddSummaryFieldObject("{W.Large}", qvSTPopVariance, 4000, 0);
    end.AddSummaryFieldObject("{W.Half}", qvSTDMedian, 6000, 0);
    end.AddSummaryFieldObject("{W.Rate}", qvSTDWeightedAvg, 8000, 0, "{W.Half}");
    exportTo(report, folder.path("values"), qvEFTCommaSeparatedValues);
    EXPECT_EQ(folder.read("values"), "0,0,0.3125,-0.1293,24.021\r\n");
}

TEST_F(HostTotals, ThatLackWhatTheyNeedStayBlank) {
    report.RecordSelectionFormula("{L.Id} <= 3");
    put("D", "{L.Id}");
    addRunningTotal("Weighted", qvSTDWeightedAvg);
    addRunningTotal("Never", qvSTSum).EvaluateConditionFormula("0");
    addRunningTotal("All", qvSTSum).ResetConditionFormula("0");
    summarize(0, "{L.Amount}", qvSTSum).SummaryType(qvSTDWeightedAvg);
    summarize(0, "{L.Amount}", qvSTSum).SummaryType(qvSTDCovariance);
    expectFigures("SELECT Id, sum(Amount) OVER (ORDER BY Id) FROM L WHERE Id <= 3");
}

}  // namespace
}  // namespace varnock
