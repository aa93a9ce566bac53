/*
 * Checks how summary and running total fields derive their type, name and formula text from their
 * settings, and what becomes of them when a field, group or condition they depend on changes or
 * goes away. The fixture supplies an in-memory report with a few columns, and settings() builds a
 * starting point that tests adjust before creating a field. Fields constructed directly belong to
 * the test, while those obtained from the field manager can be deleted by it, so deletion tests
 * look at the manager's list. Loading tests save a field, read it into an empty one, and finish
 * with a separate resolving step where references to places or fields need it.
 */
#include "fields/definitions/summary_field.h"

#include <deque>

#include "fields/definitions/field_collector.h"
#include "fields/definitions/running_total_field.h"
#include "support/field_records.h"
#include "support/memory_report.h"

namespace varnock {
namespace {

using enum QVSummaryType;

class Summaries : public testing::Test {
protected:
    Summaries() {
        const std::pair<const char16_t*, ValueType> columns[]{
            {u"Amount", ValueType::currency}, {u"Count", ValueType::int16s},
            {u"City", ValueType::string},     {u"Country", ValueType::string},
            {u"Date", ValueType::date},       {u"Note", ValueType::persistentMemo}};
        for (const auto& [name, type] : columns) report.database.addColumn(u"Orders", name, type);
    }
    // Creates the field on the first call for a name and finds it again afterwards, so tests can
    // call this repeatedly and compare the results.
    RDFieldDefinition* column(const CString& name) {
        RDFieldDefinition* field = nullptr;
        EXPECT_EQ(fields.findOrCreateDatabaseFieldByName(u"Orders." + name, field), errors::none);
        return field;
    }
    // Returns the settings for a summary of the column, over the whole report or over the group at `level`.
    SummarySettings settings(QVSummaryType operation, const CString& name, LONG level = 0) {
        SummarySettings summary;
        summary.operation = operation;
        summary.field = column(name);
        // Level 0 stands for the whole report, and level 1 for the first group that was added.
        summary.areaPair = report.getAreaPairForLevel(level);
        // Count serves as the second field wherever an operation needs one, which is why it turns
        // up in the expected covariance texts.
        if (takesSecondField(operation)) summary.secondField = column(u"Count");
        // This is the N in expected texts such as "NthLargest (5, ...)".
        if (takesParameter(operation)) summary.operationParameter = 5;
        return summary;
    }

    MemoryReport report;
    RDFieldManager& fields = *report.getFieldManager();
};

TEST_F(Summaries, HaveTheTypeOfTheirOperation) {
    // A percentage is a number whatever it is taken of, and counts are int32s whatever they count.
    // Maximum and nth most frequent keep dates as dates, and sums and weighted averages keep
    // currency, but a variance of currency is a plain number. A 16-bit integer column gives a
    // number even for its maximum.
    const struct {
        QVSummaryType operation;
        const char16_t* field;
        bool isPercentage;
        ValueType type;
        DWORD length;
    } cases[]{
        {sum, u"Count", false, ValueType::number, 8},
        {sum, u"Amount", false, ValueType::currency, 8},
        {sum, u"Amount", true, ValueType::number, 8},
        {sampleVariance, u"Amount", false, ValueType::number, 8},
        {maximum, u"Date", false, ValueType::date, 4},
        {maximum, u"City", false, ValueType::string, 510},
        {maximum, u"Count", false, ValueType::number, 8},
        {maximum, u"Date", true, ValueType::number, 8},
        {count, u"City", false, ValueType::int32s, 4},
        {distinctCount, u"Amount", false, ValueType::int32s, 4},
        {correlation, u"Amount", false, ValueType::number, 8},
        {weightedAverage, u"Amount", false, ValueType::currency, 8},
        {percentile, u"Count", false, ValueType::number, 8},
        {nthMostFrequent, u"Date", false, ValueType::date, 4},
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(testing::Message() << LONG(expected.operation) << ' ' << narrow(expected.field));
        SummarySettings wanted = settings(expected.operation, expected.field);
        // Set after settings(), which leaves percentages out.
        wanted.isPercentage = expected.isPercentage;
        RDSummaryFieldDefinition summary(&fields, wanted);
        EXPECT_EQ(summary.valueType(), expected.type);
        EXPECT_EQ(summary.valueLength(), expected.length);
    }
}

TEST_F(Summaries, AreWrittenAsCallsAndShownInWords) {
    constexpr LONG monthly = 4;
    // The order of these calls gives the groups their levels: Country is 1, City is 2 and Date is
    // 3.
    report.addGroup(*column(u"Country"));
    report.addGroup(*column(u"City"));
    report.addGroup(*column(u"Date"), monthly);
    // Can't be 0, because level 0 is a valid choice that compares with the whole report.
    constexpr LONG noPercentage = -1;
    // The formula text names only the summary's own group: level 2 gives {Orders.City} without
    // {Orders.Country}. A date group adds its interval in quotes. A percentage of another group
    // names that group last, and a percentage of a median has no formula form. The display name
    // never mentions groups, and the nth names end in a space.
    const struct {
        QVSummaryType operation;
        LONG level;
        LONG percentageOfLevel;
        const char16_t* formulaForm;
        const char16_t* name;
    } cases[]{
        {sum, 0, noPercentage, u"Sum ({Orders.Amount})", u"Sum of Orders.Amount"},
        {sum, 2, noPercentage, u"Sum ({Orders.Amount}, {Orders.City})", u"Sum of Orders.Amount"},
        {sum, 3, noPercentage, u"Sum ({Orders.Amount}, {Orders.Date}, \"monthly\")", u"Sum of Orders.Amount"},
        {nthLargest, 1, noPercentage, u"NthLargest (5, {Orders.Amount}, {Orders.Country})",
         u"Nth largest (N = 5) of Orders.Amount "},
        {covariance, 0, noPercentage, u"Covariance ({Orders.Amount}, {Orders.Count})",
         u"Cov of Orders.Amount with Orders.Count"},
        {sum, 1, 0, u"PercentOfSum ({Orders.Amount}, {Orders.Country})",
         u"Percentage of Sum of Orders.Amount"},
        {sum, 2, 1, u"PercentOfSum ({Orders.Amount}, {Orders.City}, {Orders.Country})",
         u"Percentage of Sum of Orders.Amount"},
        {median, 1, 0, u"", u"Percentage of Median of Orders.Amount"},
    };
    for (const auto& expected : cases) {
        SummarySettings wanted = settings(expected.operation, u"Amount", expected.level);
        wanted.isPercentage = expected.percentageOfLevel != noPercentage;
        // For the case with level 2 and percentage level 1, the whole becomes the Country group.
        // With percentage level 0 it stays unset, and the text then names no second group.
        if (expected.percentageOfLevel > 0)
            wanted.whole = report.getAreaPairForLevel(expected.percentageOfLevel);
        const RDSummaryFieldDefinition summary(&fields, wanted);
        EXPECT_EQ(summary.getFormulaForm(), expected.formulaForm);
        EXPECT_EQ(summary.getName(), expected.name);
    }
}

// In a cross-tab the two parts of a percentage are grouped by different fields, so each has a text
// of its own.
TEST_F(Summaries, OfCrossTabsSayWhatTheirPercentagesCompare) {
    MemoryGrid grid(7);
    grid.rows = {column(u"Country"), column(u"City")};
    grid.columns = {column(u"Date")};
    SummarySettings wanted = settings(nthLargest, u"Amount");
    // settings() has filled in the area pair of the whole report. It is cleared because this
    // summary belongs to the grid instead.
    wanted.areaPair = nullptr;
    wanted.grid = &grid;
    wanted.percentageOfLevel = 1;
    // With kind 1, the value is grouped by the column field Date and compared with the total for
    // Country, the first row field.
    wanted.gridPercentageKind = 1;
    const RDSummaryFieldDefinition ofRow(&fields, wanted);
    EXPECT_EQ(ofRow.getName(), u"Percentage of Nth largest (N = 5) of Orders.Amount ");
    EXPECT_EQ(ofRow.getPercentageNumeratorText(), u"NthLargest (5, {Orders.Amount}, {Orders.Date})");
    EXPECT_EQ(ofRow.getPercentageDenominatorText(), u"NthLargest (5, {Orders.Amount}, {Orders.Country})");
    // With kind 2, the value is grouped by the row field City. The expected denominator is empty,
    // as there is only one column field and so no outer one to compare with.
    wanted.gridPercentageKind = 2;
    const RDSummaryFieldDefinition ofColumn(&fields, wanted);
    EXPECT_EQ(ofColumn.getPercentageNumeratorText(), u"NthLargest (5, {Orders.Amount}, {Orders.City})");
    EXPECT_EQ(ofColumn.getPercentageDenominatorText(), u"");
}

// The summary has to follow its formula field without being told by the test. It falls back to
// counting when the formula's values can't be averaged, and loses its field when the formula is
// deleted.
TEST_F(Summaries, CountWhatCanNoLongerBeSummedUp) {
    RDFormulaFieldDefinition* formula = nullptr;
    ASSERT_EQ(fields.createFormulaField(u"Value", formula), errors::none);
    formula->setValueType(ValueType::number);
    // Settings for a weighted average also bring in Count as the second field, so the test can see
    // that field being dropped.
    SummarySettings wanted = settings(weightedAverage, u"Amount");
    wanted.field = formula;
    RDSummaryFieldDefinition summary(&fields, wanted);
    // Strings can't be averaged but can be counted, so the operation changes, the second field
    // goes and the type becomes int32s.
    formula->setValueType(ValueType::string);
    EXPECT_EQ(summary.operation(), count);
    EXPECT_EQ(summary.getSecondaryField(), nullptr);
    EXPECT_EQ(summary.valueType(), ValueType::int32s);

    // Without a field the summary still exists, but its type falls back to string and its formula
    // text is empty.
    fields.deleteField(*formula);
    EXPECT_EQ(summary.getSummarizedField(), nullptr);
    EXPECT_EQ(summary.valueType(), ValueType::string);
    EXPECT_EQ(summary.getFormulaForm(), u"");
}

TEST_F(Summaries, AreDeletedWhenUnusedOrWithTheirGroup) {
    RDFieldDefinition* summary = nullptr;
    RDFieldDefinition* same = nullptr;
    ASSERT_EQ(fields.getOrCreateSummaryField(settings(sum, u"Amount"), summary), errors::none);
    // Equal settings must lead to the existing field instead of a second one.
    ASSERT_EQ(fields.getOrCreateSummaryField(settings(sum, u"Amount"), same), errors::none);
    EXPECT_EQ(summary, same);
    FieldReference used(summary);
    // Dropping the last reference deletes the summary, so both pointers to it are invalid from
    // here on.
    used.set(nullptr);
    EXPECT_TRUE(fields.getFields(FieldKind::summary).empty());

    auto group = std::make_unique<MemoryAreaPair>(1, column(u"City"));
    SummarySettings ofGroup = settings(sum, u"Amount");
    ofGroup.areaPair = group.get();
    ASSERT_EQ(fields.getOrCreateSummaryField(ofGroup, summary), errors::none);
    // Here the summary was never in use. The notice from its group alone removes it, while the
    // group object itself lives on until the end of the test.
    group->notifyDependants(hint::deleted);
    EXPECT_TRUE(fields.getFields(FieldKind::summary).empty());
}

TEST_F(Summaries, AreLoadedAtTheirPlace) {
    report.addGroup(*column(u"Country"));
    report.addGroup(*column(u"City"));
    MemoryGrid grid(7);
    // Lets the report find the grid again when the loaded summary resolves its location.
    report.grid = &grid;
    // Keeps the column in use, because records can only refer to columns in use.
    const FieldReference amount(column(u"Amount"));
    SummarySettings ofGrid = settings(sum, u"Amount");
    ofGrid.areaPair = nullptr;
    ofGrid.grid = &grid;
    SummarySettings percentage = settings(maximum, u"Amount", 2);
    percentage.isPercentage = true;
    percentage.whole = report.getAreaPairForLevel(1);
    // Covers the three kinds of place: the whole report, a group compared with an outer group, and
    // a grid.
    for (const SummarySettings& wanted : {settings(sum, u"Amount"), percentage, ofGrid}) {
        const RDSummaryFieldDefinition saved(&fields, wanted);
        RDSummaryFieldDefinition loaded(&fields);
        ASSERT_EQ(loadFrom(recordOf(saved), loaded), errors::none);
        // Loading and finding the place in the report are separate steps, so the comparison must
        // wait until both are done.
        ASSERT_EQ(loaded.resolveLocation(), errors::none);
        EXPECT_TRUE(loaded.isEqual(saved));
    }
}

TEST_F(Summaries, RunningTotalsComeBackWithTheirConditions) {
    report.addGroup(*column(u"Country"));
    // These references last for the whole test, since the record can only name columns that are in
    // use.
    const FieldReference amount(column(u"Amount"));
    const FieldReference city(column(u"City"));
    RunningTotalSettings wanted;
    wanted.name = u"RTotal0";
    wanted.field = column(u"Amount");
    wanted.isPercentage = true;
    wanted.resetCondition = new RDRunningTotalCondition;
    wanted.resetCondition->setKind(QVRunningTotalCondition::changeOfGroup);
    // This index counts groups from 0, unlike the levels in settings(), where the first group is
    // 1.
    wanted.resetCondition->setGroup(report.getGroupAreaPair(0));
    wanted.evaluateCondition = new RDRunningTotalCondition;
    wanted.evaluateCondition->setKind(QVRunningTotalCondition::changeOfField);
    wanted.evaluateCondition->setField(column(u"City"));
    const RDRunningTotalFieldDefinition saved(&fields, wanted);

    // Keeps the record so that it can be loaded twice, once whole and once without its end.
    const CutRecord record(recordOf(saved));
    RDRunningTotalFieldDefinition loaded(&fields);
    ASSERT_EQ(loadFrom(record.cutTo(record.bodyLength()), loaded), errors::none);
    // Comes before the checks, as the loaded total is compared by its field and conditions.
    loaded.finishLoading();
    // The name is set without the number sign, but getName() puts it in front.
    EXPECT_EQ(loaded.getName(), u"#RTotal0");
    EXPECT_EQ(loaded.getSummarizedField(), column(u"Amount"));
    EXPECT_TRUE(loaded.isPercentage());
    EXPECT_TRUE(loaded.resetCondition()->isSameCondition(*wanted.resetCondition));
    EXPECT_TRUE(loaded.evaluateCondition()->isSameCondition(*wanted.evaluateCondition));

    RDRunningTotalFieldDefinition older(&fields);
    // The last two bytes hold the percentage setting. A record that ends before them must still
    // load, and the setting is then false although it was saved as true.
    ASSERT_EQ(loadFrom(record.cutTo(record.bodyLength() - 2), older), errors::none);
    EXPECT_FALSE(older.isPercentage());
}

// The condition must not keep pointing to a deleted formula, so it goes back to the kind none by
// itself.
TEST_F(Summaries, ConditionsEndWithTheirFormula) {
    CountedPtr<RDRunningTotalCondition> condition(new RDRunningTotalCondition);
    RDFormulaFieldDefinition* formula = nullptr;
    ASSERT_EQ(fields.createFormulaField(u"When", formula), errors::none);
    EXPECT_TRUE(condition->setKind(QVRunningTotalCondition::formula));
    condition->setFormula(formula);
    // The return value tells whether the kind has changed. Setting the same kind again must also
    // leave the formula in place.
    EXPECT_FALSE(condition->setKind(QVRunningTotalCondition::formula));
    EXPECT_EQ(condition->formula(), formula);
    fields.deleteField(*formula);
    EXPECT_EQ(condition->kind(), QVRunningTotalCondition::none);
    EXPECT_EQ(condition->formula(), nullptr);
}

// A running total goes with the field it summarises unless something claims it. Both kinds of
// claim, use and hold, must be enough to keep it.
TEST_F(Summaries, UnusedRunningTotalsAreDeletedWithTheirField) {
    for (const FieldClaim claim : {FieldClaim::use, FieldClaim::hold}) {
        RDFormulaFieldDefinition* formula = nullptr;
        ASSERT_EQ(fields.createFormulaField(u"Value", formula), errors::none);
        RunningTotalSettings wanted;
        wanted.field = formula;
        RDFieldDefinition* claimed = nullptr;
        RDFieldDefinition* unclaimed = nullptr;
        wanted.name = u"Claimed";
        ASSERT_EQ(fields.getOrCreateRunningTotalField(wanted, claimed), errors::none);
        const FieldReference keeper(claimed, claim);
        wanted.name = u"Unclaimed";
        ASSERT_EQ(fields.getOrCreateRunningTotalField(wanted, unclaimed), errors::none);
        fields.deleteField(*formula);
        // Only the claimed total is left, so the other pointer is no longer valid.
        EXPECT_EQ(fields.getFields(FieldKind::runningTotal), std::vector{claimed});
        // Leaves no running total behind, since the next round expects to find only its own.
        fields.deleteField(*claimed);
    }
}

// A total that summarised itself would form a loop, so resolving a reference back to it must fail.
TEST_F(Summaries, OfThemselvesAreRefused) {
    RunningTotalSettings wanted;
    wanted.name = u"Loop";
    RDFieldDefinition* total = nullptr;
    // Created without a field, so that the pending reference below is the one that closes the
    // loop.
    ASSERT_EQ(fields.getOrCreateRunningTotalField(wanted, total), errors::none);
    PendingFieldReferences itself;
    itself.add(StoredFieldReference(total));
    EXPECT_EQ(total->resolveFieldReferences(itself), errors::wrongVersion);
}

TEST_F(Summaries, ALongChainOfRunningTotalsNeedsNoDeepStack) {
    RunningTotalSettings next;
    next.field = column(u"Amount");
    // A maximum takes over the type of its field, so a change at the first total can travel
    // through the whole chain.
    next.operation = maximum;
    // Each total points to the one before it, and a deque doesn't move its elements when it grows
    // at the end. A vector would leave those pointers dangling. The chain is later taken down from
    // the back, so each total goes before the one it depends on.
    std::deque<RDRunningTotalFieldDefinition> chain;
    while (chain.size() < 20000) next.field = &chain.emplace_back(&fields, next);
    FieldCollector used;
    chain.back().collectFields(used);
    // All 20000 totals and the Amount column at the start of the chain make 20001 fields.
    EXPECT_EQ(used.fields().size(), chain.size() + 1);
    EXPECT_TRUE(chain.back().dependsOnAnyOf({column(u"Amount")}));
    // Changing the first total changes the type of all others, which must not overflow the stack.
    chain.front().change(settings(maximum, u"City"));
    // The new type has to arrive a hundred totals further on, not just at the direct neighbour.
    EXPECT_EQ(chain[100].valueType(), ValueType::string);
    while (!chain.empty()) chain.pop_back();
}

}  // namespace
}  // namespace varnock
