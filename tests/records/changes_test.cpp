// Tests that a report shows the same after a change as in a fresh run, and reads the database again only if
// it must.
#include <functional>
#include <random>

#include "database/queries/query_callback.h"
#include "fields/definitions/sql_expression_field.h"
#include "foundation/dates/day_numbers.h"
#include "foundation/document/summary_info.h"
#include "model/areas/area_pair.h"
#include "model/report/bursting_field.h"
#include "records/walked_records.h"
#include "rows/progress/status_sinks.h"
#include "support/shown_messages.h"

namespace varnock {
namespace {

using NamedGroups = std::vector<std::pair<CString, CString>>;

// Gives the outermost group specified groups: pairs of a name and a condition.
void specifyGroups(RDReportDefinition& report, OthersMode others, const NamedGroups& named) {
    RDValueRangeList groups;
    groups.othersMode = others;
    for (const auto& [name, condition] : named) groups.ranges.emplace_back(name, condition);
    // The report needs at least one group here. The options are taken from the pair, changed and
    // put back, so settings of the group that aren't named here stay as they were.
    RDGroupAreaPair& pair = *report.getGroupAreaPair(0);
    RDGroupOptions options = pair.groupOptions();
    options.setSortDirection(QVSortDirection::specifiedOrder);
    options.setSpecifiedGroups(&groups);
    pair.setGroupOptions(options);
    // The group options were changed through the area pair, so the report is told of the change
    // here. Tests below that edit group options after a run do the same.
    report.setModified();
}

// Empties the table of orders, so that a run that reads the database again shows no rows. The former rows are
// then in the table Kept.
void emptyOrders(const SalesReport<>& sales) {
    // WHERE 0 holds for no row, so the new table has the same columns and no rows. A needless
    // second reading then shows up as lost rows and not as an error about an unknown table or
    // column.
    sales.query("ALTER TABLE Orders RENAME TO Kept; CREATE TABLE Orders AS SELECT * FROM Kept WHERE 0;");
}

// SQLite looks for an unqualified name among temporary objects first, so a statement that names
// Orders reads Kept through this view, while the report still finds the empty table. Expected rows
// can thus be written with the usual table name. The table Kept must exist, so emptyOrders comes
// first.
std::string ofKeptOrders(const SalesReport<>& sales, const std::string& statement) {
    return sales.query("CREATE TEMP VIEW Orders AS SELECT * FROM Kept;" + statement);
}

// The parameter goes to chooseWhoSorts, so each TEST_P below runs once for either choice and must
// show the same rows both times.
class Changes : public testing::TestWithParam<bool> {
protected:
    Changes() {
        chooseWhoSorts(sales, GetParam());
        // Sorting by Id within the groups leaves no ties, so the order of the rows is fixed and
        // can be compared with SQL that ends its ORDER BY with Id.
        sales.sortBy(u"Orders.Id");
    }
    // Runs the report as it now stands and compares its rows and totals with SQL over the former
    // orders. The two texts are the SQL counterparts of the report's selection and sorting, so
    // they must follow each edit that a test makes. Useful only after emptyOrders.
    testing::AssertionResult showsKept(const std::string& where, const std::string& order) {
        return sameRows(walk(sales.run(), ordersWithTotals(sales)),
                        ofKeptOrders(sales, ordersWithTotalsQuery(where, order)));
    }

    // Ids run from 1 to the number of orders. Tests below rely on this size when they pick ids
    // such as 1200, 2400 and 2500.
    SalesReport<> sales{2500};
};

INSTANTIATE_TEST_SUITE_P(SortedHereOrThere, Changes, testing::Bool());

// The edits build on each other: each check sees the selection, sorting and formula left by those
// before it. As the table is empty from the start of the checks, rows can come only from the
// records of the first run.
TEST_P(Changes, SavedRecordsAreSortedSelectedAndTotalledAgain) {
    RDFormulaFieldDefinition& key = sales.addFormula(u"Key", u"{Orders.Id} mod 7");
    sales.show(key, sales.details());
    // The run must reach the last record before the table is emptied, or the kept records would be
    // incomplete and the later checks would compare against too few rows.
    sales.runToEnd();
    emptyOrders(sales);

    sales.sortBy(u"Orders.Id", QVSortDirection::descending);
    EXPECT_TRUE(showsKept("1", "Region, City, Id DESC"));

    sales.select(u"{Orders.Id} > 700");
    EXPECT_TRUE(showsKept("Id > 700", "Region, City, Id DESC"));

    sales.sortBy(u"@Key");
    // Index 1 adds a second sort field behind the key, which has just replaced Id as the first
    // one. Without it, orders of one city with equal keys would have no definite order.
    sales.sortBy(u"Orders.Id", QVSortDirection::ascending, 1);
    EXPECT_TRUE(showsKept("Id > 700", "Region, City, Id % 7, Id"));

    sales.report().setFormulaText(key, u"{Orders.Id} mod 5", QVFormulaSyntax::varnock);
    EXPECT_TRUE(showsKept("Id > 700", "Region, City, Id % 5, Id"));

    // The selection leaves one value of the key, so sorting by the key no longer matters and the
    // expected order names just Id after the city.
    sales.select(u"{@Key} = 1");
    EXPECT_TRUE(showsKept("Id % 5 = 1", "Region, City, Id"));
    // The selection text stays the same but now chooses other records. Id 4 has 4 mod 5 = 4 and
    // was dropped before; 4 mod 3 = 1 brings it back, so records that a selection has dropped must
    // still be kept.
    sales.report().setFormulaText(key, u"{Orders.Id} mod 3", QVFormulaSyntax::varnock);
    EXPECT_TRUE(showsKept("Id % 3 = 1", "Region, City, Id"));

    RDGroupAreaPair& regions = *sales.report().getGroupAreaPair(0);
    RDGroupOptions options = regions.groupOptions();
    options.setSortDirection(QVSortDirection::descending);
    regions.setGroupOptions(options);
    sales.report().setModified();
    // Removing the selection must bring back all kept orders, now with the regions in descending
    // order and the key still taken mod 3.
    sales.select(u"");
    EXPECT_TRUE(showsKept("1", "Region DESC, City, Id % 3, Id"));

    // No earlier run has computed this maximum, but it needs just the Id, which the kept records
    // have. The walk takes one row for each region, so SQL groups by Region.
    RDFieldDefinition& largest =
        sales.show(sales.total(1, u"Orders.Id", QVSummaryType::maximum), sales.footer(1));
    EXPECT_TRUE(sameRows(walk(sales.run(), {&largest}, lastOfGroups(1)),
                         ofKeptOrders(sales, "SELECT " + money("max(Id)") +
                                                 " FROM Orders GROUP BY Region ORDER BY Region DESC;")));

    // The report must now read the empty table, because the kept records lack this column.
    sales.show(u"Orders.Day");
    // No rows are the proof of a new reading here: rows from the kept records would make this text
    // non-empty.
    EXPECT_EQ(walk(sales.run(), ordersWithTotals(sales)), "");
}

// The counter depends on the order in which records are read, while the rows are shown by region
// and city. Both orders must survive when the formula runs again.
TEST_P(Changes, FormulasThatCountRunInTheOrderOfReading) {
    sales.report().databaseSettings.useIndexForSpeed = false;
    RDFormulaFieldDefinition& counter =
        sales.addFormula(u"Counter", u"WhileReadingRecords; NumberVar n := n + 1");
    sales.show(counter, sales.details());
    RDFieldDefinition& note = sales.show(u"Orders.Note");
    sales.runToEnd();
    emptyOrders(sales);
    // The new text makes the formula run again over the kept records. The record read third has Id
    // 3 and must get 2 + 2 + 2 = 6, hence Id * 2. Running the formula in the order of display
    // would give other numbers.
    sales.report().setFormulaText(counter, u"WhileReadingRecords; NumberVar n := n + 2",
                                  QVFormulaSyntax::varnock);
    EXPECT_TRUE(sameRows(
        walk(sales.run(), {&counter, &note}),
        ofKeptOrders(sales, "SELECT " + money("Id * 2") + ", Note FROM Orders ORDER BY Region, City, Id;")));
}

// The first run has no selection, so the kept records hold all orders and can serve each selection
// in the list, even one that is wider than the selection before it.
TEST_P(Changes, KeptRecordsAreShownAgainWhenASelectionIsRemoved) {
    sales.report().databaseSettings.useIndexForSpeed = false;
    RDGroupAreaPair& regions = *sales.report().getGroupAreaPair(0);
    RDGroupOptions options = regions.groupOptions();
    // In one of the two runs the groups follow the order of the records, so the rows come sorted
    // by Id alone. The expected order below makes the same distinction.
    if (GetParam()) options.setSortDirection(QVSortDirection::recordOrder);
    regions.setGroupOptions(options);
    sales.show(sales.addFormula(u"Sum", u"WhileReadingRecords; NumberVar s := s + {Orders.Id}"),
               sales.details());
    sales.show(u"Orders.Note");
    sales.runToEnd();
    emptyOrders(sales);

    const std::string order = GetParam() ? "Id" : "Region, City, Id";
    for (const auto& [selection, where] :
         {std::pair(u"{Orders.Id} in [2, 4, 5, 2400]", "Id IN (2, 4, 5, 2400)"),
          {u"{Orders.Id} > 700", "Id > 700"},
          {u"Abs({Orders.Id}) < 1900", "Id < 1900"},
          {u"", "1"}}) {
        // The running sum must start again over the selected records alone. For the ids 2, 4, 5
        // and 2400 it shows 2, 6, 11 and 2411, which is what the SQL window function gives after
        // its WHERE.
        sales.select(selection);
        EXPECT_TRUE(sameRows(
            walk(sales.run(), {&sales.field(u"@Sum"), &sales.field(u"Orders.Note")}),
            ofKeptOrders(sales, "SELECT " + money("sum(Id) OVER (ORDER BY Id)") +
                                    ", Note FROM Orders WHERE " + where + " ORDER BY " + order + ";")))
            << where;
        // Saving in each round proves that the file also holds records outside the current
        // selection. After the round that shows four orders, the next one needs the 1800 orders
        // above 700 from the reopened file.
        sales.saveWithData();
        ASSERT_EQ(sales.reopen(), errors::none) << lastErrorChain();
    }
}

// Each change asks for something that the kept records can't give while the database is away, so
// the run fails. Taking the change back must show the former rows, which means that a failed
// reading may not throw away what was there.
TEST_P(Changes, KeptRecordsStayUntilOthersHaveTakenTheirPlace) {
    sales.show(sales.addFormula(u"Sum", u"WhileReadingRecords; NumberVar s := s + {Orders.Id}"),
               sales.details());
    const CString selection = u"{Orders.Id} > 700";
    sales.select(selection);
    sales.runToEnd();
    // Joins the rows with totals and the running sums into one text. The sums are included because
    // they depend on the order of reading and on the selection, which a failed run could have
    // disturbed.
    const auto everything = [&] {
        return walk(sales.runToEnd(), ordersWithTotals(sales)) + walk(sales.run(), {&sales.field(u"@Sum")});
    };
    // Remembered as text from a good run, because the database is gone afterwards and can't supply
    // the expected rows.
    const std::string rows = everything();
    sales.takeDatabaseAway();
    // A failure may appear as an error text within the rows or as an exception from the walk.
    // Either one counts.
    const auto fails = [&] {
        try {
            return walk(sales.run(), ordersWithTotals(sales)).find("error") != std::string::npos;
        } catch (const std::runtime_error&) {
            return true;
        }
    };

    // Pairs of a change and the step that undoes it. Three of them need Orders.Day, which the kept
    // records lack, for selecting, sorting or showing. The other selects by a quotient that
    // divides by zero at Id 1200, an order within the former selection.
    const std::pair<std::function<void()>, std::function<void()>> changes[] = {
        {[&] { sales.select(u"{Orders.Day} > Date (2024, 2, 1)"); }, [&] { sales.select(selection); }},
        {[&] { sales.select(u"1 / ({Orders.Id} - 1200) < 1"); }, [&] { sales.select(selection); }},
        {[&] { sales.sortBy(u"Orders.Day", QVSortDirection::descending, 1); },
         [&] { sales.report().recordSort().remove(1); }},
        {[&] { sales.show(u"Orders.Day"); },
         [&] { sales.report().deleteObject(*sales.details().objects().back(), false); }},
    };
    // The second round saves and reopens while the report still has the change that failed. The
    // file must therefore carry the former records along with a definition that they don't fit.
    for (const bool saves : {false, true}) {
        for (const auto& [change, takeBack] : changes) {
            change();
            EXPECT_TRUE(fails());
            if (saves) {
                sales.saveWithData();
                ASSERT_EQ(sales.reopen(), errors::none) << lastErrorChain();
            }
            takeBack();
            EXPECT_TRUE(sameRows(everything(), rows));
        }
    }
}

// Where Amount is null, the first condition is neither true nor false, and the record must go on
// to the next one. An order with Id 40 and no amount belongs to Early; one with Id 500 is treated
// as one of the others. The SQL CASE falls through in the same way.
TEST_P(Changes, SpecifiedGroupsSkipConditionsThatAreNull) {
    RDGroupAreaPair& regions = *sales.report().getGroupAreaPair(0);
    sales.show(*regions.groupOptions().groupNameField(), sales.details());
    // Each mode comes with the SQL for the name of a group that matches no condition, and with the
    // orders that remain. When others are discarded, WHERE removes them first, so the empty name
    // is never reached.
    for (const auto& [mode, others, where] : {std::tuple(OthersMode::oneGroup, "'Others'", "1"),
                                              {OthersMode::keepOwnGroups, "Region", "1"},
                                              {OthersMode::discard, "''", "Amount > 200 OR Id < 100"}}) {
        specifyGroups(sales.report(), mode,
                      {{u"Large", u"{Orders.Amount} > 200"}, {u"Early", u"{Orders.Id} < 100"}});
        // The conditions are tried in order and the first match wins: an order with Id 50 and an
        // amount of 300 is Large, not Early.
        const std::string name = std::string(
                                     "CASE WHEN Amount > 200 THEN 'Large' WHEN Id < 100 THEN 'Early' "
                                     "ELSE ") +
                                 others + " END";
        // Specified groups come first, in the order in which they were specified. The rest follow
        // by name, which matters when they keep their own groups.
        EXPECT_TRUE(sameRows(
            walk(sales.runToEnd(), {&sales.field(u"Orders.Id"), regions.groupOptions().groupNameField()}),
            sales.query("SELECT " + money("Id") + ", " + name + " FROM Orders WHERE " + where +
                        " ORDER BY CASE " + name + " WHEN 'Large' THEN 1 WHEN 'Early' THEN 2 ELSE 3 END, " +
                        name + ", City, Id;")));
    }
}

// Discarded groups leave gaps in the kept records. The test goes from one region to three, which
// needs a new reading, and then to two of those three, which doesn't.
TEST_P(Changes, SpecifiedGroupsReadAgainOnlyForRecordsThatTheyHaveDropped) {
    // Makes one group for each region, with the region as its name and a condition that tests for
    // it. The order of the arguments becomes the order of the groups.
    const auto specify = [&](std::initializer_list<const char16_t*> regions) {
        NamedGroups groups;
        for (const CString region : regions)
            groups.emplace_back(region, u"{Orders.Region} = '" + region + u"'");
        specifyGroups(sales.report(), OthersMode::discard, groups);
    };
    specify({u"East"});
    sales.runToEnd();
    specify({u"East", u"North", u"West"});
    // The first run has dropped North and West, so this one must read the database while it still
    // has its rows. If it reused the old records, the last check would find neither region.
    sales.runToEnd();
    emptyOrders(sales);
    // West is named before North, which is why the expected order is Region DESC.
    specify({u"West", u"North"});
    EXPECT_TRUE(showsKept("Region IN ('North', 'West')", "Region DESC, City, Id"));
}

// A selection on a bursting field may be answered from an index over the kept records. The result
// must equal that of evaluating the formula for each record.
TEST_P(Changes, IndexesOfBurstingFieldsSelectAsFormulasDo) {
    sales.report().burstingFields().add(std::make_unique<RDBurstingField>(&sales.field(u"Orders.Region")));
    sales.runToEnd();
    emptyOrders(sales);
    // With "and", the index can narrow the records and the rest of the formula is checked on
    // those. With "or" it can't narrow them alone: Id 3 belongs to the result whatever its region.
    const std::pair<const char16_t*, const char*> cases[] = {
        {u"{Orders.Region} = 'West'", "Region = 'West'"},
        {u"{Orders.Region} = 'West' and {Orders.Id} mod 3 = 0", "Region = 'West' AND Id % 3 = 0"},
        {u"{Orders.Region} = 'West' or {Orders.Id} mod 3 = 0", "Region = 'West' OR Id % 3 = 0"}};
    for (const auto& [formula, where] : cases) {
        sales.select(formula);
        EXPECT_TRUE(showsKept(where, "Region, City, Id")) << where;
    }
}

// Makes 40 random edits and keeps a model of the report's state beside them, from which it builds
// the SQL for a fresh run. The database stays in place, so this tests for right results and not
// for the number of readings.
TEST_P(Changes, AnySeriesOfEditsShowsWhatAFreshRunWould) {
    // A fixed seed for each parameter makes a failing series repeatable. The numbers are reduced
    // with % because the standard fixes the output of mt19937 but not that of its distributions.
    std::mt19937 random(54 + GetParam());
    const auto pick = [&](unsigned count) { return static_cast<int>(random() % count); };
    const auto number = [](int value) { return fromUtf8(std::to_string(value)); };
    sales.show(sales.addFormula(u"Key", u"{Orders.Id} mod 7"), sales.details());
    sales.show(sales.total(2), sales.details());
    sales.sortBy(u"Orders.Id", QVSortDirection::ascending, 1);
    sales.sortBy(u"@Key");
    // These variables and the two arrays below mirror the report. An edit that changes the report
    // must change them too, or the expected rows will be wrong from then on.
    int modulus = 7;
    int smallestId = 0;
    bool keysDescend = false;
    // The columns to group by, as the report and as SQL name them. The key depends on
    // `modulus`.
    const std::pair<const char16_t*, std::string> groupFields[] = {
        {u"Orders.Region", "Region"}, {u"Orders.City", "City"}, {u"@Key", ""}};
    // Indexes into groupFields for the outer and inner group. They must stay different from each
    // other; the step that swaps a group field relies on it.
    int groups[2] = {0, 1};
    bool descends[2] = {};

    std::string history;
    for (int step = 0; step < 40; ++step) {
        const int edit = pick(9);
        history += std::to_string(edit);
        if (edit == 0) {
            // The modulus lies between 2 and 10, so the key never divides by zero.
            modulus = 2 + pick(9);
            sales.report().setFormulaText(static_cast<RDFormulaFieldDefinition&>(sales.field(u"@Key")),
                                          u"{Orders.Id} mod " + number(modulus), QVFormulaSyntax::varnock);
        } else if (edit == 1) {
            // The limit grows by 0 to 79 and never falls, so each new selection equals the former
            // one or narrows it.
            sales.select(u"{Orders.Id} > " + number(smallestId += pick(80)));
        } else if (edit == 2) {
            sales.sortBy(u"@Key", (keysDescend = !keysDescend) ? QVSortDirection::descending
                                                               : QVSortDirection::ascending);
        } else if (edit <= 4) {
            const int level = pick(2);
            // The three indexes 0, 1 and 2 add up to 3, so this gives the column that neither
            // level uses. From {0, 1}, changing level 0 gives 3 - 0 - 1 = 2, the key. Edit 4 skips
            // this and changes just the direction.
            if (edit == 3) groups[level] = 3 - groups[0] - groups[1];
            descends[level] = pick(2);
            RDGroupAreaPair& pair = *sales.report().getGroupAreaPair(level);
            RDGroupOptions options = pair.groupOptions();
            options.setConditionField(&sales.field(groupFields[groups[level]].first));
            options.setSortDirection(descends[level] ? QVSortDirection::descending
                                                     : QVSortDirection::ascending);
            pair.setGroupOptions(options);
            sales.report().setModified();
        } else if (edit == 5) {
            // These totals pile up in the footer and aren't compared. They change what a run must
            // compute and keep, at a random level and with one of ten kinds of summary.
            sales.show(sales.total(pick(3), u"@Key", static_cast<QVSummaryType>(pick(10))), sales.footer(2));
        } else if (edit == 6) {
            sales.document->discardAllSavedData();
        } else {
            // Edits 7 and 8 both save, but just 7 reopens the file. After 8 the series goes on
            // with the document in memory.
            sales.saveWithData();
            ASSERT_EQ(edit == 7 ? sales.reopen() : errors::none, errors::none) << lastErrorChain();
        }

        // Sometimes doesn't run the report, or reads only its first record, so that the next edit finds the
        // records in any state.
        const int run = pick(4);
        // The history gives two characters for each step: the number of the edit, then "-" for no
        // run, "p" for a partial run or "w" for a whole one. A failure prints it, so the series
        // can be followed.
        history += "-pww"[run];
        if (run == 1) {
            ASSERT_EQ(RecordCursor(sales.run()).seek({}), errors::none) << history << lastErrorChain();
        }
        if (run < 2) continue;
        const std::string key = "Id % " + std::to_string(modulus);
        // The key's SQL is built anew because it contains the current modulus. The other columns
        // have fixed names.
        const auto column = [&](int level) {
            return groups[level] == 2 ? key : groupFields[groups[level]].second;
        };
        const auto order = [](const std::string& by, bool down) { return by + (down ? " DESC, " : ", "); };
        // When the key is also a group field, it occurs twice in ORDER BY. The first place
        // decides, as in the report, where the group's direction outranks that of the sort field.
        ASSERT_TRUE(sameRows(
            walk(sales.run(), {&sales.field(u"Orders.Id"), &sales.field(u"@Key"), &sales.total(2)}),
            sales.query("SELECT " + money("Id") + ", " + money(key) + ", " +
                        money("sum(Amount) OVER (PARTITION BY " + column(0) + ", " + column(1) + ")") +
                        " FROM Orders WHERE Id > " + std::to_string(smallestId) + " ORDER BY " +
                        order(column(0), descends[0]) + order(column(1), descends[1]) +
                        order(key, keysDescend) + "Id;")))
            << history;
    }
}

// Each step makes one change and states which orders the report must show and whether it may reach
// them without the database.
TEST(Selections, ReadTheDatabaseUnlessTheyOnlyNarrowTheFormerOne) {
    SalesReport sales(200, 0);
    sales.sortBy(u"Orders.Id");
    RDFormulaFieldDefinition& key = sales.addFormula(u"Key", u"{Orders.Id} mod 3");
    RDFormulaFieldDefinition& half = sales.addFormula(u"Half", u"{Orders.Id} / 2");
    sales.addFormula(u"Number", u"WhileReadingRecords; NumberVar n := n + 1");
    sales.show(sales.total(0, u"@Half"), sales.footer(0));
    // The text is captured by value because the returned function runs later, when the parameter
    // no longer exists. The same holds for the three helpers below.
    const auto selected = [&](const char16_t* text) { return [&, text] { sales.select(text); }; };
    const auto written = [&](RDFormulaFieldDefinition& formula, const char16_t* text) {
        return [&, text] { sales.report().setFormulaText(formula, text, QVFormulaSyntax::varnock); };
    };
    const auto printedOn = [&](LONG date) {
        return [&, date] {
            sales.document->setPrintDate(date, true);
            sales.document->markDataSourcesChanged();
        };
    };
    const LONG day = makeDayNumber(2024, 1, 6);
    const auto titled = [&](const char16_t* title) {
        return [&, title] {
            sales.document->summaryInfo()->setTitle(title);
            sales.document->markDataSourcesChanged();
        };
    };

    struct Step {
        std::function<void()> change;
        const char* where;
        bool reads;
    };
    // A selection is compared with the one that last read the database, not with the one before
    // it. The third step drops the condition on the region, yet "Id > 50" from the first step
    // still covers it, in spite of the other order and the brackets, so it doesn't read. A changed
    // formula matters if the selection uses it: a new text for Half doesn't read after a selection
    // by key, but one for Key does.
    const Step steps[] = {
        {selected(u"{Orders.Id} > 50"), "Id > 50", true},
        {selected(u"{Orders.Id} > 50 and {Orders.Region} = 'West'"), "Id > 50 AND Region = 'West'", false},
        {selected(u"{Orders.Id} < 80 and ({Orders.Id} > 50)"), "Id > 50 AND Id < 80", false},
        {selected(u"{Orders.Id} > 40"), "Id > 40", true},
        {selected(u"{Orders.Id} < 9 or {Orders.Region} = 'West'"), "Id < 9 OR Region = 'West'", true},
        {selected(u"({Orders.Id} < 9 or {Orders.Region} = 'West') and {Orders.Id} > 4"),
         "(Id < 9 OR Region = 'West') AND Id > 4", false},
        {selected(u""), "1", true},
        {selected(u"{Orders.Region} = 'East'"), "Region = 'East'", false},
        {selected(u"{@Key} = 1"), "Id % 3 = 1", false},
        {[&] { sales.document->discardAllSavedData(); }, "Id % 3 = 1", true},
        {selected(u"{@Key} = 1 and {Orders.Id} > 9"), "Id % 3 = 1 AND Id > 9", false},
        {written(half, u"{Orders.Id} / 3"), "Id % 3 = 1 AND Id > 9", false},
        {written(key, u"{Orders.Id} mod 5"), "Id % 5 = 1 AND Id > 9", true},
        // A formula that counts must see all records again, so its selection always reads the database.
        {selected(u"{@Number} in 11 to 20"), "Id BETWEEN 11 AND 20", true},
        {written(half, u"{Orders.Id} / 4"), "Id BETWEEN 11 AND 20", true},
        {selected(u"{@Number} in 11 to 20 and {@Key} = 1"), "Id IN (11, 16)", true},
        // Selections that use the date or the title ask for other records while their text stays the same.
        {printedOn(day), "Id IN (11, 16)", false},
        {selected(u"{Orders.Day} = CurrentDate"), "Day = '2024-01-06'", true},
        {printedOn(day + 1), "Day = '2024-01-07'", true},
        {selected(u"{Orders.Day} = PrintDate"), "Day = '2024-01-07'", true},
        {printedOn(day), "Day = '2024-01-06'", true},
        {titled(u"East"), "Day = '2024-01-06'", false},
        {selected(u"{Orders.Region} = ReportTitle"), "Region = 'East'", true},
        {titled(u"West"), "Region = 'West'", true}};
    // Sets all amounts to the number of the step, so that a run shows which step has last read the database.
    for (int number = 1, lastReading = 0; const Step& step : steps) {
        sales.query("UPDATE Orders SET Amount = " + std::to_string(number));
        step.change();
        // Step 2 sets the amounts to 2 but must not read, so its rows still show 1 from the first
        // step. Step 4 reads and must show 4.
        if (step.reads) lastReading = number;
        EXPECT_TRUE(
            sameRows(walk(sales.runToEnd(), {&sales.field(u"Orders.Id"), &sales.field(u"Orders.Amount")}),
                     sales.query("SELECT " + money("Id") + ", " + money(std::to_string(lastReading)) +
                                 " FROM Orders WHERE " + step.where + " ORDER BY Id")))
            << number << ": " << step.where;
        ++number;
    }
}

// Records that come from a file were chosen by the selection under which they were read. A new
// selection chooses among them, though the database could give more.
TEST(Selections, ChooseAmongTheRecordsOfAFileUnlessAnotherSelectionHasReadThem) {
    SalesReport sales(200, 0);
    sales.sortBy(u"Orders.Id");
    const auto rows = [&] { return walk(sales.runToEnd(), {&sales.field(u"Orders.Id")}); };
    const auto expected = [&](const std::string& where) {
        return sales.query("SELECT " + money("Id") + " FROM Orders WHERE " + where + " ORDER BY Id");
    };
    const auto reopen = [&] {
        sales.saveWithData();
        ASSERT_EQ(sales.reopen(), errors::none) << lastErrorChain();
    };
    sales.select(u"{Orders.Id} > 50");
    rows();
    reopen();
    sales.select(u"{Orders.Id} < 60");
    // A fresh reading would also give the orders 1 to 50. The records of the file stop the result
    // at 51 to 59.
    EXPECT_TRUE(sameRows(rows(), expected("Id > 50 AND Id < 60")));

    // From here on the records are read under "Id < 60", with the whole table available.
    sales.document->discardAllSavedData();
    rows();
    const std::string orders = sales.folder.path("sales.db"), away = sales.folder.path("away.db");
    sales.takeDatabaseAway();
    sales.select(u"{Orders.Id} < 70");
    reopen();
    // The file now has the selection "Id < 70" but records read under "Id < 60". Showing these
    // would silently leave out the ids 60 to 69, so the report must turn to the database and fail
    // without it.
    EXPECT_THROW(rows(), std::runtime_error);
    std::filesystem::rename(away, orders);
    // Once the database is back under its former name, the same report reads it and succeeds. The
    // failed run has left nothing behind that prevents this.
    EXPECT_TRUE(sameRows(rows(), expected("Id < 70")));
}

// The date is set for the first run in both rounds. After reopening, it must hold just where it
// was marked as given; otherwise CurrentDate is the day of the new run, and both the ages and
// their total must be computed again.
TEST(Formulas, OfAFileSeeTheDayOfTheNextRunUnlessAHostHasGivenOne) {
    for (const bool isGiven : {false, true}) {
        SalesReport sales(20, 0);
        sales.addFormula(u"Age", u"CurrentDate - {Orders.Day}");
        sales.show(sales.total(0, u"@Age"), sales.footer(0));
        const auto ages = [&] {
            return walk(sales.runToEnd(), {&sales.field(u"@Age"), &sales.total(0, u"@Age")});
        };
        const auto expected = [&](const std::string& today) {
            // julianday counts days, so the difference is the age in days, as when the report
            // subtracts two dates.
            const std::string age = "julianday(" + today + ") - julianday(Day)";
            return sales.query("SELECT " + money(age) + ", " + money("sum(" + age + ") OVER ()") +
                               " FROM Orders");
        };
        sales.document->setPrintDate(makeDayNumber(2024, 12, 31), isGiven);
        EXPECT_TRUE(sameRows(ages(), expected("'2024-12-31'")));
        sales.saveWithData();
        ASSERT_EQ(sales.reopen(), errors::none) << lastErrorChain();
        EXPECT_TRUE(sameRows(ages(), expected(isGiven ? "'2024-12-31'" : "date('now', 'localtime')")));
    }
}

// The selection compares the SQL expression with a text. This works while the expression yields
// Region and must fail once it yields Id, a number. The second selection reaches the expression
// through a formula, so the change of type has to be noticed there as well.
TEST(Selections, FailWhereAnSqlExpressionHasAnotherType) {
    SalesReport sales(20, 0);
    RDSQLExpressionFieldDefinition* expression = nullptr;
    ASSERT_EQ(sales.fields().getOrCreateSQLExpressionField(u"Place", expression), errors::none);
    sales.report().setSQLExpressionText(*expression, u"Region");
    sales.addFormula(u"Key", u"{%Place}");
    for (const char16_t* selection : {u"{%Place} = 'West'", u"{@Key} = 'West'"}) {
        // The round before has left the expression as Id, so it must yield a text again before the
        // selection is set.
        sales.report().setSQLExpressionText(*expression, u"Region");
        sales.select(selection);
        EXPECT_TRUE(sameRows(walk(sales.runToEnd(), {&sales.field(u"Orders.Id")}),
                             sales.query("SELECT " + money("Id") + " FROM Orders WHERE Region = 'West'")));
        sales.report().setSQLExpressionText(*expression, u"Id");
        // The second attempt proves that a failed run isn't mistaken for a good one, which would
        // show the records of the former expression.
        for (int time = 0; time < 2; ++time) EXPECT_THROW(sales.runToEnd(), std::runtime_error);
    }
}

// A status sink that interrupts the reading of records at the first report of progress.
class InterruptingSink final : public DSStatusSink {
public:
    explicit InterruptingSink(std::function<void()> interrupt) : interrupt_(std::move(interrupt)) {}
    void recordProgress(DWORD, DWORD) override {
        // The function is moved out before it is called, so it runs once, even if the interruption
        // itself leads to another report of progress. Later reports find it empty and do nothing.
        if (const auto interrupt = std::exchange(interrupt_, {})) interrupt();
    }

private:
    std::function<void()> interrupt_;
};

// Starts a run and requests its cancellation from within the reading, at the first progress. The
// call must return without an error, since cancelling isn't a failure.
void readAndCancel(SalesReport<>& sales) {
    DSDataSourceBase& source = sales.run();
    JobCancel& cancel = sales.document->jobCancel();
    const CountedPtr<DSStatusSink> sink = new InterruptingSink([&] { cancel.request(); });
    const JobScope job(cancel);
    EXPECT_EQ(source.startBackgroundProcessing(sink.get()), errors::none) << lastErrorChain();
}

TEST_P(Changes, TheRunAfterAnInterruptedOneIsRight) {
    sales.show(sales.total(0), sales.details());
    // Four ways to disturb a reading that is under way: cancelling it, editing the selection,
    // discarding the data and deleting the data sources. The selection "Id > 0" holds for all
    // orders, so the expected rows stay the same in later rounds.
    const std::function<void(DSDataSourceBase&)> interruptions[] = {
        [&](DSDataSourceBase&) { sales.document->jobCancel().request(); },
        [&](DSDataSourceBase&) { sales.select(u"{Orders.Id} > 0"); },
        [&](DSDataSourceBase&) { sales.document->discardAllSavedData(); },
        [&](DSDataSourceBase&) { sales.document->dataSourceManager().deleteAllDataSources(); }};
    for (const auto& interrupt : interruptions) {
        // The round before ended with complete records. Without discarding them there would be
        // nothing to read and no progress at which to interrupt.
        sales.document->discardAllSavedData();
        DSDataSourceBase& source = sales.run();
        const CountedPtr<DSStatusSink> sink = new InterruptingSink([&] { interrupt(source); });
        {
            const JobScope job(sales.document->jobCancel());
            EXPECT_EQ(source.startBackgroundProcessing(sink.get()), errors::none) << lastErrorChain();
        }
        EXPECT_FALSE(source.isDataComplete());
        // The part that was read before the interruption may neither be taken for the whole nor be
        // counted twice in the totals.
        EXPECT_TRUE(
            sameRows(walk(sales.runToEnd(), ordersWithTotals(sales)), sales.query(ordersWithTotalsQuery())));
    }
}

TEST(CancelledReadings, KeepTheRecordsSoFarIfTheUserWantsThem) {
    SalesReport sales(300, 0);
    sales.show(u"Orders.Id");
    ShownMessages messages;
    messages.answer = MessageBoxButton::yes;
    readAndCancel(sales);
    EXPECT_EQ(messages.texts.size(), 1u);
    // The cancellation comes at the first progress, when one record has been read. Answering yes
    // keeps that record, and the next run shows it without reading on.
    EXPECT_EQ(walk(sales.run(), {&sales.field(u"Orders.Id")}), "1.00\n");
}

// A new formula text makes the report go through its kept records again. Cancelling that must not
// cut them down to the part already done: the table is empty by then, so lost records couldn't be
// replaced.
TEST(KeptRecords, StayCompleteWhenReadingThemAgainIsCancelled) {
    SalesReport sales(300, 0);
    RDFormulaFieldDefinition& sum = sales.addFormula(u"Sum", u"WhileReadingRecords; NumberVar s := s + 1");
    sales.show(sum, sales.details());
    sales.runToEnd();
    emptyOrders(sales);
    sales.report().setFormulaText(sum, u"WhileReadingRecords; NumberVar s := s + 2",
                                  QVFormulaSyntax::varnock);
    readAndCancel(sales);
    EXPECT_TRUE(sameRows(walk(sales.runToEnd(), {&sum}),
                         ofKeptOrders(sales, "SELECT " + money("Id * 2") + " FROM Orders ORDER BY Id;")));
}

TEST(KeptRecords, AreReadAnewWhenTheirSelectionComparesTextsInAnotherWay) {
    // The same comparison is placed in the record selection, in an additional selection and in the
    // condition of a specified group. In all three the records that it rejects are dropped.
    const std::function<void(SalesReport<>&)> selections[] = {
        [](auto& sales) { sales.select(u"{Orders.City} = 'city a'"); },
        [](auto& sales) {
            sales.addFormula(u"Is A", u"{Orders.City} = 'city a'");
            sales.select(u"{@Is A}", SpecialFormula::additionalSelection);
        },
        [](auto& sales) {
            specifyGroups(sales.report(), OthersMode::discard, {{u"A", u"{Orders.City} = 'city a'"}});
        }};
    for (const auto& select : selections) {
        SalesReport sales(100);
        sales.sortBy(u"Orders.Id");
        select(sales);
        // The exact comparison comes first and finds no city, so no records are kept. Ignoring
        // case must then find some although no formula has changed, which it can do just by
        // reading again.
        for (const bool isExact : {true, false}) {
            sales.report().databaseSettings.caseSensitiveSQLData = isExact;
            sales.report().setCaseInsensitiveCompare(isExact ? StringComparison::exact
                                                             : StringComparison::ignoreCase);
            // The number printed on failure is the index of the selection in the array above.
            EXPECT_EQ(walk(sales.run(), {&sales.field(u"Orders.City")}).empty(), isExact)
                << &select - selections;
        }
    }
}

TEST(KeptRecords, HaveTheOrderOfTheDatabaseAgainWhenNothingSortsThem) {
    SalesReport sales(20, 0);
    // This formula counts records, so the database sorts them.
    RDFieldDefinition& number = sales.show(
        sales.addFormula(u"Number", u"WhileReadingRecords; NumberVar n := n + 1"), sales.details());
    const auto rows = [&] { return walk(sales.runToEnd(), {&sales.field(u"Orders.Id"), &number}); };
    const std::string unsorted = rows();
    // Each pair adds an order, by a sort field or by a group, and then removes it again.
    const std::pair<std::function<void()>, std::function<void()>> orders[] = {
        {[&] { sales.sortBy(u"Orders.City"); }, [&] { sales.report().recordSort().remove(0); }},
        {[&] { sales.report().addGroup(sales.field(u"Orders.City")); },
         [&] { sales.report().deleteGroup(*sales.report().getGroupAreaPair(0)); }}};
    for (const auto& [sort, takeBack] : orders) {
        sort();
        // Shows that the order really changed. Without this check, a sort that did nothing would
        // let the comparison below pass.
        EXPECT_NE(rows(), unsorted);
        takeBack();
        EXPECT_EQ(rows(), unsorted);
    }
}

// The server returns one record for each group, so a total can't be recomputed from details.
// Values of a deleted total must stay with the kept records, in memory and in the file, if it is
// to be shown again without the database.
TEST(KeptRecords, GroupedByTheServerCanShowADeletedTotalAgain) {
    SalesReport sales(500, 1);
    sales.report().toggleAreaHideForDrillDown(sales.report().getDetailArea()->headerArea());
    sales.report().setGroupingOnServer(true);
    // The groups show no maximum of their own from which this grand total could be made.
    const auto largest = [&]() -> RDFieldDefinition& {
        return sales.total(0, u"Orders.Id", QVSummaryType::maximum);
    };
    const auto most = [&]() -> RDFieldDefinition& {
        return sales.total(1, u"Orders.City", QVSummaryType::maximum);
    };
    sales.show(largest(), sales.footer(0));
    sales.show(most(), sales.footer(1));
    const auto grandTotals = [&] {
        return walk(sales.runToEnd(), {&sales.field(u"Orders.Region"), &sales.total(0), &largest()});
    };
    const auto groupTotals = [&] { return walk(sales.runToEnd(), {&sales.total(1), &most()}); };
    const std::string grand = grandTotals();
    const std::string groups = groupTotals();
    // 500 orders give four records, one for each region. This makes sure that the server did the
    // grouping and that the test checks what it means to.
    ASSERT_EQ(sales.runToEnd().getRecordCount(), 4u);
    sales.takeDatabaseAway();
    for (const bool saves : {false, true}) {
        // Both totals of the group are deleted, while the grand totals stay and must still be
        // right.
        for (const auto total : {&most(), &sales.total(1)})
            sales.report().deleteObject(*sales.report().findFieldObject(*total), false);
        EXPECT_EQ(grandTotals(), grand);
        // In the second round the file is saved while the totals are deleted, so their values must
        // be in the file too.
        if (saves) {
            sales.saveWithData();
            ASSERT_EQ(sales.reopen(), errors::none) << lastErrorChain();
            EXPECT_EQ(grandTotals(), grand);
        }
        sales.show(sales.total(1), sales.footer(1));
        sales.show(most(), sales.footer(1));
        EXPECT_EQ(groupTotals(), groups);
        EXPECT_EQ(grandTotals(), grand);
    }
    RDGroupAreaPair& regions = *sales.report().getGroupAreaPair(0);
    RDGroupOptions options = regions.groupOptions();
    options.setSortDirection(QVSortDirection::descending);
    regions.setGroupOptions(options);
    sales.report().setModified();
    // The database is still away, so the new order of the regions has to come from sorting the
    // kept group records.
    EXPECT_EQ(walk(sales.runToEnd(), {&sales.field(u"Orders.Region")}), "West\nSouth\nNorth\nEast\n");
}

// The kept group records have no maximum of the city, so the new total needs the server again.
// That reading must once more bring what the existing grand total is made from, or its value would
// change.
TEST(KeptRecords, GroupedByTheServerAreReadAgainForANewTotal) {
    SalesReport sales(50, 1);
    sales.report().toggleAreaHideForDrillDown(sales.report().getDetailArea()->headerArea());
    sales.report().setGroupingOnServer(true);
    // The server returns the maximum of each group, from which this grand total is made.
    RDFieldDefinition& largest =
        sales.show(sales.total(0, u"Orders.Id", QVSummaryType::maximum), sales.footer(0));
    const std::string id = walk(sales.runToEnd(), {&largest}, lastOfGroups(1));
    sales.saveWithData();
    ASSERT_EQ(sales.reopen(), errors::none) << lastErrorChain();
    sales.show(sales.total(1, u"Orders.City", QVSummaryType::maximum), sales.footer(1));
    EXPECT_EQ(
        walk(sales.runToEnd(), {&sales.total(0, u"Orders.Id", QVSummaryType::maximum)}, lastOfGroups(1)), id);
}

// The details are read before grouping on the server is switched on. They suffice for the totals,
// so the new setting alone must not cause a reading, neither at once nor after reopening.
TEST(KeptRecords, WithTheirDetailsStayWhereTheServerCouldGroup) {
    SalesReport sales(300, 1);
    sales.report().toggleAreaHideForDrillDown(sales.report().getDetailArea()->headerArea());
    const auto totals = [&] { return walk(sales.runToEnd(), {&sales.total(1)}, lastOfGroups(1)); };
    const std::string rows = totals();
    sales.report().setGroupingOnServer(true);
    sales.takeDatabaseAway();
    EXPECT_TRUE(sameRows(totals(), rows));
    sales.saveWithData();
    ASSERT_EQ(sales.reopen(), errors::none) << lastErrorChain();
    EXPECT_TRUE(sameRows(totals(), rows));
}

TEST(KeptRecords, StayWhenTheReadingOfOthersIsCancelled) {
    SalesReport sales(300, 0);
    const std::string rows = walk(sales.runToEnd(), {&sales.field(u"Orders.Id")});
    sales.show(u"Orders.Day");
    // The kept records lack Orders.Day, so this reading goes to the database. It is cancelled
    // after it has begun, and the former records must outlast it.
    readAndCancel(sales);
    sales.takeDatabaseAway();
    // Removes the column for the day, which was the last object added, so the report again asks
    // for no more than the former records hold.
    sales.report().deleteObject(*sales.details().objects().back(), false);
    EXPECT_TRUE(sameRows(walk(sales.runToEnd(), {&sales.field(u"Orders.Id")}), rows));
}

TEST_P(Changes, TheRunAfterAFailedOneIsRight) {
    RDFormulaFieldDefinition& quotient = sales.addFormula(u"Quotient", u"1");
    sales.show(quotient, sales.details());
    sales.show(sales.total(0, u"@Quotient"), sales.footer(0));
    // The quotients divide by zero at the first order, at one in the middle and at the last, so
    // the run fails with nothing, some or nearly all of its work done.
    for (const char16_t* failing :
         {u"1 / ({Orders.Id} - 1)", u"1 / ({Orders.Id} - 1200)", u"1 / ({Orders.Id} - 2500)"}) {
        // The first round discards the records, so the error arises while the database is read.
        // The second starts from the records of the good run just before it, so the error arises
        // while the formula is applied to these.
        for (const bool withSavedRecords : {false, true}) {
            if (!withSavedRecords) sales.document->discardAllSavedData();
            sales.report().setFormulaText(quotient, failing, QVFormulaSyntax::varnock);
            EXPECT_NE(walk(sales.run(), ordersWithTotals(sales)).find("error"), std::string::npos);
            sales.report().setFormulaText(quotient, u"1 / {Orders.Id}", QVFormulaSyntax::varnock);
            EXPECT_TRUE(sameRows(walk(sales.runToEnd(), ordersWithTotals(sales)),
                                 sales.query(ordersWithTotalsQuery())));
        }
    }
}

// Reading stops at 50 records by limit. A quiet stop keeps these 50 and reports no error;
// otherwise the run fails with the code checked here and keeps none.
TEST(ProcessingLimits, StopQuietlyOrFail) {
    for (const bool quietly : {true, false}) {
        SalesReport sales;
        DBDatabaseDefinition::of(sales.report())
            ->setCallbackObject(new DBQueryCallback({.recordLimit = 50, .stopAtLimit = quietly}));
        DSDataSourceBase& source = sales.run();
        const ErrorNumber error = source.startBackgroundProcessing();
        EXPECT_EQ(bool(error) && getCurrentError()->hasCode(31822), !quietly);
        EXPECT_EQ(source.getSavedRecordCount(), quietly ? 50u : 0u);
    }
}

}  // namespace
}  // namespace varnock
