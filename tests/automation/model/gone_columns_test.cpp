// Columns that a report uses, but that the database has renamed, dropped or given another type.
#include "support/ledger_report.h"
#include "support/shown_messages.h"

namespace varnock {
namespace {

using namespace host;
using testing::HasSubstr;

class MissingColumn : public LedgerTest {
protected:
    MissingColumn() {
        runSqlite(database,
                  "CREATE TABLE u (z INTEGER, Name TEXT); INSERT INTO u VALUES (1, 'one'), (2, 'two'), "
                  "(3, 'three'); CREATE TABLE t (z INTEGER, n INTEGER, other INTEGER); INSERT INTO t "
                  "VALUES (1, 10, 7), (1, 20, 7), (2, 30, 8), (3, 40, 8), (3, 50, 9), (3, 60, 9)");
        report = newReport({"t", "u"});
        report.Database().Links().Add(tablesOf(report).Item(1), tablesOf(report).Item(2),
                                      columnOf(report, "z"), columnOf(report, "z", 2), qvJTEqual,
                                      qvLTLookupParallel, false, 0);
        put("D", "{t.n}");
        put("D", "{u.Name}");
    }
};

TEST_F(MissingColumn, FailsTheRunThatReliesOnIt) {
    const std::tuple<const char*, const char*, std::function<void()>> needs[] = {
        {"t", "z", [] {}},
        {"t", "other",
         [&] {
             const auto total = report.RunningTotalFields().Add("Anew");
             total.SetSummarizedField("{t.n}");
             total.SetResetConditionField("{t.other}");
             put("D", "{#Anew}");
         }},
        {"u", "Name",
         [&] {
             report.FormulaFields().Add("Loud", "{u.Name} + '!'");
             put("D", "{@Loud}");
         }},
        {"u", "Name", [&] { report.RecordSortFields().Add(columnOf(report, "Name", 2), qvDescendingOrder); }},
        {"t", "other", [&] { report.RecordSelectionFormula("{t.other} < 9"); }},
        {"t", "n", [&] { addSubreport(report, "D", "Inner").Links().Add("{t.n}", "{Orders.Quantity}"); }},
    };
    for (const auto& [table, column, use] : needs) {
        use();
        const auto before = printedRows(report);
        const std::string rename = std::string("ALTER TABLE ") + table + " RENAME ";
        runSqlite(database, rename + column + " TO gone");
        report.DiscardSavedData();
        EXPECT_THAT(failureOf([&] { exportTo(report, pdf); }).text,
                    HasSubstr(std::string(table) + '.' + column));
        runSqlite(database, rename + "gone TO " + column);
        report.DiscardSavedData();
        EXPECT_EQ(printedRows(report), before) << column;
    }
}

TEST_F(MissingColumn, FailsTheSubreportThatReliesOnIt) {
    const auto inner = addSubreport(report, "RF", "Inner").OpenSubreport();
    inner.AddGroup(0, columnOf(inner, "Product"), qvGCAnyValue, qvAscendingOrder);
    show(inner, "GF1", {"{Orders.Product}"});
    const auto before = printedRows(report);
    // The main report only shows the column n, so it can be printed without it.
    runSqlite(database, "ALTER TABLE Orders RENAME Product TO gone; ALTER TABLE t RENAME n TO gone");
    report.DiscardSavedData();
    EXPECT_THAT(failureOf([&] { exportTo(report, pdf); }).text, HasSubstr("Orders.Product"));
    runSqlite(database, "ALTER TABLE Orders RENAME gone TO Product; ALTER TABLE t RENAME gone TO n");
    EXPECT_EQ(printedRows(report), before);
}

TEST_F(MissingColumn, IsDistinguishedFromAColumnOfAnotherType) {
    runSqlite(database, "ALTER TABLE t RENAME z TO was; ALTER TABLE t ADD z TEXT");
    EXPECT_THAT(failureOf([&] { exportTo(report, pdf); }).text, HasSubstr("t.z has another type now"));
}

TEST_F(MissingColumn, IsNotReportedForAShownColumnOfAnotherType) {
    sectionOf(report, "RF").AddSummaryFieldObject("{t.n}", qvSTDistinctCount, 0, 0);
    runSqlite(database, "UPDATE t SET n = 50 WHERE n = 60");
    const auto before = printedRows(report);
    runSqlite(database, "ALTER TABLE t RENAME n TO was");
    for (const std::string type : {"TEXT", "CLOB"}) {
        runSqlite(database, "ALTER TABLE t ADD n " + type + "; UPDATE t SET n = was || '.00'");
        report.DiscardSavedData();
        EXPECT_EQ(printedRows(report), before) << type;
        runSqlite(database, "ALTER TABLE t DROP n");
    }
}

TEST_F(MissingColumn, IsNotReportedForASortColumnThatBecomesAMemo) {
    report.RecordSortFields().Add(columnOf(report, "Name", 2), qvDescendingOrder);
    const auto before = printedRows(report);
    runSqlite(database,
              "ALTER TABLE u RENAME Name TO was; ALTER TABLE u ADD Name CLOB; UPDATE u SET Name = was");
    report.DiscardSavedData();
    EXPECT_EQ(printedRows(report), before);
    EXPECT_EQ(report.RecordSortFields().Count(), 1);
}

TEST_F(MissingColumn, IsNotReportedForDatesThatGainOrLoseTheirTime) {
    const auto makeDays = [&](const std::string& type, const std::string& time) {
        runSqlite(database, "DROP TABLE IF EXISTS d; CREATE TABLE d (n INTEGER, Day " + type +
                                "); INSERT INTO d VALUES (1, '2024-01-01" + time + "'), (2, '2024-01-02" +
                                time + "'), (3, '2024-01-03" + time + "')");
    };
    makeDays("DATE", "");
    report = newReport({"d"});
    report.AddGroup(0, columnOf(report, "Day"), qvGCDaily, qvDescendingOrder);
    report.RecordSelectionFormula("{d.Day} <= Date(2024, 1, 2)");
    put("D", "{d.n}");
    for (const auto& [type, time] : {std::pair("DATETIME", " 13:30:00"), std::pair("DATE", "")}) {
        makeDays(type, time);
        report.DiscardSavedData();
        EXPECT_THAT(printedRows(report), testing::ElementsAre("2.00", "1.00")) << type;
    }
}

// A date hardly ever equals one with a time, so most records would get lost without an error.
TEST_F(MissingColumn, IsReportedForALinkIfOnlyOneOfItsDatesHasTimes) {
    const auto makeDays = [&](const std::string& table, const std::string& type) {
        const std::string time = type == "DATE" ? "" : " 13:30:00";
        runSqlite(database, "DROP TABLE IF EXISTS " + table + "; CREATE TABLE " + table +
                                " (n INTEGER, Day " + type + "); INSERT INTO " + table +
                                " VALUES (1, '2024-01-01" + time + "'), (2, '2024-01-02" + time + "')");
    };
    for (const char* table : {"a", "b"}) makeDays(table, "DATE");
    makeDays("a2", "DATETIME");
    makeDays("b2", "DATETIME");
    report = newReport({"a", "b"});
    report.Database().Links().Add(tablesOf(report)[1], tablesOf(report)[2], columnOf(report, "Day"),
                                  columnOf(report, "Day", 2), qvJTEqual, qvLTLookupParallel, false, 0);
    put("D", "{b.n}");
    const auto before = printedRows(report);
    const auto moved = reopened(report);
    const auto complaint = [&](Report of) {
        of.DiscardSavedData();
        return failureOf([&] { exportTo(of, pdf); }).text;
    };
    for (const char* type : {"DATETIME", "DATE"}) {
        makeDays("a", type);
        EXPECT_THAT(complaint(report), HasSubstr("a.Day has another type now"));
        makeDays("b", type);
        report.DiscardSavedData();
        EXPECT_EQ(printedRows(report), before) << type;
    }
    tablesOf(moved)[1].SetTableLocation(database, "a2", "");
    for (const auto& each : {moved, reopened(moved)})
        EXPECT_THAT(complaint(each), HasSubstr("needs a.Day, which has another type now"));
    tablesOf(moved)[2].SetTableLocation(database, "b2", "");
    EXPECT_EQ(printedRows(moved), before);
}

TEST_F(MissingColumn, LeavesTheOtherValuesOfARowInTheirOrder) {
    report = newReport({"t"});
    show(report, "D", {"{t.z}", "{t.n}", "{t.other}"});
    const auto rows = [&](int first) {
        std::string text;
        for (const Value& cell : report.GetNextRows(first, 1).result.as<std::vector<Value>>())
            text += std::to_string(cell.as<int>()) + ' ';
        return text;
    };
    EXPECT_EQ(rows(1), "1 10 7 ");
    const char* const changes[] = {
        "CREATE TABLE v AS SELECT other, n, z AS Z FROM t; DROP TABLE t; ALTER TABLE v RENAME TO t",
        "ALTER TABLE t DROP n"};
    const char* const expected[][2] = {{"1 10 7 ", "1 20 7 "}, {"1 7 ", "1 7 "}};
    for (const int i : {0, 1}) {
        runSqlite(database, changes[i]);
        report.DiscardSavedData();
        for (const int first : {1, 2}) EXPECT_EQ(rows(first), expected[i][first - 1]) << changes[i];
    }
}

TEST_F(MissingColumn, FailsTheRunIfNoUserCanMapIt) {
    report.RecordSelectionFormula("{t.other} < 9").FieldMappingType(qvPromptFieldMapping);
    runSqlite(database, "ALTER TABLE t RENAME other TO was; ALTER TABLE t ADD other TEXT");
    EXPECT_THAT(failureOf([&] { exportTo(report, pdf); }).text, HasSubstr("t.other has another type now"));
}

TEST_F(MissingColumn, RemovesTheFieldsThatShowIt) {
    report.RunningTotalFields().Add("Sum").SetSummarizedField("{t.n}");
    put("D", "{#Sum}");
    for (const char* change :
         {"ALTER TABLE t RENAME n TO was; ALTER TABLE t ADD n TEXT", "ALTER TABLE t RENAME n TO gone"}) {
        const auto changed = reopened(report);
        runSqlite(database, change);
        changed.DiscardSavedData();
        EXPECT_THAT(printedRows(changed),
                    testing::ElementsAre("one", "one", "two", "three", "three", "three"))
            << change;
    }
}

TEST_F(MissingColumn, FailsTheRunUntilARunningTotalHasANewCondition) {
    for (const char* name : {"Anew", "Picked"})
        report.RunningTotalFields().Add(name).SetSummarizedField("{t.n}");
    const auto anew = [&] { return report.RunningTotalFields()["Anew"]; };
    const auto picked = [&] { return report.RunningTotalFields()["Picked"]; };
    anew().SetResetConditionField("{t.other}");
    picked().SetEvaluateConditionField("{t.other}");
    for (const char* field : {"{#Anew}", "{#Picked}"}) put("D", field);
    runSqlite(database, "ALTER TABLE t RENAME other TO gone");
    report.Database().Verify();
    report = reopened(report);
    const auto complaint = [&] { return failureOf([&] { exportTo(report, pdf); }).text; };
    EXPECT_THAT(complaint(), HasSubstr("{#Anew} has lost the field of its reset condition"));
    anew().SetNoResetCondition();
    EXPECT_THAT(complaint(), HasSubstr("{#Picked} has lost the field of its evaluation condition"));
    picked().SetEvaluateConditionField("{t.gone}");
    EXPECT_EQ(complaint(), "");
}

// Without the link, each row of one table would be combined with all rows of the other.
TEST_F(MissingColumn, FailsTheRunUntilItsLinkIsReplaced) {
    runSqlite(database,
              "CREATE TABLE shorter AS SELECT n, other FROM t; "
              "CREATE TABLE texts (z TEXT, n INTEGER); INSERT INTO texts SELECT z, n FROM t");
    const auto before = printedRows(report);
    const std::function<void(Report)> changes[] = {
        [&](Report of) { tablesOf(of)[1].SetTableLocation(database, "shorter", ""); },
        [&](Report of) { tablesOf(of)[1].SetTableLocation(database, "texts", ""); },
        [&](Report of) {
            runSqlite(database, "ALTER TABLE t RENAME z TO gone");
            of.Database().Verify();
        }};
    for (const auto& change : changes) {
        const auto changed = reopened(report);
        change(changed);
        for (const auto& each : {changed, reopened(changed)}) {
            each.DiscardSavedData();
            EXPECT_THAT(failureOf([&] { exportTo(each, pdf); }).text,
                        HasSubstr("The link between t and u needs t.z"));
        }
        if (&change != &changes[2]) continue;
        changed.Database().Links().Add(tablesOf(changed)[1], tablesOf(changed)[2], columnOf(changed, "gone"),
                                       columnOf(changed, "z", 2), qvJTEqual, qvLTLookupParallel, false, 0);
        EXPECT_EQ(printedRows(changed), before);
    }
}

TEST_F(MissingColumn, FailsTheRunThatChoosesGroupsByItsTotal) {
    report.AddGroup(0, columnOf(report, "z"), qvGCAnyValue, qvAscendingOrder);
    sectionOf(report, "GF1").AddSummaryFieldObject("{t.other}", qvSTSum, 0, 0);
    const auto groups = report.Areas().Item("GH1");
    groups.TopOrBottomNGroupSortOrder(qvTopNGroups).DiscardOtherGroups(true);
    runSqlite(database, "ALTER TABLE t RENAME other TO gone");
    report.Database().Verify();
    EXPECT_THAT(failureOf([&] { exportTo(reopened(report), pdf); }).text,
                HasSubstr("the first groups by a total that no longer exists"));
    sectionOf(report, "GF1").AddSummaryFieldObject("{t.gone}", qvSTSum, 0, 0);
    groups.TopOrBottomNGroupSortOrder(qvTopNGroups);
    EXPECT_THAT(printedRows(report), testing::Contains(HasSubstr("three")).Times(3));
    groups.TopOrBottomNGroupSortOrder(qvAllGroupsUnsorted);
    EXPECT_THAT(printedRows(report), testing::Contains(HasSubstr("one")));
}

// Verifying deletes the object that shows the missing column, but its condition formula stays until the
// report is reopened. Alerts and records must then still find their own columns.
TEST_F(MissingColumn, LeavesAllFormulasOfAlertsAndRecordsInTheFile) {
    put("D", "{t.other}").ConditionFormula(qvEnableSuppressConditionFormulaType, "{t.z} = 9");
    addFormula(report, "Loud", "{u.Name} + '!'");
    put("D", "{@Loud}");
    report.ReportAlerts().Add("Many", "", true, "{t.z} > 1");
    runSqlite(database, "ALTER TABLE t RENAME other TO gone");
    report.Database().Verify();
    const auto before = printedRows(report);
    const auto saved = reopened(report);
    EXPECT_EQ(saved.ReportAlerts().Item(1).ConditionFormula(), "{t.z} > 1");
    EXPECT_TRUE(saved.HasSavedData());
    EXPECT_EQ(printedRows(saved), before);
}

TEST_F(MissingColumn, IsNamedWhenTheDatabaseIsVerified) {
    const ShownMessages messages;
    report.Database().Verify();
    runSqlite(database, "ALTER TABLE t RENAME n TO gone; ALTER TABLE u RENAME Name TO gone");
    report.Database().Verify();
    report.Database().Verify();
    ASSERT_EQ(messages.texts.size(), 3u);
    EXPECT_THAT(toUtf8(messages.texts[1]), HasSubstr("t.n, u.Name."));
    for (const int sound : {0, 2}) EXPECT_EQ(messages.texts[sound], u"The database is up to date.");
}

// The run must fail: with a null in place of the missing value, the subreport would show all orders.
TEST_F(MissingColumn, FailsASubreportThatNeedsItsValue) {
    const auto linked = addSubreport(report, "RF", "Inner");
    linked.Name("Inner").Links().Add("{t.other}", "{Orders.Quantity}");
    const auto object = addSubreport(report, "RF", "Own");
    const auto inner = object.OpenSubreport();
    addParameter(inner, "Least", qvNumberField);
    inner.RecordSelectionFormula("IsNull({?Least}) or {Orders.Quantity} >= {?Least}");
    object.Links().Add("{t.n}", "{?Least}");
    for (const char* column : {"other", "n"}) {
        runSqlite(database, std::string("ALTER TABLE t RENAME ") + column + " TO gone_" + column);
        report.Database().Verify();
        for (const bool isAsked : {true, false}) {
            for (const auto& each : {report, reopened(report)}) {
                each.EnableParameterPrompting(isAsked).DiscardSavedData();
                EXPECT_THAT(failureOf([&] { exportTo(each, pdf); }).text, HasSubstr("has no value"));
            }
        }
        if (column == std::string("other")) sectionOf(report, "RF").DeleteObject("Inner");
    }
    object.Links().Add("{t.gone_n}", "{?Least}");
    EXPECT_EQ(failureOf([&] { exportTo(report, pdf); }).text, "");
}

TEST_F(MissingColumn, CannotBeRemovedWhileRecordsAreCountedInItsOrder) {
    addFormula(report, "Number", "WhileReadingRecords; numberVar n := n + 1");
    report.RecordSelectionFormula("{@Number} <= 2");
    report.RecordSortFields().Add("{t.other}", qvDescendingOrder);
    const auto before = printedRows(report);
    runSqlite(database, "ALTER TABLE t RENAME other TO gone");
    const auto refusal = [&] { return failureOf([&] { report.Database().Verify(); }).text; };
    EXPECT_THAT(refusal(), HasSubstr("counts records in the order of t.other"));
    report.DiscardSavedData();
    EXPECT_THAT(failureOf([&] { exportTo(report, pdf); }).text, HasSubstr("t.other"));
    report.RecordSortFields().Delete(1);
    EXPECT_EQ(refusal(), "");
    report.RecordSortFields().Add("{t.gone}", qvDescendingOrder);
    EXPECT_EQ(printedRows(report), before);
}

TEST_F(MissingColumn, OrParameterFailsItsSubreportLink) {
    const auto object = addSubreport(report, "D", "Inner");
    const auto inner = object.OpenSubreport();
    inner.Database().AddADOCommand("Data Source=" + database,
                                   "SELECT Quantity FROM Orders WHERE Id = {?Key}");
    show(inner, "D", {"{ado.Quantity}"});
    object.Links().Add("{t.n}", "{?Key}");
    tablesOf(inner)[2].SetTableLocation(database, "Orders", "");
    for (const auto& each : {report, reopened(report)})
        EXPECT_THAT(failureOf([&] { exportTo(each, pdf); }).text, HasSubstr("'Key' could not be found"));
    object.Links().Delete(1);
    EXPECT_EQ(inner.ParameterFields().Count(), 0);
    EXPECT_EQ(failureOf([&] { exportTo(report, pdf); }).text, "");
}

}  // namespace
}  // namespace varnock
