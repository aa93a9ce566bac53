// Rules that need no database: conversions of values, clauses of SQL, and the order of links.
#include <cmath>

#include "database/engine/value_conversions.h"
#include "database/queries/link_plan.h"
#include "database/tables/expression_tables.h"
#include "support/database_report.h"

namespace varnock {
namespace {

TEST(ValueConversions, NumbersKeepTheirDecimalsBothWays) {
    const std::pair<double, double> cases[] = {
        {0.57, 57},    {1.005, 100.5}, {-4.35, -435}, {0.0000123, 0.00123}, {123456789012.34, 12345678901234},
        {1e300, 1e302}};
    for (const auto& [plain, scaled] : cases) {
        EXPECT_EQ(toEngineNumber(plain), scaled);
        EXPECT_EQ(fieldValueToVariant(&scaled, ValueType::number).r8, plain);
    }
    const double noneOfLess = -0.0;
    EXPECT_FALSE(std::signbit(fieldValueToVariant(&noneOfLess, ValueType::number).r8));
}

TEST(ValueConversions, HostsGetWiderNumbersOnlyWhereTheUsualOnesAreTooSmall) {
    const std::tuple<ValueType, LONG, VARTYPE, double> cases[] = {
        {ValueType::int8s, 127, VT_UI1, 127},     {ValueType::int8s, -128, VT_I2, -128},
        {ValueType::int8u, 255, VT_UI1, 255},     {ValueType::int16s, -1, VT_I2, -1},
        {ValueType::int16u, 32767, VT_I2, 32767}, {ValueType::int16u, 65535, VT_I4, 65535},
        {ValueType::int32s, -1, VT_I4, -1},       {ValueType::int32u, -1, VT_R8, 4294967295}};
    for (const auto& [type, stored, wanted, number] : cases) {
        Variant value = storedValueToVariant(type, &stored, {});
        EXPECT_EQ(value.vt, wanted);
        ASSERT_EQ(variantChangeType(value, value, 0, VT_R8), S_OK);
        EXPECT_EQ(value.r8, number);
    }
}

TEST(ValueConversions, AutomationDatesRoundToMillisecondsAndCutThem) {
    const std::tuple<DATE, LONG, LONG> cases[] = {{0.5, 2415018, 43200},
                                                  {-1.25, 2415017, 21600},
                                                  {36526.999999999, 2451545, 0},
                                                  {36526 + 86399.9 / 86400, 2451544, 86399}};
    for (const auto& [date, day, seconds] : cases) {
        LONG stored[2] = {};
        bool isNull = true;
        ASSERT_EQ(
            variantToFieldValue(Variant::fromDate(date), stored, ValueType::dateTime, sizeof stored, isNull),
            errors::none);
        EXPECT_EQ(std::pair(stored[0], stored[1]), std::pair(day, seconds)) << date;
    }
    EXPECT_EQ(dateTimeToOleDate(2415017, 21600), -1.25);
    EXPECT_EQ(formatOleDateTime(36526 + 3723.456 / 86400), u"2000/01/01 01:02:03.45");
}

TEST(ValueConversions, TrueIsOneAmongNumbers) {
    for (const bool given : {true, false}) {
        double number = -1;
        bool isNull = true;
        EXPECT_EQ(variantToFieldValue(Variant(given), &number, ValueType::number, sizeof number, isNull),
                  errors::none);
        EXPECT_EQ(number, given ? 100 : 0);
    }
}

TEST(ValueConversions, WhatDoesNotFitIsCutOrRefused) {
    char16_t text[4];
    bool isNull = true;
    EXPECT_EQ(variantToFieldValue(Variant(u"ab cd"), text, ValueType::string, sizeof text, isNull),
              errors::none);
    EXPECT_EQ(CString(text), u"ab");
    for (const Variant& value : {Variant(u"many"), Variant(LONG{70000})}) {
        EXPECT_NE(variantToFieldValue(value, text, ValueType::int16s, sizeof text, isNull), errors::none);
        EXPECT_TRUE(isNull);
    }
}

TEST(SqlClauses, KeyWordsInNamesTextsAndRemarksAreIgnored) {
    const SQLClauses clauses = splitClauses(
        u"select 'a FROM (', \"where\", t.order\nFROM\tt -- where\n, [group by] WHERE x IN (SELECT y FROM u "
        u"WHERE z) group\nby a Order By b;");
    EXPECT_EQ(clauses.selectList, u"'a FROM (', \"where\", t.order");
    EXPECT_EQ(clauses.from, u"t -- where\n, [group by]");
    EXPECT_EQ(clauses.where, u"x IN (SELECT y FROM u WHERE z)");
    EXPECT_EQ(clauses.groupBy, u"a");
    EXPECT_EQ(clauses.orderBy, u"b");
}

TEST(SqlClauses, TheServerSaysWhatIsAComment) {
    const CString text =
        u"SELECT a FROM `t` # ORDER BY a\nWHERE b = 'it\\'s' # AND c = 1 OR d = 2\nAND e #> 3\nORDER BY f";
    ASSERT_TRUE(isForMySql(u"SELECT `t`.`a` FROM `t` `t`"));
    const SQLClauses own = splitClauses(u"SELECT a FROM `t` WHERE b = 'it\\'s'", true);
    bool replacesSelection = true;
    const SQLQueryChangeRecord changes =
        compareSqlStatements(splitClauses(text, true), own, replacesSelection);
    EXPECT_FALSE(replacesSelection);
    EXPECT_EQ(changes.where.text, u"e");
    EXPECT_EQ(changes.orderBy.text, u"f");
    ASSERT_FALSE(isForMySql(u"SELECT \"t\".\"a\" FROM \"t\" \"t\""));
    EXPECT_EQ(splitClauses(u"SELECT a FROM t WHERE b #>> c = d ORDER BY f").orderBy, u"f");
}

TEST(SqlClauses, AHostsConditionsAreAddedToTheReportsOrReplaceThem) {
    const SQLClauses own = splitClauses(u"SELECT a FROM t WHERE (a > 1) AND b = 2");
    const std::tuple<CString, CString, bool> cases[] = {
        {u"SELECT a FROM t WHERE (a > 1) AND b = 2 ORDER BY a", u"", false},
        {u"SELECT * FROM t WHERE c = 3 AND (a > 1) and d = 'x or y' AND b = 2", u"c = 3 AND d = 'x or y'",
         false},
        {u"SELECT a FROM t WHERE (a > 1) AND b = 2 OR c = 3", u"(a > 1) AND b = 2 OR c = 3", true},
        {u"SELECT a FROM t WHERE (a > 1) AND b = 2 AND c = 3 OR d = 4",
         u"(a > 1) AND b = 2 AND c = 3 OR d = 4", true},
        {u"SELECT a FROM t WHERE b = 2", u"b = 2", true},
        {u"SELECT a FROM t", u"", true},
    };
    for (const auto& [text, where, replaces] : cases) {
        bool replacesSelection = false;
        const SQLQueryChangeRecord changes = compareSqlStatements(splitClauses(text), own, replacesSelection);
        EXPECT_EQ(changes.where.text, where);
        EXPECT_EQ(replacesSelection, replaces) << toUtf8(text);
        EXPECT_TRUE(!changes.from.changed && changes.orderBy.changed == (text.find(u"ORDER") > 0));
    }
}

TEST(SqlClauses, TheReportsTablesAreRecognisedHoweverTheyAreWritten) {
    const std::tuple<CString, CString, bool> cases[] = {{u"t", u"\"t\" \"t\"", false},
                                                        {u"s.`t` AS t", u"\"s\".\"t\" \"t\"", false},
                                                        {u"v", u"\"v\" \"t\"", true},
                                                        {u"(SELECT 1) t", u"(SELECT 2) \"t\"", true},
                                                        {u"t, u", u"\"t\" \"t\", \"u\" \"u\"", true}};
    for (const auto& [given, own, changes] : cases) {
        bool replacesSelection = false;
        const auto clausesOf = [](const CString& from) { return splitClauses(u"SELECT * FROM " + from); };
        EXPECT_EQ(compareSqlStatements(clausesOf(given), clausesOf(own), replacesSelection).from.changed,
                  changes)
            << toUtf8(given);
    }
}

TEST(SqlClauses, StatementsWithOtherPartsAreNotSplit) {
    for (const TextView text : {u"WITH t AS (SELECT 1 AS a) SELECT a FROM t", u"SELECT TOP 3 a FROM t",
                                u"select distinct top (3) a FROM t"})
        EXPECT_EQ(splitClauses(text).from, u"");
    EXPECT_EQ(splitClauses(u"SELECT top FROM t").from, u"t");
}

TEST(SqlExpressions, NameATableOfTheReportAlsoInsideTheirQueries) {
    const std::pair<const char16_t*, const char16_t*> cases[] = {
        {u"(SELECT sum(x) FROM Lines WHERE Lines.Buyer = Buyer.Id)",
         u"(SELECT sum(x) FROM Lines WHERE Lines.Buyer = <new>.Id)"},
        {u"(SELECT sum(x) FROM Lines l JOIN Days ON l.Buyer = Day AND Buyer = Buyer.Id)",
         u"(SELECT sum(x) FROM Lines l JOIN Days ON l.Buyer = Day AND Buyer = <new>.Id)"},
        {u"(SELECT count(*) FROM Buyer AS b WHERE b.Id < Buyer.Id)",
         u"(SELECT count(*) FROM Buyer AS b WHERE b.Id < <new>.Id)"},
        {u"(SELECT max(Buyer.Id) FROM Lines, Buyer WHERE Buyer.Id < 9) + \"Buyer\".Id",
         u"(SELECT max(Buyer.Id) FROM Lines, Buyer WHERE Buyer.Id < 9) + \"a \"\"b\"\"\".Id"},
        {u"(SELECT max(Buyer.Id) FROM Lines Buyer)", u"(SELECT max(Buyer.Id) FROM Lines Buyer)"}};
    for (const auto& [text, renamed] : cases)
        EXPECT_EQ(renameTableInExpression(text, u"Buyer", u"a \"b\"", [] { return u"<new>"; }), renamed);
    EXPECT_EQ(renameTableInExpression(u"\"a \"\"b\"\"\".Id", u"a \"b\"", u"Buyer", {}), u"\"Buyer\".Id");
}

TEST(SqlExpressions, EscapeByBackslashesForMySqlOnly) {
    const auto renamed = [](TextView text, const CString& quoted) {
        return renameTableInExpression(text, u"a", u"b", [&] { return quoted; });
    };
    EXPECT_EQ(renamed(u"a.x || '\\' || a.y", u"\"b\""), u"\"b\".x || '\\' || \"b\".y");
    EXPECT_EQ(renamed(u"a.x || 'it\\'s a.x' || a.y", u"`b`"), u"`b`.x || 'it\\'s a.x' || `b`.y");
}

TEST(SqlExpressions, UseTheQuotationMarksOfADatabaseThatCannotBeReached) {
    const std::pair<TextView, TextView> cases[] = {{u"MariaDB Unicode", u"`Sales`"},
                                                   {u"PostgreSQL Unicode", u"\"Sales\""}};
    for (const auto& [driver, quoted] : cases) {
        QEObjectRef connection;
        ASSERT_EQ(QEObjectRef::create(nullptr, connection), errors::none);
        connection.setDllName(u"odbc");
        connection.setProperty(u"Driver", driver);
        EXPECT_EQ(connection.quoteName(u"Sales"), quoted);
    }
}

TEST(SqlClauses, AHostsTablesFollowANewAlias) {
    const std::pair<TextView, TextView> cases[] = {
        {u"\"Buyer\" \"Buyer\" JOIN \"Lines\" \"Lines\" ON (\"Buyer\".\"Id\"=Buyer.x)",
         u"\"Buyer\" \"New\" JOIN \"Lines\" \"Lines\" ON (\"New\".\"Id\"=<new>.x)"},
        {u"Buyer.Lines l, (\"Buyer\".\"Buyer\" AS \"Buyer\" JOIN Buyer.a ON l.x=\"Buyer\".x)",
         u"Buyer.Lines l, (\"Buyer\".\"Buyer\" AS \"New\" JOIN Buyer.a ON l.x=\"New\".x)"},
        {u"(SELECT \"a\" \"Buyer\" FROM (\"Buyer\")) \"Buyer\"",
         u"(SELECT \"a\" \"Buyer\" FROM (\"Buyer\")) \"New\""},
        // Here the table has its own name and no alias, so a new alias in the report changes nothing.
        {u"ONLY \"Buyer\" JOIN x ON x.a=Buyer.a", u"ONLY \"Buyer\" JOIN x ON x.a=Buyer.a"}};
    for (const auto& [text, renamed] : cases)
        EXPECT_EQ(renameTableInFromClause(text, u"Buyer", u"New", [] { return u"<new>"; }), renamed);
}

TEST(LinkPlan, PutsLinksInOrder) {
    // "AB" is an inner join from A to B, "ab" an outer one.
    const std::tuple<std::string, LinkOptions, std::string> cases[] = {
        {"AB AC AB ", {}, "AB AB AC "},
        {"BC AB ", {}, "AB BC "},
        {"AB CD ", {}, "CD AB "},
        {"ab AC ", {.applyInnerJoinsFirst = true}, "AC ab "},
        {"BC AB bd ", {.sortByJoinType = true}, "bd BC AB "},
        {"AB BD DF AC CE ", {.sortByLevel = true}, "AB AC BD CE DF "},
    };
    for (const auto& [given, options, expected] : cases) {
        std::vector<QELink> links, plan;
        for (std::size_t at = 0; at < given.size(); at += 3) {
            QELink& link = links.emplace_back(QEColumn{new QETable, {}}, QEColumn{new QETable, {}});
            link.from.field.name = fromUtf8(given.substr(at, 3));
            link.from.table->alias = CString(1, toUpperChar(static_cast<char16_t>(given[at])));
            link.to.table->alias = CString(1, toUpperChar(static_cast<char16_t>(given[at + 1])));
            link.joinType = given[at] < 'a' ? QEJoinType::inner : QEJoinType::leftOuter;
        }
        ASSERT_EQ(buildTableLinkPlan(links, options, plan), errors::none);
        std::string planned;
        for (const QELink& link : plan) planned += toUtf8(link.from.field.name);
        EXPECT_EQ(planned, expected);
    }
}

}  // namespace
}  // namespace varnock
