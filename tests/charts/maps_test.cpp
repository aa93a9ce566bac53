// Maps on the pages of a report over SQLite, and in its file.
#include <thread>

#include "charts/maps/map_dispatcher.h"
#include "charts/maps/map_host.h"
#include "charts/maps/map_instance.h"
#include "charts/pages/analysis_pictures.h"
#include "format/designs.h"
#include "foundation/records/record_fields.h"
#include "foundation/text/connection_text.h"
#include "foundation/threads/thread_context.h"
#include "mapped_sales.h"
#include "model/analysis/cross_tab_value_grid.h"
#include "model/analysis/detail_value_grid.h"
#include "model/olap/olap_value_grid.h"
#include "records/instances/instance_manager.h"
#include "support/memory_stream.h"
#include "support/outside_readers.h"
#include "support/without_descriptors.h"

namespace varnock::maps {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

constexpr COLORREF noData = rgb(235, 235, 235);

class Maps : public testing::Test {
protected:
    Maps() {
        fill(
            "('East','A',30), ('East','B',10), ('North','A',10), ('South','A',5), ('South','B',15), "
            "('West','B',100)");
    }

    void fill(const std::string& orders) {
        sales.query("DELETE FROM Orders; INSERT INTO Orders (Region, City, Amount) VALUES " + orders);
    }
    // Adds a map that colours the regions by ranges of their values, from black to red.
    RDMapStyle& addRanges(LONG levels = 1) {
        RDMapStyle& style = addGroupMap(sales, sales.header(0), levels).mapDefinition()->style();
        style.rangeCount = 4;
        style.endColor = rgb(240, 0, 0);
        return style;
    }
    const PFFormattedMapObject& shown() {
        page = sales.page(1);
        return *mapsOn(*page).at(0);
    }
    // Discards the pages and pictures after changes that the report doesn't notice, such as those of a style
    // or a layer file.
    void forgetPictures() {
        page.reset();
        for (RDAnalysisObject* object : sales.report().grids().analysisObjects())
            object->invalidateInstancesOnly(false);
        sales.startAnew();
    }
    std::vector<COLORREF> colours() {
        const BitmapPtr picture = pictureOf(shown());
        return {colourAt(*picture, inNorth), colourAt(*picture, inEast), colourAt(*picture, inWest),
                colourAt(*picture, inSouth)};
    }
    std::string tipAt(POINT point) { return narrow(shown().getToolTipText(point)); }
    std::string groupAt(POINT point) {
        PageRequestContext target;
        if (shown().getDrillDownTarget(point, target)) return "none";
        return narrow(target.groupName) + " " + std::to_string(target.groupPath.at(0));
    }
    DSMapInstance& firstInstance() {
        RecordCursor cursor(sales.data().runToEnd());
        EXPECT_EQ(cursor.seek({}), errors::none);
        EXPECT_EQ(bindInstance(cursor, *sales.report().grids().analysisObjects().front(), bound),
                  errors::none);
        return static_cast<DSMapInstance&>(*bound.instance.get());
    }
    // Set MAP_SHEETS to a folder to look at the maps: each test saves its last PDF there.
    std::string printed() {
        const std::string pdf = sales.writePdf();
        if (const char* sheets = std::getenv("MAP_SHEETS")) {
            const std::string test = testing::UnitTest::GetInstance()->current_test_info()->name();
            std::filesystem::copy_file(pdf, std::string(sheets) + "/" + test + ".pdf",
                                       std::filesystem::copy_options::overwrite_existing);
        }
        return textOfPdf(pdf, "-raw");
    }
    void reopen() {
        page.reset();
        bound = {};
        sales.data().saveWithData();
        sales.data().takeDatabaseAway();
        ASSERT_EQ(sales.reopen(), errors::none) << lastErrorChain();
    }

    MapFolder folder;
    PagedSales<> sales{1, 2};
    PagePtr page;
    BoundInstance bound;
};

TEST_F(Maps, ColoursFollowTheRangesAndHitsNameTheRegionAlsoFromTheFile) {
    addRanges().mapTitle = u"Sales by region";
    for (const bool isReopened : {false, true}) {
        if (isReopened) reopen();
        EXPECT_THAT(colours(), ElementsAre(rgb(0, 0, 0), rgb(160, 0, 0), rgb(240, 0, 0), rgb(80, 0, 0)));
        EXPECT_EQ(tipAt(inEast), "East : 40");
        EXPECT_EQ(tipAt(inWest), "West : 100");
        EXPECT_EQ(groupAt(inNorth), "North 1");
        EXPECT_EQ(groupAt(inSouth), "South 2");
        for (const POINT nowhere : {POINT{5070, 1150}, POINT{20, 20}, inLegend}) {
            EXPECT_EQ(tipAt(nowhere), "");
            EXPECT_EQ(groupAt(nowhere), "none");
        }
        EXPECT_THAT(printed(), AllOf(HasSubstr("Sales by region"), HasSubstr("Sum of Amount"),
                                     HasSubstr("100 (1)"), HasSubstr("South")));
        EXPECT_EQ(runShell("pdfimages -list " + sales.writePdf() + " | tail -n +3"), "");
    }
}

TEST_F(Maps, EachMethodDividesTheValuesInItsWay) {
    const std::pair<MapDistribution, const char*> cases[] = {
        {MapDistribution::equalCounts, "40 – 100 (2)\n10 – 20 (2)"},
        {MapDistribution::equalRanges, "55 – 100 (1)\n10 – 55 (3)"},
        {MapDistribution::naturalBreaks, "100 (1)\n10 – 40 (3)"},
        {MapDistribution::standardDeviation, "42.5 – 100.0 (1)\n10.0 – 42.5 (3)"},
        {MapDistribution::quantiles, "30 – 100 (2)\n10 – 30 (2)"}};
    RDMapStyle& style = addRanges();
    style.rangeCount = 2;
    for (const auto& [method, legend] : cases) {
        style.distributionCode = method;
        forgetPictures();
        EXPECT_THAT(printed(), HasSubstr(legend));
    }

    style.distributionCode = MapDistribution::equalRanges;
    style.rangeCount = 5;
    for (const bool keepsEmptyRanges : {true, false}) {
        style.rangeFlag = keepsEmptyRanges;
        forgetPictures();
        EXPECT_EQ(printed().find("46 – 64 (0)") != std::string::npos, keepsEmptyRanges);
        EXPECT_EQ(colours()[1], keepsEmptyRanges ? rgb(60, 0, 0) : rgb(120, 0, 0));
    }
}

TEST_F(Maps, PiesAddUpTheGroupsThatHaveNoColourOfTheirOwn) {
    std::string orders = "('West','City 31',80), ('East','City 34',70)";
    for (int city = 10; city < 35; ++city) orders += ", ('North','City " + std::to_string(city) + "',1)";
    fill(orders);
    addRanges(2).themeKind = MapThemeKind::pies;
    EXPECT_THAT(printed(), AllOf(HasSubstr("City 28"), HasSubstr("Others"), Not(HasSubstr("City 29"))));
    const BitmapPtr picture = pictureOf(shown());
    const COLORREF colour = colourAt(*picture, {4300, 1300});
    EXPECT_NE(colour, noData);
    EXPECT_EQ(colourAt(*picture, {1450, 4250}), colour);
}

TEST_F(Maps, ARegionWithoutAValueIsNotInTheLowestRange) {
    fill("('East','A',30), (' East','A',NULL), ('North','A',10), ('South','A',NULL)");
    addRanges();
    EXPECT_THAT(colours(), ElementsAre(rgb(0, 0, 0), rgb(240, 0, 0), noData, noData));
    EXPECT_EQ(groupAt(inEast), "East 1");
    EXPECT_EQ(groupAt(inSouth), "none");
}

// The two groups in the east add up to 0.1 - 0.4, which differs from -0.3 in its last binary digit. The
// legend must still count the east and the north, which has -0.3, as one value.
TEST_F(Maps, OneValueHasOneRange) {
    fill("('East','A',0.1), (' East','A',-0.4), ('North','A',-0.3), ('South','A',0), ('West','B',1.2)");
    RDMapStyle& style = addRanges();
    style.rangeCount = 6;
    for (const auto method : {MapDistribution::naturalBreaks, MapDistribution::equalCounts}) {
        style.distributionCode = method;
        forgetPictures();
        EXPECT_THAT(printed(), HasSubstr("-0.3 (2)"));
    }
}

TEST_F(Maps, MarksAreInTheRatioOfTheValues) {
    RDMapStyle& style = addRanges(2);
    style.pieSize = style.barSize = MapChartSize::large;
    const auto areaIn = [](const Bitmap& picture, POINT region, COLORREF colour) {
        double dots = 0;
        for (LONG y = region.y / 3000 * 200; y < region.y / 3000 * 200 + 200; ++y) {
            for (LONG x = region.x / 3000 * 200; x < region.x / 3000 * 200 + 200; ++x)
                dots += picture.pixel(x, y) == colour;
        }
        return dots;
    };
    // City A has an amount of 30 in the east and of 10 in the north. Its marks have these colours.
    const std::pair<MapThemeKind, COLORREF> cases[] = {{MapThemeKind::dots, rgb(178, 52, 48)},
                                                       {MapThemeKind::symbols, rgb(0, 0, 255)},
                                                       {MapThemeKind::pies, rgb(58, 112, 168)},
                                                       {MapThemeKind::bars, rgb(58, 112, 168)}};
    style.dotFlag = 1;
    for (const auto& [kind, colour] : cases) {
        SCOPED_TRACE(static_cast<int>(kind));
        style.themeKind = kind;
        forgetPictures();
        const BitmapPtr picture = pictureOf(shown());
        EXPECT_NEAR(areaIn(*picture, inEast, colour) / areaIn(*picture, inNorth, colour), 3, 0.45);
        EXPECT_EQ(areaIn(*picture, inWest, colour), 0);
        EXPECT_EQ(groupAt(inEast), "East 0");
        EXPECT_EQ(tipAt(inEast), kind >= MapThemeKind::pies ? "" : "East");
    }
}

TEST_F(Maps, PiesOfASingleValueBecomeColourRangesAndPointsGetSymbols) {
    RDMapStyle& style = addRanges();
    style.themeKind = MapThemeKind::pies;
    EXPECT_EQ(colours()[2], rgb(240, 0, 0));
    EXPECT_EQ(style.themeKind, MapThemeKind::ranges);

    folder.write("squares.geojson", layerOf(featureOf("West", "Point", "5,5")));
    sales.report().grids().analysisObjects().front()->removeInstances();
    forgetPictures();
    EXPECT_EQ(colourAt(*pictureOf(shown()), {3000, 3000}), rgb(0, 0, 255));
    EXPECT_EQ(tipAt({3000, 3000}), "West : 100");
    EXPECT_THAT(printed(), HasSubstr("West"));
}

TEST_F(Maps, TheLayerWithMostNamesIsChosenAndOtherNamesAreListed) {
    folder.write("another.json", layerOf(featureOf("Atlantis", "Polygon", squareAt(0, 0))));
    fill("(' NORTH','A',1.25), ('Atlantis','A',2), ('West','A',3), ('Sud','A',4)");
    addRanges();
    EXPECT_EQ(tipAt(inNorth), "North : 1.25");
    EXPECT_EQ(groupAt(inNorth), " NORTH 0");
    EXPECT_EQ(tipAt(inSouth), "South");
    EXPECT_EQ(groupAt(inSouth), "none");
    EXPECT_EQ(colours()[3], noData);
    DSMapInstance& instance = firstInstance();
    EXPECT_THAT(instance.unmatchedNames, ElementsAre(u"Atlantis", u"Sud"));
    EXPECT_THAT(instance.candidateLayers, ElementsAre(u"squares", u"another"));
    EXPECT_TRUE(instance.hasMismatches);

    instance.renamingSources = {u"Sud", u"West"};
    instance.renamingReplacements = {u"South", u"West"};
    forgetPictures();
    EXPECT_EQ(tipAt(inSouth), "South : 4");
    EXPECT_EQ(groupAt(inSouth), "Sud 2");
    EXPECT_EQ(tipAt(inWest), "West");
}

TEST_F(Maps, LayersAreReadAsRealFilesHaveThem) {
    const auto region = [](const std::string& properties, const std::string& geometry) {
        return R"({"geometry":)" + geometry + R"(,"bbox":[0,0,9,9],"properties":{)" + properties + "}}";
    };
    const auto area = [](const std::string& rings) {
        return R"({"coordinates":[)" + rings + R"(],"type":"Polygon"})";
    };
    // The regions are on both sides of the 180th meridian, and the west has an islet in the east's lake.
    // "crown" names the region that governs this one, and must not be taken for its name.
    folder.write(
        "squares.geojson",
        "\xEF\xBB\xBF" +
            layerOf(
                region(R"("name":"Nowhere")", "null") + ',' +
                region(R"("crown":"North","name":"North","more":{"name":["East"]})",
                       area("[[179,0,5],[-180,0,5],[-180,1,5.5],[179,1,5],[179,0,5]]")) +
                ',' +
                region(R"("crown":"East","name":"East","size":1e300)",
                       R"({"type":"MultiPolygon","coordinates":[[],[)" + squareAt(-180, 0) + ',' +
                           squareAt(-179.4, 0.6, 0.3) + "]]}") +
                ',' + region(R"("crown":"West","name":"West")", area(squareAt(-179.3, 0.7, 0.1))) + ',' +
                region(R"("crown":"West","name":"West")",
                       R"({"type":"GeometryCollection","geometries":[{"type":"Point","coordinates":[0,0]},)"
                       R"({"type":"LineString","coordinates":[[0,0],[9,9],[9,0]]},)" +
                           area(squareAt(179, -1)) + "]}") +
                ',' + region(R"("crown":"North","name":"South")", area(squareAt(-180, -1)))));
    fill("('North','A',10), ('East','A',40), ('West','A',100)");
    RDMapStyle& style = addRanges();
    constexpr POINT inLake{4850, 1000}, onIslet{5160, 840};
    EXPECT_THAT(colours(), ElementsAre(black, rgb(120, 0, 0), rgb(240, 0, 0), noData));
    EXPECT_EQ(tipAt(inLake), "");
    EXPECT_EQ(tipAt(onIslet), "West : 100");
    EXPECT_THAT(printed(), HasSubstr("100 (1)"));

    // The west gets only one symbol, which is on the mainland and not on the islet.
    style.themeKind = MapThemeKind::symbols;
    forgetPictures();
    const BitmapPtr picture = pictureOf(shown());
    EXPECT_EQ(colourAt(*picture, {1560, 4400}), rgb(0, 0, 255));
    EXPECT_EQ(colourAt(*picture, onIslet), noData);
}

TEST_F(Maps, GroupsOfNumbersFindCodesInAnyForm) {
    fill("('A','A',6), ('A','A',1001), ('A','A',7.5)");
    auto values = std::make_unique<RDDetailValueGridDefinition>(sales.report());
    values->addGroupOptions({&sales.field(u"Orders.Amount"), 0, QVSortDirection::ascending});
    ASSERT_EQ(values->addSummary({.field = &sales.field(u"Orders.Amount"), .operation = QVSummaryType::sum}),
              errors::none);
    addMap(sales, sales.header(0), std::move(values));
    const std::pair<const char*, const char*> cases[] = {{R"("properties":{"code":1001})", "1001 : 1001"},
                                                         {R"("properties":{"code":6.0})", "6 : 6"},
                                                         {R"("properties":{"code":"006"})", "006 : 6"},
                                                         {R"("id":6)", "6 : 6"},
                                                         {R"("id":7)", ""}};
    for (const auto& [code, tip] : cases) {
        folder.write("squares.geojson", R"({"geometry":{"type":"Polygon","coordinates":[)" + squareAt(0, 0) +
                                            "]}," + code + '}');
        forgetPictures();
        EXPECT_EQ(tipAt(inNorth), tip) << code;
    }
}

TEST_F(Maps, AViewThatWasKeptForOtherShapesGivesWayToTheWholeLayer) {
    addRanges();
    EXPECT_EQ(tipAt(inSouth), "South : 20");
    folder.write("squares.geojson", layerOf(featureOf("North", "Polygon", squareAt(0, 0, 0.01))));
    forgetPictures();
    EXPECT_EQ(tipAt(inSouth), "North : 10");
}

TEST_F(Maps, NamedGroupsCombineTheirRegions) {
    RDValueRangeList groups;
    groups.ranges = {{u"Upper", u"{Orders.Region} in [\"North\",\"East\", 'It''s', \"North\"]"},
                     {u"Lower", u"{Orders.Region} in [\"South\"]"}};
    RDGroupOptions options = sales.report().getGroupAreaPair(0)->groupOptions();
    options.setSortDirection(QVSortDirection::specifiedOrder);
    options.setSpecifiedGroups(&groups);
    sales.report().getGroupAreaPair(0)->setGroupOptions(options);
    addRanges();
    for (int build = 0; build < 2; ++build, forgetPictures()) {
        EXPECT_THAT(colours(), ElementsAre(rgb(240, 0, 0), rgb(240, 0, 0), noData, black));
        EXPECT_EQ(colourAt(*pictureOf(shown()), {3000, 1000}), rgb(240, 0, 0));
        EXPECT_EQ(tipAt(inNorth), "Upper : 50");
        EXPECT_EQ(tipAt(inEast), "Upper : 50");
        EXPECT_EQ(groupAt(inSouth), "Lower 1");
        EXPECT_THAT(printed(), AllOf(HasSubstr("Upper"), HasSubstr("West"), Not(HasSubstr("North"))));
    }
}

TEST_F(Maps, OwnGroupsAndCrossTabsGiveValuesToo) {
    auto details = std::make_unique<RDDetailValueGridDefinition>(sales.report());
    details->addGroupOptions({&sales.field(u"Orders.Region"), 0, QVSortDirection::ascending});
    ASSERT_EQ(
        details->addSummary({.field = &sales.field(u"Orders.Amount"), .operation = QVSummaryType::average}),
        errors::none);
    ASSERT_EQ(
        details->addSummary({.field = &sales.field(u"Orders.Amount"), .operation = QVSummaryType::maximum}),
        errors::none);
    RDMapObject& map = addMap(sales, sales.header(0), std::move(details));
    EXPECT_EQ(tipAt(inEast), "East : 20");
    EXPECT_FALSE(shown().canDrillDown());
    map.mapDefinition()->style().themeKind = MapThemeKind::bars;
    forgetPictures();
    EXPECT_THAT(printed(), HasSubstr("Max of Amount"));

    page.reset();
    sales.clear(sales.header(0));
    RDCrossTabObject& crossTab =
        designs::addCrossTab(sales, sales.footer(0), {u"Orders.Region"}, {u"Orders.City"});
    addMap(
        sales, sales.header(0),
        std::make_unique<RDCrossTabValueGridDefinition>(sales.report(), &crossTab, 0, ValueGridLayout::rows));
    forgetPictures();
    EXPECT_EQ(tipAt(inSouth), "South : 20");
}

TEST_F(Maps, MembersOfACubeThatNoLayerHasCombineTheRegionsBelowThem) {
    sales.query(
        "CREATE VIEW Cube AS SELECT iif(Region IN ('North', 'East'), 'Upper', 'Lower') AS Half, * FROM "
        "Orders;"
        "CREATE TABLE cube_levels (cube, dimension, position, key_column, caption_column);"
        "INSERT INTO cube_levels VALUES ('Cube', 'Place', 1, 'Half', NULL), ('Cube', 'Place', 2, 'Region', "
        "NULL);"
        "CREATE TABLE cube_measures (cube, name, value_column); INSERT INTO cube_measures VALUES ('Cube', "
        "'Amount', 'Amount')");
    OlapCubeSource cube;
    cube.connectionText =
        encryptConnectionText(u"Driver=sqlite;Database=" + sales.data().folder.text("sales.db") + u"#Cube");
    std::unique_ptr<RDOlapGridObject> made;
    ASSERT_EQ(RDOlapGridObject::create(sales.footer(0), cube, {{{u"Place", 2, 3}}, {{u"Measures", 1, 1}}}, {},
                                       made),
              errors::none)
        << lastErrorChain();
    RDOlapGridObject& grid = sales.add(std::move(made), sales.footer(0), {100, 100, 200, 200});
    for (const auto& [level, tip] : {std::pair(3, "East : 40"), std::pair(2, "Upper : 50")}) {
        page.reset();
        sales.clear(sales.header(0));
        OlapChartSettings settings;
        settings.axes[0] = {u"Place", level};
        addMap(sales, sales.header(0),
               std::make_unique<RDOlapValueGridDefinition>(sales.report(), &grid, settings));
        for (int build = 0; build < 2; ++build) {
            forgetPictures();
            EXPECT_EQ(tipAt(inEast), tip);
        }
    }
}

TEST_F(Maps, EachGroupHasItsOwnMapAlthoughAllShareOneControl) {
    fill("('One','East',1), ('One','West',2), ('Two','East',3)");
    addGroupMap(sales, sales.header(1));
    page = sales.page(1);
    const auto both = mapsOn(*page);
    ASSERT_EQ(both.size(), 2u);
    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(both[0]->getToolTipText(inEast), u"East : 1");
        EXPECT_EQ(both[1]->getToolTipText(inEast), u"East : 3");
        EXPECT_EQ(colourAt(*pictureOf(*both[0]), inWest), white);
        EXPECT_EQ(colourAt(*pictureOf(*both[1]), inWest), noData);
        sales.data().document->dataSourceManager().getObjectInstanceManager().releaseCachesOf(
            both[0]->reportObject(), false);
    }
}

TEST_F(Maps, ACroppedMapKeepsItsTitleAndItsHits) {
    RDMapStyle& style = addGroupMap(sales, sales.header(0), 1, {500, 0, 8500, 2000}).mapDefinition()->style();
    style.mapTitle = u"Wide";
    style.showLegend = false;
    const BitmapPtr picture = pictureOf(shown());
    EXPECT_EQ(colourAt(*picture, {1000, 600}), black);
    EXPECT_EQ(tipAt({1500, 600}), "North : 10");
    EXPECT_EQ(tipAt({7800, 1900}), "South : 20");
    EXPECT_THAT(printed(), AllOf(HasSubstr("Wide"), Not(HasSubstr("Sum of"))));
}

TEST_F(Maps, AMovedViewAndAnOwnStyleAreSavedAndLoaded) {
    fill("('One','East',1), ('One','West',2), ('One','South',3)");
    addGroupMap(sales, sales.header(1));
    DSMapInstance& instance = firstInstance();
    const CountedPtr<RDMapStyle> own(new RDMapStyle);
    own->endColor = rgb(0, 200, 0);
    instance.setMapStyle(*own);
    instance.renamingSources = {u"East"};
    instance.renamingReplacements = {u"North"};
    const auto moveIntoTheSouth = [&](DSMapControl& control) {
        EXPECT_EQ(control.setMapInstance(&instance, false), errors::none);
        control.zoom({1500, 4500}, defaultRect, 4);
        control.pan({-12000, 0}, defaultRect);
        instance.geoset.coordSys = {.type = 3,
                                    .datumParameters = {1, 2},
                                    .parameters = {1, 2, 3, 4, 5, 6},
                                    .bounds = {1, 2, 3, 4},
                                    .affineUnits = 7};
        return control.applyCoordSys();
    };
    ASSERT_EQ(instance.mapObject().getMapWorker()->run(moveIntoTheSouth), errors::none);
    EXPECT_NEAR(instance.getGeosetRatios()[0], 0.26, 0.01);
    const DSGeoset view = instance.geoset;

    // Saves and loads the instance, because reports save only instances that come from a file.
    sales.data().saveWithData();
    TslvStream stream = memoryStream();
    stream.setDocument(sales.data().document.get());
    ASSERT_EQ(instance.save(stream), errors::none);
    ASSERT_EQ(stream.rewind(), errors::none);
    ASSERT_EQ(instance.load(stream), errors::none);
    ASSERT_TRUE(instance.key().dataSource);
    reopen();
    EXPECT_EQ(firstInstance().geoset, view);
    EXPECT_EQ(firstInstance().regionNameOf(u"East"), u"North");
    EXPECT_THAT(colours(), testing::Each(rgb(0, 200, 0)));
    EXPECT_EQ(tipAt(inNorth), "South : 3");
}

TEST_F(Maps, WithoutALayerForItsNamesAMapIsAGreyFrameOnAWholePage) {
    addRanges();
    sales.addText(u"The rest", sales.header(0), {0, 6100, 3000, 6400});
    const std::string sound = squaresLayer();
    const std::string files[] = {
        "",
        sound.substr(0, sound.size() / 2),
        std::string(200000, '['),
        "[1, 2]",
        R"({"features":[7,{"geometry":3,"properties":[1]},{"geometry":{"type":"Polygon","coordinates":[[[1],[2,"x"]],4]}}]})",
        layerOf(featureOf("North", "Polygon", "[[0,0],[1e308,0],[0,-1e308]]")),
        layerOf(featureOf("Nowhere", "Polygon", squareAt(0, 0)))};
    for (const std::string& content : files) {
        folder.write("squares.geojson", content);
        forgetPictures();
        EXPECT_THAT(colours(), testing::Each(rgb(244, 244, 244)));
        EXPECT_EQ(tipAt(inNorth), "");
        EXPECT_EQ(printed(), "The rest\f");
    }
    folder.write("squares.geojson", layerOf(featureOf("North", "Polygon", "[[1,1],[1,1],[1,1]]")));
    forgetPictures();
    EXPECT_THAT(printed(), HasSubstr("The rest"));
}

TEST_F(Maps, WithoutDescriptorsThePageFailsAndTheNextAttemptIsRight) {
    if (WithoutDescriptors::misleadsSanitizers) GTEST_SKIP();
    addRanges();
    const std::vector<COLORREF> sound = colours();
    forgetPictures();
    const auto control = createMapPart<IMapControl>();
    const auto addLayer = [&] {
        control.get(&IMapControl::get_Layers).get(&IMapLayers::Add, CString(u"squares"), Variant::missing());
    };
    {
        const WithoutDescriptors moment;
        EXPECT_THROW(sales.page(1), std::runtime_error);
        EXPECT_THROW(addLayer(), COleException);
    }
    addLayer();
    EXPECT_EQ(colours(), sound);
}

TEST_F(Maps, ALayersPathInAReportLeadsOnlyIntoTheMapFolders) {
    const TempFolder elsewhere;
    addRanges();
    DSMapInstance& instance = firstInstance();
    for (const auto& [name, isFound] : {std::pair("secret", false), std::pair("SQUARES", true)}) {
        instance.geoset = {};
        instance.geoset.addLayer({.name = fromUtf8(name),
                                  .filePath = elsewhere.write(name + std::string(".geojson"), squaresLayer()),
                                  .isVisible = true,
                                  .bounds = {},
                                  .labels = {}});
        forgetPictures();
        EXPECT_EQ(tipAt(inNorth), isFound ? "North : 10" : "");
    }
}

TEST_F(Maps, FormatModulesGetABitmap) {
    addRanges();
    RecordCursor cursor(sales.data().runToEnd());
    ASSERT_EQ(cursor.seek({}), errors::none);
    CountedPtr<HandleObject> picture;
    ASSERT_EQ(renderAnalysisPicture(*sales.report().grids().analysisObjects().front(), cursor, picture),
              errors::none);
    const BitmapPtr paper = whitePaper(8000 / 15, 6000 / 15);
    createBitmapContext(paper)->stretchPacked({0, 0, paper->width(), paper->height()},
                                              static_cast<GlobalBlock&>(*picture).bytes());
    EXPECT_EQ(colourAt(*paper, inWest), rgb(240, 0, 0));
    EXPECT_EQ(colourAt(*paper, {7000, 5000}), white);
}

TEST(MapStyles, KeepTheSettingsOfTheirThemeAndRefuseAnother) {
    MapSettings settings[5];
    settings[0].distributionCode = MapDistribution::quantiles;
    settings[0].rangeCount = 9;
    settings[0].rangeFlag = false;
    std::swap(settings[0].startColor, settings[0].endColor);
    settings[1].dotFlag = 1;
    settings[2].symbolStyle = {
        3, u"Pin", true, 20,    false, 66,  {u"Dots", 0x100000002, true, false, true, false, 700, 2},
        1, 2,      true, false, 5,     true};
    settings[3].pieSize = MapChartSize::large;
    settings[3].pieFlag = false;
    settings[4].barSize = MapChartSize::small;
    settings[4].legendLayout = MapLegendLayout::compact;
    settings[4].legendSubtitle = u"Below";
    settings[4].customLegendTitles = true;
    for (WORD kind = 0; kind < 5; ++kind) {
        RDMapStyle written, read;
        settings[kind].themeKind = MapThemeKind{kind};
        written.copyFrom(settings[kind]);
        TslvStream stream = memoryStream();
        ASSERT_EQ(written.save(stream), errors::none);
        TslvStream again = readAgain(stream);
        EXPECT_EQ(read.load(again), errors::none);
        EXPECT_TRUE(static_cast<MapSettings&>(read) == settings[kind]) << kind;
    }

    // Refuses a style whose first record names pies, but whose second record has the settings for ranges.
    TslvStream stream = memoryStream();
    ASSERT_EQ(saveFields(stream,
                         [](RecordFields& record) {
                             record.record({.tag = 283, .width = LengthWidth::four}, [](RecordFields& inner) {
                                 LONG option = 1;
                                 inner.spare16(3), inner.spareString(), inner.spare32(), inner.spareString(),
                                     inner.spareString();
                                 inner.packed15(option);
                             });
                             record.record({.tag = 298, .width = LengthWidth::four},
                                           [](RecordFields& inner) { inner.spare32(); });
                         }),
              errors::none);
    TslvStream again = readAgain(stream);
    EXPECT_EQ(RDMapStyle().load(again), errors::notSupported);
}

TEST(MapThreads, TwoDrawWhileAThirdOpensAndClosesReports) {
    const MapFolder folder;
    pinFonts();
    const auto drawReports = [](int reports, int pictures) {
        initPerThread();
        while (reports-- > 0) {
            PagedSales<> sales(20, 1);
            RDMapObject& map = addGroupMap(sales, sales.header(0));
            const std::string tip = sales.query(
                "SELECT 'East : ' || printf('%g', sum(Amount)) FROM Orders WHERE Region = 'East'");
            const PagePtr page = sales.page(1);
            for (int picture = 0; picture < pictures; ++picture) {
                map.invalidateInstancesOnly(false);
                EXPECT_EQ(greenOf(colourAt(*pictureOf(*mapsOn(*page).at(0)), inEast)) % 85, 0);
                EXPECT_EQ(narrow(mapsOn(*page).at(0)->getToolTipText(inEast)) + '\n', tip);
            }
        }
        uninitPerThread();
    };
    setPerThreadMode(true);
    { const std::jthread first(drawReports, 2, 10), second(drawReports, 2, 10), third(drawReports, 8, 1); }
    setPerThreadMode(false);
    // Closing the last report has ended its dispatcher and worker thread, so this call starts a new
    // dispatcher, which has no other user.
    EXPECT_EQ(getMapJobDispatcher().use_count(), 1);
}

TEST_F(Maps, TheSampleLayerIsFoundBesideTheModulesAndShowsAllThemes) {
    sales.query(
        "DELETE FROM Orders; WITH r(i, name) AS (VALUES (1,'Aldermoor'), (2,'Brackwater'), (3,'Corrowen'), "
        "(4,'Dunmarrow'), (5,'Elverby'),"
        "(6,'Farrowdale'), (7,'Glenmarch'), (8,'Hollowmere'), (9,'Iskerry'), (10,'Jessamy'), (11,'Kestrel')),"
        "c(j, name) AS (VALUES (1,'Bicycles'), (2,'Clothing'), (3,'Repairs'))"
        "INSERT INTO Orders (Region, City, Amount) SELECT r.name, c.name, (i * 7 % 11 + 2) * (400 + (i * 5 + "
        "j * j * 3) % 7 * 310.5) FROM r, c");
    for (WORD kind = 0; kind < 5; ++kind) {
        RDSection& section = kind == 0 ? sales.header(0) : sales.footer(0);
        const LONG top = kind == 0 ? 0 : (kind - 1) * 7000;
        RDMapStyle& style = addGroupMap(sales, section, kind < 3 ? 1 : 2, {0, top, 10800, top + 5700})
                                .mapDefinition()
                                ->style();
        style.themeKind = MapThemeKind{kind};
        style.mapTitle = u"Sales by county";
        style.startColor = rgb(226, 238, 248);
        style.endColor = style.symbolStyle.secondSymbolColor = rgb(24, 80, 150);
    }
    EXPECT_EQ(faultsOfPdf(sales.writePdf()), "");
    EXPECT_THAT(printed(), AllOf(HasSubstr("Glenmarch"), HasSubstr("No data"), HasSubstr("1 dot = 200"),
                                 HasSubstr("Clothing"), HasSubstr("Tallest bar")));
}

}  // namespace
}  // namespace varnock::maps
