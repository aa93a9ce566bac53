// Values that count as equal: groups, subreport links and selections must agree, in the database as in the
// report.
#include "support/full_report.h"

namespace varnock {
namespace {

using namespace host;
using testing::Each;
using testing::HasSubstr;

struct KeyCase {
    const char* type;
    // Letters and SQL values. Equal keys have the same letter, and "-" stands for a key that is read as null.
    std::vector<std::pair<char, std::string>> keys;
    QVGroupCondition condition = qvGCAnyValue;
    bool isOnServer = false;
};

class EqualValues : public ModelTest {
protected:
    void makeTable(const KeyCase& from) {
        isOnServer_ = from.isOnServer;
        condition_ = from.condition;
        std::string script = "DROP TABLE IF EXISTS \"K\"; CREATE TABLE \"K\" (\"Bit\" INT, \"Id\" " +
                             std::string(from.type) + ");";
        int bit = 1;
        for (const auto& [letter, key] : from.keys) {
            script += "INSERT INTO \"K\" VALUES (" + std::to_string(bit) + ", " + key + ");";
            bit *= 2;
        }
        if (isOnServer_)
            sharedPostgresCluster().run(script);
        else
            runSqlite(database, script);
    }
    void addTable(Report to) const {
        using Server = PostgresCluster;
        if (isOnServer_) {
            tablesOf(to).Add("K", omitted, omitted, omitted, "qvdb_odbc.dll", Server::dataSource, omitted,
                             Server::database, Server::user, Server::password);
        } else {
            tablesOf(to).Add(database, "K");
        }
    }
    Report newList() const {
        const Report list = newReport({});
        addTable(list);
        return list;
    }
    Report groupedList() const {
        const Report list = newList();
        list.AddGroup(0, columnOf(list, "Id"), condition_, qvAscendingOrder);
        showPlainly(list, "GF1", {"Sum({K.Bit}, {K.Id})"});
        sectionOf(list, "D").Suppress(true);
        return list;
    }
    Report linkedList() const {
        const Report list = newList();
        const auto object = sectionOf(list, "D").AddSubreportObject("Same", 0, 0);
        addTable(object.OpenSubreport());
        object.Links().Add("{K.Id}", "{K.Id}");
        showPlainly(object.OpenSubreport(), "RF", {"Sum({K.Bit})"});
        return list;
    }

private:
    QVGroupCondition condition_ = qvGCAnyValue;
    bool isOnServer_ = false;
};

TEST_F(EqualValues, AreTheSameForGroupsAndLinks) {
    const KeyCase cases[] = {
        {"VARCHAR(8)",
         {{'a', "'CUST-00011'"}, {'b', "'CUST-00012'"}, {'a', "'cust-00011'"}, {'c', "'CUST-000'"}}},
        {"TEXT",
         {{'a', "'10AB' || char(29) || '21'"}, {'b', "'10AB21'"}, {'c', "'10A' || char(29) || 'B21'"}}},
        {"TEXT",
         {{'a', "'a' || char(0) || 'b'"},
          {'b', "'a' || char(0) || 'c'"},
          {'c', "'a'"},
          {'c', "'a' || char(0, 0)"}}},
        {"REAL",
         {{'a', "3 * 1.1"}, {'a', "3.3"}, {'b', "0.1 + 0.2"}, {'b', "0.3"}, {'c', "28.728054853741753"}}},
        {"REAL",
         {{'a', "6.02214076123456e23"}, {'b', "1.2345678901234567e17"}, {'b', "1.2345678901234567e17"}}},
        {"BIGINT", {{'a', "5411111111111111"}, {'b', "5411111111111112"}, {'b', "5411111111111112"}}},
        {"DATE",
         {{'a', "'2024-01-06'"}, {'a', "'2024-01-06' || char(160)"}, {'b', "'2024-01-07'"}},
         qvGCDaily},
        {"TIME",
         {{'a', "'13:30'"}, {'a', "'01:30 PM'"}, {'b', "'01:30'"}, {'c', "'12:10 am'"}, {'c', "'00:10'"}},
         qvGCBySecond},
        {"float8",
         {{'a', "1"}, {'-', "'NaN'"}, {'b', "3.3"}, {'b', "3 * 1.1::float8"}, {'-', "'NaN'"}},
         qvGCAnyValue,
         true},
    };
    for (const KeyCase& each : cases) {
        makeTable(each);
        std::map<char, int> sums;
        for (int bit = 1; const auto& [letter, key] : each.keys) sums[letter] += std::exchange(bit, 2 * bit);
        std::vector<std::string> groups, linked;
        for (const auto& [letter, sum] : sums) groups.push_back(std::to_string(sum));
        for (const auto& [letter, key] : each.keys) {
            if (letter != '-') linked.push_back(std::to_string(sums[letter]));
        }
        EXPECT_THAT(printedRows(groupedList()), testing::UnorderedElementsAreArray(groups)) << each.type;
        EXPECT_EQ(printedRows(linkedList()), linked) << each.type;
    }
}

// A double can't tell such long whole numbers apart, so reports may only compare them by size.
TEST_F(EqualValues, KeysThatAreTooLongForNumbersAreRefused) {
    makeTable({"BIGINT", {{'a', "92395783831158785"}, {'b', "92395783831158786"}}});
    const Report selected = newList();
    showPlainly(selected, "RF", {"Sum({K.Bit})"});
    const auto key = addParameter(selected, "Key", qvNumberField);
    key.SetCurrentValue(92395783831158785.0);
    selected.RecordSelectionFormula("{K.Id} > 0");
    EXPECT_THAT(printedRows(selected), testing::ElementsAre("3"));
    selected.RecordSelectionFormula("{K.Id} = {?Key}");
    std::vector<std::string> failures;
    for (const bool isFromDatabase : {false, true}) {
        if (isFromDatabase) selected.DiscardSavedData();
        key.SetCurrentValue(92395783831158785.0);
        failures.push_back(failureOf([&] { printedRows(selected); }).text);
    }
    const Report counted = newList();
    showPlainly(counted, "RF", {"DistinctCount({K.Id})"});
    const Report countedBesideMedian = newList();
    showPlainly(countedBesideMedian, "RF", {"Median({K.Id})", "DistinctCount({K.Id})"});
    for (const Report& other : {groupedList(), linkedList(), counted, countedBesideMedian})
        failures.push_back(failureOf([&] { printedRows(other); }).text);
    EXPECT_THAT(failures, Each(HasSubstr("K.Id has whole numbers that are too long")));

    const Report exact = newList();
    exact.SQLExpressionFields().Add("Key", "CAST(K.Id AS CHAR(20))");
    exact.RecordSelectionFormula("{%Key} = '92395783831158786'");
    showPlainly(exact, "RF", {"Sum({K.Bit})"});
    EXPECT_THAT(printedRows(exact), testing::ElementsAre("2"));
}

}  // namespace
}  // namespace varnock
