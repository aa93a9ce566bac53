// Tests of when the grids of cross-tabs over print-time formulas are kept, and when they are computed again.
#include <cmath>

#include "model/grids/cross_tab_object.h"
#include "records/walked_records.h"
#include "totals/cross_tabs/value_grid.h"
#include "totals/grid_stores/cross_tab_grid_manager.h"

namespace varnock {
namespace {

class KeptGrids : public testing::Test {
protected:
    using Grids = std::vector<CountedPtr<DSValueGrid>>;

    KeptGrids() {
        sales.addFormula(u"Late", u"WhilePrintingRecords; {Orders.Id} * 2");
        RDSection& footer = sales.footer(1);
        RDCrossTabObject& made =
            sales.report().insertObject(RDCrossTabObject::create(footer), footer, {0, 300, 100, 400});
        EXPECT_EQ(made.addRow(sales.field(u"Orders.City")), errors::none);
        EXPECT_EQ(made.addSummary({.field = &sales.field(u"@Late"), .operation = QVSummaryType::sum}),
                  errors::none);
    }

    RDCrossTabObject& crossTab() const { return *asCrossTab(sales.report().grids().crossTabs().at(0)); }
    void setFormula(const CString& text) const {
        sales.report().setFormulaText(static_cast<RDFormulaFieldDefinition&>(sales.field(u"@Late")),
                                      u"WhilePrintingRecords; " + text, QVFormulaSyntax::varnock);
    }
    // Returns the grid of the cross-tab for each region.
    Grids grids(const std::function<void(RecordCursor&)>& prepare = {}) {
        Grids all;
        walk(sales.runToEnd(), {}, [&](RecordCursor& cursor) {
            if (!lastOfGroups(1)(cursor)) return false;
            if (prepare) prepare(cursor);
            EXPECT_EQ(cursor.getCrossTabGrid(crossTab(), all.emplace_back()), errors::none)
                << lastErrorChain();
            return false;
        });
        return all;
    }
    std::string grandTotals(const Grids& all) const {
        std::string text;
        for (const auto& grid : all) {
            const RDFieldDefinition& summary = *crossTab().getSummaryField(0);
            const void* total =
                grid->getValueSlot(grid->getRowCount() - 1, grid->getColumnCount() - 1, summary);
            text += std::to_string(std::llround(fieldValueToDouble(summary.recordValueType(), total) / 100)) +
                    '\n';
        }
        return text;
    }
    std::string sums(const std::string& value, const std::string& where = "1") const {
        return sales.query("SELECT sum(" + value + ") FROM Orders WHERE " + where +
                           " GROUP BY Region ORDER BY Region;");
    }

    SalesReport<> sales{200, 1};
};

TEST_F(KeptGrids, AreComputedOnceUntilTheirFormulasOrRecordsChange) {
    const Grids first = grids();
    EXPECT_EQ(grandTotals(first), sums("Id * 2"));
    EXPECT_TRUE(grids() == first);

    setFormula(u"{Orders.Id} * 3");
    EXPECT_EQ(grandTotals(grids()), sums("Id * 3"));
    sales.select(u"{Orders.Id} > 50");
    EXPECT_EQ(grandTotals(grids()), sums("Id * 3", "Id > 50"));
    sales.query("UPDATE Orders SET Id = Id + 1000 WHERE Id > 50;");
    sales.document->discardAllSavedData();
    EXPECT_EQ(grandTotals(grids()), sums("Id * 3", "Id > 50"));
}

TEST_F(KeptGrids, AreKeptWhileTheirVariablesHaveTheSameValues) {
    for (const char16_t* scope : {u"Global", u"Shared"}) {
        setFormula(CString(scope) + u" NumberVar scale" + scope + u"; {Orders.Id} * scale" + scope);
        const auto& formula = static_cast<RDFormulaFieldDefinition&>(sales.field(u"@Late"));
        const auto scaledBy = [&](double factor) {
            return grids([&](RecordCursor& cursor) {
                cursor.getVariableSet()->getOwnValue(*formula.variables().at(0)).value =
                    FLValue::number(factor * 100);
            });
        };
        const Grids first = scaledBy(2);
        EXPECT_EQ(grandTotals(first), sums("Id * 2"));
        EXPECT_TRUE(scaledBy(2) == first);
        EXPECT_EQ(grandTotals(scaledBy(3)), sums("Id * 3"));
        EXPECT_FALSE(scaledBy(2).at(0) == first.at(0)) << "only the last grid is kept";
    }
}

TEST_F(KeptGrids, AreNotKeptWhenTheyDependOnThePages) {
    setFormula(u"{Orders.Id} * PageNumber");
    const Grids first = grids();
    EXPECT_FALSE(grids().at(0) == first.at(0));
}

TEST_F(KeptGrids, AreNotKeptWhenACancelLeavesThemIncomplete) {
    // The selection leaves out some records, because the cursor notices a cancel only when it skips a record.
    sales.select(u"{Orders.Id} Mod 2 = 0", SpecialFormula::groupSelection);
    walk(sales.runToEnd(), {}, [&](RecordCursor& cursor) {
        if (!lastOfGroups(1)(cursor)) return false;
        const JobScope job(sales.document->jobCancel());
        sales.document->jobCancel().request();
        CountedPtr<DSValueGrid> grid;
        EXPECT_NE(cursor.getCrossTabGrid(crossTab(), grid), errors::none);
        return false;
    });
    EXPECT_EQ(grandTotals(grids()), sums("Id * 2", "Id % 2 = 0"));
}

TEST_F(KeptGrids, AreSavedWithTheData) {
    const std::string expected = sums("Id * 2");
    const std::string changed = sums("Id * 5");
    grids();
    sales.saveWithData();
    sales.takeDatabaseAway();
    // Saves the grids again before anything has used them in the reopened report, so they must be copied from
    // file to file.
    ASSERT_EQ(sales.reopen(), errors::none) << lastErrorChain();
    sales.saveWithData("again.rpt");
    ASSERT_EQ(sales.reopen("again.rpt"), errors::none) << lastErrorChain();

    const DWORD source = sales.runToEnd().handle();
    const auto stored =
        sales.document->dataSourceManager().getCrossTabGridManager().findGrid(crossTab(), {source, {0}});
    const Grids loaded = grids();
    EXPECT_TRUE(loaded.at(0) == stored);
    EXPECT_EQ(grandTotals(loaded), expected);

    ASSERT_EQ(sales.reopen(), errors::none) << lastErrorChain();
    setFormula(u"{Orders.Id} * 5");
    EXPECT_EQ(grandTotals(grids()), changed);
}

}  // namespace
}  // namespace varnock
