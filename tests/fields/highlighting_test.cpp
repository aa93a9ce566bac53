#include <gtest/gtest.h>

#include "fields/definitions/field_definition.h"
#include "fields/highlighting/highlighting_rules.h"
#include "fields/manager/field_manager_base.h"
#include "foundation/dates/day_numbers.h"
#include "foundation/files/memory_files.h"
#include "foundation/objects/dependants.h"
#include "foundation/records/record_fields.h"
#include "support/memory_report.h"
#include "support/text.h"

namespace varnock {
namespace {

std::unique_ptr<HighlightingValue> number(double plain, ValueType type = ValueType::number) {
    return std::make_unique<HighlightingValue>(type, FLValue::number(plain * 100));
}
std::unique_ptr<HighlightingValue> date(LONG day) {
    return std::make_unique<HighlightingValue>(ValueType::date, FLValue::date(day));
}
std::unique_ptr<HighlightingValue> text(TextView value) {
    return std::make_unique<HighlightingValue>(ValueType::string, FLValue::string(value));
}

TEST(HighlightingValues, AreWrittenAsFormulas) {
    EXPECT_EQ(number(12.5, ValueType::int32s)->getFormulaText(), u"12");
    EXPECT_EQ(number(12.5)->getFormulaText(), u"12.50");
    EXPECT_EQ(date(makeDayNumber(2005, 3, 7))->getFormulaText(), u"CDate (2005, 03, 07)");
    EXPECT_EQ(text(u"a\"b\r\nc\rd\ne")->getFormulaText(),
              u"\"a\"\"b\"+chr(13)+chr(10)+\"c\"+chr(13)+\"d\"+chr(10)+\"e\"");
    GridCellHighlightingItem rule;
    rule.cellName = u"Re\"gion";
    EXPECT_EQ(rule.getTestedText(), u"GridRowColumnValue (\"Re\"\"gion\")");
}

TEST(HighlightingValues, FollowTheTypeOfTheField) {
    FieldValueHighlightingItem rule;
    rule.setFirstValue(date(100));
    rule.setSecondValue(date(200));
    rule.adaptValuesToType(ValueType::dateTime);
    EXPECT_EQ(rule.secondValue()->value(), FLValue::dateTime(200, 0));
    rule.adaptValuesToType(ValueType::string);
    EXPECT_EQ(rule.firstValue()->value(), FLValue::string({}));
    rule.adaptValuesToType(ValueType::int16u);
    EXPECT_EQ(rule.firstValue()->getValueType(), ValueType::int32s);
    EXPECT_TRUE(rule.canConvertValuesTo(ValueType::currency));
}

TEST(HighlightingRules, ComeBackFromTheirRecords) {
    const RDFieldManagerBase manager;
    TslvStream stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
    FieldValueHighlightingItem between;
    between.comparison = HighlightingOperator::between;
    between.fontColour = 0xFF;
    between.fontStyle = HighlightingFontStyle::bold;
    between.setFirstValue(number(10));
    between.setSecondValue(number(20.5));
    FieldValueHighlightingItem astronomic;
    astronomic.setFirstValue(number(2.5e20));
    astronomic.setSecondValue(number(0));
    FieldValueHighlightingItem named;
    named.setFirstValue(text(u"x"));
    named.setSecondValue(text(u""));
    GridCellHighlightingItem cell;
    cell.cellName = u"Region";
    cell.setFirstValue(date(5));
    cell.setSecondValue(date(noDay));
    ChartHighlightingItem chart;
    chart.colour = 7;
    chart.setFirstValue(number(1));
    for (const HighlightingItem* rule :
         {static_cast<HighlightingItem*>(&between), static_cast<HighlightingItem*>(&astronomic),
          static_cast<HighlightingItem*>(&named), static_cast<HighlightingItem*>(&cell)}) {
        ASSERT_EQ(rule->save(stream), errors::none);
    }
    ASSERT_EQ(chart.save(stream), errors::none);
    ASSERT_EQ(saveMark(stream, TslvStream::defaultStopTag), errors::none);
    ASSERT_EQ(stream.rewind(), errors::none);

    std::unique_ptr<HighlightingItem> read;
    ASSERT_EQ(HighlightingItem::create(stream, manager, ValueType::currency, read), errors::none);
    EXPECT_TRUE(read->isFieldValueRule());
    EXPECT_EQ(read->comparison, HighlightingOperator::between);
    EXPECT_EQ(read->fontStyle, HighlightingFontStyle::bold);
    EXPECT_EQ(read->secondValue()->value(), FLValue::currency(2050));
    ASSERT_EQ(HighlightingItem::create(stream, manager, ValueType::number, read), errors::none);
    EXPECT_DOUBLE_EQ(read->firstValue()->value().engineNumber(), 2.5e22);
    ASSERT_EQ(HighlightingItem::create(stream, manager, ValueType::string, read), errors::none);
    EXPECT_EQ(read->firstValue()->value(), FLValue::string(u"x"));
    ASSERT_EQ(HighlightingItem::create(stream, manager, ValueType::string, read), errors::none);
    EXPECT_TRUE(read->isGridCellRule());
    EXPECT_EQ(read->getDisplayName(), u"Region");
    EXPECT_EQ(read->firstValue()->value(), FLValue::date(5));
    ChartHighlightingItem readChart;
    ASSERT_EQ(readChart.loadRule(stream, manager), errors::none);
    EXPECT_TRUE(readChart.isEqual(chart));
    EXPECT_EQ(readChart.secondValue(), nullptr);
    EXPECT_EQ(HighlightingItem::create(stream, manager, ValueType::string, read), errors::recordNotFound);
}

TEST(HighlightingRules, ColourTheValuesOfAChart) {
    RDFieldDefinition field;
    ChartHighlightingItem rule;
    rule.setField(&field);
    rule.colour = 7;
    rule.setFirstValue(number(10));
    rule.setSecondValue(number(20));
    struct Case {
        HighlightingOperator comparison;
        const char* matches;  // whether the rule matches 9.99, 10, 15, 20 and 20.01
    };
    using enum HighlightingOperator;
    const Case cases[] = {{equal, "01000"},       {notEqual, "10111"},  {less, "10000"},
                          {lessOrEqual, "11000"}, {greater, "00111"},   {greaterOrEqual, "01111"},
                          {between, "01110"},     {notBetween, "10001"}};
    for (const Case& one : cases) {
        rule.comparison = one.comparison;
        std::string matches;
        for (const double value : {999.0, 1000.0, 1500.0, 2000.0, 2001.0}) {
            matches += rule.evaluate(&field, &value, ValueType::number) == 7 ? '1' : '0';
        }
        EXPECT_EQ(matches, one.matches) << "for case " << &one - cases;
    }
    const double value = 1000;
    EXPECT_EQ(rule.evaluate(nullptr, &value, ValueType::number), ChartHighlightingItem::noMatch);
}

TEST(HighlightingRules, OfChartsMindLetterCaseWhereTheReportDoes) {
    struct Report : MemoryReport {
        bool ignoresCase = false;
        bool getCaseInsensitiveSQLData() const override { return ignoresCase; }
    } report;
    RDFieldDefinition field(report.getFieldManager());
    ChartHighlightingItem rule;
    rule.setField(&field);
    rule.colour = 7;
    rule.setFirstValue(text(u"north"));
    for (const bool ignoresCase : {false, true}) {
        report.ignoresCase = ignoresCase;
        EXPECT_EQ(rule.evaluate(&field, u"north", ValueType::string), 7u);
        EXPECT_EQ(rule.evaluate(&field, u"North", ValueType::string) == 7, ignoresCase);
    }
}

TEST(HighlightingRules, AreDroppedWhenTheirFieldNoLongerFits) {
    RDFieldDefinition field;
    FieldValueHighlightingItem rule;
    rule.setFirstValue(number(10));
    rule.setSecondValue(number(20));
    EXPECT_EQ(rule.onFieldChange(&field, hint::deleted, &field), HighlightingReaction::dropRule);
    EXPECT_EQ(rule.onFieldChange(&field, hint::deleted, nullptr), HighlightingReaction::none);
    // The field's values are texts, so the rule's numbers no longer fit.
    EXPECT_EQ(rule.onFieldChange(&field, hint::valueTypeChanged, &field), HighlightingReaction::dropRule);
    rule.adaptValuesToType(ValueType::string);
    EXPECT_EQ(rule.onFieldChange(&field, hint::valueTypeChanged, &field), HighlightingReaction::none);
}

}  // namespace
}  // namespace varnock
