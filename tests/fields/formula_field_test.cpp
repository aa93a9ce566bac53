#include "support/formula_fixture.h"

namespace varnock {
namespace {

constexpr ErrorNumber refersToItself{29226};
constexpr ErrorNumber noCode{28930};
constexpr ErrorNumber badResult{28931};

class FormulaFields : public FormulaTest {
protected:
    FLValue resultOf(RDFormulaFieldDefinition& formula) {
        EXPECT_EQ(formula.evaluate(&records), errors::none) << narrow(formula.text());
        return formula.result();
    }
};

TEST_F(FormulaFields, FollowTheFormulasThatTheyUse) {
    RDFormulaFieldDefinition& first = addFormula(u"First", u"2");
    RDFormulaFieldDefinition& second = addFormula(u"Second", u"{@First} + {@First}");
    RDFormulaFieldDefinition& third = addFormula(u"Third", u"{@Second} + {@First}");
    EXPECT_EQ(resultOf(third), number(6));

    first.setFormulaText(u"5", QVFormulaSyntax::varnock);
    EXPECT_EQ(second.evaluate(&records), noCode);
    EXPECT_EQ(first.compile(), errors::none);
    EXPECT_EQ(resultOf(third), number(15));

    // If a formula gets another type, so do all formulas that use it, even indirectly.
    first.setFormulaText(u"'ab'", QVFormulaSyntax::varnock);
    EXPECT_EQ(first.compile(), errors::none);
    EXPECT_EQ(third.valueType(), ValueType::string);
    EXPECT_EQ(resultOf(third), text(u"ababab"));

    first.setFormulaText(u"{@Third}", QVFormulaSyntax::varnock);
    EXPECT_EQ(first.compile(), refersToItself);
    first.setFormulaText(u"1", QVFormulaSyntax::varnock);
    EXPECT_EQ(first.compile(), errors::none);
    EXPECT_EQ(resultOf(third), number(3));
}

TEST_F(FormulaFields, HaveCodeAndUseFieldsOnlyWhileInUse) {
    addColumn(u"Orders", u"Amount", ValueType::number);
    RDFormulaFieldDefinition* formula = nullptr;
    ASSERT_EQ(fields().createFormulaField(u"Double", formula), errors::none);
    EXPECT_EQ(formula->evaluate(&records), errors::none);
    EXPECT_TRUE(formula->result().isNone());
    formula->setFormulaText(u"{Orders.Amount} * 2", QVFormulaSyntax::varnock);
    EXPECT_EQ(formula->evaluate(&records), noCode);
    EXPECT_EQ(formula->compile(), errors::none);
    EXPECT_EQ(formula->evaluate(&records), noCode);
    RDFieldDefinition* amount = fields().findDatabaseFieldByName(u"Orders.Amount");
    ASSERT_NE(amount, nullptr);
    EXPECT_EQ(amount->useCount(), 0u);
    {
        const FieldReference used(formula);
        EXPECT_EQ(amount->useCount(), 1u);
        records.rows = {{number(4)}};
        EXPECT_EQ(resultOf(*formula), number(8));
    }
    EXPECT_EQ(amount->useCount(), 0u);
    EXPECT_EQ(formula->evaluate(&records), noCode);

    // The column may be deleted before the formula that uses it.
    const FieldReference used(formula);
    fields().deleteField(*amount);
    EXPECT_EQ(formula->evaluate(&records), noCode);
    EXPECT_EQ(formula->getUsedFieldCount(), 0u);
}

TEST_F(FormulaFields, OfOtherObjectsAreDeletedWhenUnused) {
    const struct {
        FormulaKind kind;
        LONG attributeCode;
        LONG conditionId;
        const char16_t* name;
        ValueType type;
        bool ends;
    } cases[] = {
        {FormulaKind::ordinary, 0, 0, u"Given", ValueType::string, false},
        {FormulaKind::recordSelection, 0, 0, u"Record_Selection", ValueType::boolean, false},
        {FormulaKind::groupOrder, 0, 0, u"Given", ValueType::number, true},
        {FormulaKind::condition, 22, 2, u"Suppress_If_Zero", ValueType::boolean, true},
        {FormulaKind::condition, 23, 11, u"Thousand_Symbol", ValueType::string, true},
        {FormulaKind::condition, 1, 69, u"Font_Color", ValueType::number, true},
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(narrow(expected.name));
        RDFormulaFieldDefinition* formula = nullptr;
        ASSERT_EQ(fields().createFormulaField(u"Given", formula, expected.kind, expected.attributeCode,
                                              expected.conditionId),
                  errors::none);
        EXPECT_EQ(formula->storedName(), expected.name);
        EXPECT_EQ(formula->valueType(), expected.type);
        const std::size_t count = fields().getFields(FieldKind::formula).size();
        FieldReference held(formula, FieldClaim::hold);
        FieldReference(formula).set(nullptr);
        EXPECT_EQ(fields().getFields(FieldKind::formula).size(), count);
        held.set(nullptr);
        EXPECT_EQ(fields().getFields(FieldKind::formula).size(), expected.ends ? count - 1 : count);
    }
}

TEST_F(FormulaFields, ForgetDeletedObjects) {
    auto object = std::make_unique<MemoryGrid>(BYTE{1});
    RDFormulaFieldDefinition& formula = addFormula(u"Colour", u"255");
    EXPECT_EQ(formula.setFormattedObjectAndCompile(object.get(), nullptr), errors::none);
    EXPECT_EQ(formula.formattedObject(), object.get());
    object->notifyDependants(hint::deleted);
    object.reset();
    EXPECT_EQ(formula.formattedObject(), nullptr);
}

TEST_F(FormulaFields, RefuseValuesThatTheirOptionCanNotHave) {
    const struct {
        const char16_t* text;
        LONG value;
        ErrorNumber error;
    } cases[] = {
        {u"1", 1, {}}, {u"3", 3, {}}, {u"4", 0, badResult}, {u"0", 0, badResult}, {u"1.5", 0, badResult}};
    for (const auto& expected : cases) {
        LONG value = 7;
        RDFormulaFieldDefinition& formula = addFormula(expected.text, expected.text);
        EXPECT_EQ(formula.evaluateToLongEx(&records, {}, 3, 1, value), expected.error)
            << narrow(expected.text);
        EXPECT_EQ(value, expected.value) << narrow(expected.text);
    }
}

// Each formula uses the two before it. If formulas were compiled again for each use, the last one would never
// be ready, and the stack could overflow.
TEST_F(FormulaFields, CompileWhatTheyShareOnce) {
    const auto add = [this](const CString& name, const CString& formulaText) {
        RDFormulaFieldDefinition* formula = nullptr;
        EXPECT_EQ(fields().createFormulaField(name, formula), errors::none);
        formula->setFormulaText(formulaText, QVFormulaSyntax::varnock);
        return formula;
    };
    for (const char16_t* first : {u"1 +", u"1"}) {
        const CString prefix = first == TextView(u"1") ? u"Sound" : u"Broken";
        RDFormulaFieldDefinition* last = add(prefix, first);
        for (int i = 0; i < 60; ++i) {
            const CString previous = u"{@" + last->storedName() + u"}";
            const CString before =
                u"{@" + (i > 0 ? prefix + CString(std::size_t(i - 1), u'x') : prefix) + u"}";
            last = add(prefix + CString(std::size_t(i + 1), u'x'), previous + u" - " + before);
        }
        const FieldReference used(last);
        EXPECT_EQ(last->hasCode(), prefix == u"Sound");
        EXPECT_EQ(last->compile() == errors::none, prefix == u"Sound");
    }
}

TEST_F(FormulaFields, RefuseToNestWithoutEnd) {
    constexpr std::size_t count = 2000;
    fields().buildFormulaNameIndex();
    std::vector<RDFormulaFieldDefinition*> chain;
    CString name(std::size_t{4}, u'A');
    for (std::size_t i = 0; i <= count; ++i) {
        const CString formulaText = chain.empty() ? CString(u"1") : u"{@" + name + u"}";
        for (LONG digit = 3, left = LONG(i); digit >= 0; --digit, left /= 26)
            name.setAt(digit, char16_t(u'A' + left % 26));
        RDFormulaFieldDefinition* formula = nullptr;
        ASSERT_EQ(fields().createFormulaField(name, formula), errors::none);
        formula->setFormulaText(formulaText, QVFormulaSyntax::varnock);
        chain.push_back(formula);
        if (i == 0) fields().buildFormulaNameIndex();
    }
    {
        const FieldReference used(chain.back());
        EXPECT_FALSE(chain.back()->hasCode());
    }
    // Compiles the formulas from the first one on, so that none has to compile another. Chains of more than
    // 200 formulas are refused even then.
    std::vector<std::unique_ptr<FieldReference>> used;
    for (RDFormulaFieldDefinition* formula : chain) used.push_back(std::make_unique<FieldReference>(formula));
    EXPECT_TRUE(chain[150]->hasCode());
    EXPECT_FALSE(chain.back()->hasCode());
}

}  // namespace
}  // namespace varnock
