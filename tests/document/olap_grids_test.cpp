// OLAP grids in running reports, compared with sums that the database calculates.
#include <gmock/gmock.h>

#include "charts/model/chart_object.h"
#include "document/report_document/running_document.h"
#include "export/records/grid_cells.h"
#include "export/request/export_request.h"
#include "fields/definitions/database_field.h"
#include "fields/definitions/olap_fields.h"
#include "format/grids/formatted_olap_grid.h"
#include "foundation/text/connection_text.h"
#include "model/olap/olap_errors.h"
#include "records/instances/grid_manager.h"
#include "records/instances/instance_manager.h"
#include "records/instances/olap_instance.h"
#include "support/memory_stream.h"
#include "support/paged_report.h"
#include "totals/chart_values/chart_value_grid.h"
#include "totals/cross_tabs/value_grid.h"

namespace varnock {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::ThrowsMessage;

class OlapGrids : public testing::Test {
protected:
    OlapGrids() {
        sales.query(
            "UPDATE Orders SET City = 'City H' WHERE City IS NULL;"
            // Some cities have the name of their region.
            "UPDATE Orders SET City = Region WHERE City = 'City A';"
            "CREATE VIEW Cube AS SELECT Region, City, 'H' || ((strftime('%m', Day) + 5) / 6) AS Half, "
            "strftime('%m', Day) AS Month, CASE Id % 3 WHEN 0 THEN 'shop' ELSE 'web' END AS Way, Amount FROM "
            "Orders;"
            "CREATE TABLE cube_levels (cube TEXT, dimension TEXT, position INTEGER, key_column TEXT, "
            "caption_column TEXT);"
            "INSERT INTO cube_levels VALUES ('Cube', 'Place', 1, 'Region', NULL), ('Cube', 'Place', 2, "
            "'City', NULL), "
            "('Cube', 'Time', 1, 'Half', NULL), ('Cube', 'Time', 2, 'Month', NULL), ('Cube', 'Way', 1, "
            "'Way', NULL);"
            "CREATE TABLE cube_measures (cube TEXT, name TEXT, value_column TEXT);"
            "INSERT INTO cube_measures VALUES ('Cube', 'Amount', 'Amount');");
        sales.setContentSize({9000, 6000});
    }

    RDOlapGridObject& addGrid(RDSection& in, const RDOlapGridObject::Dimensions& dimensions,
                              RDGridStyle style = {}) {
        OlapCubeSource cube;
        cube.serverType = serverType;
        cube.connectionText = encryptConnectionText(u"Driver=sqlite;PWD=sesame;Database=" +
                                                    sales.data().folder.text("sales.db") + u"#Cube");
        std::unique_ptr<RDOlapGridObject> made;
        style.repeatRowLabels = true;
        EXPECT_EQ(RDOlapGridObject::create(in, cube, dimensions, style, made), errors::none);
        for (const auto& row : made->definition().groups(GridAxis::rows)) row->headerObject()->setWidth(800);
        in.ownOptions().keepTogether = false;
        grid = &sales.add(std::move(made), in, {100, 100, 200, 200});
        in.setHeight(grid->getRect().bottom);
        return *grid;
    }
    RDAnalysisObject& addChart(const OlapChartSettings& settings) {
        auto values = std::make_unique<RDOlapValueGridDefinition>(sales.report(), grid, settings);
        return sales.add(RDChartObject::create(sales.footer(0), std::move(values)), sales.footer(0),
                         {0, 0, 4000, 3000});
    }
    RDOlapGridQualifyDimCondition conditionOf(const CString& dimension, const CString& member = {}) {
        RDOlapDimensionFieldDefinition* field = nullptr;
        EXPECT_EQ(sales.fields().getOrCreateOlapDimensionField(*grid->getCubeInfo(), dimension, field),
                  errors::none);
        return RDOlapGridQualifyDimCondition(*field, member);
    }
    void hold(const RDOlapGridQualifyDimCondition& condition,
              OlapHeadingPlace place = OlapHeadingPlace::above) {
        EXPECT_EQ(grid->addQualifyDimCondition(condition), errors::none);
        EXPECT_EQ(grid->getSectionHeading().addLabel(condition, condition.memberName), errors::none);
        grid->getSectionHeading().place = place;
        grid->getSectionHeading().setWrapWidth(0);
        grid->computeLayout();
        grid->getSection()->setHeight(grid->getRect().bottom);
    }
    static OlapSelectionPtr selectionOf(std::initializer_list<CString> paths) {
        const OlapSelectionPtr selection(new RDOlapDimensionSelection);
        selection->membersGiven = !std::empty(paths);
        for (const CString& path : paths) selection->members.push_back({path});
        return selection;
    }
    void sliceByRegion() {
        sales.report().addGroup(sales.field(u"Orders.Region"));
        sales.clearAll();
        addGrid(sales.header(1), {{{u"Way", 2, 2}}, {{u"Time", 2, 2}}});
        sales.header(1).ownOptions().keepTogether = true;
        RDOlapGridQualifyDimCondition ofGroup = conditionOf(u"Place");
        ofGroup.addField(sales.field(u"Orders.Region"));
        hold(ofGroup);
    }
    std::string sumsByRegion() const {
        return sales.query(
            "SELECT Region || '|' || Way || '|' || Half || '|' || printf('%.2f', sum(Amount)) AS line "
            "FROM Cube GROUP BY Region, Way, Half ORDER BY line");
    }

    template <class Visit>
    void forEachPiece(Visit visit) {
        sales.forEachPage([&](const PFFormattedPage& page) {
            for (const auto& section : page.sections()) {
                for (const auto& object : section->objects()) {
                    const auto* piece = dynamic_cast<const PFFormattedOlapGridObject*>(object.get());
                    if (!piece) continue;
                    EXPECT_LE(piece->getBounds().bottom, page.contentSize().cy);
                    visit(*piece);
                }
            }
        });
    }
    static std::string labelsOf(const PFFormattedOlapGridObject& piece) {
        std::string labels;
        for (std::size_t i = 0; piece.sectionHeading() && i < piece.sectionHeading()->labels().size(); ++i)
            labels += textOfObject(*piece.sectionHeading()->labels()[i].text) + '|';
        return labels;
    }
    // Returns "labels|row headings|column headings|value" for each value, with the headings that a reader
    // finds beside and above it.
    std::string shownCells() {
        std::vector<std::string> cells;
        forEachPiece([&](const PFFormattedOlapGridObject& object) {
            const auto& design = static_cast<const RDGridObject&>(object.reportObject());
            const auto headings = [&](GridAxis axis, const RECT& value) {
                std::string names;
                for (const auto& group : design.definition().groups(axis)) {
                    for (const PFFormattedReportObject* name :
                         object.collectObjectsOf(*group->headerObject())) {
                        const RECT& at = name->getBounds();
                        if (axis == GridAxis::rows ? at.top <= value.top && at.bottom >= value.bottom
                                                   : at.left <= value.left && at.right >= value.right)
                            names += textOfObject(*name) + '|';
                    }
                }
                return names;
            };
            for (const auto& cell : design.definition().cells()) {
                for (const PFFormattedReportObject* value : object.collectObjectsOf(*cell->getObjectAt(0))) {
                    cells.push_back(labelsOf(object) + headings(GridAxis::rows, value->getBounds()) +
                                    headings(GridAxis::columns, value->getBounds()) + textOfObject(*value) +
                                    '\n');
                    std::erase_if(cells.back(), [](char c) { return c == ',' || c == ' '; });
                }
            }
        });
        std::ranges::sort(cells);
        std::string all;
        for (const std::string& cell : cells) all += cell;
        return all;
    }
    // Returns "group|series|value" for each value of the chart.
    std::string valuesOf(RDAnalysisObject& chart) {
        RecordCursor cursor(sales.data().run());
        ValueGridPtr values;
        EXPECT_EQ(cursor.seek({}), errors::none);
        EXPECT_EQ(sales.data().document->dataSourceManager().getGridManager().getGridInstance(cursor, chart,
                                                                                              values),
                  errors::none)
            << lastErrorChain();
        std::string text;
        for (WORD column = 0; values && column < values->getColumnCount(); ++column) {
            for (WORD row = 0; row < values->getRowCount(); ++row) {
                if (!values->getValuePtr(row, column, 0)) continue;
                text += toUtf8(values->getLabel(GridAxis::columns, column) + u'|' +
                               values->getLabel(GridAxis::rows, row)) +
                        '|' + std::to_string(*values->getValuePtr(row, column, 0)) + '\n';
            }
        }
        return text;
    }
    void reopen(const std::string& name) {
        sales.reopen(name);
        grid = asOlapGrid(sales.report().grids().olapGrids().at(0));
    }

    PagedSales<RunningDocument> sales{400};
    CString serverType;
    RDOlapGridObject* grid = nullptr;
};

TEST_F(OlapGrids, ShowEveryCellOnceUnderItsHeadings) {
    addGrid(sales.header(0), {{{u"Place", 2, 3}, {u"Way", 1, 2}}, {{u"Time", 2, 3}}});
    const auto expected = [&](const char* columnsFirst) {
        return sales.query(
            std::string("WITH two(deep) AS (VALUES (0), (1)), named AS (SELECT Amount, "
                        "Region || iif(p.deep, '|' || replace(City, ' ', ''), '') || '|All' || iif(w.deep, "
                        "'|' || Way, '') AS r, "
                        "Half || iif(t.deep, '|' || Month, '') AS c FROM Cube, two p, two w, two t WHERE "
                        "Amount IS NOT NULL) "
                        "SELECT ") +
            columnsFirst +
            " || '|' || printf('%.2f', sum(Amount)) AS line FROM named GROUP BY r, c ORDER BY line");
    };
    EXPECT_EQ(shownCells(), expected("r || '|' || c"));
    EXPECT_GT(sales.texts().size(), 2u);
    EXPECT_GT(sales.page(1)->getTotalWidth(), 9000);

    ASSERT_EQ(grid->pivot(), errors::none);
    for (const auto& row : grid->definition().groups(GridAxis::rows)) row->headerObject()->setWidth(800);
    sales.startAnew();
    EXPECT_EQ(shownCells(), expected("c || '|' || r"));
}

TEST_F(OlapGrids, IndentTheLevelsOfADimensionInOneColumn) {
    RDGridStyle style;
    style.indentRowLabels = true;
    style.rowLabelIndent = 200;
    addGrid(sales.header(0), {{{u"Time", 1, 3}}, {{u"Way", 1, 1}}}, style);
    hold(conditionOf(u"Place", u"Place@All"), OlapHeadingPlace::left);
    sales.setContentSize({9000, 9000});
    std::vector<std::size_t> counts;
    std::vector<LONG> lefts;
    forEachPiece([&](const PFFormattedOlapGridObject& piece) {
        for (const auto& level : grid->definition().groups(GridAxis::rows)) {
            const auto names = piece.collectObjectsOf(*level->headerObject());
            counts.push_back(names.size());
            lefts.push_back(names.at(0)->getBounds().left);
            for (const PFFormattedReportObject* name : names) {
                const PFGridHeadingCell* hit =
                    piece.findHeadingCellAt({piece.getBounds().left + name->getBounds().left + 1,
                                             piece.getBounds().top + name->getBounds().top + 1});
                EXPECT_TRUE(hit && hit->design == level->headerObject());
            }
        }
        EXPECT_FALSE(piece.findHeadingCellAt({piece.getBounds().left + 1, piece.getBounds().top + 1}));
    });
    EXPECT_THAT(counts, ElementsAre(1, 2, 12));
    EXPECT_THAT(lefts, ElementsAre(lefts.at(0), lefts.at(0) + 200, lefts.at(0) + 400));
}

TEST_F(OlapGrids, ShowEachGroupItsOwnSliceEvenFromSavedDataAlone) {
    sliceByRegion();
    const std::string expected = sumsByRegion();
    sales.startAnew();
    sales.data().saveWithData("first.rpt");
    EXPECT_EQ(shownCells(), expected);

    sales.data().takeDatabaseAway();
    reopen("first.rpt");
    sales.data().saveWithData("second.rpt");
    reopen("second.rpt");
    EXPECT_EQ(shownCells(), expected);
    EXPECT_FALSE(sales.pageData(1).empty());
    EXPECT_EQ(decryptConnectionText(grid->getCubeInfo()->source().connectionText).find(u"sesame"), -1);
}

// The report's groups ignore case and include one for nulls, and some cities are called like a region.
TEST_F(OlapGrids, AreSlicedAsTheReportGroupsItsRecords) {
    sales.query(
        "UPDATE Orders SET Region = NULL WHERE Id % 7 = 0; UPDATE Orders SET City = 'West' WHERE City = "
        "'City B';"
        "UPDATE Orders SET Region = 'EAST', City = upper(City) WHERE Region = 'East' AND Id % 3 = 0");
    for (const CString name : {u"Orders.Region", u"Orders.City"}) sales.report().addGroup(sales.field(name));
    sales.clearAll();
    const auto addSlicedGrid = [&](LONG group, std::initializer_list<CString> fields) {
        addGrid(sales.header(group), {{{u"Way", 2, 2}}, {{u"Time", 2, 2}}});
        sales.header(group).ownOptions().keepTogether = true;
        RDOlapGridQualifyDimCondition ofGroup = conditionOf(u"Place");
        for (const CString& name : fields) ofGroup.addField(sales.field(name));
        hold(ofGroup);
    };
    addSlicedGrid(1, {u"Orders.Region"});
    addSlicedGrid(2, {u"Orders.Region", u"Orders.City"});
    const auto linesOf = [](std::string text) {
        std::ranges::transform(text, text.begin(), [](char c) { return static_cast<char>(std::tolower(c)); });
        std::istringstream all(text);
        std::multiset<std::string> lines;
        for (std::string line; std::getline(all, line);) lines.insert(line);
        return lines;
    };
    EXPECT_EQ(linesOf(shownCells()), linesOf(sales.query(R"(
        WITH facts AS (SELECT ifnull(lower(Region), '') AS r, lower(City) AS c, Way || '|' || Half AS place,
                              Amount FROM Cube WHERE Amount IS NOT NULL),
             sums AS (SELECT r AS label, place, sum(Amount) AS total FROM facts GROUP BY r, place UNION ALL
                      SELECT iif(r = '', c, r), place, sum(Amount) FROM facts GROUP BY r, c, place)
        SELECT replace(label, ' ', '') || '|' || place || '|' || printf('%.2f', total) FROM sums)")));
}

TEST_F(OlapGrids, AreSlicedAgainWhenTextsAreComparedDifferently) {
    sales.query("UPDATE Orders SET Region = 'EAST' WHERE Region = 'East' AND Id % 3 = 0");
    sliceByRegion();
    EXPECT_NE(shownCells(), sumsByRegion());
    sales.report().setCaseInsensitiveCompare(StringComparison::exact);
    sales.startAnew();
    EXPECT_EQ(shownCells(), sumsByRegion());
}

TEST_F(OlapGrids, KeepWhatAnotherProgramHasSavedForOneSlice) {
    sliceByRegion();
    const auto firstInstance = [&] {
        RecordCursor cursor(sales.data().run());
        EXPECT_EQ(cursor.seek({}), errors::none);
        return sales.data().document->dataSourceManager().getObjectInstanceManager().getInstance(cursor,
                                                                                                 *grid);
    };
    DSObjectInstanceKey key = firstInstance()->key();
    TslvStream written = memoryStream();
    written.setDocument(sales.data().document.get());
    ASSERT_EQ(saveFields(written,
                         [&](RecordFields& record) {
                             CString view = u"<View/>";
                             record.record({.tag = 120, .version = 0x0701, .width = LengthWidth::four},
                                           [&](RecordFields& inner) { inner.string(view); });
                             record.record({.tag = 69, .version = 0x0701, .width = LengthWidth::four}, key);
                             record.record({.tag = 121, .version = 0x0701, .width = LengthWidth::none},
                                           [](RecordFields&) {});
                         }),
              errors::none);
    TslvStream stream = readAgain(written);
    stream.setDocument(sales.data().document.get());
    DSObjectInstance& instance = *firstInstance();
    ASSERT_EQ(instance.load(stream), errors::none);
    // Loading has given the source a number that only files use, so this sets the original key again.
    const_cast<DSObjectInstanceKey&>(instance.key()) = key;

    sales.data().saveWithData();
    reopen("sales.rpt");
    EXPECT_TRUE(firstInstance()->hasOwnState());
    EXPECT_EQ(shownCells(), sumsByRegion());
}

TEST_F(OlapGrids, ReadTheirCubeAgainWithTheRecords) {
    sliceByRegion();
    RDAnalysisObject& chart = addChart({.axes = {{{u"Time", 2}}}});
    const std::string before = shownCells();
    const std::string charted = valuesOf(chart);
    sales.query("UPDATE Orders SET Amount = Amount + 1");
    sales.startAnew();
    EXPECT_EQ(shownCells(), before);

    DataSourceManager& manager = sales.data().document->dataSourceManager();
    manager.beginRefresh();
    sales.startAnew();
    EXPECT_EQ(shownCells(), sumsByRegion());
    EXPECT_NE(valuesOf(chart), charted);
    manager.undoRefresh();
    for (const bool isComputedAnew : {false, true}) {
        if (isComputedAnew) grid->setView(OlapView(*grid->getView()));
        sales.startAnew();
        EXPECT_EQ(shownCells(), before);
        EXPECT_EQ(valuesOf(chart), charted);
    }
    manager.discardAllSavedData(true);
    sales.startAnew();
    EXPECT_EQ(shownCells(), sumsByRegion());
}

TEST_F(OlapGrids, RemainWhenARefreshCannotOpenTheirCube) {
    sliceByRegion();
    const std::string before = shownCells();
    sales.data().saveWithData();
    reopen("sales.rpt");
    sales.query("UPDATE Orders SET Amount = Amount + 1; ALTER TABLE cube_measures RENAME TO gone");
    EXPECT_TRUE(failed(sales.data().document->exportRequest().refreshData({}, true)));
    EXPECT_EQ(shownCells(), before);
    sales.query("ALTER TABLE gone RENAME TO cube_measures");
    EXPECT_EQ(sales.data().document->exportRequest().refreshData({}, true), S_OK) << lastErrorChain();
    sales.startAnew();
    EXPECT_EQ(shownCells(), sumsByRegion());
}

TEST_F(OlapGrids, AreSavedWithTheRecordsThatTheyWereReadWith) {
    sliceByRegion();
    const std::string before = shownCells();
    sales.data().document->dataSourceManager().beginRefresh();
    sales.data().takeDatabaseAway();
    sales.data().saveWithData();
    reopen("sales.rpt");
    EXPECT_EQ(shownCells(), before);
}

TEST_F(OlapGrids, TakeTheirSliceFromAParameterAndNeedNoRecords) {
    addGrid(sales.header(0), {{{u"Way", 1, 1}}, {{u"Time", 1, 1}}});
    RDFieldManager& fields = *sales.report().getFieldManager();
    sales.addParameter(u"Whence", ValueType::string);
    RDOlapGridQualifyDimCondition ofParameter = conditionOf(u"Place");
    ofParameter.setParameterName(u"Whence");
    hold(ofParameter);
    // Renaming a table that was called like the parameter must not affect the parameter.
    fields.renameInFormulas(u"Whence", u"Orders", FieldKind::database);
    fields.findParameterFieldByName(u"Whence")->setName(u"Where");
    fields.renameInFormulas(u"Whence", u"Where", FieldKind::parameter);
    sales.select(u"false");
    RDAnalysisObject& chart = addChart({.axes = {{{u"Time", 1}, {u"Way", 1}}}});
    const std::pair<const char16_t*, std::string> cases[] = {
        {u"Place@All@East",
         sales.query(
             "SELECT 'East|All|All|' || printf('%.2f', sum(Amount)) FROM Cube WHERE Region = 'East'")},
        {u"Nowhere", ""}};
    for (const auto& [member, expected] : cases) {
        sales.data().parameters().parameters().ownSet()->values().at(0)->setSingleValue(member);
        sales.startAnew();
        EXPECT_EQ(shownCells(), expected);
        EXPECT_EQ(valuesOf(chart).empty(), expected.empty());
    }
}

TEST_F(OlapGrids, CarryTheirLabelsOverPages) {
    sales.query(
        "INSERT INTO cube_levels VALUES ('Cube', 'A', 1, 'Way', NULL), ('Cube', 'B', 1, 'Way', NULL)");
    addGrid(sales.header(0), {{{u"Time", 2, 3}}, {{u"Way", 1, 1}}});
    for (const CString name : {u"A", u"B", u"Place"}) hold(conditionOf(name, name + u"@All"));
    const struct {
        OlapHeadingPlace place;
        LONG labelHeight;
        std::vector<std::string> pages;
    } cases[] = {{OlapHeadingPlace::above, 240, {"A@All|B@All|Place@All|rows", "A@All|B@All|Place@All|rows"}},
                 {OlapHeadingPlace::above,
                  2600,
                  {"A@All|B@All|", "Place@All|rows", "A@All|B@All|", "Place@All|rows", "A@All|B@All|",
                   "Place@All|rows"}},
                 {OlapHeadingPlace::left, 240, {"A@All|B@All|Place@All|rows", "rows"}},
                 {OlapHeadingPlace::left, 4000, {"A@All|rows", "B@All|rows", "Place@All|"}}};
    for (const auto& one : cases) {
        grid->getSectionHeading().place = one.place;
        for (const auto& label : grid->getSectionHeading().elements()) label.text->setHeight(one.labelHeight);
        grid->computeLayout();
        sales.header(0).setHeight(grid->getRect().bottom);
        sales.startAnew();
        std::vector<std::string> pages;
        std::size_t rows = 0;
        forEachPiece([&](const PFFormattedOlapGridObject& piece) {
            pages.push_back(labelsOf(piece) + (piece.piece() ? "rows" : ""));
            rows += piece.piece() ? piece.piece()->bands.rows.size() : 0;
        });
        EXPECT_EQ(pages, one.pages);
        EXPECT_EQ(rows, 14u);
    }
}

TEST_F(OlapGrids, AreTextBetweenTabsWithoutTheLabelsThatAFormulaHides) {
    addGrid(sales.header(0), {{{u"Way", 1, 1}}, {{u"Time", 1, 1}}});
    hold(conditionOf(u"Place", u"Place@All"));
    ASSERT_EQ(grid->getSectionHeading().elements()[0].text->setCondition(ConditionId::objectVisibility,
                                                                         u"True", QVFormulaSyntax::varnock),
              errors::none);
    ExportRequest request(*sales.data().document);
    ExportOptionValues& options = request.getExportOptionValues();
    options.formatType = ExportFormatType::tabSeparatedText;
    options.destinationType = ExportDestinationType::diskFile;
    options.diskFileName = sales.data().folder.text("out");
    EXPECT_EQ(request.exportReport(Variant(false), {}), S_OK) << lastErrorChain();
    EXPECT_EQ(sales.data().folder.read("out"), "\tAll\r\nAll\t47,213.00\r\n");
}

TEST_F(OlapGrids, TakeOverTheSelectionsOfOlderFiles) {
    addGrid(sales.header(0), {{{u"Time", 2, 3}}, {{u"Way", 1, 2}}});
    hold(conditionOf(u"Place", u"\\\\All\\\\West"), OlapHeadingPlace::hidden);
    grid->setView({});
    for (const GridAxis axis : gridAxes) {
        const OlapSelectionPtr selection = axis == GridAxis::rows
                                               ? selectionOf({u"\\\\All\\\\H2\\\\08", u"\\\\All\\\\H3"})
                                               : selectionOf({});
        for (WORD entry = 0; entry < 2; ++entry) grid->getOlapGroup(axis, entry)->selection = selection;
    }
    ASSERT_EQ(sales.data().document->saveToFile(sales.data().folder.text("older.rpt"), false), errors::none);
    reopen("older.rpt");
    ASSERT_TRUE(grid->hasPendingSelections());
    EXPECT_EQ(shownCells(),
              sales.query(
                  "WITH two(deep) AS (VALUES (0), (1)) SELECT 'H2|08|All|' || iif(deep, Way || '|', '') || "
                  "printf('%.2f', sum(Amount)) AS line FROM Cube, two WHERE Region = 'West' AND Month = '08' "
                  "GROUP BY iif(deep, Way, '') ORDER BY line"));
    EXPECT_FALSE(grid->hasPendingSelections());
}

TEST_F(OlapGrids, GiveTheGroupsOfOlderFilesTheirMembers) {
    sales.query(R"(CREATE TABLE Level (Place VARCHAR(40));
        INSERT INTO Level SELECT DISTINCT '[Place].[All].[' || Region || ']' FROM Orders;)");
    sales.addTable(sales.data().folder.text("sales.db"), u"Level");
    DBDatabaseDefinition& database = *DBDatabaseDefinition::of(sales.report());
    ASSERT_EQ(database.renameTableAlias(u"Level", u"Place, Level 1"), errors::none);
    RDFieldDefinition& level = sales.field(u"Place, Level 1.Place");
    sales.report().addGroup(level);
    sales.clearAll();
    serverType = u"OLE DB for OLAP";
    addGrid(sales.header(1), {{{u"Way", 1, 1}}, {{u"Time", 1, 1}}}).setShowCaptions(false);
    RDOlapGridQualifyDimCondition ofGroup = conditionOf(u"Place");
    ofGroup.addField(level);
    ofGroup.selection = selectionOf({u"\\\\All\\\\West$3", u"\\\\All", u"\\\\All\\\\East"});
    hold(ofGroup);
    for (const GridAxis axis : gridAxes) grid->getOlapGroup(axis, 0)->selection = selectionOf({u"\\\\All"});
    RDGroupOptions options = sales.report().groups()[0]->groupOptions();
    options.setSortDirection(QVSortDirection::specifiedOrder);
    sales.report().groups()[0]->setGroupOptions(options);
    ASSERT_EQ(sales.data().document->saveToFile(sales.data().folder.text("older.rpt"), false), errors::none);

    reopen("older.rpt");
    const auto formulas = [&] {
        std::vector<std::string> texts;
        for (const RDValueRange& range : sales.report().groups()[0]->groupOptions().specifiedGroups()->ranges)
            texts.push_back(toUtf8(range.formula));
        return texts;
    };
    const auto west = testing::EndsWith(R"(1.Place} = "[Place].[All].[West]")");
    const auto east = testing::EndsWith(R"(1.Place} = "[Place].[All].[East]")");
    EXPECT_THAT(formulas(), ElementsAre(west, east));
    for (int twice = 0; twice < 2; ++twice) {
        sales.startAnew();
        const std::string shown = shownCells();
        for (const std::string region : {"West", "East"})
            EXPECT_THAT(
                shown, HasSubstr(sales.query("SELECT printf('%.2f', sum(Amount)) FROM Cube WHERE Region = '" +
                                             region + "'")));
        EXPECT_THAT(formulas(), ElementsAre(west, east, west, east));
    }
}

TEST_F(OlapGrids, FindTheSliceOfAnyKindOfValue) {
    sales.query(
        "CREATE TABLE Keys (Text CHAR(9), Number REAL, Long INTEGER, Whole INTEGER, Flag BOOLEAN, Day DATE, "
        "Clock TIME, Moment DATETIME, Amount REAL); INSERT INTO Keys VALUES ('a  ', 0.07, 1234567890123457, "
        "70000, 1, '2024-03-01', '08:30:00', '2024-03-01 08:30:00', 7);"
        "CREATE TABLE Served (Whole INTEGER); INSERT INTO Served VALUES (70000);"
        "DROP VIEW Cube; CREATE VIEW Cube AS SELECT * FROM Keys; DELETE FROM cube_levels;"
        "INSERT INTO cube_levels SELECT 'Cube', name, 1, name, NULL FROM pragma_table_info('Keys');");
    sales.addTable(sales.data().folder.text("sales.db"), u"Keys");
    // Reads the table `Served` through ODBC, where a column of integers has another type than in `Keys`.
    const ServerLogon server{
        u"qvdb_odbc.dll", {}, {u"-", sales.data().folder.text("sales.db"), {}, {}}, u"Driver=SQLite3"};
    QESourceDescription served;
    const CString logon = buildServerLogonString(server, u"Served", false, nullptr, served);
    ASSERT_EQ(
        DBDatabaseDefinition::of(sales.report())->addTableFromDescription(server.driverName, logon, served),
        errors::none);
    addGrid(sales.header(0), {{{u"Amount", 1, 1}}, {{u"Measures", 1, 1}}});
    for (const CString column : {u"Keys.Text", u"Keys.Number", u"Keys.Long", u"Served.Whole", u"Keys.Flag",
                                 u"Keys.Day", u"Keys.Clock", u"Keys.Moment"}) {
        RDOlapGridQualifyDimCondition ofRecord = conditionOf(column.mid(column.find(u'.') + 1));
        ofRecord.addField(sales.field(column));
        hold(ofRecord, OlapHeadingPlace::hidden);
    }
    EXPECT_EQ(shownCells(), "All|Amount|7.00\n");

    // Values that the report reads as equal belong to the same slice.
    sales.query(
        "UPDATE Keys SET Number = 0; INSERT INTO Keys SELECT Text, NULL, Long, Whole, Flag, Day, "
        "Clock, '2024-03-01 18:00:00', 5 FROM Keys");
    ReportDatabaseSettings& settings = sales.report().databaseSettings;
    for (const LONG toDateOrText : {1, 0}) {
        settings.convertDateTimeType = toDateOrText;
        static_cast<RDDatabaseFieldDefinition&>(sales.field(u"Keys.Moment")).computeValueType();
        sales.data().document->dataSourceManager().discardAllSavedData(true);
        for (const bool convertsNulls : {true, false}) {
            settings.convertNullFieldToDefault = convertsNulls;
            sales.startAnew();
            EXPECT_EQ(shownCells(),
                      toDateOrText == 1 && convertsNulls ? "All|Amount|12.00\n" : "All|Amount|7.00\n");
        }
    }
}

TEST_F(OlapGrids, FailEachTimeIfTheirCubeLacksWhatTheyNeed) {
    addGrid(sales.header(0), {{{u"Way", 2, 2}}, {{u"Time", 2, 2}}});
    hold(conditionOf(u"Place", u"Place@All@East"));
    addChart({.axes = {{{u"Time", 2}}}});
    const std::pair<const char*, const char*> losses[] = {
        {"DELETE FROM Orders WHERE Region = 'East'", "31779"},
        {"DELETE FROM cube_levels WHERE dimension = 'Way'", "29464"},
        {"DROP TABLE cube_measures", "31776"}};
    for (const auto& [loss, error] : losses) {
        sales.query(loss);
        grid->getCubeInfo()->setConnection(nullptr);
        for (const bool showsOnlyChart : {false, false, true}) {
            grid->formatToChange().visible = !showsOnlyChart;
            sales.startAnew();
            EXPECT_THAT([&] { sales.texts(); }, ThrowsMessage<std::runtime_error>(HasSubstr(error)));
        }
    }
}

TEST_F(OlapGrids, FollowACubeThatHasLostASliceDimension) {
    addGrid(sales.header(0), {{{u"Way", 2, 2}}, {{u"Time", 2, 2}}});
    hold(conditionOf(u"Colour", u"red"));
    EXPECT_EQ(grid->readCubeDefinition(), olapErrors::sliceRemoved);
    EXPECT_FALSE(grid->getSectionHeading().isShown());
    std::vector<CString> members;
    for (const auto& condition : grid->qualifyDimConditions()) members.push_back(condition.memberName);
    EXPECT_THAT(members, ElementsAre(u"Place@All", u"Measures@Amount"));
    EXPECT_EQ(grid->readCubeDefinition(), errors::none);
}

TEST_F(OlapGrids, GiveChartsTheirValuesAndKeepTheirOwnView) {
    addGrid(sales.header(0), {{{u"Place", 2, 3}, {u"Way", 1, 2}}, {{u"Time", 2, 3}}});
    const OlapView before = *grid->getView();
    const struct {
        OlapChartSettings::Axis groups, series;
        const char* sql;
    } cases[] = {
        {{u"Place", 2}, {u"Time", 2}, "Region, Half, sum(Amount) FROM Cube WHERE Way = 'web' GROUP BY 1, 2"},
        {{u"Time", 2}, {u"Time", 3}, "Half, Month, sum(Amount) FROM Cube WHERE Way = 'web' GROUP BY 1, 2"},
        {{u"Time", 3}, {}, "Month, 'web', sum(Amount) FROM Cube WHERE Way = 'web' GROUP BY 1"}};
    std::vector<std::string> expected;
    for (const auto& [groups, series, sql] : cases) {
        const OlapChartSettings settings{.subdivide = series.level != 0,
                                         .axes = {groups, series},
                                         .conditions = {conditionOf(u"Way", u"web")}};
        RDAnalysisObject& chart = addChart(settings);
        expected.push_back(sales.query(std::string("WITH sums(a, b, c) AS (SELECT ") + sql +
                                       ") SELECT a, b, printf('%f', c) FROM sums"));
        EXPECT_EQ(valuesOf(chart), expected.back());
    }
    EXPECT_EQ(*grid->getView(), before);

    sales.startAnew();
    sales.texts();
    sales.data().saveWithData();
    sales.data().takeDatabaseAway();
    reopen("sales.rpt");
    for (std::size_t index = 0; index < expected.size(); ++index)
        EXPECT_EQ(valuesOf(*sales.report().grids().analysisObjects().at(index)), expected[index]);
}

TEST_F(OlapGrids, AreHandedToExportModulesCellByCell) {
    addGrid(sales.header(0), {{{u"Way", 2, 2}, {u"Place", 1, 1}}, {{u"Time", 1, 2}}});
    hold(conditionOf(u"Measures", u"Amount"));
    grid->getSectionHeading().showDimensionNames = true;
    RDFieldObject& ofHalf = *grid->getCell(1, 1)->getObjectAt(0);
    ASSERT_EQ(ofHalf.setCondition(ConditionId::objectVisibility,
                                  u"GridRowColumnValue('Time, Level 1') = 'H2'", QVFormulaSyntax::varnock),
              errors::none);
    RecordCursor cursor(sales.data().run());
    CountedPtr<DSValueGrid> values;
    ASSERT_EQ(cursor.seek({}), errors::none);
    ASSERT_EQ(getOlapGrid(cursor, *grid, values), errors::none) << lastErrorChain();

    ExportRecordBuilder records({});
    const ExportGridRecord& structure = records.describeGrid(*grid);
    EXPECT_EQ(structure.rowGroupCount, 3);
    EXPECT_EQ(structure.heading->kind, exportGridHeadingObject);
    EXPECT_EQ(records.describeObject(*grid).top, structure.heading->top + structure.heading->height);
    GridCells cells(records, *grid, cursor, values, [](RDTextObject& text) { return text.getText(); });
    const ExportGridCellTable& table = cells.build(false);
    std::string text;
    for (const ExportGridRowRecord* row : std::span(table.rows, table.rowCount)) {
        for (const ExportGridCellRecord* cell : std::span(row->cells, row->cellCount)) {
            const bool isValue = row != table.rows[0] && row != table.rows[1] && cell != row->cells[0] &&
                                 cell != row->cells[1];
            if (cell && cell->hiddenReason == exportHiddenByFormat) {
                text += '-';
            } else if (cell && cell->content) {
                text += isValue ? std::to_string(*static_cast<const double*>(cell->content) / 100)
                                : toUtf8(static_cast<const char16_t*>(cell->content));
            }
            text += cell == row->cells[row->cellCount - 1] && cell ? '\n' : '|';
        }
    }
    EXPECT_EQ(text, "||All||\n|||H1|H2\n" +
                        sales.query(
                            "SELECT Way, 'All', printf('%f', sum(Amount)), printf('%f', sum(iif(Half = 'H1', "
                            "Amount, 0))), '-' FROM Cube GROUP BY Way"));
    EXPECT_THAT(std::span(table.columnDimensionSpans, 1), ElementsAre(2));
    const auto* label = static_cast<const ExportTextRecord*>(table.headingElements[0]->parts[0]->kindRecord);
    EXPECT_EQ(
        TextView(static_cast<const ExportTextRunRecord*>(label->paragraphs[0]->elements[0]->element)->text),
        u"Measures = Amount");
}

}  // namespace
}  // namespace varnock
