#include <gtest/gtest.h>
#include <malloc.h>

#include <set>

#include "charts/adapter/chart_selection.h"
#include "charts/model/chart_style.h"
#include "foundation/drawing/draw_context.h"
#include "support/ink.h"
#include "support/text.h"
#include "totals/chart_values/chart_value_grid.h"

namespace varnock {
namespace {

// A chart of 480 by 300 pixels, which shows the first rows of a small table.
class SalesChart final : public IChartDataProvider {
public:
    static constexpr RECT twips{0, 0, 7200, 4500};
    static constexpr RECT dots{0, 0, 480, 300};

    explicit SalesChart(ChartType type, WORD rows = 4, bool hasEngine = true) : range{0, 0, rows - 1, 3} {
        const char16_t* products[] = {u"Bicycles", u"Helmets", u"Gloves", u"Locks"};
        const char16_t* regions[] = {u"North", u"South", u"East", u"West"};
        const double sales[4][4] = {{42, 31, 56, 24}, {26, 35, 29, 17}, {12, 19, 15, 28}, {7, 11, 23, 9}};
        for (WORD column = 0; column < 4; ++column) grid.setLabel(GridAxis::columns, column, regions[column]);
        for (WORD row = 0; row < rows; ++row) {
            grid.setLabel(GridAxis::rows, row, products[row]);
            for (WORD column = 0; column < 4; ++column) grid.addValue(row, column, 0, sales[row][column]);
        }
        if (hasEngine) adapter.startEngine();
        style.type = type;
        style.createGraphHolder(adapter);
        style.applyTemplate();
        adapter.setDataOrientation(rows == 1);
        style.applyToGraph();
        adapter.attachChart(this);
    }

    BitmapPtr picture() {
        const BitmapPtr paper = whitePaper(dots.right, dots.bottom);
        CZDrawContext context(createBitmapContext(paper));
        adapter.updateGraph();
        adapter.draw(context, twips);
        return paper;
    }
    std::size_t pictureHash() {
        const BitmapPtr paper = picture();
        return std::hash<std::string_view>()(
            {reinterpret_cast<const char*>(paper->row(0)), 4u * dots.right * dots.bottom});
    }
    // Returns the middle of the element in pixels.
    POINT middleOf(chart::Element element) {
        chart::Node node;
        EXPECT_EQ(GetDetNode(adapter.graph().handle(), element.object, element.series, element.group,
                             chart::none, &node),
                  1);
        return {(node.bounds.left + node.bounds.right) / 2 * dots.right / chart::virtualExtent,
                (node.bounds.top + node.bounds.bottom) / 2 * dots.bottom / chart::virtualExtent};
    }

    RDChartStyle* getStyle() override { return &style; }
    DSGridValueBase* getValueGrid() override { return &grid; }
    CString getSubtitle() override { return u"For Europe"; }
    SIZE getObjectSize() override { return {twips.right, twips.bottom}; }
    ChartDataRange getRange() override { return range; }
    bool setRange(const ChartDataRange& shown) override {
        range = shown;
        return true;
    }
    bool isSplitStyle() override { return style.sliceDetachment != SliceDetachment::none; }
    bool checkCell(ChartCell& cell) override { return cell.column >= 0; }

    DSChartInterface adapter;
    RDChartStyle style;
    DSChartValueGrid grid;
    ChartDataRange range;
};

constexpr ChartType plainBars{ChartFamily::bar, 0};
constexpr ChartType plainPie{ChartFamily::pie, 30};

TEST(ChartAdapter, EveryTypeReadsBackSurvivesItsFileAndLooksLikeNoOther) {
    constexpr LONG subtypesOfFamily[] = {6, 6, 4, 4, 3, 4, 3, 1, 2, 1, 2, 6, 1, 1};
    std::set<std::size_t> pictures;
    for (LONG family = 0; LONG count : subtypesOfFamily) {
        for (LONG subtype = 10 * family; subtype < 10 * family + count; ++subtype) {
            SCOPED_TRACE(subtype);
            const ChartType type{static_cast<ChartFamily>(family), subtype};
            SalesChart sales(type);
            EXPECT_EQ(sales.adapter.getChartType(), type);
            EXPECT_GT(inkBox(*sales.picture()).height(), 150);
            const std::size_t hash = sales.pictureHash();
            EXPECT_TRUE(pictures.insert(hash).second);

            std::string file;
            ASSERT_EQ(sales.adapter.saveGraphToMemory(file), errors::none);
            sales.adapter.allocateGraph();
            ASSERT_EQ(sales.adapter.loadGraphFromMemory(file), errors::none);
            EXPECT_EQ(sales.adapter.getChartType(), type);
            EXPECT_EQ(sales.pictureHash(), hash);
            EXPECT_FALSE(sales.adapter.setChartType({type.family, 10 * family + count}));
        }
        ++family;
    }
}

TEST(ChartAdapter, SettingsComeBackFromTheGraph) {
    const ChartAxisSettings manual{
        ChartGridlines::both, false, -5, 80, ChartNumberFormat::currencyThousands, true, 1, 5};
    const std::pair<ChartType, std::function<void(RDChartStyle&)>> cases[] = {
        {plainBars,
         [&](RDChartStyle& style) {
             style.isVertical = false;
             style.setBarSize(1);
             style.legendPosition = ChartLegendPosition::bottom;
             style.dataPoint = ChartDataPoint::label;
             style.dataAxis = manual;
             style.data2Axis.gridlines = ChartGridlines::minor;
         }},
        {plainPie,
         [](RDChartStyle& style) {
             style.pieSize = 48;
             style.legendLayout = PieLegendLayout::both;
             style.dataPoint = ChartDataPoint::value;
             style.dataValueNumberFormat = ChartNumberFormat::percentOneDecimal;
         }},
        {{ChartFamily::riser3D, 51}, [&](RDChartStyle& style) {
             style.showsLegend = false;
             style.viewingAngle = 7;
             style.dataAxis = manual;
             style.data2Axis = {.divisionMethod = 1, .divisionNumber = 5};
             style.seriesAxis.gridlines = ChartGridlines::both;
         }}};
    for (const auto& [type, change] : cases) {
        SCOPED_TRACE(type.subtype);
        SalesChart sales(type);
        RDChartStyle& style = sales.style;
        // Replaces the style's fonts by those that the graph returns. The graph knows only two weights and no
        // character set 0, so the comparison below would fail with other fonts.
        sales.adapter.readFonts(style);
        RDChartStyle found;
        sales.adapter.readFonts(found);

        change(style);
        style.title(ChartTitle::title).text = u"Sales";
        style.font(ChartFont::groupLabel).lfHeight = -15;
        style.font(ChartFont::groupLabel).lfUnderline = 1;
        style.font(ChartFont::title).setFaceName(u"Courier New");
        style.setMarkerSize(4);
        style.markerShape = ChartMarkerShape::diamond;
        style.applyToGraph();
        sales.adapter.setMarkerSize(style.markerSizeEngine());
        sales.adapter.setMarkerShape(style.markerShape);
        sales.adapter.applyTitlesFromStyle(style);

        sales.adapter.readStyle(found);
        EXPECT_EQ(found.type, type);
        EXPECT_TRUE(static_cast<ChartCommonSettings&>(found) == static_cast<ChartCommonSettings&>(style));
        EXPECT_TRUE(static_cast<ChartTypeSettings&>(found) == static_cast<ChartTypeSettings&>(style));
        EXPECT_EQ(found.title(ChartTitle::title).text, u"Sales");
        EXPECT_FALSE(found.title(ChartTitle::title).isByDefault);
        EXPECT_TRUE(found.title(ChartTitle::footnote).isByDefault);

        RDChartStyle ofOtherType;
        ofOtherType.copySettingsFrom(style);
        EXPECT_EQ(ofOtherType.markerSize(), 4);
        EXPECT_TRUE(static_cast<ChartTypeSettings&>(ofOtherType) == ChartTypeSettings());
    }
}

// The axis of a schedule (a Gantt chart) shows days, so it must not keep the number format for thousands.
TEST(ChartAdapter, AnAxisWithAnAutomaticRangeGetsItsOwnFormatBack) {
    for (const ChartType type :
         {plainBars, ChartType{ChartFamily::riser3D, 51}, ChartType{ChartFamily::gantt, 130}}) {
        SCOPED_TRACE(type.subtype);
        SalesChart sales(type);
        const std::size_t before = sales.pictureHash();
        const ChartAxisSettings found = sales.style.dataAxis;
        sales.style.dataAxis = sales.style.data2Axis = {
            .autoRange = false, .minimum = 10, .maximum = 2000, .numberFormat = ChartNumberFormat::thousands};
        sales.style.applyToGraph();
        EXPECT_NE(sales.pictureHash(), before);
        sales.style.dataAxis.autoRange = sales.style.data2Axis.autoRange = true;
        sales.style.dataAxis.gridlines = found.gridlines;
        sales.style.applyToGraph();
        EXPECT_EQ(sales.pictureHash(), before);
    }
}

TEST(ChartAdapter, TheLegendOfAPieShowsItsAmountsInTheirFormatWhateverItsSlicesShow) {
    for (const auto shown : {ChartDataPoint::none, ChartDataPoint::label, ChartDataPoint::value}) {
        SalesChart sales(plainPie);
        sales.style.legendLayout = PieLegendLayout::amount;
        sales.style.dataPoint = shown;
        sales.style.applyToGraph();
        const std::size_t before = sales.pictureHash();
        sales.style.dataValueNumberFormat = ChartNumberFormat::currencyTwoDecimals;
        sales.style.applyToGraph();
        EXPECT_NE(sales.pictureHash(), before) << int(shown);
    }
}

TEST(ChartAdapter, HitsAndToolTipsNameTheCellAlsoInAPartOfTheGridAndZoomed) {
    SalesChart sales(plainBars);
    sales.range = {1, 1, 3, 3};
    sales.picture();
    const POINT bar = sales.middleOf({chart::object::riser, 1, 2});
    CZDrawContext zoomed(createScreenContext(), 3, 1);
    EXPECT_EQ(sales.adapter.hitTest(zoomed, {bar.x * 15, bar.y * 15}, SalesChart::twips), (ChartCell{2, 3}));
    EXPECT_EQ(sales.adapter.hitTest(zoomed, {10, 10}, SalesChart::twips), std::nullopt);

    CString text;
    EXPECT_TRUE(sales.adapter.getTooltip(*zoomed.device(), SalesChart::dots, bar, text));
    EXPECT_EQ(text, u"West: Gloves : 28");
    EXPECT_FALSE(sales.adapter.getTooltip(*zoomed.device(), SalesChart::dots, {1, 1}, text));
    EXPECT_EQ(text, u"Chart");
    EXPECT_EQ(sales.adapter.getLabelText({chart::object::groupLabel, chart::none, 0}), CString(u"South"));

    // Draws the chart shifted to the left by one column. This doesn't change the range for later drawings.
    const BitmapPtr shifted = whitePaper(SalesChart::dots.right, SalesChart::dots.bottom);
    sales.adapter.drawShiftedGroups(*createBitmapContext(shifted), SalesChart::dots, -1);
    EXPECT_EQ(sales.range, (ChartDataRange{1, 1, 3, 3}));
    const POINT drawn = sales.middleOf({chart::object::riser, 1, 2});
    sales.range = {1, 0, 3, 2};
    sales.picture();
    EXPECT_NE(drawn, bar);
    EXPECT_EQ(drawn, sales.middleOf({chart::object::riser, 1, 2}));
}

TEST(ChartAdapter, ElementsAreSelectedMovedSizedAndRemoved) {
    SalesChart sales(plainBars);
    sales.style.title(ChartTitle::title).text = u"Sales";
    DSChartInterface& adapter = sales.adapter;
    ChartSelection selection(adapter);
    const BitmapPtr paper = sales.picture();
    const DeviceContextPtr screen = createBitmapContext(paper);
    const BitmapPtr clean = sales.picture();
    const auto isClean = [&] {
        const auto colour = [](DWORD dot) { return dot & 0xFFFFFF; };
        const std::size_t dots = SalesChart::dots.right * SalesChart::dots.bottom;
        return std::ranges::equal(std::span(paper->row(0), dots), std::span(clean->row(0), dots), {}, colour,
                                  colour);
    };
    const auto selectOnly = [&](chart::Element element) {
        selection.clear();
        return selection.add(element);
    };
    const auto drag = [&](POINT from, std::initializer_list<POINT> steps) {
        EXPECT_TRUE(selection.beginDrag(from));
        for (const POINT step : steps) selection.dragTo(*screen, {from.x + step.x, from.y + step.y});
        const bool hasMoved = selection.endDragFeedback(*screen);
        selection.finishDrag();
        sales.picture();
        return hasMoved;
    };

    EXPECT_FALSE(selectOnly({chart::object::slice, 0, 0}));
    EXPECT_TRUE(selectOnly({chart::object::riser, 0, 0}));
    EXPECT_FALSE(selection.beginDrag(sales.middleOf({chart::object::riser, 0, 0})));
    EXPECT_FALSE(selection.removedFromCopy());

    // The second step would move the text out of the chart on the left, so the text only moves vertically.
    for (const chart::Element text :
         {chart::Element{chart::object::title}, {chart::object::groupLabel, chart::none, 2}}) {
        ASSERT_TRUE(selectOnly(text));
        const POINT start = sales.middleOf(text);
        const LONG down = text.object == chart::object::title ? 1 : -1;
        EXPECT_EQ(selection.cursorAt(start), ChartCursor::move);
        EXPECT_EQ(selection.cursorAt({1, 150}), ChartCursor::none);
        EXPECT_FALSE(drag(start, {{3, -3}}));
        EXPECT_TRUE(drag(start, {{-50, 20 * down}, {-900, 60 * down}}));
        EXPECT_NEAR(sales.middleOf(text).x, start.x - 50, 2);
        EXPECT_NEAR(sales.middleOf(text).y, start.y + 60 * down, 2);
    }
    selection.draw(*screen);
    EXPECT_FALSE(isClean());
    selection.draw(*screen);
    EXPECT_TRUE(isClean());

    ASSERT_TRUE(selectOnly({chart::object::frame}));
    const POINT middle = sales.middleOf({chart::object::frame});
    POINT edge = middle;
    while (edge.x < SalesChart::dots.right && selection.cursorAt(edge) != ChartCursor::sizeAcross) ++edge.x;
    EXPECT_EQ(selection.elementAt(edge), chart::Element{chart::object::frame});
    EXPECT_TRUE(drag(edge, {{-100, 30}}));
    EXPECT_NEAR(sales.middleOf({chart::object::frame}).x, middle.x - 50, 2);
    adapter.placeDefaultElements(*screen, SalesChart::dots);
    sales.picture();
    EXPECT_EQ(sales.middleOf({chart::object::frame}), middle);

    ASSERT_TRUE(selectOnly({chart::object::title}));
    adapter.setGraph(*selection.removedFromCopy());
    adapter.dryRun(*screen, SalesChart::dots, true);
    EXPECT_FALSE(selectOnly({chart::object::title}));
}

TEST(ChartAdapter, ARectangleChoosesThePartOfTheDataThatItTouches) {
    SalesChart sales(plainBars);
    sales.picture();
    const POINT from = sales.middleOf({chart::object::riser, 3, 1});
    const POINT to = sales.middleOf({chart::object::riser, 3, 2});
    ChartSelection selection(sales.adapter);
    EXPECT_EQ(selection.rangeOfRectangle({from.x, from.y, to.x, from.y + 1}), (ChartDataRange{0, 1, 3, 2}));
    EXPECT_EQ(selection.rangeOfRectangle(SalesChart::dots), std::nullopt);
    EXPECT_EQ(selection.rangeOfRectangle({0, 0, 2, 2}), std::nullopt);
}

TEST(ChartAdapter, AnalysisLinesComeBackForTheirSeries) {
    SalesChart sales(plainBars);
    const chart::Element second{chart::object::riser, 1};
    const ChartAnalysisLine fourth{.kind = 4, .a = 7, .d2 = 0, .d3 = 9};
    const ChartAnalysisLine twelfth{.kind = 12, .c = 40, .d0 = 1, .d1 = 2, .d2 = 0};
    sales.adapter.setAnalysisLines(second, {{.kind = 1}});
    sales.adapter.setAnalysisLines(second, {{.kind = 9}, twelfth, fourth});
    EXPECT_EQ(sales.adapter.getAnalysisLines(second), (std::vector{fourth, twelfth}));
    EXPECT_TRUE(sales.adapter.getAnalysisLines({chart::object::riser, 0}).empty());
}

TEST(ChartAdapter, TheRightSliceIsDetachedWhetherSlicesAreColumnsOrRows) {
    struct Case {
        WORD rows;
        SliceDetachment which;
        short slice;
    };
    for (const auto [rows, which, slice] :
         {Case{1, SliceDetachment::largest, 2}, Case{1, SliceDetachment::smallest, 3},
          Case{3, SliceDetachment::largest, 0}, Case{3, SliceDetachment::smallest, 2}}) {
        SalesChart sales(plainPie, rows);
        if (rows > 1) sales.range.lastColumn = 0;
        for (const SliceDetachment now : {which, SliceDetachment::none}) {
            sales.style.sliceDetachment = now;
            sales.adapter.updateGraph();
            for (short n = 0; n < 4; ++n) {
                EXPECT_EQ(sales.adapter.graph()
                              .get(chart::attribute::sliceDetachment, {chart::object::slice, n})
                              .value,
                          now == which && n == slice ? 50 : 0);
            }
        }
    }
}

TEST(ChartAdapter, AChartOfManyGroupsAndSeriesUsesMemoryOnlyForItsValues) {
    constexpr WORD lines = 10'000;
    const auto allocated = [] { return ::mallinfo2().uordblks + ::mallinfo2().hblkhd; };
    SalesChart chart(plainBars);
    const std::size_t before = allocated();
    for (WORD i = 0; i < lines; ++i) chart.grid.addValue(i, i, 0, i);
    chart.range = {0, 0, lines - 1, lines - 1};
    EXPECT_TRUE(chart.adapter.updateGraph());
    EXPECT_EQ(chart.adapter.getGroupCount(), lines);
    EXPECT_LT(allocated() - before, 50u << 20);
}

TEST(ChartAdapter, AHighlightedGroupGetsItsOwnColourBack) {
    SalesChart sales(plainBars, 1);
    sales.adapter.readSeriesColours(sales.style);
    sales.grid.setHighlightColour(GridAxis::columns, 1, rgb(255, 0, 0));
    const BitmapPtr highlighted = sales.picture();
    const POINT bar = sales.middleOf({chart::object::riser, 0, 1});
    EXPECT_EQ(highlighted->pixel(bar.x, bar.y), rgb(255, 0, 0));
    sales.grid.clearHighlightColours();
    EXPECT_EQ(sales.picture()->pixel(bar.x, bar.y), sales.style.seriesColours[1]);
}

TEST(ChartAdapter, WithoutEngineOrChartNothingHappens) {
    SalesChart sales(plainBars, 4, false);
    EXPECT_FALSE(sales.adapter.updateGraph());
    EXPECT_EQ(inkBox(*sales.picture()), RECT());
    EXPECT_FALSE(sales.adapter.drawToMetafile(*createScreenContext(), SalesChart::dots));

    DSChartInterface adapter;
    adapter.startEngine();
    {
        SalesChart gone(plainBars);
        adapter.prepareChart(gone, {7200, 4500}, 0xFFFF);
        EXPECT_EQ(adapter.getGroupCount(), 4);
    }
    EXPECT_FALSE(adapter.updateGraph());
    EXPECT_TRUE(adapter.drawToMetafile(*createScreenContext(), SalesChart::dots));
}

TEST(ChartTypes, NeedTheRightNumberOfGroupsAndTotals) {
    struct Case {
        ChartType type;
        LONG conditions, summaries;
        bool suits;
    };
    const Case cases[] = {{plainBars, 2, 2, false},
                          {plainBars, 2, 1, true},
                          {plainPie, 1, 2, false},
                          {{ChartFamily::doughnut, 41}, 1, 1, false},
                          {{ChartFamily::stock, 101}, 1, 4, true}};
    for (const Case& c : cases)
        EXPECT_EQ(c.type.suitsData(c.conditions, c.summaries), c.suits) << c.type.subtype;
}

}  // namespace
}  // namespace varnock
