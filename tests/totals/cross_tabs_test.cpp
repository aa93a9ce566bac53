// The values of cross-tabs.

#include "foundation/buffers/imploder.h"
#include "model/grids/cross_tab_object.h"
#include "support/memory_stream.h"
#include "support/temp_folder.h"
#include "support/totalled_report.h"
#include "totals/cross_tabs/grid_value_map.h"
#include "totals/grid_stores/cross_tab_grid_manager.h"
#include "totals/spill/spill_file.h"

namespace varnock {
namespace {

class CrossTabValues : public testing::Test, protected TotalledReport {
protected:
    RDCrossTabObject& addCrossTab(WORD level, std::initializer_list<const char16_t*> rowFields,
                                  std::initializer_list<const char16_t*> columnFields,
                                  SummarySettings summary = {}) {
        RDCrossTabObject& crossTab =
            report().insertObject(RDCrossTabObject::create(footerOf(level)), footerOf(level), {});
        for (const char16_t* name : rowFields) EXPECT_EQ(crossTab.addRow(field(name)), errors::none);
        for (const char16_t* name : columnFields) EXPECT_EQ(crossTab.addColumn(field(name)), errors::none);
        summary.field = &field(u"Orders.Amount");
        EXPECT_EQ(crossTab.addSummary(summary), errors::none);
        return crossTab;
    }
    void addOrders() {
        addOrder(u"S", u"Rome", 1);
        addOrder(u"N", u"Oslo", 20);
        addOrder(u"W", u"Rome", 4);
        addOrder(u"N", u"Rome", 15);
        addOrder(u"W", u"Oslo", 6);
        addOrder(u"S", u"Rome", 4);
    }
    template <class Change>
    void changeRowGroup(RDCrossTabObject& crossTab, Change&& change) {
        RDGroupOptions options = crossTab.getGroupOptions(GridAxis::rows, 0);
        change(options);
        crossTab.getCrossTabGroup(GridAxis::rows, 0)->setGroupOptions(options);
    }

    // Returns the headers and cells as they are shown, with "*" for the grand total and "." for an empty
    // cell.
    static std::string describeGrid(const DSValueGrid& grid) {
        const auto nameOf = [&](const DSGridHeaderNode& header) {
            CountedPtr<DSFieldDataValue> name;
            const void* text = u"*";
            EXPECT_EQ(header.makeShownValue(*grid.gridObject(), nullptr, name), errors::none);
            EXPECT_EQ(name ? name->getValue(text) : errors::none, errors::none);
            return describeValue(ValueType::string, text);
        };
        const RDFieldDefinition& summary = *grid.gridObject()->getSummaryField(0);
        std::string text;
        for (WORD column = 0; column < grid.getColumnCount(); ++column)
            text += nameOf(grid.getColumnHeader(column)) + " ";
        for (WORD row = 0; row < grid.getRowCount(); ++row) {
            text += "| " + nameOf(grid.getRowHeader(row)) + ": ";
            for (WORD column = 0; column < grid.getColumnCount(); ++column) {
                const DSGridCell cell = grid.getCell(row, column);
                text +=
                    (cell.isEmpty() ? "." : describeValue(summary.valueType(), cell.getValueSlot(summary))) +
                    " ";
            }
        }
        return text.substr(0, text.size() - 1);
    }
    void expectGrid(RDCrossTabObject& crossTab, DWORD recordIndex, const std::string& expected) {
        for (const Input input : {Input::unsorted, Input::sorted}) {
            const std::unique_ptr<DSTotaller> made = total(input);
            const std::unique_ptr<DSTotaller> loaded = storedAndLoaded(*made);
            ASSERT_TRUE(loaded);
            loaded->releaseBuffers();
            // Removes the records, so that a totaller that lacks the grid can't compute it again.
            view.clear();
            for (DSTotaller* totaller : {made.get(), loaded.get()}) {
                CountedPtr<DSValueGrid> grid;
                ASSERT_EQ(totaller->getCrossTabGrid(recordIndex, crossTab, grid), errors::none);
                ASSERT_TRUE(grid);
                EXPECT_EQ(describeGrid(*grid), expected);
            }
        }
    }
};

TEST_F(CrossTabValues, HaveTotalsOfEveryLevelBehindOrBeforeTheirGroups) {
    addFormula(u"Size", u"if {Orders.Amount} > 5 then \"big\" else \"small\"");
    RDCrossTabObject& crossTab = addCrossTab(0, {u"Orders.Region", u"@Size"}, {u"@Size", u"Orders.City"});
    addOrder(u"S", u"Rome", 1);
    addOrder(u"N", u"Oslo", 20);
    addOrder(u"N", u"Rome", 2);
    addOrder(u"N", u"Rome", 30);
    expectGrid(crossTab, 0,
               "Oslo Rome big Rome small * | big: 20 30 50 . . 50 | small: . . . 2 2 2 | N: 20 30 50 2 2 52 "
               "| small: . . . 1 1 1 | S: . . . 1 1 1 | *: 20 30 50 3 3 53");
    crossTab.style().totalsFirst = {true, true};
    expectGrid(crossTab, 3,
               "* big Oslo Rome small Rome | *: 53 50 20 30 3 3 | N: 52 50 20 30 2 2 | big: 50 50 20 30 . . "
               "| small: 2 . . . 2 2 | S: 1 . . . 1 1 | small: 1 . . . 1 1");
}

TEST_F(CrossTabValues, HaveTheSameSpellingInAnyOrderOfRecords) {
    report().setCaseInsensitiveCompare(StringComparison::ignoreCase);
    RDCrossTabObject& crossTab = addCrossTab(0, {}, {u"Orders.City"});
    for (const char16_t* const city : {u"rome", u"Rome", u"Bern", u"bern", u"rome", u"Rome"})
        addOrder(u"N", city, 1);
    expectGrid(crossTab, 0, "Bern Rome * | *: 2 4 6");
}

TEST_F(CrossTabValues, BelongToTheirGroupEvenIfThatIsOthers) {
    addGroup(u"Orders.Region").setTopOrBottomN(1, false, false);
    sortGroupsBy(addSummary(1, {}), QVSortDirection::descending);
    RDCrossTabObject& crossTab = addCrossTab(1, {}, {u"Orders.City"});
    addOrders();
    expectGrid(crossTab, 1, "Oslo Rome * | *: 20 15 35");
    expectGrid(crossTab, 5, "Oslo Rome * | *: 6 9 15");
}

TEST_F(CrossTabValues, OfTheOthersGroupHaveARowForEachChangeOfABoolean) {
    addGroup(u"Orders.Region").setTopOrBottomN(1, false, false);
    sortGroupsBy(addSummary(1, {}), QVSortDirection::descending);
    addFormula(u"Big", u"{Orders.Amount} > 5");
    RDCrossTabObject& crossTab = addCrossTab(1, {u"@Big"}, {u"Orders.City"});
    changeRowGroup(crossTab, [](RDGroupOptions& options) { options.setCondition(1); });
    addOrder(u"N", u"Oslo", 100);
    addOrder(u"S", u"Oslo", 1);
    for (const int amount : {10, 2, 20, 3}) addOrder(u"W", u"Oslo", amount);
    expectGrid(crossTab, 5, "Oslo * | False: 1 1 | False: 12 12 | False: 23 23 | *: 36 36");
}

TEST_F(CrossTabValues, SortAndCutTheirRows) {
    RDCrossTabObject& crossTab = addCrossTab(0, {u"Orders.Region"}, {u"Orders.City"});
    addOrders();
    const auto limit = [&](WORD count, double percentage, bool discard) {
        changeRowGroup(crossTab, [&](RDGroupOptions& options) {
            options.setSortPairs({{1, 0}});
            options.setTopOrBottomN(count, discard, false);
            options.setTopNValue(percentage);
        });
    };
    limit(0, 0, false);
    expectGrid(crossTab, 0, "Oslo Rome * | N: 20 15 35 | W: 6 4 10 | S: . 5 5 | *: 26 24 50");
    limit(1, 0, false);
    expectGrid(crossTab, 0, "Oslo Rome * | N: 20 15 35 | Others: 6 9 15 | *: 26 24 50");
    limit(0, 90, true);
    expectGrid(crossTab, 0, "Oslo Rome * | N: 20 15 35 | W: 6 4 10 | *: 26 24 50");
    rows.rows.clear();
    for (const char16_t* const region : {u"N", u"S"}) addOrder(region, u"Oslo", 0);
    expectGrid(crossTab, 0, "Oslo * | N: 0 0 | S: 0 0 | *: 0 0");

    // If a summary is removed, rows stay sorted by the next one, which gets the number of the removed one.
    EXPECT_EQ(crossTab.addSummary({.field = &field(u"Orders.Amount"), .operation = QVSummaryType::maximum}),
              errors::none);
    changeRowGroup(crossTab, [](RDGroupOptions& options) { options.setSortPairs({{0, 0}, {1, 1}}); });
    crossTab.removeSummaryAt(0);
    EXPECT_EQ(crossTab.getGroupOptions(GridAxis::rows, 0).sortPairs(), (RDGroupOptions::SortPairs{{1, 0}}));
}

TEST_F(CrossTabValues, MayBePercentagesOfARowOrColumn) {
    RDCrossTabObject& ofColumns = addCrossTab(0, {u"Orders.Region"}, {u"Orders.City"},
                                              {.operation = QVSummaryType::count, .gridPercentageKind = 1});
    RDCrossTabObject& ofRows =
        addCrossTab(0, {u"Orders.Region"}, {u"Orders.City"}, {.gridPercentageKind = 2});
    addOrders();
    expectGrid(ofColumns, 0, "Oslo Rome * | N: 50 25 33 | S: . 50 33 | W: 50 25 33 | *: 100 100 100");
    expectGrid(ofRows, 0,
               "Oslo Rome * | N: 57.1429 42.8571 100 | S: . 100 100 | W: 60 40 100 | *: 52 48 100");
}

TEST_F(CrossTabValues, LeaveOutWhatASpecifiedOrderDiscardsAndTellFormulasTheirGroups) {
    RDCrossTabObject& crossTab = addCrossTab(0, {u"Orders.Region"}, {u"Orders.City"});
    addOrders();
    changeRowGroup(crossTab, [](RDGroupOptions& options) {
        RDValueRangeList groups;
        groups.ranges = {{u"West", u"{Orders.Region} = \"W\""}, {u"South", u"{Orders.Region} = \"S\""}};
        groups.othersMode = OthersMode::discard;
        options.setSortDirection(QVSortDirection::specifiedOrder);
        options.setSpecifiedGroups(&groups);
    });
    expectGrid(crossTab, 0, "Oslo Rome * | West: 6 4 10 | South: . 5 5 | *: 6 9 15");

    CountedPtr<DSValueGrid> grid;
    ASSERT_EQ(total()->getCrossTabGrid(0, crossTab, grid), errors::none);
    const auto valueIn = [&](WORD row, WORD column, const CString& name) {
        const GridValueMap values(&grid->getRowHeader(row), &grid->getColumnHeader(column), crossTab);
        const RDGridObject::ShownCell shown(crossTab, values);
        DSFieldDataValue* value =
            report().getObjectValueSource(*crossTab.getCell(1, 1)->getObjectAt(0), name);
        const void* text = nullptr;
        EXPECT_EQ(value ? value->getValue(text) : errors::none, errors::none);
        return describeValue(ValueType::string, text);
    };
    EXPECT_EQ(valueIn(1, 0, u"orders.region"), "South");
    EXPECT_EQ(valueIn(2, 1, u"Orders.City"), "Rome");
    EXPECT_EQ(valueIn(2, 1, u"Orders.Region"), "-");
}

TEST_F(CrossTabValues, HaveNoMoreColumnsThanCanBeCounted) {
    addCrossTab(0, {}, {u"Orders.Amount"});
    for (int i = 0; i < 0xFFFF; ++i) addOrder(nullptr, nullptr, i);
    prepare();
    DSTotaller totaller(*info, *this, true);
    for (std::size_t i = 0; i + 1 < view.size(); ++i) ASSERT_EQ(totaller.addRecord(*view[i]), errors::none);
    EXPECT_EQ(totaller.addRecord(*view.back()), ErrorNumber(31570));
}

TEST_F(CrossTabValues, ComeBackFromTheImplodedTotalsOfTheOldestFiles) {
    RDCrossTabObject& crossTab = addCrossTab(0, {}, {u"Orders.City"});
    addOrders();
    CZMemoryFile stored, plain, imploded;
    DSTotaller::StoredPlace place;
    SpillFile region(nullptr);
    std::span<const BYTE> bytes;
    ASSERT_EQ(total()->store(stored, place), errors::none);
    ASSERT_EQ(region.expandFrom(stored, place.offset, place.length), errors::none);
    ASSERT_EQ(region.view(0, region.size(), bytes), errors::none);
    plain.attach({bytes.begin(), bytes.end()}, 0);
    ASSERT_EQ(imploded.write("before", 6), errors::none);
    ASSERT_TRUE(CZImploder(&plain, &imploded).implode());

    std::unique_ptr<DSTotaller> totaller;
    CountedPtr<DSValueGrid> grid;
    ASSERT_EQ(DSTotaller::load(imploded, {.offset = 6}, {.isImploded = true}, *info, *this, totaller),
              errors::none);
    view.clear();
    ASSERT_EQ(totaller->getCrossTabGrid(0, crossTab, grid), errors::none);
    EXPECT_EQ(describeGrid(*grid), "Oslo Rome * | *: 26 24 50");
}

TEST_F(CrossTabValues, AndTheirTotallerAreSoundOrRefusedWhenDamaged) {
    addGroup(u"Orders.Region").setTopOrBottomN(1, false, false);
    addGroup(u"Orders.City");
    sortGroupsBy(addSummary(1, {}), QVSortDirection::descending);
    addSummary(2, {.field = &field(u"Orders.City"), .operation = QVSummaryType::maximum});
    RDCrossTabObject& crossTab = addCrossTab(1, {u"Orders.Region"}, {u"Orders.City"});
    addOrders();
    CZMemoryFile stored;
    DSTotaller::StoredPlace place;
    ASSERT_EQ(total()->store(stored, place), errors::none);
    SpillFile region(nullptr);
    std::span<const BYTE> whole;
    ASSERT_EQ(region.expandFrom(stored, place.offset, place.length), errors::none);
    ASSERT_EQ(region.view(0, region.size(), whole), errors::none);

    int refused = 0;
    for (std::size_t at = 0; at < whole.size(); ++at) {
        for (const BYTE damage : {0x01, 0x40, 0xFF}) {
            std::vector<BYTE> bytes(whole.begin(), whole.end());
            bytes[at] ^= damage;
            SpillFile damaged(nullptr);
            CZMemoryFile stream;
            ASSERT_EQ(damaged.append(bytes), errors::none);
            ASSERT_EQ(damaged.compressTo(stream, place.length, nullptr), errors::none);
            std::unique_ptr<DSTotaller> totaller;
            if (DSTotaller::load(stream, place, {}, *info, *this, totaller)) {
                ++refused;
                continue;
            }
            for (DWORD i = 0; totaller->findRecord(i); ++i) {
                std::optional<TotallerGroup> group;
                DSSummaryValues values;
                CountedPtr<DSValueGrid> grid;
                ASSERT_EQ(totaller->getGroupAt(2, i, group), errors::none);
                ASSERT_EQ(totaller->getGroupByPath(group->path(), group), errors::none);
                EXPECT_LT(i - group->firstRecord(), group->recordCount());
                EXPECT_EQ(group->getSummaryValues(values), errors::none);
                if (!totaller->getCrossTabGrid(i, crossTab, grid)) describeGrid(*grid);
            }
        }
    }
    EXPECT_GT(refused, 0);
}

TEST_F(CrossTabValues, AreKeptForTheirGroupAndSourceUntilTheCrossTabDiscardsThem) {
    addOrders();
    RDCrossTabObject& crossTab = addCrossTab(0, {u"Orders.Region"}, {u"Orders.City"});
    CountedPtr<DSValueGrid> grid;
    ASSERT_EQ(total()->getCrossTabGrid(0, crossTab, grid), errors::none);
    DSCrossTabGridManager kept(*document);
    kept.addGrid(crossTab, {7, {1, 2}}, grid);
    kept.addGrid(crossTab, {8, {1, 2}}, grid);
    kept.removeGridsOfDataSource(8);
    EXPECT_FALSE(kept.findGrid(crossTab, {8, {1, 2}}));
    EXPECT_FALSE(kept.findGrid(crossTab, {7, {1, 3}}));

    const TempFolder folder;
    ASSERT_TRUE(document->saveDocument(folder.text("report.rpt"), 0));
    TslvStream written = memoryStream();
    ASSERT_EQ(kept.save(written, [](DWORD) { return WORD{0}; }), errors::none);
    TslvStream read = readAgain(written);
    DSCrossTabGridManager loaded(*document);
    ASSERT_EQ(loaded.load(read, [](WORD) { return DWORD{9}; }), errors::none);
    const CountedPtr<DSValueGrid> again = loaded.findGrid(crossTab, {9, {1, 2}});
    ASSERT_TRUE(again);
    EXPECT_EQ(describeGrid(*again), describeGrid(*grid));

    crossTab.discardComputedGrid();
    EXPECT_FALSE(kept.findGrid(crossTab, {7, {1, 2}}));
    EXPECT_FALSE(loaded.findGrid(crossTab, {9, {1, 2}}));
}

}  // namespace
}  // namespace varnock
