#include <gtest/gtest.h>

#include <numeric>

#include "fields/values/stored_parts.h"
#include "rows/parameters/drill_down_parameters.h"
#include "rows/parameters/prompting_value.h"
#include "rows/values/field_values.h"
#include "support/memory_stream.h"
#include "support/stored_report.h"

namespace varnock {
namespace {

class ParameterValuesTest : public testing::Test {
protected:
    RDPromptingVarFieldDefinition* addParameter(const CString& name, bool takesSeveral, bool takesRanges) {
        ParameterSettings settings;
        settings.name = name;
        settings.allowMultipleValues = takesSeveral;
        settings.rangeValues = takesRanges;
        settings.discreteValues = !takesRanges;
        RDPromptingVarFieldDefinition* field = nullptr;
        EXPECT_EQ(document->fieldsOf().createParameterField(settings, field), errors::none);
        return field;
    }
    static TslvStream saved(const CZObject& object) {
        TslvStream stream = memoryStream();
        EXPECT_EQ(object.save(stream), errors::none);
        return readAgain(stream);
    }

    CountedPtr<StoredReport> document = StoredReport::create();
};

TEST_F(ParameterValuesTest, ASetHoldsWhatItsFieldAllows) {
    DSPromptingVarValue single(addParameter(u"one", false, false));
    const DSPromptingVarValue neverGiven(single);
    single.addValue(u"first");
    single.addValue(u"second");
    EXPECT_EQ(single.addRange(u"a", u"b", 3), errors::notSupported);
    ASSERT_EQ(single.getValueCount(), 1u);
    EXPECT_EQ(textOfValue(single.getDiscreteValueData(0)), u"second");
    single.addValue(nullptr);
    EXPECT_TRUE(single.isEmptyButSet());
    EXPECT_FALSE(single.hasEqualValues(neverGiven));

    EXPECT_FALSE(single.isCurrent(true));
    const FieldReference use(single.getParameterField());
    EXPECT_TRUE(single.isCurrent(true));
    EXPECT_FALSE(neverGiven.isCurrent(true));
    single.getParameterField()->setValueType(ValueType::number);
    EXPECT_EQ(single.valueType(), ValueType::number);
    EXPECT_FALSE(single.isGiven());
}

TEST_F(ParameterValuesTest, RangesComeBackFromFilesWithOrWithoutTheirFieldAtHand) {
    DSPromptingVarValue ranges(addParameter(u"ranges", true, true));
    ranges.addValue(u"m");
    ASSERT_EQ(ranges.addRange(u"a", nullptr, 2 | 4), errors::none);

    DSPromptingVarValue waiting;
    TslvStream first = saved(ranges);
    ASSERT_EQ(waiting.loadUnresolved(first), errors::none);
    DSPromptingVarValue loaded;
    TslvStream second = saved(waiting);
    ASSERT_EQ(loaded.load(second, document->fieldsOf()), errors::none);
    EXPECT_EQ(waiting.resolveParameterField(StoredReport::create()->fieldsOf()), errors::wrongVersion);
    ASSERT_EQ(waiting.resolveParameterField(document->fieldsOf()), errors::none);
    for (const DSPromptingVarValue* set : {&waiting, &loaded}) {
        EXPECT_TRUE(set->hasEqualValues(ranges));
        EXPECT_EQ(textOfValue(set->getRangeAt(0).upper), u"m");
        EXPECT_EQ(set->getRangeAt(1).flags, 6);
    }
}

TEST_F(ParameterValuesTest, StoredValuesOfAnotherTypeAreNotTaken) {
    RDPromptingVarFieldDefinition* field = addParameter(u"one", false, false);
    TslvStream stream = saved(DSPromptingVarValue(field, u""));
    field->setValueType(ValueType::number);
    DSPromptingVarValue loaded;
    ASSERT_EQ(loaded.load(stream, document->fieldsOf()), errors::none);
    EXPECT_FALSE(loaded.isGiven());
    EXPECT_EQ(loaded.getValueCount(), 0u);
}

TEST_F(ParameterValuesTest, DrillDownsComeBackFromFilesAndFollowTheirFields) {
    RDFormulaFieldDefinition& formula = document->addFormula(u"city", u"'Ulm'");
    std::array<LONG, 25> numbers;
    std::iota(numbers.begin(), numbers.end(), 3);
    DSDrillDownParameters drillDown;
    drillDown.level = 2;
    drillDown.firstNumber = 40;
    drillDown.secondNumber = 49;
    drillDown.secondCondition.set(&formula, u"Ulm");
    drillDown.groupPath = GroupPath(numbers);

    DSDrillDownParameters loaded;
    TslvStream stream = saved(DSDrillDownParameters(drillDown));
    ASSERT_EQ(loaded.load(stream, document->fieldsOf()), errors::none);
    EXPECT_TRUE(loaded.matchesKey(reinterpret_cast<WordParam>(&drillDown)));
    EXPECT_EQ(textOfValue(loaded.secondCondition.value()), u"Ulm");
    document->fieldsOf().deleteField(formula);
    EXPECT_EQ(loaded.secondCondition.value(), nullptr);
    EXPECT_EQ(loaded.secondNumber, -1);
}

}  // namespace
}  // namespace varnock
