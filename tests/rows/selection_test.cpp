#include <gtest/gtest.h>

#include "fields/values/stored_parts.h"
#include "foundation/dates/day_numbers.h"
#include "platform/text/code_page.h"
#include "rows/parameters/prompting_value.h"
#include "rows/selection/condition_tree.h"
#include "rows/selection/selection_walker.h"
#include "support/counted_memory.h"
#include "support/memory_records.h"
#include "support/random_selections.h"
#include "support/stored_report.h"

namespace varnock {
namespace {

std::string describeBound(const RangeBound& bound) {
    if (!bound) return "open";
    if (bound->type == ValueType::string) return narrow(textOfValue(bound->value.get()));
    std::ostringstream text;
    if (isNumericType(bound->type)) {
        text << fieldValueToDouble(bound->type, bound->value.get()) / 100;
    } else {
        text << readStored<LONG>(bound->value.get());
    }
    return text.str() + (bound->inclusive ? "" : "!");
}

// Returns the conditions as text: "Amount 7: 10 20!" is a condition of kind 7, whose second bound is
// excluded.
std::string describeNode(const SelectionNode* node) {
    if (!node) return "all";
    if (node->kind == SelectionNode::Kind::alwaysFalse) return "none";
    std::string text;
    for (const SelectionNode& child : node->children) {
        text += (text.empty()                               ? "("
                 : node->kind == SelectionNode::Kind::allOf ? " and "
                                                            : " or ") +
                describeNode(&child);
    }
    if (!text.empty()) return text + ")";
    text = narrow(node->condition.field()->getName().mid(7)) + " " +
           std::to_string(static_cast<int>(node->condition.kind())) + ":";
    for (const RangeBound& bound : node->condition.bounds()) text += " " + describeBound(bound);
    return text;
}

class SelectionPushDownTest : public testing::Test {
protected:
    SelectionPushDownTest() {
        auto& database = static_cast<StoredDatabase&>(*report.database());
        database.addColumn(u"Orders", u"Units", ValueType::int32s);
        database.addColumn(u"Orders", u"Time", ValueType::time);
        database.addColumn(u"Orders", u"At", ValueType::dateTime);
        report.setCaseInsensitiveCompare(StringComparison::ignoreCase);
    }

    // Translates the formula `text` into conditions. Returns whether they select exactly the records that the
    // formula selects.
    bool analyze(const CString& text, const ParameterLookup& parameters = {}) {
        selection.setFormulaText(text, QVFormulaSyntax::varnock);
        EXPECT_EQ(selection.compile(), errors::none) << narrow(text);
        tree.clear();
        return analyzeSelectionFormula(selection, parameters, tree);
    }

    // Whether a database would select the current record by these conditions: no comparison with a null is
    // true.
    bool passes(const SelectionNode& node) {
        const auto passesChild = [this](const SelectionNode& child) { return passes(child); };
        if (node.kind == SelectionNode::Kind::allOf) return std::ranges::all_of(node.children, passesChild);
        if (node.kind != SelectionNode::Kind::condition)
            return std::ranges::any_of(node.children, passesChild);
        const void* value = valueOf(*node.condition.field());
        if (!node.condition.hasFieldReference()) return node.condition.passes(value);
        // Replaces the fields in the bounds by their values. The only such field is Orders.Units.
        std::vector<RangeBound> bounds = node.condition.bounds();
        for (RangeBound& bound : bounds) {
            if (!bound || !bound->otherField) continue;
            const void* units = valueOf(*bound->otherField);
            const double amount = units ? fieldValueToDouble(ValueType::int32s, units) : -1e9;
            if (!units && (bounds.size() <= 2 || !node.condition.isPositiveKind())) return false;
            bound = BoundValue(ValueType::number, &amount, bound->inclusive);
        }
        return FieldRangeSet(*node.condition.field(), node.condition.kind(), bounds).passes(value);
    }
    const void* valueOf(const RDFieldDefinition& field) {
        const void* value = nullptr;
        EXPECT_EQ(records.getValue(RecordPlace::current, field, value), errors::none);
        return value;
    }

    CountedPtr<StoredReport> document = StoredReport::create();
    RDReportDefinition& report = document->report();
    RDFormulaFieldDefinition& selection = *report.getSpecialFormula(SpecialFormula::recordSelection);
    SelectionConditionTree tree;
    MemoryRecords records;
};

TEST_F(SelectionPushDownTest, FormulasBecomeConditions) {
    document->addFormula(u"large", u"{Orders.Amount} > 100");
    const struct {
        const char16_t* formula;
        const char* conditions;
        bool exact;
    } cases[] = {
        {u"100 < {Orders.Amount}", "Amount 4: 100!", true},
        {u"{Orders.Amount} >= 10 and {Orders.Amount} < 20", "Amount 7: 10 20!", true},
        {u"{Orders.Amount} in 1 to 5 and not ({Orders.Amount} in 2 to 3)", "Amount 11: 1 2! 3! 5", true},
        {u"{Orders.Amount} <> 1 and {Orders.Amount} <> 2", "Amount 12: 1 1 2 2", true},
        {u"{Orders.Amount} < 5 or {Orders.Amount} > 5", "Amount 8: 5 5", true},
        {u"{Orders.Amount} <= 5 or {Orders.Amount} >= 5", "(Amount 5: 5 or Amount 6: 5)", true},
        {u"{Orders.Amount} < 1 and {Orders.Amount} > 2", "(Amount 3: 1! and Amount 4: 2!)", true},
        {u"{Orders.Amount} = 1 or {Orders.Amount} in 7 to 5", "Amount 11: 1 1 5 7", true},
        {u"{Orders.Region} >= 'a' and {Orders.Region} <= 'A '", "Region 7: a A", true},
        {u"not ({Orders.Region} startsWith 'A' or IsNull({Orders.City}))", "(Region 22: A A and City 27:)",
         true},
        {u"{Orders.Time} = Time(10, 0, 0)", "Time 7: 36000 36001!", true},
        {u"{Orders.Time} > Time(23, 59, 59)", "all", false},
        {u"{Orders.Date} = #2024-05-01 10:30#", "Date 7: 2460431 2460431", true},
        {u"{Orders.Date} > #2024-05-01 10:30#", "Date 4: 2460431!", true},
        {u"{Orders.Date} in #2024-05-01 10:30# to DateAdd('d', 30, #2024-05-01#)", "Date 7: 2460431! 2460461",
         true},
        {u"{Orders.Date} in [#2024-05-01 10:30#]", "Date 11: 2460431! 2460431", true},
        {u"{Orders.At} = {Orders.Date}", "all", false},
        {u"{Orders.At} in [{Orders.Date}, #2024-05-01#]", "all", false},
        {u"{@large} and Length({Orders.City}) = 3", "Amount 4: 100!", false},
        {u"{@large} or Length({Orders.City}) = 3", "all", false},
        {u"{Orders.Units} in 1 to 2.5", "Units 7: 1 2", true},
        {u"{Orders.Units} > -2.5 and {Orders.Units} < 3000000000", "Units 7: -2 2.14748e+09", true},
        {u"{Orders.Units} >= 3000000000", "Units 4: 2.14748e+09!", true},
        {u"not ({Orders.Units} in [1, 2.5])", "Units 12: 1 1 3 2", true},
        {u"{Orders.Region}[1] = 'B'", "Region 6: B", false},
        {u"{Orders.Region}[1] < 'BB'", "all", false},
        {u"{Orders.Region}[2] = 'B'", "all", false},
        {u"numberVar i; while i < 3 do i := i + 1; {Orders.Amount} = 1", "all", false},
        {u"global numberVar i := i + 1; {Orders.Amount} > 100", "Amount 4: 100!", false},
        {u"{Orders.City}; {Orders.Amount} > 100", "Amount 4: 100!", false},
        {u"false", "none", true},
        {u"", "all", true},
    };
    for (const auto& each : cases) {
        EXPECT_EQ(analyze(each.formula), each.exact) << narrow(each.formula);
        EXPECT_EQ(describeNode(tree.root()), each.conditions) << narrow(each.formula);
    }
}

TEST_F(SelectionPushDownTest, ParametersStandForTheirValues) {
    ParameterSettings settings;
    settings.name = u"amounts";
    settings.valueType = ValueType::number;
    settings.allowMultipleValues = settings.rangeValues = true;
    settings.discreteValues = false;
    RDPromptingVarFieldDefinition* parameter = nullptr;
    ASSERT_EQ(document->fieldsOf().createParameterField(settings, parameter), errors::none);
    DSPromptingVarValue given(parameter);
    const auto lookUp = [&](const RDPromptingVarFieldDefinition&) { return &given; };
    EXPECT_FALSE(analyze(u"{Orders.Amount} = {?amounts}", lookUp));

    const double seven = 700, two = 200;
    given.addValue(&seven);
    ASSERT_EQ(given.addRange(nullptr, &two, rangeFlag::noLower), errors::none);
    EXPECT_TRUE(analyze(u"{Orders.Amount} = {?amounts}", lookUp));
    EXPECT_EQ(describeNode(tree.root()), "Amount 11: open 2! 7 7");
    EXPECT_TRUE(analyze(u"{Orders.Amount} = {?amounts}"));
}

TEST_F(SelectionPushDownTest, AConditionOnOneValueStaysCheapBesideThousandsOfValues) {
    ParameterSettings settings;
    settings.name = u"chosen";
    settings.valueType = ValueType::number;
    settings.allowMultipleValues = true;
    RDPromptingVarFieldDefinition* parameter = nullptr;
    ASSERT_EQ(document->fieldsOf().createParameterField(settings, parameter), errors::none);
    DSPromptingVarValue given(parameter);
    for (int amount = 0; amount < 5000; ++amount) {
        const double stored = amount * 100;
        given.addValue(&stored);
    }
    // Uses a copy of the values, as each subreport does.
    const DSPromptingVarValue copy(given);
    EXPECT_EQ(copy.getValueDataAt(4999), given.getValueDataAt(4999));
    const auto lookUp = [&](const RDPromptingVarFieldDefinition&) { return &copy; };
    for (const auto& [formula, conditions] :
         {std::pair(u"{Orders.Amount} = 7 and {Orders.Amount} = {?chosen}", "Amount 7: 7 7"),
          {u"{Orders.Amount} = {?chosen} and {Orders.Amount} = -7",
           "(Amount 11: 4999 4999 and Amount 7: -7 -7)"}}) {
        const AllocationCount count;
        EXPECT_TRUE(analyze(formula, lookUp));
        EXPECT_LT(count.get(), 1000);
        EXPECT_EQ(describeNode(tree.root()), conditions);
    }
    const double other = 1;
    given.addValue(&other);
    EXPECT_EQ(copy.getValueCount(), 5000u);
}

TEST_F(SelectionPushDownTest, DaysOfParametersSelectTheirDateTimes) {
    ParameterSettings settings;
    settings.name = u"day";
    settings.valueType = ValueType::date;
    RDPromptingVarFieldDefinition* parameter = nullptr;
    ASSERT_EQ(document->fieldsOf().createParameterField(settings, parameter), errors::none);
    DSPromptingVarValue given(parameter);
    const LONG day = 2460431;
    given.setSingleValue(&day);
    const auto lookUp = [&](const RDPromptingVarFieldDefinition&) { return &given; };
    const std::pair<const char16_t*, const char*> cases[] = {
        {u"{Orders.At} = {?day}", "At 7: 2460431 2460432!"},
        {u"{Orders.At} <= {?day}", "At 3: 2460432!"},
        {u"{Orders.At} in {?day} to Date(2024, 5, 2)", "At 7: 2460431 2460433!"},
        {u"{Orders.At} in [{?day}]", "At 11: 2460431 2460432!"}};
    for (const auto& [formula, conditions] : cases) {
        EXPECT_TRUE(analyze(formula, lookUp)) << narrow(formula);
        EXPECT_EQ(describeNode(tree.root()), conditions) << narrow(formula);
    }
}

TEST_F(SelectionPushDownTest, WhatIsComparedWithANullParameterSelectsNothing) {
    ParameterSettings settings;
    settings.name = u"link";
    settings.valueType = ValueType::number;
    RDPromptingVarFieldDefinition* parameter = nullptr;
    ASSERT_EQ(document->fieldsOf().createParameterField(settings, parameter), errors::none);
    DSPromptingVarValue given(parameter);
    given.setSingleValue(nullptr);
    const auto lookUp = [&](const RDPromptingVarFieldDefinition&) { return &given; };
    for (const char16_t* formula : {u"{Orders.Amount} = {?link}", u"not ({?link} < {Orders.Amount})",
                                    u"{Orders.Units} > 1 and {Orders.Amount} <> {?link}"}) {
        EXPECT_TRUE(analyze(formula, lookUp)) << narrow(formula);
        EXPECT_EQ(describeNode(tree.root()), "none") << narrow(formula);
    }
    for (const char16_t* formula : {u"{Orders.Units} > 1 or {Orders.Amount} = {?link}", u"IsNull({?link})"}) {
        EXPECT_FALSE(analyze(formula, lookUp)) << narrow(formula);
        EXPECT_EQ(describeNode(tree.root()), "all") << narrow(formula);
    }
}

TEST_F(SelectionPushDownTest, WhatADatabaseCannotDoIsDropped) {
    const CString formula =
        u"({Orders.City} = 'a' or {Orders.Units} = 1) and IsNull({Orders.Date}) and {Orders.Amount} < 5 and "
        u"{Orders.Region} = 'b'";
    analyze(formula);
    EXPECT_FALSE(tree.adaptToDatabase(true, true));
    EXPECT_TRUE(tree.adaptToDatabase(false, false));
    EXPECT_EQ(describeNode(tree.root()), "(Amount 3: 5! and Region 7: b b)");
    // Nulls are now read as defaults, so the condition on amounts is dropped: a null amount is 0, which is
    // below 5.
    analyze(formula);
    EXPECT_TRUE(tree.adaptToNullConversion({.databaseNulls = true}));
    EXPECT_EQ(describeNode(tree.root()), "((City 7: a a or Units 7: 1 1) and Region 7: b b)");
}

TEST_F(SelectionPushDownTest, FormulasThatDoubleWithEachLevelAreNotWalkedForEver) {
    document->addFormula(u"0", u"{Orders.Amount} > 1");
    for (int level = 1; level <= 30; ++level) {
        const CString below = u"{@" + fromUtf8(std::to_string(level - 1)) + u"}";
        document->addFormula(fromUtf8(std::to_string(level)), below + u" and " + below);
    }
    EXPECT_FALSE(analyze(u"{@30}"));
}

TEST_F(SelectionPushDownTest, ThousandsOfConditionsBecomeOneInGoodTime) {
    std::string text = "{Orders.Units} > 0";
    for (int unit = 1; unit <= 5000; ++unit) text += " and {Orders.Units} <> " + std::to_string(unit);
    EXPECT_TRUE(analyze(fromUtf8(text)));
    ASSERT_TRUE(tree.root());
    EXPECT_EQ(tree.root()->condition.bounds().size(), 2 * 5001);
}

TEST_F(SelectionPushDownTest, ConditionsLoseNoRecordAndExactOnesAddNone) {
    std::mt19937 random(3);
    for (int row = 0; row < 120; ++row) {
        const bool mayBeNull = row % 2 == 1;
        const auto orNull = [&](FLValue value) { return mayBeNull && random() % 3 == 0 ? FLValue() : value; };
        records.rows.push_back(
            {orNull(FLValue::string(RandomSelections::texts[random() % std::size(RandomSelections::texts)])),
             {},
             orNull(FLValue::date(makeDayNumber(2024, 1, 1) + static_cast<LONG>(random() % 5))),
             orNull(FLValue::number(50.0 * static_cast<double>(random() % 12) - 100)),
             orNull(FLValue::integer(static_cast<LONG>(random() % 6) - 1))});
    }
    RandomSelections selections(5);
    int exactOnes = 0;
    for (int round = 0; round < 1500; ++round) {
        if (round == 750) report.setCaseInsensitiveCompare(StringComparison::exact);
        const CString text = selections.next();
        const bool exact = analyze(text);
        exactOnes += exact;
        for (std::size_t row = 0; row < records.rows.size(); ++row) {
            records.moveTo(row);
            ASSERT_EQ(selection.evaluate(&records), errors::none);
            const bool isSelected = !selection.result().isNone() && selection.result().truth();
            const bool isRead = tree.isEmpty() || passes(*tree.root());
            ASSERT_TRUE(exact ? isRead == isSelected : isRead || !isSelected)
                << narrow(text) << " as " << describeNode(tree.root()) << " in row " << row;
        }
    }
    EXPECT_GT(exactOnes, 500);
}

TEST_F(SelectionPushDownTest, RangeSetsIntersectUniteAndRoundDates) {
    RDFieldDefinition& date = document->field(u"Orders.Date");
    const auto day = [](LONG number, bool inclusive = true) {
        return BoundValue(ValueType::date, &number, inclusive);
    };
    const auto describe = [](const FieldRangeSet& set) {
        const SelectionNode node = SelectionNode::of(set);
        return describeNode(&node);
    };
    FieldRangeSet set = FieldRangeSet::between(date, day(3, false), day(9));
    set.makeDateBoundsHalfOpen();
    EXPECT_EQ(describe(set), "Date 7: 4 10!");
    EXPECT_FALSE(set.intersect({document->field(u"Orders.City"), ConditionKind::isNull}, false,
                               FieldRangeSet::OnFailure::widen));
    EXPECT_TRUE(set.intersect({date, ConditionKind::equal, {day(20)}}, true, FieldRangeSet::OnFailure::keep));
    EXPECT_EQ(describe(set), "Date 1: 20");
    EXPECT_TRUE(set.unite({date, ConditionKind::equal, {day(2)}}, FieldRangeSet::OnFailure::keep));
    set.sortBounds();
    EXPECT_EQ(describe(set), "Date 9: 2 20");
    EXPECT_TRUE(set.unite({date, ConditionKind::isNull}, FieldRangeSet::OnFailure::widen));
    EXPECT_EQ(set.kind(), ConditionKind::unrestricted);
}

}  // namespace
}  // namespace varnock
