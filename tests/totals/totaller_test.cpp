// Groups and their order, whether the records come sorted or unsorted.

#include "foundation/text/number_text.h"
#include "rows/parameters/drill_down_parameters.h"
#include "support/totalled_report.h"

namespace varnock {
namespace {

CString decimal(LONG number) {
    CString text;
    formatLong(text, number);
    return text;
}

class Totalling : public testing::Test, protected TotalledReport {
protected:
    // Checks that unsorted records, sorted records and saved data all give this tree of groups.
    void expectTree(const std::string& tree, const std::string& amounts = {}) {
        for (const Input input : {Input::unsorted, Input::sorted}) {
            const std::unique_ptr<DSTotaller> made = total(input);
            const std::unique_ptr<DSTotaller> loaded = storedAndLoaded(*made);
            ASSERT_TRUE(loaded);
            for (DSTotaller* totaller : {made.get(), loaded.get()}) {
                EXPECT_EQ(describe(*totaller), tree);
                EXPECT_EQ(amounts.empty() ? amounts : printed(*totaller, u"Orders.Amount"), amounts);
            }
        }
    }
    RDFieldDefinition& addSum(WORD level) { return addSummary(level, {.operation = QVSummaryType::sum}); }
    // Adds an order for each amount, in the regions A, B, C and so on.
    void addRegions(const std::vector<double>& amounts) {
        char16_t name[] = u"A";
        for (const double amount : amounts) addOrder(name, nullptr, amount), ++name[0];
    }
    void addCities() {
        addOrder(u"S", u"Rome", 1);
        addOrder(u"N", u"Oslo", 20);
        addOrder(u"W", u"Rome", 3);
        addOrder(u"N", u"Bern", 30);
        addOrder(u"E", u"Kiev", 5);
        addOrder(u"W", u"Bern", 6);
        addOrder(u"N", u"Rome", 7);
        addOrder(u"S", u"Rome", 8);
    }
};

TEST_F(Totalling, GroupsAsTheReportCompares) {
    report().setCaseInsensitiveCompare(StringComparison::ignoreCase);
    addGroup(u"Orders.Region").setSortDirection(QVSortDirection::descending);
    addGroup(u"Orders.City");
    for (const WORD level : {0, 1, 2}) addSum(level);
    addOrder(u"north", u"Oslo", 1);
    addOrder(nullptr, u"Bern", 2);
    addOrder(u"South", nullptr, std::nullopt);
    addOrder(u"NORTH", u"oslo", 4);
    addOrder(u"South", u"A city whose name is far too long to be kept inside of its group", 8);
    expectTree(
        "15 (South 8 (-, A city whose name is far too long to be kept inside of its group 8), north 5 (Oslo "
        "5), 2 (Bern 2))",
        "- 8 1 4 2");
}

TEST_F(Totalling, HasNoGroupsWithoutRecords) {
    addGroup(u"Orders.Region");
    addSum(0);
    expectTree("");
    EXPECT_EQ(total()->groupCount(), 1u);
}

TEST_F(Totalling, PutsSpecifiedGroupsFirst) {
    RDGroupOptions& options = addGroup(u"Orders.Region");
    addSum(1);
    addCities();
    RDValueRangeList groups;
    groups.ranges = {{u"Sunny", u"{Orders.Region} in [\"S\", \"W\"]"}};
    options.setSortDirection(QVSortDirection::specifiedOrder);
    options.setSpecifiedGroups(&groups);
    expectTree("(Sunny 18, Others 62)", "1 3 6 8 20 30 5 7");
    groups.othersMode = OthersMode::keepOwnGroups;
    options.setSpecifiedGroups(&groups);
    expectTree("(Sunny 18, E 5, N 57)", "1 3 6 8 5 20 30 7");
}

TEST_F(Totalling, BeginsGroupsInRecordOrderAtEachChange) {
    RDGroupOptions& options = addGroup(addFormula(u"Big", u"{Orders.Amount} > 6").getName());
    options.setSortDirection(QVSortDirection::recordOrder);
    addSum(1);
    addCities();
    expectTree("(False 1, True 20, False 3, True 30, False 11, True 15)");
    constexpr LONG changeToNo = 2;
    options.setCondition(changeToNo);
    expectTree("(False 21, False 33, False 26)");
}

TEST_F(Totalling, DividesPercentagesByTheTotalsAroundThem) {
    addGroup(u"Orders.Region");
    addGroup(u"Orders.City");
    addSummary(1, {.operation = QVSummaryType::count, .isPercentage = true});
    addSummary(
        2, {.operation = QVSummaryType::sum, .whole = report().getAreaPairForLevel(1), .isPercentage = true});
    addSummary(2, {.operation = QVSummaryType::sum, .isPercentage = true});
    addOrder(u"N", u"Bern", 10);
    addOrder(u"S", u"Rome", 5);
    addOrder(u"N", u"Oslo", 30);
    addOrder(u"S", u"Pisa", -5);
    addOrder(u"N", u"Oslo", 10);
    expectTree("(N 60 (Bern 20 20, Oslo 80 80), S 40 (Pisa - -10, Rome - 10))");
}

struct TopCase {
    std::vector<double> amounts;
    WORD count;
    double percentage;
    bool discard;
    bool ties;
    const char* expected;
};

TEST_F(Totalling, KeepsTheTopGroups) {
    RDGroupOptions& options = addGroup(u"Orders.Region");
    sortGroupsBy(addSum(1), QVSortDirection::descending);
    addSum(0);
    const TopCase cases[] = {
        {{5, 9, 7}, 0, 0, false, false, "21 (B 9, C 7, A 5)"},
        {{7, 5, 7, 9, 7}, 3, 0, false, false, "35 (D 9, A 7, C 7, Others 12)"},
        {{7, 5, 7, 9, 7}, 3, 0, false, true, "35 (D 9, A 7, C 7, E 7, Others 5)"},
        {{7, 5, 9}, 1, 0, true, false, "21 (C 9)"},
        {{7, 5}, 2, 0, false, false, "12 (A 7, B 5)"},
        {{1, 6, 3}, 0, 50, false, false, "10 (B 6, Others 4)"},
        {{-2, 1, 3}, 0, 70, true, false, "2 (C 3, B 1)"},
        {{0, 0}, 0, 50, true, false, "0 (A 0, B 0)"},
    };
    for (const TopCase& one : cases) {
        rows.rows.clear();
        addRegions(one.amounts);
        options.setTopOrBottomN(one.count, one.discard, one.ties);
        options.setTopNValue(one.percentage);
        expectTree(one.expected);
    }
}

TEST_F(Totalling, KeepsAllGroupsWhoseValuesHaveNoShares) {
    addGroup(u"Orders.Region").setTopNValue(50);
    addGroup(u"Orders.City").setTopOrBottomN(1, true, false);
    sortGroupsBy(addSummary(1, {.field = &field(u"Orders.City"), .operation = QVSummaryType::maximum}),
                 QVSortDirection::descending);
    sortGroupsBy(addSum(2), QVSortDirection::descending);
    addOrder(u"N", u"Bern", 1);
    addOrder(u"N", u"Oslo", 2);
    addOrder(u"S", u"Rome", 3);
    expectTree("(S Rome (Rome 3), N Oslo (Oslo 2))");
}

TEST_F(Totalling, MergesTheGroupsBelowTheOthersAndCutsThemToo) {
    addGroup(u"Orders.Region").setTopOrBottomN(1, false, false);
    addGroup(u"Orders.City").setTopOrBottomN(2, true, false);
    for (const WORD level : {1, 2}) sortGroupsBy(addSum(level), QVSortDirection::descending);
    addSummary(2, {.operation = QVSummaryType::median});
    addCities();
    expectTree("(N 57 (Bern 30 30, Oslo 20 20), Others 23 (Rome 12 3, Bern 6 6))", "30 20 1 8 3 6");

    // The records are now sorted: one of region E, three of N, two of S and two of W.
    const std::unique_ptr<DSTotaller> totaller = total();
    std::optional<TotallerGroup> group;
    ASSERT_EQ(totaller->getGroupAt(2, 7, group, false), errors::none);
    EXPECT_EQ(group->path(), GroupPath(std::vector<LONG>{1, 0}));
    EXPECT_EQ(group->rangeCount(), 2u);
    EXPECT_EQ(group->getParent()->rangeCount(), 1u);
    EXPECT_EQ(totaller->getGroupAt(2, 0, group, false), ErrorNumber(30349));

    DSRecordValueCache& record = *view[4];
    ASSERT_EQ(totaller->markRecord(2, record), errors::none);
    EXPECT_EQ(record.viewPosition, 4u);
    const void* code = nullptr;
    ASSERT_EQ(record.getValue(*report().groups()[0]->groupOptions().orderFormula(), code), errors::none);
    EXPECT_EQ(describeValue(ValueType::number, code), "-1");
}

class TotallingHierarchies : public Totalling {
protected:
    // Makes a hierarchy, in which the city contains the name of the parent region.
    TotallingHierarchies() {
        RDGroupOptions& options = addGroup(u"Orders.Region");
        options.setInstanceIdField(&field(u"Orders.Region"));
        options.setParentIdField(&field(u"Orders.City"));
        options.enableHierarchicalGroupSorting = true;
        addSummary(1, {.operation = QVSummaryType::sum, .hierarchicalType = 1});
    }
};

TEST_F(TotallingHierarchies, FollowTheParentsAndBreakRings) {
    addOrder(u"A", u"F", 1);
    addOrder(u"B", u"D", 2);
    addOrder(u"C", u"C", 4);
    addOrder(u"D", nullptr, 8);
    addOrder(u"E", u"F", 16);
    addOrder(u"F", u"E", 32);
    addOrder(nullptr, u"B", 64);
    expectTree("(C 4, D 74, B 66, 64, E 49, F 33, A 1)");
    const std::unique_ptr<DSTotaller> totaller = storedAndLoaded(*total());
    std::optional<TotallerGroup> group;
    ASSERT_EQ(totaller->getGroupAt(1, 2, group), errors::none);
    EXPECT_EQ(group->hierarchyLevel(), 1u);
    EXPECT_EQ(group->hierarchyChildCount(), 1u);
}

TEST_F(TotallingHierarchies, MayBeOneLongChain) {
    constexpr LONG length = 70000;
    for (LONG i = 0; i < length; ++i) addOrder(decimal(i).c_str(), decimal(i - 1).c_str(), 1);
    const std::unique_ptr<DSTotaller> totaller = total();
    std::optional<TotallerGroup> group;
    ASSERT_EQ(totaller->getGroupAt(1, 0, group), errors::none);
    EXPECT_EQ(describe(*group), "0 70000");
    ASSERT_EQ(totaller->getGroupAt(1, length - 1, group), errors::none);
    EXPECT_EQ(group->hierarchyLevel(), 0xFFFEu);
}

TEST_F(Totalling, ShowsSortedRecordsWhileTheyCome) {
    addGroup(u"Orders.Region");
    addGroup(u"Orders.City");
    addSum(1);
    addCities();
    prepare();
    DSTotaller totaller(*info, *this, true);
    const auto marksOf = [&](DWORD index) {
        const RecordMarks marks = totaller.findRecord(index).value();
        return std::pair<int, int>(static_cast<std::int16_t>(marks.beginsLevel),
                                   static_cast<std::int16_t>(marks.endsLevel));
    };
    for (std::size_t i = 0; i < 3; ++i) ASSERT_EQ(totaller.addRecord(*view[i]), errors::none);
    EXPECT_EQ(describe(totaller), "(E 5 (Kiev), N - (Bern, Oslo))");
    EXPECT_EQ(marksOf(0), std::pair(0, 1));
    EXPECT_EQ(marksOf(1), std::pair(1, 2));
    EXPECT_EQ(marksOf(2), std::pair(2, -1));
    EXPECT_TRUE(totaller.isGroupComplete(1, 2));
    EXPECT_FALSE(totaller.isGroupComplete(1, 1));
    EXPECT_FALSE(totaller.findRecord(3));

    for (std::size_t i = 3; i < view.size(); ++i) ASSERT_EQ(totaller.addRecord(*view[i]), errors::none);
    ASSERT_EQ(totaller.finish(), errors::none);
    EXPECT_EQ(describe(totaller), "(E 5 (Kiev), N 57 (Bern, Oslo, Rome), S 9 (Rome), W 9 (Bern, Rome))");
    EXPECT_EQ(marksOf(4), std::pair(1, -1));
    EXPECT_EQ(marksOf(7), std::pair(2, 0));
}

TEST_F(Totalling, FindsParentsSiblingsAndChildrenOfGroups) {
    addGroup(u"Orders.Region");
    addGroup(u"Orders.City");
    addCities();
    const std::unique_ptr<DSTotaller> totaller = total();
    std::optional<TotallerGroup> rome;
    ASSERT_EQ(totaller->getGroupByPath(GroupPath(std::vector<LONG>{1, 2}), rome), errors::none);
    EXPECT_EQ(describe(*rome->getPreviousSibling()), "Oslo");
    EXPECT_FALSE(rome->getNextSibling());
    EXPECT_EQ(describe(*rome->getNext()->getParent()), "S (Rome)");
    EXPECT_FALSE(rome->getNext()->getPreviousSibling());
    std::optional<TotallerGroup> found = rome->getParent()->getChild(1);
    ASSERT_TRUE(found);
    EXPECT_EQ(describe(*found), "Oslo");
    EXPECT_EQ(found->firstRecord(), 2u);
    std::unique_ptr<DSDrillDownParameters> drillDown;
    ASSERT_EQ(rome->makeDrillDown(drillDown), errors::none);
    EXPECT_EQ(describeValue(ValueType::string, drillDown->firstCondition.value()), "Rome");
    EXPECT_EQ(totaller->getGroupByPath(GroupPath(std::vector<LONG>{1, 3}), found), ErrorNumber(30349));
}

TEST_F(Totalling, TakesOuterTotalsFromTheSourceAbove) {
    addGroup(u"Orders.Region").setTopOrBottomN(1, false, false);
    addGroup(u"Orders.City");
    sortGroupsBy(addSum(1), QVSortDirection::descending);
    addSum(0);
    addSum(2);
    addCities();
    std::vector<ExternalSummaries> outer;
    ASSERT_EQ(total()->getPathSummaryValues(GroupPath(std::vector<LONG>{1}), outer), errors::none);
    ASSERT_EQ(DSTotallerInfo::create(info, *context, false, 2), errors::none);
    view = {view[4], view[5], view[6], view[7]};
    DSTotaller below(*info, *this, true, std::move(outer));
    for (DSRecordValueCache* record : view) ASSERT_EQ(below.addRecord(*record), errors::none);
    ASSERT_EQ(below.finish(), errors::none);
    EXPECT_EQ(describe(below), "80 (Others 23 (Bern 6, Rome 12))");
}

TEST_F(Totalling, WritesTheGroupsAroundTheOpenOneForViewers) {
    addGroup(u"Orders.Region");
    addRegions(std::vector<double>(20, 1));
    const std::unique_ptr<DSTotaller> totaller = total();
    const auto namesFor = [&](LONG open, WORD budget) {
        TslvStream stream(std::make_unique<CZMemoryFile>(), formatPageVersion);
        const GroupPath path(std::vector<LONG>{open});
        GroupTreeRequest request;
        request.openPath = &path;
        request.maxNodesPerLevel = {&budget, 1};
        EXPECT_EQ(totaller->writeGroupTree(stream, request), errors::none);
        EXPECT_EQ(stream.rewind(), errors::none);
        CString names;
        while (!loadRecord(stream, {.tag = 401, .version = formatPageVersion, .stopTag = 403},
                           [&](RecordFields& record) {
                               WORD level = 0;
                               CString name;
                               record.packed15(level);
                               record.string(name);
                               names += name;
                           })) {
        }
        return narrow(names);
    };
    EXPECT_EQ(namesFor(10, 4), "IJKL");
    EXPECT_EQ(namesFor(1, 6), "ABCDEF");
    EXPECT_EQ(namesFor(19, 4), "QRST");
    EXPECT_EQ(namesFor(5, 0), "F");
}

TEST_F(Totalling, ReadsManyTotalsBackFromItsFile) {
    addGroup(u"Orders.Region");
    addSummary(1, {.field = &field(u"Orders.City"), .operation = QVSummaryType::maximum});
    const auto cityOf = [](LONG i) { return CString(100, u'x') + decimal(i); };
    for (LONG i = 10000; i < 22000; ++i) addOrder(decimal(i).c_str(), cityOf(i).c_str(), 1);
    const std::unique_ptr<DSTotaller> totaller = storedAndLoaded(*total(Input::sorted));
    ASSERT_GT(totaller->spillLength(), 2u << 20);
    for (const LONG i : {21999, 10000, 15000, 14999, 21000}) {
        std::optional<TotallerGroup> group;
        ASSERT_EQ(totaller->getGroupAt(1, i - 10000, group), errors::none);
        EXPECT_EQ(describe(*group), narrow(decimal(i) + u" " + cityOf(i)));
    }
}

}  // namespace
}  // namespace varnock
