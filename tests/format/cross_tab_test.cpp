// Cross-tabs that are divided between pages, and between sheets beside each other.
#include <gmock/gmock.h>

#include <map>

#include "designs.h"

namespace varnock {
namespace {

class CrossTabs : public testing::Test {
protected:
    CrossTabs() {
        sales.query(
            "UPDATE Orders SET City = 'City H' WHERE City IS NULL; "
            "UPDATE Orders SET Amount = 0 WHERE City = 'City B' OR Amount IS NULL");
        sales.setContentSize({sheetWidth, 4000});
        sales.addFormula(u"Month", u"ToText({Orders.Day}, 'MM')");
        grid = &designs::addCrossTab(sales, sales.header(0), {u"Orders.Region", u"Orders.City"}, {u"@Month"});
        grid->formatToChange().keepTogether = false;
        sales.header(0).ownOptions().keepTogether = false;
    }

    template <class Visit>
    void forEachPiece(Visit visit) {
        sales.forEachPage([&](const PFFormattedPage& page) {
            for (const auto& section : page.sections()) {
                for (const auto& object : section->objects()) {
                    if (object->isGridObject())
                        visit(page, static_cast<const PFFormattedGridObject&>(*object));
                }
            }
        });
    }

    // Returns "row headings|column heading|value" for each cell. Looks for the headings as a reader does,
    // beside and above the cell.
    std::string shownCells() {
        std::vector<std::string> cells;
        forEachPiece([&](const PFFormattedPage& page, const PFFormattedGridObject& object) {
            const GridPiece& piece = *object.piece();
            const RECT& bounds = object.getBounds();
            EXPECT_LE(bounds.bottom, page.contentSize().cy);
            EXPECT_EQ(bounds.left / sheetWidth, (bounds.right - 1) / sheetWidth);
            const auto textAt = [&](const RECT& rect) {
                const auto* found = object.findObjectAt(
                    {bounds.left + (rect.left + rect.right) / 2, bounds.top + (rect.top + rect.bottom) / 2});
                return found ? textOfObject(*found) : "?";
            };
            const auto headings = [&](GridAxis axis, const PFGridBand& band) {
                std::string names;
                for (const PFGridHeadingCell& cell : piece.headings) {
                    if (cell.axis == axis && cell.along.begin <= band.along.begin &&
                        cell.along.end >= band.along.end)
                        names += textAt(cell.rect()) + '|';
                }
                return names;
            };
            for (const PFGridBand& row : piece.bands.rows) {
                for (const PFGridBand& column : piece.bands.columns) {
                    cells.push_back(headings(GridAxis::rows, row) + headings(GridAxis::columns, column) +
                                    textAt(gridRect(GridAxis::rows, row.along, column.along)) + '\n');
                    std::erase(cells.back(), ',');
                }
            }
        });
        std::ranges::sort(cells);
        std::string all;
        for (const std::string& cell : cells) all += cell;
        return all;
    }

    static constexpr LONG sheetWidth = 9000;
    designs::Sales sales{400};
    RDCrossTabObject* grid;
};

TEST_F(CrossTabs, ShowEveryCellOnceUnderItsHeadings) {
    const std::string expected = sales.query(
        "WITH shown(name, Region, City) AS (SELECT DISTINCT Region || '|' || City, Region, City FROM Orders "
        "WHERE City <> 'City B' UNION SELECT Region || '|Total', Region, NULL FROM Orders "
        "UNION SELECT 'Total', NULL, NULL), "
        "months(month) AS (SELECT strftime('%m', Day) FROM Orders UNION SELECT 'Total') "
        "SELECT name || '|' || month || '|' || printf('%.2f', (SELECT total(Amount) FROM Orders o "
        "WHERE o.Region = coalesce(shown.Region, o.Region) AND o.City = coalesce(shown.City, o.City) "
        "AND month IN ('Total', strftime('%m', Day)))) AS line FROM shown, months ORDER BY line");
    grid->style().suppressEmpty.rows = true;
    grid->style().repeatRowLabels = true;
    for (const auto& [totalsFirst, pagesAcross] : {std::pair<bool, WORD>{false, 1}, {true, 2}}) {
        grid->style().totalsFirst = {totalsFirst, totalsFirst};
        grid->computeLayout();
        sales.report().page().pagesAcross = pagesAcross;
        sales.startAnew();
        EXPECT_EQ(shownCells(), expected);
        EXPECT_GT(sales.texts().size(), 2u);
        EXPECT_GT(sales.page(1)->getTotalWidth(), 2 * sheetWidth);
    }
}

TEST_F(CrossTabs, LeaveOutSuppressedTotals) {
    RDGroupOptions options = grid->getGroupOptions(GridAxis::rows, 0);
    options.suppressSubtotal = true;
    grid->getCrossTabGroup(GridAxis::rows, 0)->setGroupOptions(options);
    grid->style().suppressRowGrandTotals = grid->style().suppressColumnGrandTotals = true;
    grid->style().repeatRowLabels = true;
    const std::string cells = shownCells();
    EXPECT_EQ(std::ranges::count(cells, '\n'), 4 * 8 * 12);
    EXPECT_THAT(cells, testing::Not(testing::HasSubstr("Total")));
}

TEST_F(CrossTabs, BeginOnTheNextPageWhenNoRowFitsAndFailOnlyAtItsTop) {
    sales.addText(u"Above", sales.header(0), {0, 0, 1000, 240});
    grid->setPosition({100, 3500});
    grid->computeLayout();
    sales.header(0).setHeight(grid->getRect().bottom);
    std::vector<DWORD> pages;
    forEachPiece([&](const PFFormattedPage& page, const auto&) { pages.push_back(page.pageNumber()); });
    EXPECT_EQ(pages.at(0), 2u);

    sales.setContentSize({9000, 600});
    sales.startAnew();
    EXPECT_THAT([&] { sales.texts(); },
                testing::ThrowsMessage<std::runtime_error>(testing::HasSubstr("31568")));
}

TEST_F(CrossTabs, LetFormulasAskForTheGroupsOfACell) {
    auto& total = *grid->getCell(1, 0)->getObjectAt(0);
    RDFormulaFieldDefinition* const formula = addCondition(
        sales.fields(), ConditionId::displayString, u"'All of ' + GridRowColumnValue('Orders.Region')");
    ASSERT_EQ(formula->setFormattedObjectAndCompile(&total, total.getFieldDefinition()), errors::none);
    total.setConditionFormula(formula, static_cast<LONG>(ConditionId::displayString));
    std::vector<std::string> texts;
    forEachPiece([&](const PFFormattedPage&, const PFFormattedGridObject& piece) {
        for (const PFFormattedReportObject* object : piece.collectObjectsOf(total))
            texts.push_back(textOfObject(*object));
    });
    EXPECT_THAT(texts, testing::ElementsAre("All of East", "All of North", "All of South", "All of West"));
}

TEST_F(CrossTabs, GiveTheFormulasOfAHeaderTheValueOfItsGroupAndNotItsText) {
    sales.query("DELETE FROM Orders WHERE Id > 2");
    auto& header = *designs::addCrossTab(sales, sales.footer(0), {u"Orders.Id"}, {u"@Month"})
                        .getGroup(GridAxis::rows, 0)
                        ->headerObject();
    RDFormulaFieldDefinition* const formula =
        addCondition(sales.fields(), ConditionId::displayString, u"ToText(CurrentFieldValue * 10, 0)");
    ASSERT_EQ(formula->setFormattedObjectAndCompile(&header, header.getFieldDefinition()), errors::none);
    header.setConditionFormula(formula, static_cast<LONG>(ConditionId::displayString));
    std::vector<std::string> texts;
    forEachPiece([&](const PFFormattedPage&, const PFFormattedGridObject& piece) {
        for (const PFFormattedReportObject* object : piece.collectObjectsOf(header))
            texts.push_back(textOfObject(*object));
    });
    EXPECT_THAT(texts, testing::ElementsAre("10", "20"));
}

}  // namespace
}  // namespace varnock
