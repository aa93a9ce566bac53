// Charts, as a host makes them and as they are printed.
#include "platform/com/safe_array.h"
#include "platform/locale/locale_settings.h"
#include "support/full_report.h"

namespace varnock {
namespace {

using namespace host;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

class HostCharts : public ModelTest {
protected:
    GraphObject addChart(QVGraphDataType type, const char* condition, const char* summary) const {
        const auto made = sectionOf(report, "RH").AddGraphObject(type, 0, 0);
        conditionsOf(made).Add(condition);
        summariesOf(made).Add(summary);
        return made.Width(11000).Height(6000);
    }
    static FieldDefinitions conditionsOf(GraphObject chart) { return chart.ConditionFields(); }
    static ObjectSummaryFieldDefinitions summariesOf(GraphObject chart) { return chart.SummaryFields(); }
    static std::vector<std::string> namesOf(FieldDefinitions fields) {
        std::vector<std::string> names;
        for (LONG i = 1; i <= fields.Count(); ++i) names.push_back(fields.Item(i).Name());
        return names;
    }
    std::string printedText(Report what) const {
        std::filesystem::remove(pdf);
        exportTo(what, pdf);
        return textOfPdf(pdf, "-raw");
    }
    // Returns a checksum of the first page, with just enough dots to show markers and gridlines.
    std::string printedPicture(Report what) const {
        std::filesystem::remove(pdf);
        exportTo(what, pdf);
        EXPECT_EQ(faultsOfPdf(pdf), "");
        return runShell("pdftoppm -r 40 -l 1 " + pdf + " | cksum");
    }

    Report report = newReport({"Customers"});
};

TEST_F(HostCharts, RefuseWithTheReason) {
    report.AddGroup(0, columnOf(report, "Region"), qvGCAnyValue, qvAscendingOrder);
    const auto details = addChart(qvDetailGraph, "{Customers.Region}", "{Customers.Id}");
    const auto groups =
        addChart(qvGroupGraph, "{Customers.Region}", "Count({Customers.Id}, {Customers.Region})");
    const auto header = sectionOf(report, "RH");
    const struct {
        std::function<void()> call;
        HRESULT result;
    } cases[] = {
        {[&] { sectionOf(report, "PH").AddGraphObject(qvGroupGraph, 0, 0); }, E_INVALIDARG},
        {[&] { header.AddGraphObject(qvCrossTabGraph, 0, 0, details); }, E_INVALIDARG},
        {[&] { details.GraphType(qvUnknownGraph); }, E_NOTIMPL},
        {[&] { details.GraphType(qvXyScatterGraph); }, resultOfError(31423)},
        {[&] { details.DataAxisDivisionNumber(101); }, E_INVALIDARG},
        {[&] { details.DataValueNumberFormat(qvCustomNumberFormat); }, E_INVALIDARG},
        {[&] { details.ConditionFormula("CanGrow"); }, E_INVALIDARG},
        {[&] { details.ConditionFieldSortOrder(2); }, resultOfError(30473)},
        {[&] { details.ConditionFieldSortOrder(1, QVSortDirection{4}); }, E_INVALIDARG},
        {[&] { details.SpecifiedGroups(1); }, resultOfError(31441)},
        {[&] { conditionsOf(details).Delete("{customers.region}"); }, E_INVALIDARG},
        {[&] { groups.EnableForEachRecord(); }, E_INVALIDARG},
        {[&] { conditionsOf(groups).Add("{Customers.Region}"); }, resultOfError(30411)},
        {[&] { summariesOf(groups).Add("{Customers.Id}"); }, resultOfError(30411)},
    };
    for (const auto& one : cases) EXPECT_EQ(failureOf(one.call).result, one.result) << &one - cases;
}

TEST_F(HostCharts, SayWhyAFieldCannotBeSummarized) {
    report.FormulaFields().Add("Share", "Sum({Customers.Id}) / 7");
    const auto chart = addChart(qvDetailGraph, "{Customers.Region}", "{@Share}");
    EXPECT_THAT(failureOf([&] { summariesOf(chart).Add("Average({@Share})"); }).text,
                HasSubstr("This field cannot be summarized."));
}

TEST_F(HostCharts, LabelsInPercentTellTheShareOfTheirBar) {
    runSqlite(
        database,
        "CREATE TABLE Sales (Month VARCHAR(9), Region VARCHAR(9), Amount INTEGER); INSERT INTO Sales "
        "VALUES ('May', 'North', 300), ('May', 'South', 900), ('June', 'North', 20), ('June', 'South', 30)");
    report = newReport({"Sales"});
    const auto chart = addChart(qvDetailGraph, "{Sales.Month}", "{Sales.Amount}");
    conditionsOf(chart).Add("{Sales.Region}");
    summariesOf(chart)[1].SummaryType(qvSTSum);
    for (const QVGraphType type : {qvPercentBarGraph, qvPercentageLineGraph}) {
        chart.GraphType(type).DataPoint(qvShowValue).DataValueNumberFormat(qvPercentOneDecimal);
        EXPECT_THAT(printedText(report),
                    AllOf(HasSubstr("25.0%"), HasSubstr("75.0%"), HasSubstr("40.0%"), HasSubstr("60.0%")));
    }
    chart.GraphType(qvPercentBarGraph).DataValueNumberFormat(qvNoDecimal);
    EXPECT_THAT(printedText(report), AllOf(HasSubstr("300"), HasSubstr("900")));
}

TEST_F(HostCharts, AmountsHaveTheCurrencyOfWhoeverOpensTheReport) {
    for (const QVGraphType type : {qvSideBySideBarGraph, qvRegularPieGraph, qvThreeDRegularGraph}) {
        const auto chart = addChart(qvDetailGraph, "{Customers.Region}", "{Customers.Id}");
        if (type == qvThreeDRegularGraph) conditionsOf(chart).Add("{Customers.Name}");
        chart.GraphType(type)
            .DataPoint(qvShowValue)
            .DataValueNumberFormat(qvCurrencyTwoDecimal)
            .AutoRangeDataAxis(false)
            .MaxDataAxisValue(50)
            .DataAxisNumberFormat(qvCurrencyNoDecimal);
    }
    const std::string file = folder.path("saved.rpt");
    report.Save(file);
    EXPECT_THAT(printedText(report), testing::ContainsRegex("\\$[0-9]+\\.00"));
    setUserLocale("de-DE");
    EXPECT_THAT(printedText(opened(file)), AllOf(HasSubstr("50 €"), Not(HasSubstr("$"))));
    setUserLocale("en-US");
}

TEST_F(HostCharts, SomeTypesAndLegendPositionsAreReadAsOthers) {
    const auto chart = addChart(qvDetailGraph, "{Customers.Region}", "{Customers.Id}");
    summariesOf(chart).Add("{Customers.Name}");
    for (const auto& [put, read] : {std::pair{20, 21}, {22, 22}, {23, 24}, {25, 25}, {72, 70}, {101, 100}})
        EXPECT_EQ(chart.GraphType(QVGraphType{put}).GraphType(), read);
    for (const auto& [put, read] : {std::pair{5, 5}, {1, 6}, {0, 4}}) {
        chart.LegendPosition(QVLegendPosition{put});
        EXPECT_EQ(chart.LegendPosition(), read);
    }
}

TEST_F(HostCharts, AChartOfACrossTabTakesItsOutermostGroups) {
    const auto crossTab = sectionOf(report, "RF").AddCrossTabObject(0, 0);
    for (const char* field : {"{Customers.Region}", "{Customers.Name}"}) crossTab.RowGroups().Add(field);
    crossTab.ColumnGroups().Add("{Customers.Id}");
    const auto fields = conditionsOf(sectionOf(report, "RH").AddGraphObject(qvCrossTabGraph, 0, 0, crossTab));
    EXPECT_EQ(failureOf([&] { fields.Add("{Customers.Name}"); }).result, resultOfError(30450));
    fields.Add("{Customers.Region}").Add("{Customers.Name}");
    EXPECT_EQ(failureOf([&] { fields.Delete(1); }).result, resultOfError(30450));

    fields.Delete(2).Add("{Customers.Id}");
    EXPECT_THAT(namesOf(fields), ElementsAre("{Customers.Region}", "{Customers.Id}"));
    fields.Delete("{Customers.Region}");
    EXPECT_THAT(namesOf(conditionsOf(objectOf<GraphObject>(reopened(report), "RH", 1))),
                ElementsAre("{Customers.Id}"));
    EXPECT_THAT(namesOf(fields.Delete(1)), IsEmpty());

    // A chart without fields of its own shows the outermost rows of the cross-tab.
    crossTab.SummaryFields().Add("{Customers.Id}");
    const std::string usual = printedPicture(report);
    fields.Add("{Customers.Region}");
    EXPECT_EQ(printedPicture(report), usual);
}

TEST_F(HostCharts, AChartOfACrossTabRefusesTypesThatDoNotFitItsSeries) {
    const auto crossTab = sectionOf(report, "RF").AddCrossTabObject(0, 0);
    crossTab.RowGroups().Add("{Customers.Region}");
    crossTab.ColumnGroups().Add("{Customers.Name}");
    crossTab.SummaryFields().Add("{Customers.Id}");
    const auto chart = sectionOf(report, "RH").AddGraphObject(qvCrossTabGraph, 0, 0, crossTab);
    const auto refuses = [&](QVGraphType type) {
        return failureOf([&] { chart.GraphType(type); }).result == resultOfError(31423);
    };
    conditionsOf(chart).Add("{Customers.Region}").Add("{Customers.Name}");
    EXPECT_TRUE(refuses(qvRegularPieGraph));
    EXPECT_FALSE(refuses(qvThreeDRegularGraph));
    conditionsOf(chart).Delete(2);
    EXPECT_TRUE(refuses(qvMultiplePieGraph));
    EXPECT_FALSE(refuses(qvRegularPieGraph));
    conditionsOf(chart).Add("{Customers.Name}");
    EXPECT_FALSE(refuses(qvMultiplePieGraph));
}

TEST_F(HostCharts, APieBecomesSeveralWhileItHasSeveralSeries) {
    for (const auto& [single, several] : {std::pair(qvRegularPieGraph, qvMultiplePieGraph),
                                          {qvRegularDoughnutGraph, qvMultipleDoughnutGraph}}) {
        report = newReport({"Customers"});
        const auto chart = addChart(qvDetailGraph, "{Customers.Region}", "{Customers.Id}");
        chart.GraphType(single);
        conditionsOf(chart).Add("{Customers.Name}");
        EXPECT_EQ(chart.GraphType(), several);
        EXPECT_THAT(printedText(report), HasSubstr("Americas Asia Pacific Europe"));
        conditionsOf(chart).Delete(1);
        EXPECT_EQ(chart.GraphType(), single);
        chart.SummaryFields().Add("{Customers.Name}");
        EXPECT_EQ(chart.GraphType(), several);
    }
}

TEST_F(HostCharts, APieShowsWholeNamesOrThePartsThatDiffer) {
    runSqlite(database,
              "CREATE TABLE Depts (Name VARCHAR(60), Staff INTEGER);"
              "INSERT INTO Depts VALUES ('Department of Finance and Controlling', 5), "
              "('Department of Finance and Culture', 7)");
    const Report pies = newReport({"Depts"});
    const auto pie = sectionOf(pies, "RH").AddGraphObject(qvDetailGraph, 0, 0);
    pie.ConditionFields().Add("{Depts.Name}");
    pie.SummaryFields().Add("{Depts.Staff}");
    pie.GraphType(qvRegularPieGraph).Width(7000).Height(4000);
    exportTo(pies, pdf);
    EXPECT_THAT(textOfPdf(pdf, "-raw"),
                AllOf(HasSubstr("Finance and Controlling"), HasSubstr("Finance and Culture")));
    pie.Width(4500);
    exportTo(pies, pdf);
    EXPECT_THAT(textOfPdf(pdf, "-raw"), AllOf(HasSubstr("…Con"), HasSubstr("…Cul")));

    runSqlite(database,
              "DELETE FROM Depts; INSERT INTO Depts SELECT 'Sales Office ' || p.value || ' Household Goods ' "
              "|| n.value, 5 FROM json_each('[\"North\", \"South\"]') p, generate_series(1, 2) n");
    exportTo(pies.DiscardSavedData(), pdf);
    for (const char* name : {"…North…1", "…North…2", "…South…1", "…South…2"})
        EXPECT_THAT(textOfPdf(pdf, "-raw"), HasSubstr(name));
}

TEST_F(HostCharts, AChartOfDetailsFollowsItsFieldsAndTitles) {
    const auto chart = addChart(qvDetailGraph, "{Customers.Region}", "{Customers.Name}");
    EXPECT_THAT(printedText(report), AllOf(HasSubstr("Count of Name / Region"), HasSubstr("Europe")));

    const Value groups = arrayOf(arrayOf("Near"), arrayOf("{Customers.Region} = 'Europe'"));
    chart.ConditionFieldSortOrder(1, qvSpecifiedOrder).SpecifiedGroups(1, groups).Title("Where they live");
    for (const auto& same : {report, reopened(report)}) {
        EXPECT_THAT(printedText(same), AllOf(HasSubstr("Where they live"), HasSubstr("Near"),
                                             HasSubstr("Others"), Not(HasSubstr("Europe"))));
    }
    chart.IsTitleByDefault(true);
    EXPECT_EQ(chart.Title(), "Count of Name / Region");

    // A value that is known only while printing must not change the names of the chart's groups.
    addFormula(report, "Late", "{Customers.Id} + RecordNumber");
    summariesOf(chart).Add("{@Late}");
    EXPECT_THAT(printedText(report), AllOf(HasSubstr("Near"), HasSubstr("Others"), Not(HasSubstr("Europe"))));
}

TEST_F(HostCharts, ASubtitleThatIsLeftToTheHostKeepsWhatItShows) {
    report.AddGroup(0, columnOf(report, "Region"), qvGCAnyValue, qvAscendingOrder);
    const auto chart =
        sectionOf(report, "GF1").AddGraphObject(qvDetailGraph, 0, 0).IsSubTitleByDefault(false);
    chart.ConditionFields().Add("{Customers.Name}");
    summariesOf(chart).Add("{Customers.Id}");
    EXPECT_THAT(printedText(report), Not(HasSubstr("For ")));
    chart.IsSubTitleByDefault(true).IsSubTitleByDefault(false);
    for (const auto& same : {report, reopened(report)})
        EXPECT_THAT(printedText(same), HasSubstr("For Europe"));
    report.GroupNameFields()[1].GroupNameConditionFormula("UpperCase({Customers.Region})");
    EXPECT_THAT(printedText(report), HasSubstr("For EUROPE"));
}

TEST_F(HostCharts, AChartOfGroupsShowsTheReportsTotals) {
    report = newReport({"Orders"});
    report.AddGroup(0, columnOf(report, "Product"), qvGCAnyValue, qvAscendingOrder);
    const auto chart = addChart(qvGroupGraph, "{Orders.Product}", "Sum({Orders.Quantity}, {Orders.Product})");
    chart.DataPoint(qvShowValue);
    const std::string printed = printedText(reopened(report));
    for (const std::string& sum : sqlRows("SELECT sum(Quantity) FROM Orders GROUP BY Product"))
        EXPECT_THAT(printed, HasSubstr(sum));

    report.AddGroup(-1, columnOf(report, "CustomerId"), qvGCAnyValue, qvAscendingOrder);
    conditionsOf(chart).Add("{Orders.CustomerId}");
    EXPECT_EQ(summariesOf(chart).Item(1).Name(), "Sum ({Orders.Quantity}, {Orders.CustomerId})");
    EXPECT_EQ(failureOf([&] { conditionsOf(chart).Delete(1); }).result, resultOfError(30411));
    conditionsOf(chart).Delete(2);
    EXPECT_EQ(summariesOf(chart).Item(1).Name(), "Sum ({Orders.Quantity}, {Orders.Product})");

    const auto share = sectionOf(report, "RH").AddGraphObject(qvGroupGraph, 0, 0);
    summariesOf(share).Add("PercentOfSum({Orders.Quantity}, {Orders.CustomerId}, {Orders.Product})");
    for (const char* group : {"{Orders.Product}", "{Orders.CustomerId}"}) conditionsOf(share).Add(group);
    const std::string name = "PercentOfSum ({Orders.Quantity}, {Orders.CustomerId}, {Orders.Product})";
    EXPECT_EQ(summariesOf(share).Item(1).Name(), name);
    report.SwapGroups(1, 2);
    report.AddGroup(0, columnOf(report, "Ordered"), qvGCDaily, qvAscendingOrder);
    report.DeleteGroup(1);
    report.SwapGroups(1, 2);
    EXPECT_EQ(summariesOf(share).Item(1).Name(), name);
}

TEST_F(HostCharts, PercentFormatsTakeSharesAsTheyAreAndOtherValuesAsPartsOfOne) {
    report = newReport({"Orders"});
    const auto chart = addChart(qvDetailGraph, "{Orders.Product}", "{Orders.Quantity}");
    summariesOf(chart).Add("{Orders.Quantity}");
    chart.DataPoint(qvShowValue).DataValueNumberFormat(qvPercentNoDecimal);
    const std::pair<QVSummaryType, const char*> cases[] = {
        {qvSTDPercentage, "100.0 * sum(Quantity) / (SELECT sum(Quantity) FROM Orders)"},
        {qvSTMaximum, "100.0 * max(Quantity)"}};
    for (const auto& [type, value] : cases) {
        summariesOf(chart).Item(1).SummaryType(type);
        for (const auto& same : {report, reopened(report)}) {
            const std::string printed = printedText(same);
            for (const std::string& shown : sqlRows(std::string("SELECT printf('%,d%%', round(") + value +
                                                    ")) FROM Orders GROUP BY Product"))
                EXPECT_THAT(printed, HasSubstr(shown));
        }
    }
    EXPECT_EQ(objectOf<GraphObject>(reopened(report), "RH", 1).DataValueNumberFormat(), qvPercentNoDecimal);
}

// Each case changes the charts that the cases before it have left.
TEST_F(HostCharts, TitlesByDefaultNameWhatAChartShowsNow) {
    report = newReport({"Orders"});
    report.AddGroup(0, columnOf(report, "Product"), qvGCAnyValue, qvAscendingOrder);
    const auto groups =
        addChart(qvGroupGraph, "{Orders.Product}", "Sum({Orders.Quantity}, {Orders.Product})");
    const auto details = addChart(qvDetailGraph, "{Orders.Product}", "{Orders.Price}");
    const auto crossTab = sectionOf(report, "RF").AddCrossTabObject(0, 0);
    crossTab.RowGroups().Add("{Orders.Product}");
    crossTab.SummaryFields().Add("{Orders.Quantity}");
    const auto cells = sectionOf(report, "RF").AddGraphObject(qvCrossTabGraph, 0, 3000, crossTab);
    conditionsOf(cells).Add("{Orders.Product}");

    const struct {
        std::function<void()> change;
        GraphObject chart;
        const char* title;
    } cases[] = {
        {[] {}, groups, "Sum of Quantity / Product"},
        {[&] { report.AddGroup(0, columnOf(report, "CustomerId"), qvGCAnyValue, qvAscendingOrder); }, groups,
         "Sum of Quantity / CustomerId"},
        {[&] { report.SwapGroups(1, 2); }, groups, "Sum of Quantity / Product"},
        {[&] { summariesOf(groups).Item(1).SummaryType(qvSTMaximum); }, groups, "Max of Quantity / Product"},
        {[&] { summariesOf(details).Item(1).SummaryType(qvSTAverage); }, details, "Avg of Price / Product"},
        {[&] { crossTab.RowGroups().Item(1).Field("{Orders.CustomerId}"); }, cells,
         "Sum of Quantity / CustomerId"},
        {[&] { crossTab.SummaryFields().Item(1).SummaryType(qvSTCount); }, cells,
         "Count of Quantity / CustomerId"},
        {[&] { crossTab.SummaryFields().Delete(1).Add("{Orders.Price}"); }, cells,
         "Sum of Price / CustomerId"},
        {[&] { crossTab.SummaryFields().Item(1).SummaryType(qvSTDPercentage); }, cells,
         "Percentage of Sum of Price / CustomerId"},
        {[&] { details.Title("Mine"), summariesOf(details).Item(1).SummaryType(qvSTSum); }, details, "Mine"},
    };
    for (const auto& one : cases) {
        one.change();
        EXPECT_EQ(one.chart.Title(), one.title);
    }
    const std::string printed = printedText(report);
    EXPECT_EQ(printedText(reopened(report)), printed);
    EXPECT_THAT(printed, AllOf(HasSubstr("Max of Quantity / Product"), HasSubstr("Mine"),
                               HasSubstr("Sum of Price / CustomerId")));
}

TEST_F(HostCharts, WithoutConditionFieldsChartsShowTheOutermostGroupsOrTheirTotals) {
    report = newReport({"Orders"});
    const auto groups = sectionOf(report, "RH").AddGraphObject(qvGroupGraph, 0, 0).DataPoint(qvShowValue);
    summariesOf(groups).Add("Sum({Orders.Quantity})");
    const auto printsSumsBy = [&](const std::string& group) {
        const std::string printed = printedText(report);
        for (const std::string& sum : sqlRows("SELECT printf('%,d', sum(Quantity)) FROM Orders" + group))
            EXPECT_THAT(printed, HasSubstr(sum)) << group;
    };
    printsSumsBy("");
    report.AddGroup(0, columnOf(report, "Product"), qvGCAnyValue, qvAscendingOrder);
    printsSumsBy(" GROUP BY Product");
    EXPECT_THAT(namesOf(conditionsOf(groups)), IsEmpty());
    const std::string usual = printedPicture(report);
    EXPECT_EQ(printedPicture(reopened(report)), usual);
    conditionsOf(groups).Add("{Orders.Product}");
    EXPECT_EQ(printedPicture(report), usual);

    sectionOf(report, "RH").DeleteObject(1);
    const auto details = sectionOf(report, "RH").AddGraphObject(qvDetailGraph, 0, 0).DataPoint(qvShowValue);
    summariesOf(details).Add("{Orders.Quantity}");
    printsSumsBy("");
    details.EnableForEachRecord(true);
    const std::string eachRecord = printedPicture(report);
    conditionsOf(details).Add("{Orders.Product}");
    EXPECT_EQ(printedPicture(report), eachRecord);
}

TEST_F(HostCharts, AChartOfGroupsIsTheSameOnceItsGroupsAreBack) {
    report = newReport({"Orders"});
    for (const char* field : {"Product", "CustomerId"})
        report.AddGroup(-1, columnOf(report, field), qvGCAnyValue, qvAscendingOrder);
    const auto chart = sectionOf(report, "GF1").AddGraphObject(qvGroupGraph, 0, 0);
    conditionsOf(chart).Add("{Orders.CustomerId}");
    summariesOf(chart)
        .Add("Sum({Orders.Quantity}, {Orders.CustomerId})")
        .Add("Count({Orders.Id}, {Orders.CustomerId})");
    const std::string shown = printedPicture(report);
    report.SwapGroups(1, 2);
    EXPECT_THAT(namesOf(conditionsOf(chart)), IsEmpty());
    report = reopened(report);
    report.SwapGroups(1, 2);
    EXPECT_EQ(printedPicture(report), shown);
    report.DeleteGroup(2);
    report.AddGroup(-1, columnOf(report, "CustomerId"), qvGCAnyValue, qvAscendingOrder);
    EXPECT_EQ(printedPicture(report), shown);
}

// Each change is made to the chart that the changes before it have left.
TEST_F(HostCharts, EverySettingChangesThePageAndIsSaved) {
    const auto chart = addChart(qvDetailGraph, "{Customers.Region}", "{Customers.Id}");
    const std::vector<std::function<void()>> changesByType[] = {
        {
            [&] { summariesOf(chart).Add("{Customers.Name}"); },
            [&] { chart.SubTitle("Below"); },
            [&] { chart.FootNote("Foot"); },
            [&] { chart.XAxisTitle("Across"); },
            [&] { chart.YAxisTitle("Up"); },
            [&] { chart.GroupLabelFont().Size(12); },
            [&] { chart.ConditionFieldSortOrder(1, qvDescendingOrder); },
            [&] { chart.LegendPosition(qvPlaceBottom); },
            [&] { chart.EnableShowLegend(false); },
            [&] { chart.DataAxisGridline(qvMajorGridlines); },
            [&] { chart.AutoRangeDataAxis(false).MaxDataAxisValue(300); },
            [&] { chart.MinDataAxisValue(-100); },
            [&] { chart.DataAxisNumberFormat(qvTwoDecimal); },
            [&] { chart.DataAxisDivisionMethod(qvManualDivision).DataAxisDivisionNumber(5); },
            [&] { chart.BarSize(qvSmallBarSize); },
            [&] { chart.DataPoint(qvShowValue); },
            [&] { chart.DataValueNumberFormat(qvOneDecimal); },
            [&] { chart.GraphDirection(qvHorizontalGraph); },
            [&] { chart.EnableSummarizeValues(false); },
        },
        {
            [&] { chart.GraphType(qvLineGraphWithMarkers); },
            [&] { chart.MarkerSize(qvLargeMarkers); },
            [&] { chart.MarkerShape(qvTriangleShape); },
            [&] { chart.GraphColor(qvBlackAndWhiteGraph); },
        },
        {
            [&] { chart.GraphType(qvThreeDRegularGraph); },
            [&] { chart.GroupAxisGridline(qvMajorGridlines); },
            [&] { chart.ViewingAngle(qvTopView); },
            [&] { chart.ZAxisTitle("Behind"); },
            [&] {
                summariesOf(chart).Delete(2);
                EXPECT_EQ(summariesOf(chart)[1].as<SummaryFieldDefinition>().SummaryType(), qvSTSum);
            },
        },
        {
            [&] { chart.GraphType(qvRegularPieGraph).EnableShowLegend(true); },
            [&] { chart.PieSize(qvMinimumPieSize); },
            [&] { chart.SliceDetachment(qvLargestSlice); },
            [&] { chart.LegendLayout(qvAmountLayout); },
            [&] { chart.EnableForEachRecord(true); },
        }};
    std::string shown = printedPicture(report);
    for (const auto& changes : changesByType) {
        SCOPED_TRACE(&changes - changesByType);
        for (const auto& change : changes) {
            change();
            const std::string before = std::exchange(shown, printedPicture(report));
            EXPECT_NE(shown, before) << &change - changes.data();
        }
        EXPECT_EQ(printedPicture(reopened(report)), shown);
    }
}

TEST_F(HostCharts, AReportIsPrintedAndSavedAfterWhatItsChartsShowIsGone) {
    report = fullReport();
    const auto crossTab = objectOf<CrossTabObject>(report, "RF", 1);
    const std::function<void()> removals[] = {
        [&] { crossTab.RowGroups().Delete(1); },
        [&] { crossTab.SummaryFields().Delete(1); },
        [&] { sectionOf(report, "RF").DeleteObject(crossTab); },
        [&] { report.DeleteGroup(1); },
        [&] { summariesOf(objectOf<GraphObject>(report, "RH", 1)).Delete(1); },
        [&] { sectionOf(report, "RH").DeleteObject(1); },
    };
    exportTo(report, pdf);
    for (const auto& remove : removals) {
        remove();
        EXPECT_EQ(failureOf([&] { exportTo(report, pdf), reopened(report); }).text, "") << &remove - removals;
    }
}

TEST_F(HostCharts, AFontObjectGoesOnChangingItsChart) {
    const auto chart = addChart(qvDetailGraph, "{Customers.Region}", "{Customers.Id}");
    const auto font = chart.TitleFont();
    chart.LegendFont(font).DataLabelFont(font);
    font.Size(10).Italic(true).Weight(900);
    const auto stored = objectOf<GraphObject>(reopened(report), "RH", 1);
    for (const auto& same : {stored.TitleFont(), stored.LegendFont(), stored.DataLabelFont()}) {
        EXPECT_EQ(same.Size(), 10);
        EXPECT_TRUE(same.Italic());
        EXPECT_TRUE(same.Bold());
    }
    sectionOf(report, "RH").DeleteObject(chart);
    font.Bold(false);
}

}  // namespace
}  // namespace varnock
