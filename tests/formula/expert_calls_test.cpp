// Formulas that consist of one call to a custom function: users can edit its arguments in a form.
#include "formula/experts/custom_function_call.h"
#include "support/formula_fixture.h"

namespace varnock {
namespace {

class ExpertCalls : public FormulaTest {
protected:
    ExpertCalls() {
        addColumn(u"Orders", u"Amount", ValueType::number);
        addColumn(u"Orders", u"Price", ValueType::currency);
        addFunction(u"Number", u"function (numberVar n) n");
        addFunction(u"Amount", u"function (currencyVar c) c");
        addFunction(u"Words", u"function (stringVar s, optional stringVar t := \"x\") s & t");
        addFunction(u"Days", u"function (dateVar range r) UBound([r])");
        addFunction(u"Numbers", u"function (numberVar range array a) UBound(a)");
        addFunction(u"Moments", u"function (dateTimeVar d, timeVar t, booleanVar b) b");
    }

    // Returns the arguments as the form shows them and as it writes them to the formula: "shown = written;
    // ...". Returns "-" if the formula can't be edited as a form.
    std::string formOf(const char16_t* formulaText, QVFormulaSyntax syntax) {
        RDFormulaFieldDefinition& formula = addFormula(u"Called", formulaText, syntax);
        EXPECT_EQ(formula.compile(), errors::none);
        const FormulaExpertCustomFunctionCall* call = formula.expertValue();
        if (!call) return "-";
        std::string form;
        for (const auto& argument : call->arguments) {
            form +=
                narrow(argument->getDisplayText()) + " = " + narrow(argument->getFormulaText(syntax)) + "; ";
        }
        return form;
    }
};

TEST_F(ExpertCalls, ShowTheirArguments) {
    struct Case {
        const char16_t* formula;
        const char* form;
    };
    const Case cases[] = {
        {u"Number(3 + 4)", "7 = 7; "},
        {u"Number(-2.5)", "-2.50 = -2.50; "},
        {u"Number({Orders.Amount})", "Orders.Amount = {Orders.Amount}; "},
        {u"Amount({Orders.Amount})", "Orders.Amount = {Orders.Amount}; "},
        {u"Amount(5)", "$5.00 = $5.00; "},
        {u"Words(\"a\"\"b\", 'c')", "a\"b = \"a\"\"b\"; c = \"c\"; "},
        {u"Days(upTo Date(2020, 1, 2))", "value <= 1/2/2020 = upTo CDate (2020, 01, 02); "},
        {u"Days(Date(2020, 1, 2) to_ Date(2020, 1, 5))",
         "1/2/2020 <= value < 1/5/2020 = CDate (2020, 01, 02) To_ CDate (2020, 01, 05); "},
        {u"Numbers([1 to 3, upFrom_ 5, 4])", "1 <= value <= 3 value > 5 4  = [1 To 3, upFrom_ 5, 4]; "},
        {u"Number({Orders.Amount} + 1)", "-"},
        {u"numberVar x := 1; Number(x)", "-"},
        {u"Number(1) + 1", "-"},
        {u"Abs(1)", "-"},
    };
    for (const Case& tested : cases) {
        SCOPED_TRACE(narrow(tested.formula));
        EXPECT_EQ(formOf(tested.formula, QVFormulaSyntax::varnock), tested.form);
    }
    const Case basic[] = {
        {u"formula = Numbers(Array(1 to 3, is > 5, 4))",
         "1 <= value <= 3 value > 5 4  = Array (1 To 3, Is > 5, 4); "},
        {u"formula = Moments(#2020-01-02 10:30#, TimeSerial(1, 2, 3), true)",
         "1/2/2020 10:30:00AM = CDateTime (2020, 01, 02, 10, 30, 00);  1:02:03AM = CTime (1, 02, 03); True = "
         "True; "},
        {u"dim x\nformula = Words(\"a\")", "-"},
    };
    for (const Case& tested : basic) {
        SCOPED_TRACE(narrow(tested.formula));
        EXPECT_EQ(formOf(tested.formula, QVFormulaSyntax::basic), tested.form);
    }
}

}  // namespace
}  // namespace varnock
