#include <cmath>
#include <set>

#include "charts/engine_graph.h"
#include "foundation/errors/error_chain.h"
#include "support/without_descriptors.h"

namespace varnock::chart {
namespace {

constexpr EngineType drawnTypes[] = {{2, 8},  {2, 4},  {2, 12}, {3, 0},  {3, 4},  {3, 12}, {1, 4},
                                     {1, 12}, {4, 0},  {4, 1},  {4, 2},  {4, 3},  {4, 4},  {4, 5},
                                     {0, 0},  {0, 5},  {0, 4},  {0, 2},  {0, 15}, {0, 14}, {0, 13},
                                     {5, 3},  {5, 17}, {5, 5},  {5, 12}, {5, 13}, {5, 31}, {5, 19}};

const Table plainSales = {{4200, 3100, 5600, 2400, 3900, 1800},
                          {2600, 3500, 2900, 1700, 2100, 900},
                          {1200, 1900, 1500, 2800, 800, 1400},
                          {700, 1100, 2300, 900, 1600, 500}};

Table manyGroups() {
    Table table(2);
    for (int g = 0; g < 200; ++g) {
        table[0].push_back(500 + 400 * std::sin(g / 15.0));
        table[1].push_back(100 + g * 37 % 90);
    }
    return table;
}

// Set CHART_SHEETS to a folder to look at the charts: the test saves its sheets there.
TEST(ChartEngine, EveryTypeDrawsEveryKindOfDataInsideItsRectangle) {
    struct Sheet {
        const char* name;
        Table table;
        bool isAwkward = false;  // has long names, depth, labels, and the legend below
        TextView look = u"DefaultChart";
        bool isExtreme = false;  // has values whose labels fit nowhere
    };
    const Sheet sheets[] = {
        {"plain", plainSales},
        {"awkward",
         {{4.2, -3.1, {}, 2.4, 3.9, 1}, {2.6, 3.5, 2.9, -1.7, 0, 2}, {1.2, 1.9, 1.5, {}, 0.8, 3}},
         true,
         u"DefaultPieChart"},
        {"one", {{1234567}}},
        {"many", manyGroups()},
        {"grey", plainSales, false, u"BlackAndWhiteBarChart"},
        {"extreme",
         {{1e290, -1e290, 1e-300, 0, 1e308}, {{}, {}, 5e-324, 0, NAN}},
         false,
         u"DefaultChart",
         true}};
    for (const Sheet& sheet : sheets) {
        constexpr LONG width = 640, height = 400, margin = 4;
        const BitmapPtr paper = whitePaper(4 * width, 7 * height);
        for (LONG n = 0; EngineType type : drawnTypes) {
            EngineGraph chart(type, sheet.look);
            chart.fill(sheet.table, sheet.isAwkward);
            chart.set(attribute::chartSize, {5760, 3600});
            chart.set(attribute::extraValuesOfPoint, 3);
            chart.set(attribute::showsLegend, type.major != 0);
            chart.set(attribute::dataAxisTicks, {.majorGrid = !sheet.isAwkward});
            SetGraphTitle(chart.graph, u"Sales by region");
            SetGraphGroupsTitle(chart.graph, u"Region");
            SetGraphY1AxisTitle(chart.graph, u"Sum of Amount");
            if (sheet.isAwkward) {
                chart.set(attribute::hasDepth, 1);
                chart.set(attribute::isUpright, type.minor != 4);
                chart.set(attribute::legendPosition, 3);
                chart.set(attribute::valueLabelMode, showsValue);
                chart.set(attribute::showsValueLabels, {allSeries, 1});
                chart.set(attribute::sliceLabelMode, {allSeries, showsValue});
                chart.set(attribute::sliceDetachment, {1, 50});
            }
            const LONG left = n % 4 * width, top = n / 4 * height;
            chart.drawOn(paper, {left + margin, top + margin, left + width - margin, top + height - margin});
            ++n;
            if (sheet.isExtreme) continue;
            // Elements outside the chart would be clipped in the picture. Counts the elements of the layout
            // instead, which must all be inside.
            constexpr LONG far = 1'000'000'000;
            constexpr RECT whole{0, 0, virtualExtent, virtualExtent}, everywhere{-far, -far, far, far};
            Selection* list = Select_AllocList();
            const short inside = SelectDetNodesInRect(chart.graph, 1, list, &whole, 0, 0);
            EXPECT_EQ(inside, SelectDetNodesInRect(chart.graph, 1, list, &everywhere, 0, 0))
                << sheet.name << ' ' << type.major << ", " << type.minor;
            Select_FreeList(list);
        }
        for (LONG y = 0; y < paper->height(); ++y) {
            for (LONG x = 0; x < paper->width(); x += width)
                ASSERT_EQ(paper->pixel(x, y), white) << sheet.name;
        }
        if (const char* folder = std::getenv("CHART_SHEETS"))
            paper->writePng((std::string(folder) + "/" + sheet.name + ".png").c_str());
    }
}

TEST(ChartEngine, NoTwoTypesLookAlikeAndEachShowsItsData) {
    std::set<std::size_t> pictures;
    for (EngineType type : drawnTypes) {
        EngineGraph chart(type);
        chart.set(attribute::showsLegend, 0);
        chart.fill(plainSales);
        EXPECT_TRUE(pictures.insert(chart.pictureHash()).second) << type.major << ", " << type.minor;
        SetGraphRowColData(chart.graph, 0, 0, 3300);
        EXPECT_TRUE(pictures.insert(chart.pictureHash()).second) << type.major << ", " << type.minor;
    }
}

TEST(ChartEngine, ValuesBetweenMissingOnesAreDrawn) {
    for (EngineType type : {EngineType{3, 0}, {1, 4}, {5, 12}, {0, 15}, {0, 14}, {0, 13}}) {
        for (std::size_t groups : {5, 61}) {
            Table table(2, Table::value_type(groups));
            for (std::size_t group = 0; group < groups; ++group) table[group % 2][group] = 10;
            const auto pictureWith = [&](double value) {
                table[1][3] = value;
                EngineGraph chart(type);
                chart.fill(table);
                return chart.pictureHash();
            };
            EXPECT_NE(pictureWith(4), pictureWith(8))
                << "a value can't be seen in type " << type.major << ", " << type.minor << " of " << groups;
        }
    }
}

TEST(ChartEngine, BarsAreAsLongAsTheirValuesAndAreHitThere) {
    for (const auto& [isUpright, sign] : {std::pair<short, double>{1, 1}, {0, 1}, {1, -1}}) {
        EngineGraph chart({2, 8});
        chart.set(attribute::isUpright, isUpright);
        chart.fill({{300 * sign, 100 * sign, -200}});
        chart.picture();
        double lengths[3];
        for (short group = 0; group < 3; ++group) {
            const RECT bar = chart.boundsOf({object::riser, 0, group});
            lengths[group] = isUpright ? bar.height() : bar.width();
            const POINT middle{(bar.left + bar.right) / 2, (bar.top + bar.bottom) / 2};
            Node node;
            ASSERT_EQ(FindDetNode(chart.graph, &middle, &node), 1);
            EXPECT_EQ(node.element, (Element{object::riser, 0, group}));
        }
        EXPECT_NEAR(lengths[0] / lengths[1], 3, 0.01);
        EXPECT_NEAR(lengths[2] / lengths[1], 2, 0.01);
    }
}

TEST(ChartEngine, SeveralPiesAreEquallyLargeOrAsTheirTotalsAreWhateverTextsTheyHave) {
    for (const auto& [type, ratio] :
         {std::pair{EngineType{4, 2}, 1.0}, {{4, 3}, 2}, {{4, 4}, 1}, {{4, 5}, 2}}) {
        EngineGraph chart(type, u"DefaultPieChart");
        chart.set(attribute::sliceLabelMode, {allSeries, showsName});
        chart.fill({{400, {}, {}}, {{}, {}, 400}, {{}, {}, {}}, {{}, 100, {}}});
        SetGraphGroupsLabel(chart.graph, 2, u"");
        chart.picture();
        const double large = chart.boundsOf({object::slice, 0, 0}).width(),
                     small = chart.boundsOf({object::slice, 3, 1}).width(),
                     nameless = chart.boundsOf({object::slice, 1, 2}).width();
        EXPECT_NEAR(large / small, ratio, 0.01) << type.minor;
        EXPECT_NEAR(large / nameless, 1, 0.01) << type.minor;
    }
}

TEST(ChartEngine, UselessTextsAreLeftOutAndUsefulOnesHaveRoom) {
    const auto has = [](EngineGraph& chart, Element element) {
        Node node;
        chart.picture();
        return GetDetNode(chart.graph, element.object, element.series, element.group, none, &node) == 1;
    };
    EngineGraph bars({2, 8});
    bars.set(attribute::colourMode, 2);
    bars.set(attribute::valueLabelMode, showsValue);
    bars.set(attribute::showsValueLabels, {allSeries, 1});
    bars.fill({plainSales[0]});
    EXPECT_TRUE(has(bars, {object::legendBox}) && has(bars, {object::valueLabel, 0, 0}));
    Table crowd{manyGroups()[0]};
    crowd[0][77] = 2000;
    bars.fill(crowd);
    EXPECT_FALSE(has(bars, {object::legendBox}) || has(bars, {object::valueLabel, 0, 0}));
    EXPECT_TRUE(has(bars, {object::valueLabel, 0, 77}));

    EngineGraph risers({0, 0});
    risers.fill(manyGroups());
    EXPECT_TRUE(has(risers, {object::seriesLabel3D, 1}));
}

TEST(ChartEngine, LegendsNameManySlicesInTheirOrder) {
    EngineGraph chart({4, 0}, u"DefaultPieChart");
    chart.set(attribute::chartSize, {9000, 6000});
    chart.set(attribute::pieLegendLayout, 5);
    Table slices;
    for (int slice = 0; slice < 20; ++slice) slices.push_back({1.0 + slice * 7 % 20});
    chart.fill(slices);
    chart.picture();
    std::pair<LONG, LONG> before;
    for (short slice = 0; slice < 20; ++slice) {
        const RECT entry = chart.boundsOf({object::legendEntry, slice});
        const std::pair place(entry.left, entry.top);
        EXPECT_LT(before, place) << slice;
        before = place;
    }
}

TEST(ChartEngine, LegendsWithoutRoomForAllSeriesNameTheLargest) {
    EngineGraph chart({2, 8});
    chart.set(attribute::chartSize, {5000, 3000});
    Table amounts(30, {1.0, 2.0});
    amounts.back() = {50, 40};
    chart.fill(amounts);
    chart.picture();
    const auto isNamed = [&](short index) {
        Node node;
        return GetDetNode(chart.graph, object::legendEntry, index, none, none, &node) == 1;
    };
    EXPECT_TRUE(isNamed(29) && !isNamed(28));
}

TEST(ChartEngine, NamesOfOneWordAreWholeIfTheChartIsHighEnough) {
    for (LONG height : {1500, 2000, 2500, 3600}) {
        EngineGraph chart({2, 8});
        chart.set(attribute::chartSize, {5000, height});
        chart.fill({{4200, 3100, 5600, 2400}});
        for (short group = 0;
             const char16_t* name : {u"Elektronik", u"Haushaltswaren", u"Lebensmittel", u"Schreibwaren"})
            SetGraphGroupsLabel(chart.graph, group++, name);
        SetGraphGroupsTitle(chart.graph, u"Product");
        chart.picture();
        const RECT title = chart.boundsOf({object::groupsTitle}),
                   longest = chart.boundsOf({object::groupLabel, none, 1}),
                   shorter = chart.boundsOf({object::groupLabel, none, 2});
        EXPECT_LT(title.top - longest.bottom, title.height()) << height;
        EXPECT_TRUE(height < 2500 || longest.height() > shorter.height() * 1.1) << height;
    }
}

TEST(ChartEngine, AttributesFallBackFromElementToSeriesToGraph) {
    EngineGraph chart({3, 0});
    chart.set(attribute::markerShape, 5, {object::marker, 1});
    EXPECT_EQ(chart.get(attribute::markerShape, {object::marker, 1, 3}), 5);
    EXPECT_EQ(chart.get(attribute::markerShape, {object::marker, 0, 3}), 1);

    chart.set(attribute::sliceDetachment, {2, 50}, {object::slice, 2});
    EXPECT_EQ(chart.get(attribute::sliceDetachment, {object::slice, 2}).value, 50);
    chart.set(attribute::sliceDetachment, {allSeries, 7}, {object::slice, allSeries});
    EXPECT_EQ(chart.get(attribute::sliceDetachment, {object::slice, 2}).value, 7);

    chart.set(attribute::floorGrid3D, {1, 0xFFFF});
    EXPECT_EQ(chart.get(attribute::floorGrid3D, {}, {1}).value, 0xFFFF);
    EXPECT_EQ(chart.get(attribute::floorGrid3D, {}, {2}).value, 0);

    chart.set(attribute::fontSize, 123, {object::groupLabelFont3D});
    EXPECT_EQ(chart.get(attribute::fontSize, {object::groupLabelFontRead3D}), 123);
    short value = 0;
    EXPECT_EQ(SetGraphAttrSI(chart.graph, 0, 7777, &value), failed);
}

TEST(ChartEngine, AGraphComesBackFromItsFileAndDamagedFilesAreRefusedOrDrawn) {
    EngineGraph chart({4, 0}, u"DefaultPieChart");
    chart.fill(plainSales);
    chart.set(attribute::sliceDetachment, {1, 50});
    chart.set(attribute::dataAxisRange, {.isManual = 1, .maximum = 9000, .minimum = -1});
    SetGraphTitle(chart.graph, u"Two\nlines \\n é");
    const std::string file = chart.saved();

    EngineGraph other({2, 8});
    ASSERT_EQ(other.load(file), done);
    EXPECT_EQ(other.saved(), file);
    EXPECT_EQ(other.pictureHash(), chart.pictureHash());
    EXPECT_EQ(other.load("II*\0 something foreign"), failed);
    EXPECT_EQ(other.load(file.substr(0, file.size() / 2)), failed);
    EXPECT_EQ(other.saved(), file);

    for (std::size_t i = 0; i < file.size(); i += 7) {
        std::string damaged = file;
        damaged[i] = "9 -\n5"[i % 5];
        if (other.load(damaged) != done) continue;
        EXPECT_EQ(DryRunTheGraph(other.environment, other.graph, 1, 1, 1), done);
    }
}

TEST(ChartEngine, AFileOfCountlessAttributesCostsLittleTimeAndMemory) {
    const auto fileWith = [](int colours, int repeats) {
        std::string file = "graph 1 " + std::to_string(graphFileNumber) + '\n';
        for (int i = 0; i < colours; ++i)
            file += "a 564 256 " + std::to_string(i / 1000) + ' ' + std::to_string(i % 1000) + '\n';
        // Each of these lines sets the markers of all series.
        for (int i = 0; i < repeats; ++i) file += "a 96 1 -3 -3 65525 2\n";
        return file + "end\n";
    };
    EngineGraph chart({2, 8});
    EXPECT_EQ(chart.load(fileWith(50'000, 50'000)), done);
    EXPECT_EQ(chart.load(fileWith(150'000, 0)), failed);
}

TEST(ChartEngine, MovedElementsKeepTheirPlacesAndSelectionMarksGoAwayAgain) {
    EngineGraph chart({2, 8});
    chart.fill(plainSales);
    SetGraphTitle(chart.graph, u"Sales");
    const BitmapPtr paper = chart.picture();
    Node title;
    ASSERT_EQ(GetDetNode(chart.graph, object::title, none, none, none, &title), 1);

    Selection* list = Select_AllocList();
    Select_AddItem(chart.graph, list, &title);
    const ScopedHandle port(createBitmapContext(paper));
    DESetPortInfo(chart.environment, port.get(), screenOrPrinterPort);
    RECT corner = title.bounds;
    vdRect(chart.environment, &corner);
    for (COLORREF expected : {black, white}) {
        Select_DrawXorList(chart.environment, list);
        EXPECT_EQ(paper->pixel(corner.left - 2, corner.top - 2), expected);
    }

    const RECT place{title.bounds.left - 3000, title.bounds.top + 5000, title.bounds.right - 3000,
                     title.bounds.bottom + 5000};
    MoveSelectedItem(chart.environment, chart.graph, &title, &place);
    chart.picture();
    EXPECT_TRUE(isNear(chart.boundsOf({object::title}), place, 2));
    EXPECT_EQ(Remove(chart.graph, list, 0), 1);
    chart.picture();
    EXPECT_EQ(GetDetNode(chart.graph, object::title, none, none, none, &title), 0);
    Select_FreeList(list);
}

TEST(ChartEngine, WithoutTheModuleOrTheFunctionThereAreDefaults) {
    unloadChartEngine();
    EXPECT_EQ(AllocGraphPtr(), nullptr);
    EXPECT_EQ(InitTDGLIB(), failed);
    EXPECT_EQ(Load_TIFFGraphPath(nullptr, nullptr, 0), 0);
    if (!WithoutDescriptors::misleadsSanitizers) {
        const WithoutDescriptors moment;
        EXPECT_EQ(guarded([] { loadChartEngine(); }), errors::tooManyOpenFiles);
    }
    ASSERT_TRUE(loadChartEngine());
    EXPECT_EQ(InitTDGLIB(), done);
    EXPECT_EQ(ExportPNG(0, 0, 0, 0, 0, 0), failed);
    EXPECT_EQ(PromptTitleDialog(0, 0, 0, 0, 0), 2);
}

}  // namespace
}  // namespace varnock::chart
