// Charts, as a host makes them and as they are printed.
#include "platform/com/safe_array.h"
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
    Ref<IGraphObject> addChart(QVGraphDataType type, const char* condition, const char* summary) const {
        const auto made = sectionOf(report, "RH").call(&ISection::AddGraphObject, type, 0, 0);
        conditionsOf(made).call(&IFieldDefinitions::Add, condition);
        summariesOf(made).call(&IObjectSummaryFieldDefinitions::Add, summary);
        return made.call(&IGraphObject::put_Width, 11000).call(&IGraphObject::put_Height, 6000);
    }
    static Ref<IFieldDefinitions> conditionsOf(Ref<IGraphObject> chart) {
        return chart.call(&IGraphObject::get_ConditionFields);
    }
    static Ref<IObjectSummaryFieldDefinitions> summariesOf(Ref<IGraphObject> chart) {
        return chart.call(&IGraphObject::get_SummaryFields);
    }
    static std::vector<std::string> namesOf(Ref<IFieldDefinitions> fields) {
        std::vector<std::string> names;
        for (LONG i = 1; i <= fields.call(&IFieldDefinitions::get_Count); ++i)
            names.push_back(fields.call(&IFieldDefinitions::get_Item, i).call(&IFieldDefinition::get_Name));
        return names;
    }
    std::string printedText(Ref<IReport> what) const {
        exportTo(what, pdf);
        return textOfPdf(pdf, "-raw");
    }
    // As many dots as show a marker or a gridline.
    std::string printedPicture(Ref<IReport> what) const {
        exportTo(what, pdf);
        return askReader("pdftoppm -r 40 -l 1 " + pdf + " | cksum").text;
    }

    Ref<IReport> report = newReport({"Customers"});
};

TEST_F(HostCharts, RefuseWithTheReason) {
    report.call(&IReport::AddGroup, 0, columnOf(report, "Region"), qvGCAnyValue, qvAscendingOrder);
    const auto details = addChart(qvDetailGraph, "{Customers.Region}", "{Customers.Id}");
    const auto groups =
        addChart(qvGroupGraph, "{Customers.Region}", "Count({Customers.Id}, {Customers.Region})");
    const auto header = sectionOf(report, "RH");
    const struct {
        std::function<void()> call;
        HRESULT result;
    } cases[] = {
        {[&] { sectionOf(report, "PH").call(&ISection::AddGraphObject, qvGroupGraph, 0, 0); }, E_INVALIDARG},
        {[&] { header.call(&ISection::AddGraphObject, qvCrossTabGraph, 0, 0, details); }, E_INVALIDARG},
        {[&] { details.call(&IGraphObject::put_GraphType, qvUnknownGraph); }, E_NOTIMPL},
        {[&] { details.call(&IGraphObject::put_GraphType, qvXyScatterGraph); }, resultOfError(31423)},
        {[&] { details.call(&IGraphObject::put_DataAxisDivisionNumber, 101); }, E_INVALIDARG},
        {[&] { details.call(&IGraphObject::put_DataValueNumberFormat, qvCustomNumberFormat); }, E_INVALIDARG},
        {[&] { details.call(&IGraphObject::get_ConditionFormula, "CanGrow"); }, E_INVALIDARG},
        {[&] { details.call(&IGraphObject::get_ConditionFieldSortOrder, 2); }, resultOfError(30473)},
        {[&] { details.call(&IGraphObject::put_ConditionFieldSortOrder, 1, 4); }, E_INVALIDARG},
        {[&] { details.call(&IGraphObject::get_SpecifiedGroups, 1); }, resultOfError(31441)},
        {[&] { conditionsOf(details).call(&IFieldDefinitions::Delete, "{customers.region}"); }, E_INVALIDARG},
        {[&] { groups.call(&IGraphObject::get_EnableForEachRecord); }, E_INVALIDARG},
        {[&] { conditionsOf(groups).call(&IFieldDefinitions::Add, "{Customers.Region}"); },
         resultOfError(30411)},
        {[&] { summariesOf(groups).call(&IObjectSummaryFieldDefinitions::Add, "{Customers.Id}"); },
         resultOfError(30411)},
    };
    for (const auto& one : cases) EXPECT_EQ(failureOf(one.call).result, one.result) << &one - cases;
}

TEST_F(HostCharts, HostsNumberSomeTypesAndPlacesInTheirOwnWay) {
    const auto chart = addChart(qvDetailGraph, "{Customers.Region}", "{Customers.Id}");
    summariesOf(chart).call(&IObjectSummaryFieldDefinitions::Add, "{Customers.Name}");
    for (const auto& [put, read] : {std::pair{20, 21}, {22, 22}, {23, 24}, {25, 25}, {72, 70}, {101, 100}})
        EXPECT_EQ(chart.call(&IGraphObject::put_GraphType, put).call(&IGraphObject::get_GraphType), read);
    for (const auto& [put, read] : {std::pair{5, 5}, {1, 6}, {7, 6}, {0, 4}}) {
        chart.call(&IGraphObject::put_LegendPosition, put);
        EXPECT_EQ(chart.call(&IGraphObject::get_LegendPosition), read);
    }
}

TEST_F(HostCharts, AChartOfACrossTabTakesItsOutermostGroups) {
    const auto crossTab = sectionOf(report, "RF").call(&ISection::AddCrossTabObject, 0, 0);
    for (const char* field : {"{Customers.Region}", "{Customers.Name}"})
        crossTab.call(&ICrossTabObject::get_RowGroups).call(&ICrossTabGroups::Add, field);
    crossTab.call(&ICrossTabObject::get_ColumnGroups).call(&ICrossTabGroups::Add, "{Customers.Id}");
    const auto fields = conditionsOf(
        sectionOf(report, "RH").call(&ISection::AddGraphObject, qvCrossTabGraph, 0, 0, crossTab));
    EXPECT_EQ(fields->Add(Variant(u"{Customers.Name}")), resultOfError(30450));
    fields.call(&IFieldDefinitions::Add, "{Customers.Region}")
        .call(&IFieldDefinitions::Add, "{Customers.Name}");
    EXPECT_EQ(fields->Delete(Variant(1)), resultOfError(30450));

    fields.call(&IFieldDefinitions::Delete, 2).call(&IFieldDefinitions::Add, "{Customers.Id}");
    EXPECT_THAT(namesOf(fields), ElementsAre("{Customers.Region}", "{Customers.Id}"));
    fields.call(&IFieldDefinitions::Delete, "{Customers.Region}");
    EXPECT_THAT(namesOf(conditionsOf(objectOf<IGraphObject>(reopened(report), "RH", 1))),
                ElementsAre("{Customers.Id}"));
    EXPECT_THAT(namesOf(fields.call(&IFieldDefinitions::Delete, 1)), IsEmpty());
}

TEST_F(HostCharts, AChartOfDetailsFollowsItsFieldsAndTitles) {
    const auto chart = addChart(qvDetailGraph, "{Customers.Region}", "{Customers.Name}");
    EXPECT_THAT(printedText(report), AllOf(HasSubstr("Count of Name / Region"), HasSubstr("Europe")));

    const auto bounds = std::to_array<SAFEARRAYBOUND>({{2, 0}, {1, 0}});
    Variant groups;
    groups.vt = VT_ARRAY | VT_BSTR;
    groups.array = safeArrayCreate(VT_BSTR, bounds);
    static_cast<BSTR*>(groups.array->data)[0] = Bstr(u"Near").detach();
    static_cast<BSTR*>(groups.array->data)[1] = Bstr(u"{Customers.Region} = 'Europe'").detach();
    chart.call(&IGraphObject::put_ConditionFieldSortOrder, 1, qvSpecifiedOrder)
        .call(&IGraphObject::put_SpecifiedGroups, 1, groups)
        .call(&IGraphObject::put_Title, "Where they live");
    for (const auto& same : {report, reopened(report)}) {
        EXPECT_THAT(printedText(same), AllOf(HasSubstr("Where they live"), HasSubstr("Near"),
                                             HasSubstr("Others"), Not(HasSubstr("Europe"))));
    }
    chart.call(&IGraphObject::put_IsTitleByDefault, true);
    EXPECT_EQ(chart.call(&IGraphObject::get_Title), "Count of Name / Region");
}

TEST_F(HostCharts, AChartOfGroupsShowsTheReportsTotals) {
    report = newReport({"Orders"});
    report.call(&IReport::AddGroup, 0, columnOf(report, "Product"), qvGCAnyValue, qvAscendingOrder);
    addChart(qvGroupGraph, "{Orders.Product}", "Sum({Orders.Quantity}, {Orders.Product})")
        .call(&IGraphObject::put_DataPoint, qvShowValue);
    const std::string printed = printedText(reopened(report));
    for (const std::string& sum : sqlRows("SELECT sum(Quantity) FROM Orders GROUP BY Product"))
        EXPECT_THAT(printed, HasSubstr(sum));
}

// Each row stands on those before it.
TEST_F(HostCharts, EverySettingIsSeenOnThePageAlsoFromTheFile) {
    using Chart = IGraphObject;
    const auto chart = addChart(qvDetailGraph, "{Customers.Region}", "{Customers.Id}");
    const std::vector<std::function<void()>> changesByType[] = {
        {
            [&] { summariesOf(chart).call(&IObjectSummaryFieldDefinitions::Add, "{Customers.Name}"); },
            [&] { chart.call(&Chart::put_SubTitle, "Below"); },
            [&] { chart.call(&Chart::put_FootNote, "Foot"); },
            [&] { chart.call(&Chart::put_XAxisTitle, "Across"); },
            [&] { chart.call(&Chart::put_YAxisTitle, "Up"); },
            [&] { chart.call(&Chart::get_GroupLabelFont).call(&IFontDisp::put_Size, 12); },
            [&] { chart.call(&Chart::put_ConditionFieldSortOrder, 1, qvDescendingOrder); },
            [&] { chart.call(&Chart::put_LegendPosition, qvPlaceBottom); },
            [&] { chart.call(&Chart::put_EnableShowLegend, false); },
            [&] { chart.call(&Chart::put_DataAxisGridline, qvMajorGridlines); },
            [&] { chart.call(&Chart::put_AutoRangeDataAxis, false).call(&Chart::put_MaxDataAxisValue, 300); },
            [&] { chart.call(&Chart::put_MinDataAxisValue, -100); },
            [&] { chart.call(&Chart::put_DataAxisNumberFormat, qvTwoDecimal); },
            [&] {
                chart.call(&Chart::put_DataAxisDivisionMethod, qvManualDivision)
                    .call(&Chart::put_DataAxisDivisionNumber, 5);
            },
            [&] { chart.call(&Chart::put_BarSize, qvSmallBarSize); },
            [&] { chart.call(&Chart::put_DataPoint, qvShowValue); },
            [&] { chart.call(&Chart::put_DataValueNumberFormat, qvOneDecimal); },
            [&] { chart.call(&Chart::put_GraphDirection, qvHorizontalGraph); },
            [&] { chart.call(&Chart::put_EnableSummarizeValues, false); },
        },
        {
            [&] { chart.call(&Chart::put_GraphType, qvLineGraphWithMarkers); },
            [&] { chart.call(&Chart::put_MarkerSize, qvLargeMarkers); },
            [&] { chart.call(&Chart::put_MarkerShape, qvTriangleShape); },
            [&] { chart.call(&Chart::put_GraphColor, qvBlackAndWhiteGraph); },
        },
        {
            [&] { chart.call(&Chart::put_GraphType, qvThreeDRegularGraph); },
            [&] { chart.call(&Chart::put_GroupAxisGridline, qvMajorGridlines); },
            [&] { chart.call(&Chart::put_ViewingAngle, qvTopView); },
            [&] { chart.call(&Chart::put_ZAxisTitle, "Behind"); },
            [&] { summariesOf(chart).call(&IObjectSummaryFieldDefinitions::Delete, 2); },
        },
        {
            [&] {
                chart.call(&Chart::put_GraphType, qvRegularPieGraph).call(&Chart::put_EnableShowLegend, true);
            },
            [&] { chart.call(&Chart::put_PieSize, qvMinimumPieSize); },
            [&] { chart.call(&Chart::put_SliceDetachment, qvLargestSlice); },
            [&] { chart.call(&Chart::put_LegendLayout, qvAmountLayout); },
            [&] { chart.call(&Chart::put_EnableForEachRecord, true); },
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
    const auto crossTab = objectOf<ICrossTabObject>(report, "RF", 1);
    const std::function<void()> removals[] = {
        [&] { crossTab.call(&ICrossTabObject::get_RowGroups).call(&ICrossTabGroups::Delete, 1); },
        [&] {
            crossTab.call(&ICrossTabObject::get_SummaryFields)
                .call(&IObjectSummaryFieldDefinitions::Delete, 1);
        },
        [&] { sectionOf(report, "RF").call(&ISection::DeleteObject, crossTab); },
        [&] { report.call(&IReport::DeleteGroup, 1); },
        [&] {
            summariesOf(objectOf<IGraphObject>(report, "RH", 1))
                .call(&IObjectSummaryFieldDefinitions::Delete, 1);
        },
        [&] { sectionOf(report, "RH").call(&ISection::DeleteObject, 1); },
    };
    exportTo(report, pdf);
    for (const auto& remove : removals) {
        remove();
        EXPECT_EQ(failureOf([&] { exportTo(report, pdf), reopened(report); }).text, "") << &remove - removals;
    }
}

TEST_F(HostCharts, AFontObjectGoesOnChangingItsChart) {
    const auto chart = addChart(qvDetailGraph, "{Customers.Region}", "{Customers.Id}");
    const auto font = chart.call(&IGraphObject::get_TitleFont);
    chart.call(&IGraphObject::putref_LegendFont, font);
    font.call(&IFontDisp::put_Size, 18).call(&IFontDisp::put_Italic, true);
    const auto stored = objectOf<IGraphObject>(reopened(report), "RH", 1);
    for (const auto& same :
         {stored.call(&IGraphObject::get_TitleFont), stored.call(&IGraphObject::get_LegendFont)}) {
        EXPECT_EQ(same.call(&IFontDisp::get_Size).int64, 180000);
        EXPECT_TRUE(same.call(&IFontDisp::get_Italic));
    }
    sectionOf(report, "RH").call(&ISection::DeleteObject, chart);
    font.call(&IFontDisp::put_Bold, false);
}

}  // namespace
}  // namespace varnock
