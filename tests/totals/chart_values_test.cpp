// The values that charts and maps show.

#include "foundation/dates/date_periods.h"
#include "model/analysis/analysis_object.h"
#include "model/analysis/cross_tab_value_grid.h"
#include "model/analysis/detail_value_grid.h"
#include "model/analysis/group_value_grid.h"
#include "model/grids/cross_tab_object.h"
#include "support/memory_stream.h"
#include "support/totalled_report.h"
#include "totals/chart_values/value_grid_builder.h"

namespace varnock {
namespace {

class PlainChart final : public RDAnalysisObject {
public:
    using RDAnalysisObject::RDAnalysisObject;
    bool isChart() const override { return true; }
    ErrorNumber loadBody(TslvStream&, RDSection&) override { return errors::notSupported; }
};

class ChartValues : public testing::Test, protected TotalledReport, PrintedRecords {
protected:
    ChartValues() {
        addOrder(u"S", u"Rome", 1);
        addOrder(u"N", u"Oslo", 20);
        addOrder(u"W", u"Rome", 4);
        addOrder(u"N", u"Rome", 15);
        addOrder(u"W", u"Oslo", 6);
        addOrder(u"S", u"Rome", 4);
    }

    template <class Values, class... Arguments>
    Values& addChart(WORD level, Arguments... arguments) {
        const CountedPtr<RDAnalysisObjectDefinition> definition(
            new RDAnalysisObjectDefinition(report(), std::make_unique<Values>(report(), arguments...)));
        chart = &report().insertObject(std::make_unique<PlainChart>(footerOf(level), definition),
                                       footerOf(level), {0, 0, 900, 900});
        return static_cast<Values&>(*definition->getValueGridDefinition());
    }
    RDGroupOptions groupsOf(const CString& name) const {
        return RDGroupOptions(&field(name), exactCondition(ValueType::string), QVSortDirection::ascending);
    }
    std::unique_ptr<DSGridValueBase> build(DWORD recordIndex = 0) {
        const std::unique_ptr<DSTotaller> totaller = total();
        std::unique_ptr<DSGridValueBase> grid = DSGridValueBase::create(*chart);
        EXPECT_EQ(buildValueGrid(*totaller, recordIndex, *this, *grid), errors::none);
        return grid;
    }
    // Returns the labels of the groups, then each series with its values, or "." for a missing value.
    static std::string describeGrid(const DSGridValueBase& grid) {
        std::string text;
        for (WORD column = 0; column < grid.getColumnCount(); ++column)
            text += narrow(grid.getLabel(GridAxis::columns, column)) + " ";
        for (WORD row = 0; row < grid.getRowCount(); ++row) {
            text += "| " + narrow(grid.getLabel(GridAxis::rows, row)) + ": ";
            for (WORD column = 0; column < grid.getColumnCount(); ++column) {
                const double* value = grid.getValuePtr(row, column, 0);
                text += (value ? std::to_string(static_cast<LONG>(*value)) : ".") + " ";
            }
        }
        return text.substr(0, text.size() - 1);
    }

    ErrorNumber walk(DWORD firstIndex, DWORD count, std::span<RDFormulaFieldDefinition* const>,
                     const Visit& visit) override {
        for (DWORD i = 0; i < count; ++i) {
            if (ErrorNumber error = visit(*view.at(firstIndex + i))) return error;
        }
        return errors::none;
    }

    RDAnalysisObject* chart = nullptr;
};

TEST_F(ChartValues, ComeFromTheGroupsBelowTheChart) {
    RDGroupOptions& regions = addGroup(u"Orders.Region");
    RDFieldDefinition& sum = addSummary(1, {.operation = QVSummaryType::sum});
    auto& values = addChart<RDGroupValueGridDefinition>(0);
    values.addGroupOptions(regions);
    values.addSummaryField(&sum);
    EXPECT_EQ(describeGrid(*build()), "N S W | Sum of Amount: 35 5 10");
}

TEST_F(ChartValues, ComeFromGroupsOfTheChartsOwn) {
    auto& values = addChart<RDDetailValueGridDefinition>(0);
    values.addGroupOptions(groupsOf(u"Orders.Region"));
    ASSERT_EQ(values.addSummary({.field = &field(u"Orders.Amount"), .operation = QVSummaryType::sum}),
              errors::none);
    EXPECT_EQ(describeGrid(*build()), "N S W | Sum of Amount: 35 5 10");

    values.groupSortFields[0].push_back(
        std::make_unique<RDSortField>(values.getSummaryField(0), QVSortDirection::descending));
    EXPECT_EQ(describeGrid(*build()), "N W S | Sum of Amount: 35 10 5");

    values.addGroupOptions(groupsOf(u"Orders.City"));
    EXPECT_EQ(describeGrid(*build()), "N W S | Oslo: 20 6 . | Rome: 15 4 5");

    // If the first grouping is removed, the second one keeps its order.
    values.groupSortFields[1].push_back(
        std::make_unique<RDSortField>(values.getSummaryField(0), QVSortDirection::ascending));
    values.removeGroupOptions(0);
    EXPECT_EQ(describeGrid(*build()), "Rome Oslo | Sum of Amount: 24 26");
}

// Like the report's totals, charts include the records of groups that a limit discards.
TEST_F(ChartValues, CountRecordsOfGroupsThatALimitDiscards) {
    addGroup(u"Orders.Region");
    addGroup(u"Orders.City").setTopOrBottomN(1, true, 0);
    sortGroupsBy(addSummary(2, {.operation = QVSummaryType::sum}), QVSortDirection::descending);
    for (const WORD level : {0, 1}) {
        auto& values = addChart<RDDetailValueGridDefinition>(level);
        values.addGroupOptions(groupsOf(u"Orders.City"));
        ASSERT_EQ(values.addSummary({.field = &field(u"Orders.Amount"), .operation = QVSummaryType::sum}),
                  errors::none);
        EXPECT_EQ(describeGrid(*build()),
                  level == 0 ? "Oslo Rome | Sum of Amount: 26 24" : "Oslo Rome | Sum of Amount: 20 15");
    }
    EXPECT_EQ(describeGrid(*build(3)), "Oslo Rome | Sum of Amount: 6 4");
}

TEST_F(ChartValues, HaveTheirSeriesInOrderWhereTheFirstColumnLacksSome) {
    addOrder(u"W", u"Bern", 15.004);
    auto& values = addChart<RDDetailValueGridDefinition>(0);
    for (const char16_t* name : {u"Orders.Region", u"Orders.City"}) values.addGroupOptions(groupsOf(name));
    ASSERT_EQ(values.addSummary({.field = &field(u"Orders.Amount"), .operation = QVSummaryType::sum}),
              errors::none);
    EXPECT_EQ(describeGrid(*build()), "N S W | Bern: . . 15 | Oslo: 20 . 6 | Rome: 15 5 4");

    RDGroupOptions& cities = *values.groupOptions()[1];
    cities.setSortDirection(QVSortDirection::descending);
    EXPECT_EQ(describeGrid(*build()), "N S W | Rome: 15 5 4 | Oslo: 20 . 6 | Bern: . . 15");
    cities.setSortDirection(QVSortDirection::specifiedOrder);
    RDValueRangeList specified;
    specified.ranges = {{u"Swiss", u"{Orders.City} = 'Bern'"}, {u"Other", u"{Orders.City} <> 'Bern'"}};
    cities.setSpecifiedGroups(&specified);
    EXPECT_EQ(describeGrid(*build()), "N S W | Swiss: . . 15 | Other: 35 5 10");

    RDCrossTabObject& crossTab =
        report().insertObject(RDCrossTabObject::create(footerOf(0)), footerOf(0), {});
    for (const char16_t* row : {u"Orders.Region", u"Orders.Amount"})
        ASSERT_EQ(crossTab.addRow(field(row)), errors::none);
    ASSERT_EQ(crossTab.addSummary({.field = &field(u"Orders.Amount"), .operation = QVSummaryType::count}),
              errors::none);
    addChart<RDCrossTabValueGridDefinition>(0, &crossTab, WORD{0}, ValueGridLayout::rows, true);
    EXPECT_EQ(describeGrid(*build()),
              "N S W | 1.00: . 1 . | 4.00: . 1 1 | 6.00: . . 1 | 15.00: 1 . . | "
              "15.00: . . 1 | 20.00: 1 . .");
}

TEST_F(ChartValues, OfEqualGroupsInOneColumnAreNeverAddedUp) {
    addOrder(u"N", u"Oslo", 7);
    addOrder(u"N", nullptr, 3);
    addOrder(u"N", u"", 5);
    const SummarySettings largest{.field = &field(u"Orders.Amount"), .operation = QVSummaryType::maximum};
    auto& details = addChart<RDDetailValueGridDefinition>(0);
    details.addGroupOptions(groupsOf(u"Orders.Region"));
    RDGroupOptions cities = groupsOf(u"Orders.City");
    cities.setSortDirection(QVSortDirection::recordOrder);
    details.addGroupOptions(cities);
    ASSERT_EQ(details.addSummary(largest), errors::none);
    EXPECT_EQ(describeGrid(*build()),
              "N S W | Oslo: 20 . 6 | Rome: 15 4 4 | Oslo: 7 . . | : 3 . . | : 5 . .");

    RDCrossTabObject& crossTab =
        report().insertObject(RDCrossTabObject::create(footerOf(0)), footerOf(0), {});
    for (const char16_t* row : {u"Orders.Region", u"Orders.City"})
        ASSERT_EQ(crossTab.addRow(field(row)), errors::none);
    ASSERT_EQ(crossTab.addColumn(field(u"Orders.City")), errors::none);
    ASSERT_EQ(crossTab.addSummary(largest), errors::none);
    for (const ValueGridLayout layout : {ValueGridLayout::rows, ValueGridLayout::rowsByColumns}) {
        addChart<RDCrossTabValueGridDefinition>(0, &crossTab, WORD{0}, layout, true);
        EXPECT_EQ(describeGrid(*build()), "N S W | : 3 . . | : 5 . . | Oslo: 20 . 6 | Rome: 15 4 4");
    }
}

TEST_F(ChartValues, OfNullAndOfAnEmptyTextHaveTheirOwnSeries) {
    addOrder(u"N", nullptr, 3);
    addOrder(u"S", u"", 5);
    addOrder(u"W", nullptr, 7);
    auto& details = addChart<RDDetailValueGridDefinition>(0);
    for (const char16_t* name : {u"Orders.Region", u"Orders.City"}) details.addGroupOptions(groupsOf(name));
    ASSERT_EQ(details.addSummary({.field = &field(u"Orders.Amount"), .operation = QVSummaryType::sum}),
              errors::none);
    EXPECT_EQ(describeGrid(*build()), "N S W | : 3 . 7 | : . 5 . | Oslo: 20 . 6 | Rome: 15 5 4");
    details.groupOptions()[1]->setSortDirection(QVSortDirection::descending);
    EXPECT_EQ(describeGrid(*build()), "N S W | Rome: 15 5 4 | Oslo: 20 . 6 | : . 5 . | : 3 . 7");
}

TEST_F(ChartValues, OfACrossTabKeepGroupsApartThatShareTheirName) {
    addOrder(u"N", u"Oslo", 1, 2450000 - 366);
    RDCrossTabObject& crossTab =
        report().insertObject(RDCrossTabObject::create(footerOf(0)), footerOf(0), {});
    for (const char16_t* row : {u"Orders.Region", u"Orders.Date"})
        ASSERT_EQ(crossTab.addRow(field(row)), errors::none);
    ASSERT_EQ(crossTab.addSummary({.field = &field(u"Orders.Amount"), .operation = QVSummaryType::sum}),
              errors::none);
    RDGroupOptions& months = *crossTab.groupOptions()[1];
    months.setCondition(static_cast<LONG>(DatePeriod::month));
    months.setGroupNameFormula(&addFormula(u"Month", u"ToText(Month({Orders.Date}), 0)"));
    months.setUseGroupNameFormula(true);
    addChart<RDCrossTabValueGridDefinition>(0, &crossTab, WORD{0}, ValueGridLayout::rows, true);
    EXPECT_EQ(describeGrid(*build()), "N S W | 10: 1 . . | 10: 35 5 10");
}

TEST_F(ChartValues, OfAMonthStandAtItsBeginningOnAnAxisOfDates) {
    const RDGroupOptions months(&field(u"Orders.Date"), static_cast<LONG>(DatePeriod::month),
                                QVSortDirection::ascending);
    const SummarySettings sum{.field = &field(u"Orders.Amount"), .operation = QVSummaryType::sum};
    auto& details = addChart<RDDetailValueGridDefinition>(0);
    details.addGroupOptions(months);
    ASSERT_EQ(details.addSummary(sum), errors::none);
    const std::unique_ptr<DSGridValueBase> grid = build();
    const void* date = nullptr;
    ASSERT_EQ(grid->getColumnItem(0)->getValue(date), errors::none);
    EXPECT_EQ(describeValue(ValueType::date, date), "1");
}

TEST_F(ChartValues, HaveAPointForEachRecordOfTheChartsGroup) {
    addGroup(u"Orders.Region");
    auto& values = addChart<RDDetailValueGridDefinition>(1);
    values.setForEachRecord(true);
    values.setConditionFormula(&field(u"Orders.City"));
    ASSERT_EQ(values.addSummary({.field = &field(u"Orders.Amount"), .operation = QVSummaryType::sum}),
              errors::none);
    EXPECT_EQ(describeGrid(*build(5)), "Rome Oslo | Amount: 4 6");
}

TEST_F(ChartValues, ComeFromACrossTab) {
    RDCrossTabObject& crossTab =
        report().insertObject(RDCrossTabObject::create(footerOf(0)), footerOf(0), {});
    ASSERT_EQ(crossTab.addRow(field(u"Orders.Region")), errors::none);
    ASSERT_EQ(crossTab.addColumn(field(u"Orders.City")), errors::none);
    ASSERT_EQ(crossTab.addSummary({.field = &field(u"Orders.Amount"), .operation = QVSummaryType::sum}),
              errors::none);
    auto& values = addChart<RDCrossTabValueGridDefinition>(0, &crossTab, WORD{0}, ValueGridLayout::rows);
    EXPECT_EQ(describeGrid(*build()), "N S W | : 35 5 10");

    values.storedLayout = ValueGridLayout::columns;
    EXPECT_EQ(describeGrid(*build()), "Oslo Rome | : 26 24");

    report().deleteObject(crossTab, false);
    EXPECT_FALSE(values.gridObject());
}

TEST_F(ChartValues, AreTheSameFromADefinitionThatWasSavedAndLoaded) {
    const auto expectSameWhenLoaded = [&](const std::string& expected) {
        EXPECT_EQ(describeGrid(*build()), expected);
        TslvStream written = memoryStream();
        ASSERT_EQ(chart->definition()->save(written), errors::none);
        TslvStream read = readAgain(written);
        const CountedPtr<RDAnalysisObjectDefinition> loaded(new RDAnalysisObjectDefinition(report()));
        ASSERT_EQ(loaded->load(read), errors::none);
        ASSERT_EQ(loaded->finishReading(), errors::none);
        chart->setDefinition(loaded);
        EXPECT_EQ(describeGrid(*build()), expected);
    };
    const SummarySettings sum{.field = &field(u"Orders.Amount"), .operation = QVSummaryType::sum};

    auto& details = addChart<RDDetailValueGridDefinition>(0);
    RDGroupOptions top = groupsOf(u"Orders.Region");
    top.setTopOrBottomN(2, true, false);
    details.addGroupOptions(top);
    details.addGroupOptions(groupsOf(u"Orders.City"));
    ASSERT_EQ(details.addSummary(sum), errors::none);
    details.groupSortFields[0].push_back(
        std::make_unique<RDSortField>(details.getSummaryField(0), QVSortDirection::descending));
    expectSameWhenLoaded("N W | Oslo: 20 6 | Rome: 15 4");

    RDCrossTabObject& crossTab =
        report().insertObject(RDCrossTabObject::create(footerOf(0)), footerOf(0), {});
    ASSERT_EQ(crossTab.addRow(field(u"Orders.Region")), errors::none);
    ASSERT_EQ(crossTab.addColumn(field(u"Orders.City")), errors::none);
    ASSERT_EQ(crossTab.addSummary({.field = sum.field, .operation = QVSummaryType::count}), errors::none);
    ASSERT_EQ(crossTab.addSummary(sum), errors::none);
    addChart<RDCrossTabValueGridDefinition>(0, &crossTab, WORD{1}, ValueGridLayout::columns, true);
    expectSameWhenLoaded("Oslo Rome | N: 20 15 | S: 0 5 | W: 6 4");

    const RDGroupOptions& regions = addGroup(u"Orders.Region");
    auto& groups = addChart<RDGroupValueGridDefinition>(0);
    groups.addGroupOptions(regions);
    groups.addSummaryField(&addSummary(1, {}));
    expectSameWhenLoaded("N S W | Sum of Amount: 35 5 10");
}

TEST_F(ChartValues, AreTheSameWhenStoredAndLoaded) {
    auto& values = addChart<RDDetailValueGridDefinition>(0);
    values.addGroupOptions(groupsOf(u"Orders.Region"));
    values.addGroupOptions(groupsOf(u"Orders.City"));
    ASSERT_EQ(values.addSummary({.field = &field(u"Orders.Amount"), .operation = QVSummaryType::sum}),
              errors::none);
    const std::unique_ptr<DSGridValueBase> grid = build();
    const GridSourceIndexes sources{[](DWORD) { return WORD{0}; }, [](WORD) { return DWORD{0}; }};
    std::unique_ptr<DSGridValueBase> loaded;
    TslvStream written = memoryStream();
    ASSERT_EQ(grid->store(written, sources), errors::none);
    TslvStream read = readAgain(written);
    ASSERT_EQ(DSGridValueBase::loadValueGrid(read, report(), sources, true, loaded), errors::none);
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->getOwner(), chart);
    EXPECT_EQ(describeGrid(*loaded), "N S W | Oslo: 20 . 6 | Rome: 15 5 4");
}

}  // namespace
}  // namespace varnock
