// The numbers in charts: each is a value from the data, and is beside its bar, slice or point.
#include <set>

#include "charts/engine_graph.h"
#include "platform/drawing/draw_target.h"
#include "platform/text/code_page.h"

namespace varnock::chart {
namespace {

// What a chart draws, as lists of texts and filled shapes instead of a picture.
struct Drawing {
    std::vector<std::string> texts;
    std::set<std::string> whiteTexts;
    std::set<LONG> angles;  // those of the texts, in tenths of a degree
    std::vector<COLORREF> fills;
    std::vector<std::size_t> corners;  // how many corners each filled shape has
};

class DrawingRecorder final : public DrawTarget {
public:
    explicit DrawingRecorder(Drawing& drawing) : drawing_(drawing) {}
    void setClip(const Clip&) override {}
    void fill(const varnock::Path& path, FillMode, const Brush& brush, POINT) override {
        drawing_.fills.push_back(brush.colour);
        drawing_.corners.push_back(path.points().size());
    }
    void stroke(const varnock::Path&, const Pen&, double) override {}
    void drawGlyphs(const ScaledFont& font, PathPoint, const GlyphRun& run, COLORREF colour) override {
        drawing_.texts.push_back(toUtf8(run.text));
        if (colour == white) drawing_.whiteTexts.insert(drawing_.texts.back());
        drawing_.angles.insert(font.escapement);
    }
    void drawBitmap(const Bitmap&, const RECT&, const RECT&, StretchMode, Blend) override {}

private:
    Drawing& drawing_;
};

class LabelledChart : public EngineGraph {
public:
    LabelledChart(EngineType type, const Table& table, SIZE size = {8640, 5400}, short labels = showsValue)
        : EngineGraph(type) {
        set(attribute::chartSize, size);
        set(attribute::showsLegend, 0);
        set(attribute::valueLabelMode, labels);
        set(attribute::showsValueLabels, {allSeries, short(labels != 0)});
        set(attribute::sliceLabelMode, {allSeries, labels});
        fill(table);
    }

    Drawing drawn() {
        Drawing drawing;
        const RECT destination{0, 0, 4320, 2700};
        DeviceInfo device;
        device.physicalSize = device.printableSize = {destination.right, destination.bottom};
        device.dotsPerInch = {720, 720};
        const ScopedHandle port(
            DeviceContextPtr(new DeviceContext(device, std::make_unique<DrawingRecorder>(drawing))));
        DESetPortInfo(environment, port.get(), screenOrPrinterPort);
        DESetDestRect(environment, &destination);
        EXPECT_EQ(DrawTheGraph(environment, graph, 1, 1, 1), done);
        return drawing;
    }
    std::optional<RECT> placeOf(Element element) {
        Node node;
        if (GetDetNode(graph, element.object, element.series, element.group, none, &node) != 1) return {};
        return node.bounds;
    }
    short objectAt(POINT place) {
        Node node;
        return FindDetNode(graph, &place, &node) ? node.element.object : none;
    }
};

POINT middleOf(const RECT& box) {
    return {(box.left + box.right) / 2, (box.top + box.bottom) / 2};
}

TEST(ChartFigures, AreWholeOrLeftOutInEveryTypeAndSize) {
    const Table table{{4320000, 8792345, 1763501, 2936490, 3562382},
                      {1491135, 2055543, 7635012, 1193392, 3384263}};
    const std::set<std::string> values{"4,320,000", "8,792,345", "1,763,501", "2,936,490", "3,562,382",
                                       "1,491,135", "2,055,543", "7,635,012", "1,193,392", "3,384,263"};
    constexpr EngineType types[] = {{2, 8}, {2, 4},  {2, 12}, {3, 0},  {3, 4}, {1, 4},  {4, 0}, {4, 2},
                                    {0, 0}, {0, 15}, {5, 3},  {5, 17}, {5, 5}, {5, 12}, {5, 31}};
    for (EngineType type : types) {
        for (short isUpright : {1, 0}) {
            for (LONG width : {2300, 2600, 2880, 4000, 5760, 8640}) {
                LabelledChart chart(type, table, {width, width * 5 / 8});
                chart.set(attribute::isUpright, isUpright);
                const Drawing drawing = chart.drawn();
                for (const std::string& text : drawing.texts) {
                    const bool isNumber = text.find_first_of("0123456789") != std::string::npos;
                    const bool isOfAxis = text.ends_with("00,000") || text.ends_with('%') || text == "0";
                    EXPECT_TRUE(!isNumber || isOfAxis || values.contains(text))
                        << text << " is no value, in type " << type.major << ", " << type.minor << " of "
                        << width;
                }
                if (type != EngineType{2, 4} && type != EngineType{2, 12}) continue;
                for (short group = 0; group < 5; ++group) {
                    const auto label = chart.placeOf({object::valueLabel, 0, group});
                    const auto bar = chart.placeOf({object::riser, 0, group});
                    if (!label || label->width() <= bar->width()) continue;
                    EXPECT_TRUE(isUpright && drawing.whiteTexts.empty());
                }
            }
        }
    }
}

TEST(ChartFigures, RoundHalvesUpAsFieldsDo) {
    const auto textsOf = [](const Table& table, short decimals) {
        LabelledChart chart({2, 8}, table);
        chart.set(attribute::valueLabelFormat, {.kind = FormatKind::number, .decimals = decimals});
        const Drawing drawing = chart.drawn();
        return std::set(drawing.texts.begin(), drawing.texts.end());
    };
    const auto whole = textsOf({{1234.5, 0.5, 2.5, -7.5}}, 0), exact = textsOf({{2.675, 1.005, 0.125}}, 2);
    for (const char* text : {"1,235", "1", "3", "-8"}) EXPECT_TRUE(whole.contains(text)) << text;
    for (const char* text : {"2.68", "1.01", "0.13"}) EXPECT_TRUE(exact.contains(text)) << text;
    EXPECT_TRUE(textsOf({{3e16}}, 0).contains("30,000,000,000,000,000"));
    // Small values keep their decimals, because they would all round to the same whole number.
    const auto small = textsOf({{1.08, 0.93, 0.003}}, 0), large = textsOf({{9, 3, 0}}, 0);
    for (const char* text : {"1.08", "0.93", "0.003"}) EXPECT_TRUE(small.contains(text)) << text;
    for (const char* text : {"9", "3"}) EXPECT_TRUE(large.contains(text)) << text;
}

TEST(ChartFigures, OfAnAxisAreShortenedToThousandsAndMillions) {
    for (const auto& [value, text] : {std::pair<double, std::string>{8e3, "8K"}, {8e6, "8M"}}) {
        LabelledChart chart({2, 8}, {{value}}, {8640, 5400}, 0);
        chart.set(attribute::dataAxisAutoScale, 1);
        EXPECT_GT(std::ranges::count(chart.drawn().texts, text), 0) << text;
    }
}

TEST(ChartFigures, OfSmallSlicesAndOfLossesHaveTheirOwnPlace) {
    LabelledChart pie({4, 0}, {{96}, {4}});
    pie.drawn();
    EXPECT_TRUE(pie.placeOf({object::sliceLabel, 1, 0}));
    LabelledChart bars({2, 4}, {{50}, {-30}});
    EXPECT_TRUE(bars.drawn().whiteTexts.contains("50"));
    EXPECT_LE(bars.placeOf({object::riser, 0, 0})->bottom, bars.placeOf({object::riser, 1, 0})->top + 20);
}

TEST(ChartFigures, OfLinesAreBesideTheirPointsAndNotOnALine) {
    const Table tables[] = {{{2035, 2044, 2204, 2503, 2744, 2651}},
                            {{-7, -1, 5, 12, 4, -5}, {5, 6, 9, 30, 10, 6}},
                            {{500, 520, 620, 600, 640, 900}, {5, 6, 7, 6, 8, 9}}};
    for (const Table& table : tables) {
        for (EngineType type : {EngineType{3, 0}, {3, 4}}) {
            for (short isUpright : {1, 0}) {
                LabelledChart chart(type, table);
                chart.set(attribute::isUpright, isUpright);
                chart.drawn();
                std::vector<POINT> spots;
                for (short series = 0; series < std::ssize(table); ++series) {
                    for (short group = 0; group < 5; ++group) {
                        const POINT a = middleOf(*chart.placeOf({object::marker, series, group}));
                        const POINT b = middleOf(*chart.placeOf({object::marker, series, short(group + 1)}));
                        for (int n = 0; n <= 50; ++n)
                            spots.push_back({a.x + (b.x - a.x) * n / 50, a.y + (b.y - a.y) * n / 50});
                    }
                }
                int shown = 0;
                for (short series = 0; series < std::ssize(table); ++series) {
                    for (short group = 0; group < 6; ++group) {
                        const auto label = chart.placeOf({object::valueLabel, series, group});
                        if (!label) continue;
                        ++shown;
                        const auto isHidden = [&](POINT spot) {
                            return spot.x > label->left && spot.x < label->right &&
                                   std::abs(spot.y - middleOf(*label).y) < label->height() * 3 / 10;
                        };
                        EXPECT_TRUE(std::ranges::none_of(spots, isHidden)) << series << ' ' << group;
                    }
                }
                EXPECT_GE(shown, 5 * std::ssize(table));
            }
        }
    }
}

TEST(ChartFigures, EveryPieceOfALineIsDrawnUpToTheEndOfTheAxis) {
    const auto pieces = [](LabelledChart& chart, int series) {
        std::string found;
        chart.drawn();
        for (short group = 0; chart.placeOf({object::marker, short(series), short(group + 1)}); ++group) {
            const POINT a = middleOf(*chart.placeOf({object::marker, short(series), group}));
            const POINT b = middleOf(*chart.placeOf({object::marker, short(series), short(group + 1)}));
            found += chart.objectAt({(a.x + b.x) / 2, (a.y + b.y) / 2}) == object::dataLine ? '-' : ' ';
        }
        return found;
    };
    LabelledChart above({3, 0}, {{1, 3.0000000000000004, 3.0000000000000004, 0.5}}, {8640, 5400}, 0);
    EXPECT_EQ(pieces(above, 0), "---");
    for (int n = 0; n < 12; ++n) {
        Table table(3);
        for (int group = 0; group < 4; ++group) {
            for (int series = 0; series < 3; ++series)
                table[std::size_t(series)].push_back(100 + (n * 37 + group * 61 + series * 17) % 89 / 7.0);
        }
        LabelledChart shares({3, 12}, table, {8640, 5400}, 0);
        EXPECT_EQ(pieces(shares, 2), "---") << n;
    }
    // A point beyond a given range has no marker, and the line to it ends at the range.
    LabelledChart cut({3, 0}, {{1, 9, 1}}, {8640, 5400}, 0);
    cut.set(attribute::dataAxisRange, {.isManual = 1, .maximum = 5, .minimum = 0});
    cut.drawn();
    EXPECT_FALSE(cut.placeOf({object::marker, 0, 1}));
    const RECT line = *cut.placeOf({object::dataLine, 0}), first = *cut.placeOf({object::marker, 0, 0});
    EXPECT_EQ(cut.objectAt({line.left + line.width() / 8, (line.top + line.bottom) / 2}), object::dataLine);
    EXPECT_EQ(cut.objectAt({middleOf(first).x + line.width() / 2, line.top}), object::frame);
}

TEST(ChartFigures, DoNotFlattenALineAndAreBelowItsLowPoints) {
    LabelledChart prices({3, 0}, {{103, 101, 104, 106, 102, 105}});
    prices.drawn();
    const RECT frame = *prices.placeOf({object::frame}), line = *prices.placeOf({object::dataLine, 0});
    EXPECT_GT(line.height(), frame.height() / 2);
    for (const auto& [group, isBelow] : {std::pair{1, true}, {2, false}, {3, false}, {4, true}}) {
        const RECT label = *prices.placeOf({object::valueLabel, 0, short(group)});
        const RECT marker = *prices.placeOf({object::marker, 0, short(group)});
        EXPECT_EQ(middleOf(label).y > middleOf(marker).y, isBelow) << group;
    }

    LabelledChart rents({3, 0}, {{250, 250, 250, 250, 250}});
    rents.drawn();
    const RECT plot = *rents.placeOf({object::frame});
    EXPECT_NEAR(middleOf(*rents.placeOf({object::marker, 0, 0})).y, middleOf(plot).y, plot.height() / 10);
}

TEST(ChartFigures, OfHiddenSolidsAreLeftOut) {
    LabelledChart chart({0, 0}, {{700, 700, 700}, {50, 900, 60}});
    chart.drawn();
    for (short group : {0, 1, 2}) EXPECT_TRUE(chart.placeOf({object::valueLabel3D, 0, group})) << group;
    EXPECT_FALSE(chart.placeOf({object::valueLabel3D, 1, 0}));
    EXPECT_TRUE(chart.placeOf({object::valueLabel3D, 1, 1}));
}

TEST(ChartFigures, MissingValuesLeaveOnlyAGap) {
    for (bool isAlone : {true, false}) {
        Table table{{300, 420, {}, 500, 380}, {100, 100, 100, 100, 100}};
        if (isAlone) table.pop_back();
        LabelledChart chart({1, 4}, table, {8640, 5400}, 0);
        chart.drawn();
        const RECT area = *chart.placeOf({object::riser, 0});
        // Looks at a point halfway to the missing value, near the bottom of the area.
        EXPECT_EQ(chart.objectAt({area.left + area.width() * 3 / 8, area.bottom - area.height() / 20}) ==
                      object::riser,
                  !isAlone);
    }
    // The value in the middle of the surface is missing, so the four patches around it are triangles.
    LabelledChart surface({0, 15}, {{1, 2, 3}, {2, {}, 2}, {3, 2, 1}}, {8640, 5400}, 0);
    EXPECT_EQ(std::ranges::count(surface.drawn().corners, 3u), 4);
}

TEST(ChartMarks, ThirtyFourSeriesHaveAColourEachAndKeepGivenOnes) {
    const auto coloursOf = [](LabelledChart& chart) {
        const Drawing drawing = chart.drawn();
        return std::set(drawing.fills.begin(), drawing.fills.end());
    };
    LabelledChart bars({2, 8}, Table(34, {5, 7}), {8640, 5400}, 0);
    EXPECT_EQ(coloursOf(bars).size(), 34u);
    const COLORREF first = bars.get(attribute::fillColour, {object::riserColour, 0, 0}).packed();
    bars.set(attribute::fillColour, Colour::from(first), {object::riserColour, 17, 17});
    EXPECT_EQ(coloursOf(bars).size(), 33u);
}

TEST(ChartMarks, ShortNamesAreSlantedIfAllFitButYearsAreNot) {
    const auto shownOf = [](std::initializer_list<const char16_t*> names, LONG angle) {
        LabelledChart chart({2, 8}, {Table::value_type(names.size(), 5)}, {2880, 1800}, 0);
        for (short group = 0; const char16_t* name : names) SetGraphGroupsLabel(chart.graph, group++, name);
        EXPECT_TRUE(chart.drawn().angles.contains(angle)) << angle;
        int shown = 0;
        for (std::size_t n = 0; n < names.size(); ++n)
            shown += chart.placeOf({object::groupLabel, none, short(n)}).has_value();
        return shown;
    };
    EXPECT_EQ(shownOf({u"XS", u"S", u"M", u"L", u"XL", u"XXL", u"3XL", u"4XL"}, 450), 8);
    EXPECT_LT(shownOf({u"2017", u"2018", u"2019", u"2020", u"2021", u"2022", u"2023", u"2024"}, 0), 8);
    // These names are vertical, because slanted names wouldn't fit.
    EXPECT_EQ(shownOf({u"Caribbean", u"Central Africa", u"Eastern Asia", u"Melanesia", u"Middle East",
                       u"Nordic Countries", u"North America", u"Northern Africa", u"Polynesia",
                       u"South America", u"Western Europe"},
                      900),
              11);
}

TEST(ChartMarks, TheLegendHasTheColoursOfTheBarsAndCoversNoNameOnAnySide) {
    for (const short side : {1, 2, 3}) {
        LabelledChart chart({2, 8}, {{5, 6, 7}, {7, 8, 9}}, {8640, 5400}, 0);
        chart.set(attribute::showsLegend, 1);
        chart.set(attribute::legendPosition, side);
        const std::vector<COLORREF> fills = chart.drawn().fills;
        // The colour of the first of six bars is also that of two other bars and an entry of the legend.
        EXPECT_EQ(std::ranges::count(fills, fills.end()[-6]), 4);
        const RECT legend = *chart.placeOf({object::legendBox});
        for (const short group : {0, 1, 2}) {
            const RECT name = *chart.placeOf({object::groupLabel, none, group});
            EXPECT_TRUE(name.right <= legend.left || legend.right <= name.left || name.bottom <= legend.top)
                << side;
            EXPECT_TRUE(side == 3 || (legend.right <= name.left) == (side == 2));
        }
    }
}

TEST(ChartMarks, TheLargestBarHasItsNameIfNotAllNamesFit) {
    for (const short isUpright : {0, 1}) {
        for (const short largest : {50, 51, 52}) {
            Table::value_type amounts(53, 5);
            amounts[std::size_t(largest)] = 90;
            LabelledChart chart({2, 8}, {amounts}, {2880, 1800}, 0);
            chart.set(attribute::isUpright, isUpright);
            chart.drawn();
            EXPECT_TRUE(chart.placeOf({object::groupLabel, none, largest})) << largest;
            EXPECT_FALSE(chart.placeOf({object::groupLabel, none, short(largest - 1)})) << largest;
        }
    }
}

TEST(ChartMarks, ARadarsDataLieOnItsScale) {
    LabelledChart radar({5, 12}, {{200, 100, 100, 100, 100, 200}}, {8640, 5400}, 0);
    radar.drawn();
    const POINT first = middleOf(*radar.placeOf({object::marker, 0, 0}));
    const POINT last = middleOf(*radar.placeOf({object::marker, 0, 5}));
    for (int part : {6, 8, 10, 12})
        EXPECT_EQ(radar.objectAt({first.x + (last.x - first.x) / part, first.y + (last.y - first.y) / part}),
                  object::dataLine);
}

TEST(ChartMarks, ASinglePointHasItsOwnName) {
    for (EngineType type : {EngineType{5, 3}, {5, 17}}) {
        LabelledChart chart(type, {{3, 4, 5}}, {8640, 5400}, showsName);
        const Drawing drawing = chart.drawn();
        EXPECT_EQ(std::ranges::count(drawing.texts, "Bicycles"), 1);
        EXPECT_EQ(std::ranges::count(drawing.texts, "North"), 0);
    }
}

}  // namespace
}  // namespace varnock::chart
