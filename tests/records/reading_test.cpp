// Tests that a cursor shows the same rows, group boundaries and totals as SQLite.
#include <cmath>

#include "fields/definitions/running_total_field.h"
#include "fields/definitions/special_variable_field.h"
#include "model/areas/area_pair.h"
#include "model/grids/cross_tab_object.h"
#include "model/groups/value_ranges.h"
#include "records/walked_records.h"
#include "totals/cross_tabs/value_grid.h"

namespace varnock {
namespace {

// Who sorts the records, and whether details show totals, for which all records must be read before the first
// is shown.
struct ReadingWay {
    bool sortsLocally;
    bool totalsInDetails;
};

class Reading : public testing::TestWithParam<ReadingWay> {
protected:
    Reading() {
        chooseWhoSorts(sales, GetParam().sortsLocally);
        if (GetParam().totalsInDetails) sales.show(sales.total(0), sales.details());
        sales.sortBy(u"Orders.Id");
    }
    void changeGroup(LONG group, const std::function<void(RDGroupOptions&)>& change) {
        RDGroupAreaPair& pair = *sales.report().getGroupAreaPair(group);
        RDGroupOptions options = pair.groupOptions();
        change(options);
        pair.setGroupOptions(options);
        sales.report().setModified();
    }

    SalesReport<> sales{3500};
};

INSTANTIATE_TEST_SUITE_P(Ways, Reading,
                         testing::Values(ReadingWay{false, false}, ReadingWay{false, true},
                                         ReadingWay{true, false}));

TEST_P(Reading, FootersHaveTheTotalsOfTheirGroups) {
    EXPECT_TRUE(sameRows(
        walk(sales.run(), {&sales.field(u"Orders.Region"), &sales.field(u"Orders.City"), &sales.total(2)},
             lastOfGroups(2)),
        sales.query("SELECT Region, City, " + money("sum(Amount)") +
                    " FROM Orders GROUP BY 1, 2 ORDER BY 1, 2;")));
    EXPECT_TRUE(sameRows(walk(sales.run(), ordersWithTotals(sales)), sales.query(ordersWithTotalsQuery())));
}

TEST_P(Reading, SkippingVisitsTheFirstAndLastRecordOfEachGroup) {
    EXPECT_TRUE(sameRows(walk(sales.run(), {&sales.field(u"Orders.Id"), &sales.total(2)}, lastOfGroups(2), 2),
                         sales.query("SELECT " + money("max(Id)") + ", " + money("sum(Amount)") +
                                     " FROM Orders GROUP BY Region, City ORDER BY Region, City;")));
    const std::string visited = walk(sales.run(), {&sales.field(u"Orders.Region")}, {}, 1);
    EXPECT_EQ(visited, "East\nEast\nNorth\nNorth\nSouth\nSouth\nWest\nWest\n");
}

TEST_P(Reading, SkippingVisitsTheLastRecordThatTheSelectionsKeep) {
    const ShownFields fields{&sales.field(u"Orders.Id"), &sales.total(1)};
    for (const auto& [which, selection] :
         {std::pair(SpecialFormula::groupSelection, u"Sum({Orders.Amount}, {Orders.City}) > 14000"),
          {SpecialFormula::groupSelection, u"{Orders.City} = Minimum({Orders.City}, {Orders.Region})"},
          {SpecialFormula::groupSelection, u"RecordNumber <= 700"},
          {SpecialFormula::additionalSelection, u"WhilePrintingRecords; {Orders.City} < 'City E'"}}) {
        sales.select(selection, which);
        EXPECT_TRUE(sameRows(walk(sales.runToEnd(), fields, lastOfGroups(1), 1),
                             walk(sales.run(), fields, lastOfGroups(1))));
    }
}

TEST_P(Reading, FormulasAndMemosOfSelectedRecordsAreShown) {
    RDFieldDefinition& doubled =
        sales.show(sales.addFormula(u"Doubled", u"{Orders.Id} * 2"), sales.details());
    RDFieldDefinition& padded = sales.show(
        sales.addFormula(u"Padded", u"ReplicateString('x', 250 + {Orders.Id} mod 10)"), sales.details());
    RDFieldDefinition& note = sales.show(u"Orders.Note");
    sales.select(u"{@Doubled} > 1000 and {Orders.Region} <> 'South'");
    EXPECT_TRUE(sameRows(walk(sales.run(), {&doubled, &note, &padded}),
                         sales.query("SELECT " + money("Id * 2") +
                                     ", Note, replace(hex(zeroblob(250 + Id % 10)), '00', 'x') FROM Orders "
                                     "WHERE Id > 500 AND Region <> 'South' ORDER BY Region, City, Id;")));
}

TEST_P(Reading, EveryPositionCanBeSoughtAgain) {
    sales.select(u"Sum({Orders.Amount}, {Orders.City}) > 14000", SpecialFormula::groupSelection);
    RDFieldDefinition* number = nullptr;
    ASSERT_EQ(sales.fields().getOrCreateSpecialVarField(QVSpecialVarType::recordNumber, number),
              errors::none);
    const ShownFields fields{&sales.field(u"Orders.Id"), &sales.total(2),
                             &sales.show(*number, sales.details())};

    std::vector<std::pair<ReadPosition, std::string>> seen;
    EXPECT_TRUE(sameRows(walk(sales.run(), fields,
                              [&](RecordCursor& cursor) {
                                  seen.emplace_back(cursor.getPosition(),
                                                    shownMarks(cursor) + shownRow(cursor, fields));
                                  return true;
                              }),
                         sales.query("SELECT " + money("Id") + ", " + money("s") + ", " +
                                     money("row_number() OVER (ORDER BY Region, City, Id)") +
                                     " FROM (SELECT *, sum(Amount) OVER (PARTITION BY Region, City) s FROM "
                                     "Orders) WHERE s > 14000 ORDER BY Region, City, Id;")));
    ASSERT_LT(seen.size(), 3400u);
    EXPECT_TRUE(seen.front().second.starts_with("<0 "));
    EXPECT_TRUE(seen.back().second.starts_with(" >0"));

    RecordCursor cursor(sales.run());
    for (std::size_t index = seen.size() - 1; index-- > 0;) {
        ASSERT_EQ(cursor.seek(seen[index].first), errors::none);
        ASSERT_EQ(shownMarks(cursor) + shownRow(cursor, fields), seen[index].second);
        ASSERT_EQ(cursor.next(), errors::none);
        ASSERT_EQ(shownMarks(cursor) + shownRow(cursor, fields), seen[index + 1].second);
    }
}

TEST_P(Reading, TopGroupsComeFirstAndTheOthersTogether) {
    ASSERT_TRUE(sales.report().groupSort().set(
        0, std::make_unique<RDSortField>(&sales.total(1), QVSortDirection::descending)));
    changeGroup(0, [](RDGroupOptions& options) { options.setTopOrBottomN(2, false, 0); });
    const std::string ranked = "(SELECT sum(Amount) s FROM Orders GROUP BY Region ORDER BY s DESC LIMIT ";
    EXPECT_TRUE(sameRows(walk(sales.run(), {&sales.total(1)}, lastOfGroups(1)),
                         sales.query("SELECT " + money("s") + " FROM " + ranked + "2); SELECT " +
                                     money("sum(s)") + " FROM " + ranked + "9 OFFSET 2);")));
}

TEST_P(Reading, SpecifiedGroupsTreatTheOthersAsTold) {
    const std::pair<OthersMode, const char*> cases[] = {
        {OthersMode::oneGroup, "CASE Region WHEN 'West' THEN 1 WHEN 'North' THEN 2 ELSE 3 END"},
        {OthersMode::discard, "CASE Region WHEN 'West' THEN 1 WHEN 'North' THEN 2 END"},
        {OthersMode::keepOwnGroups,
         "CASE Region WHEN 'West' THEN '1' WHEN 'North' THEN '2' ELSE Region END"}};
    for (const auto& [mode, key] : cases) {
        RDValueRangeList groups;
        groups.ranges = {{u"W", u"{Orders.Region} = 'West'"}, {u"N", u"{Orders.Region} = 'North'"}};
        groups.othersMode = mode;
        changeGroup(0, [&](RDGroupOptions& options) {
            options.setSortDirection(QVSortDirection::specifiedOrder);
            options.setSpecifiedGroups(&groups);
        });
        sales.document->discardAllSavedData();
        EXPECT_TRUE(sameRows(walk(sales.run(), {&sales.total(1)}, lastOfGroups(1)),
                             sales.query("SELECT " + money("sum(Amount)") + " FROM (SELECT *, " + key +
                                         " k FROM Orders) WHERE k IS NOT NULL GROUP BY k ORDER BY k;")))
            << key;
    }
}

TEST_P(Reading, ASpecifiedGroupWhoseConditionIsNullLeavesTheRecordToTheNext) {
    RDValueRangeList groups;
    groups.ranges = {{u"A", u"{Orders.City} = 'City A'"}, {u"N", u"{Orders.Region} = 'North'"}};
    groups.othersMode = OthersMode::discard;
    changeGroup(0, [&](RDGroupOptions& options) {
        options.setSortDirection(QVSortDirection::specifiedOrder);
        options.setSpecifiedGroups(&groups);
    });
    EXPECT_TRUE(sameRows(walk(sales.run(), {&sales.total(1)}, lastOfGroups(1)),
                         sales.query("SELECT " + money("sum(Amount)") +
                                     " FROM (SELECT *, CASE WHEN City = 'City A' THEN 1 WHEN Region = "
                                     "'North' THEN 2 END k FROM Orders) WHERE k IS NOT NULL GROUP BY k "
                                     "ORDER BY k;")));
}

TEST_P(Reading, RunningTotalsResetCountAndLookAhead) {
    const auto add = [&](const CString& name, bool isPercentage, CountedPtr<RDRunningTotalCondition> reset,
                         CountedPtr<RDRunningTotalCondition> evaluate = {}) {
        RDFieldDefinition* total = nullptr;
        const RunningTotalSettings settings{
            name, &sales.field(u"Orders.Id"), QVSummaryType::sum, nullptr, 0, reset, evaluate, isPercentage};
        EXPECT_EQ(sales.fields().getOrCreateRunningTotalField(settings, total), errors::none);
        return &sales.show(*total, sales.details());
    };
    const auto condition = [](QVRunningTotalCondition kind) {
        CountedPtr<RDRunningTotalCondition> made = new RDRunningTotalCondition;
        made->setKind(kind);
        return made;
    };
    const auto byRegion = condition(QVRunningTotalCondition::changeOfGroup);
    byRegion->setGroup(sales.report().getGroupAreaPair(0));
    const auto byCity = condition(QVRunningTotalCondition::changeOfField);
    byCity->setField(&sales.field(u"Orders.City"));

    const auto byCount = condition(QVRunningTotalCondition::changeOfField);
    byCount->setField(&sales.addFormula(u"Count",
                                        u"WhilePrintingRecords; NumberVar n; if OnFirstRecord or "
                                        u"{Orders.Region} <> Previous({Orders.Region}) then n := n + 1; n"));

    const ShownFields totals{add(u"All", false, {}), add(u"OfCity", false, byCity),
                             add(u"Share", true, byRegion), add(u"Firsts", false, {}, byRegion),
                             add(u"ShareOfCount", true, byCount)};
    const std::string soFar = " ORDER BY Region, City, Id)";
    const std::string share =
        money("100.0 * sum(Id) OVER (PARTITION BY Region" + soFar + " / sum(Id) OVER (PARTITION BY Region)");
    EXPECT_TRUE(sameRows(walk(sales.run(), totals),
                         sales.query("SELECT " + money("sum(Id) OVER (" + soFar) + ", " +
                                     money("sum(Id) OVER (PARTITION BY Region, City" + soFar) + ", " + share +
                                     ", " + money("sum(CASE WHEN n = 1 THEN Id END) OVER (" + soFar) + ", " +
                                     share + " FROM (SELECT *, row_number() OVER (PARTITION BY Region" +
                                     soFar + " n FROM Orders) ORDER BY Region, City, Id;")));

    // A copy of the running totals doesn't change when the cursor moves on.
    RecordCursor cursor(sales.run());
    ASSERT_EQ(cursor.seek({}), errors::none);
    ASSERT_EQ(cursor.startRunningTotals(), errors::none);
    const auto kept = cursor.runningTotals();
    const std::string first = shownRow(cursor, totals);
    ASSERT_EQ(cursor.next(), errors::none);
    cursor.setRunningTotals(kept);
    EXPECT_EQ(shownRow(cursor, totals), first);
}

TEST_P(Reading, CrossTabsShowTheirGroup) {
    RDFormulaFieldDefinition& printed = sales.addFormula(u"Printed", u"WhilePrintingRecords; {Orders.Id}");
    std::vector<RDCrossTabObject*> crossTabs;
    for (RDFieldDefinition* summed :
         {&sales.field(u"Orders.Id"), static_cast<RDFieldDefinition*>(&printed)}) {
        RDSection& footer = sales.footer(1);
        RDCrossTabObject& crossTab =
            sales.report().insertObject(RDCrossTabObject::create(footer), footer, {0, 300, 3000, 900});
        ASSERT_EQ(crossTab.addRow(sales.field(u"Orders.City")), errors::none);
        ASSERT_EQ(crossTab.addSummary({.field = summed}), errors::none);
        crossTabs.push_back(&crossTab);
    }
    for (RDCrossTabObject* crossTab : crossTabs) {
        std::string totals;
        walk(sales.run(), {}, [&](RecordCursor& cursor) {
            CountedPtr<DSValueGrid> grid;
            if (!lastOfGroups(1)(cursor)) return false;
            EXPECT_EQ(cursor.getCrossTabGrid(*crossTab, grid), errors::none) << lastErrorChain();
            // The first row of the cross-tab is for orders without a city.
            const void* total = grid ? grid->getValueSlot(0, 0, *crossTab->getSummaryField(0)) : nullptr;
            totals +=
                total
                    ? std::to_string(std::llround(fieldValueToDouble(ValueType::number, total) / 100)) + "\n"
                    : "\n";
            return false;
        });
        EXPECT_TRUE(sameRows(
            totals,
            sales.query("SELECT sum(Id) FROM Orders WHERE City IS NULL GROUP BY Region ORDER BY Region;")));
    }
}

// If the database, the sort and the totaller disagreed, rows would stand under the wrong group.
TEST(AwkwardTexts, FallIntoTheSameGroupsWhoeverSorts) {
    SalesReport sales(3000);
    sales.query(
        "UPDATE Orders SET Region = CASE Id % 11 WHEN 0 THEN NULL WHEN 1 THEN '' WHEN 2 THEN 'a' WHEN 3 THEN "
        "'A' WHEN 4 THEN 'a  ' "
        "WHEN 5 THEN 'B' WHEN 6 THEN '\u00E4' WHEN 7 THEN '\u00C4b' WHEN 8 THEN ' a' WHEN 9 THEN 'a-b' ELSE "
        "'ab' END;");
    sales.sortBy(u"Orders.Id");
    RDFieldDefinition& count =
        sales.show(sales.total(1, u"Orders.Id", QVSummaryType::count), sales.footer(1));
    for (int settings = 0; settings < 4; ++settings) {
        sales.report().setCaseInsensitiveCompare(settings & 1 ? StringComparison::ignoreCase
                                                              : StringComparison::exact);
        sales.report().databaseSettings.convertNullFieldToDefault = settings & 2;
        std::string rows[2];
        for (const bool sortsLocally : {false, true}) {
            chooseWhoSorts(sales, sortsLocally);
            sales.document->discardAllSavedData();
            std::size_t groups = 0;
            rows[sortsLocally] =
                walk(sales.runToEnd(), {&sales.field(u"Orders.Id"), &count}, [&](RecordCursor& cursor) {
                    bool same = false;
                    EXPECT_EQ(cursor.isSameAsPrevious(sales.field(u"Orders.Region"), same), errors::none);
                    EXPECT_NE(same, cursor.startsGroups() && cursor.startLevel() <= 1);
                    groups += !same;
                    return true;
                });
            EXPECT_EQ(groups, 10u - (settings & 1) - (settings >> 1)) << settings;
        }
        EXPECT_TRUE(sameRows(rows[0], rows[1])) << settings;
    }
}

TEST(GroupsInRecordOrder, AreRunsOfTheDatabasesOrderAlsoAfterAChange) {
    SalesReport sales(2500, 1);
    sales.query("UPDATE Orders SET Region = 'R' || (Id / 100 % 3);");
    RDGroupAreaPair& pair = *sales.report().getGroupAreaPair(0);
    RDGroupOptions options = pair.groupOptions();
    options.setSortDirection(QVSortDirection::recordOrder);
    pair.setGroupOptions(options);
    sales.report().setModified();
    sales.sortBy(u"Orders.Id", QVSortDirection::descending);
    sales.report().databaseSettings.useIndexForSpeed = false;
    const auto expected = [&](const std::string& total) {
        return sales.query("SELECT " + money("Id") + ", " + money(total + " OVER (PARTITION BY Id / 100)") +
                           " FROM Orders ORDER BY Id / 100, Id DESC;");
    };
    EXPECT_TRUE(sameRows(walk(sales.runToEnd(), {&sales.field(u"Orders.Id"), &sales.total(1)}),
                         expected("sum(Amount)")));
    RDFieldDefinition& largest =
        sales.show(sales.total(1, u"Orders.Id", QVSummaryType::maximum), sales.footer(1));
    const std::string rows = expected("max(Id)");
    sales.takeDatabaseAway();
    EXPECT_TRUE(sameRows(walk(sales.runToEnd(), {&sales.field(u"Orders.Id"), &largest}), rows));
}

TEST(Cursor, ReadsOnlyAsFarAsItMust) {
    SalesReport sales(5000, 0);
    DSDataSourceBase& source = sales.run();
    RecordCursor cursor(source);
    ASSERT_EQ(cursor.seek({}), errors::none);
    EXPECT_EQ(source.getRecordCount(), 101u);
    EXPECT_EQ(shownValue(cursor, sales.field(u"Orders.Id"), RecordPlace::next), "2.00");
    bool done = false;
    ASSERT_EQ(source.continueFirstPass(done), errors::none);
    EXPECT_EQ(source.getRecordCount(), 1101u);
    ASSERT_EQ(source.startBackgroundProcessing(), errors::none);
    EXPECT_TRUE(source.isDataComplete());
}

TEST(Cursor, WithoutRecordsThereAreStillConstants) {
    SalesReport sales(0);
    RDFieldDefinition& constant = sales.show(sales.addFormula(u"Title", u"'Sales' + '!'"), sales.footer(0));
    RecordCursor cursor(sales.run());
    ASSERT_EQ(cursor.seek({}), errors::none);
    EXPECT_TRUE(cursor.hasNoRecords());
    EXPECT_EQ(shownRow(cursor, {&constant, &sales.field(u"Orders.Id"), &sales.total(0)}), "Sales!||\n");
}

TEST(Cursor, OutlivesItsSource) {
    SalesReport sales;
    RecordCursor cursor(sales.run());
    ASSERT_EQ(cursor.seek({}), errors::none);
    sales.document->dataSourceManager().deleteAllDataSources();
    EXPECT_TRUE(cursor.isAtEnd());
    EXPECT_EQ(cursor.next(), errors::none);
    EXPECT_EQ(shownValue(cursor, sales.field(u"Orders.Id")), "");
}

}  // namespace
}  // namespace varnock
