/*
 * Finds the catalogue columns that a piece of SQL text mentions, and follows a field built on such
 * text while it is prepared, used, saved and loaded. The column scan is tested on bare strings.
 * The field tests run against an in-memory report whose database is told beforehand which type or
 * error to give for an expression. Whether a FieldReference to the expression exists decides if it
 * holds on to its columns, so the place where each test creates one matters.
 */
#include "fields/definitions/sql_column_scan.h"
#include "fields/definitions/sql_expression_field.h"
#include "support/field_records.h"
#include "support/memory_report.h"

namespace varnock {
namespace {

TEST(SqlColumnScan, FindsColumnsBetweenEverythingElse) {
    // Both tables have an Amount. An unqualified Amount is expected to mean the one in Orders,
    // which comes first.
    const std::vector<CatalogueColumn> catalogue{
        {u"Orders", u"Amount"}, {u"Orders", u"Ship Date"}, {u"Items", u"Amount"}, {u"Items", u"a+b"}};
    using Texts = std::vector<CString>;
    // Expected names take the table's spelling from the catalogue and the column's from the
    // expression, in order of appearance. Text in single quotes is skipped, and a doubled quote
    // doesn't end it. A name with three parts matches nothing, and an unclosed quote or bracket
    // discards even the columns found before it.
    const struct {
        const char16_t* expression;
        Texts references;
    } cases[]{
        {u"1 + 1.5", {}},
        {u"amount*2", {u"Orders.amount"}},
        {u"items.Amount - ORDERS.Amount", {u"Items.Amount", u"Orders.Amount"}},
        {u"[Items].[Amount]/`Ship Date`", {u"Items.Amount", u"Orders.Ship Date"}},
        {u"MAX(\"a+b\")", {u"Items.a+b"}},
        {u"'Amount' || 'it''s Amount'", {}},
        {u"Amount||'-'||Items.Amount::text", {u"Orders.Amount", u"Items.Amount"}},
        {u"~Amount&1|items.amount^2!=3", {u"Orders.Amount", u"Items.amount"}},
        {u"CASE\tWHEN Amount>0 THEN 'x'\r\nEND", {u"Orders.Amount"}},
        {u"owner.Orders.Amount", {}},
        {u"Amount + Elsewhere.Amount + Items.Amount", {u"Orders.Amount", u"Items.Amount"}},
        {u"Amount + 'open", {}},
        {u"Amount + [open", {}},
        {u"Amount + \"", {}},
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(narrow(expected.expression));
        EXPECT_EQ(findReferencedColumns(expected.expression, catalogue), expected.references);
    }
}

class SqlExpressions : public testing::Test {
protected:
    SqlExpressions() {
        report.database.addColumn(u"Orders", u"Amount", ValueType::number);
        report.database.addColumn(u"Orders", u"Rate", ValueType::number);
        report.database.expressionType = ValueType::number;
    }

    // Declared first because the two members below depend on it, so it is also destroyed last.
    MemoryReport report;
    RDFieldManager& fields = *report.getFieldManager();
    RDSQLExpressionFieldDefinition expression{&fields, u"Net"};
};

TEST_F(SqlExpressions, KeepTheirColumnsInUseWhileTheyAre) {
    expression.setSQLText(u"Amount * (1 - Orders.Rate) + Amount");
    // Succeeds without a user, but leaves the expression unprepared and claims no columns.
    EXPECT_EQ(expression.prepare(), errors::none);
    EXPECT_FALSE(expression.isPrepared());
    EXPECT_TRUE(expression.usedFields().empty());
    {
        // Taking the reference prepares the expression, with no further call to prepare().
        const FieldReference used(&expression);
        EXPECT_TRUE(expression.isPrepared());
        EXPECT_EQ(expression.valueType(), ValueType::number);
        // The text mentions three columns, but Amount twice, so two fields are left, each claimed
        // once.
        ASSERT_EQ(expression.usedFields().size(), 2u);
        EXPECT_EQ(expression.usedFields()[0]->getName(), u"Orders.Amount");
        EXPECT_EQ(expression.usedFields()[0]->useCount(), 1u);

        // Losing a column makes the expression unprepared, although it is still in use itself.
        fields.deleteField(*expression.usedFields()[0]);
        EXPECT_EQ(expression.usedFields().size(), 1u);
        EXPECT_FALSE(expression.isPrepared());
    }
    EXPECT_TRUE(expression.usedFields().empty());
    // The database gets the text exactly as the author has written it.
    EXPECT_EQ(report.database.checkedExpressions.back(), u"Amount * (1 - Orders.Rate) + Amount");
}

TEST_F(SqlExpressions, AreUnpreparedWhenTheDatabaseRefusesThem) {
    const FieldReference used(&expression);
    // Set before the text, so that the database refuses whichever call asks it first.
    report.database.expressionError = errors::notSupported;
    expression.setSQLText(u"nonsense");
    EXPECT_EQ(expression.prepare(), ErrorNumber{31492});
    EXPECT_FALSE(expression.isPrepared());
}

TEST_F(SqlExpressions, ComeBackWithTheirColumns) {
    expression.setSQLText(u"Amount");
    const FieldReference used(&expression);
    RDSQLExpressionFieldDefinition loaded(&fields);
    ASSERT_EQ(loadFrom(recordOf(expression), loaded), errors::none);
    EXPECT_EQ(loaded.sqlText(), u"Amount");
    EXPECT_TRUE(loaded.isPrepared());
    // Both definitions share one field manager, so the loaded one must find the same fields again.
    EXPECT_EQ(loaded.usedFields(), expression.usedFields());
}

}  // namespace
}  // namespace varnock
