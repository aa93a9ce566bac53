// Loops, and calculations with variables and columns.
#include "formula/errors/formula_error.h"
#include "support/formula_fixture.h"

namespace varnock {
namespace {

class Loops : public FormulaTest {
protected:
    Loops() {
        addColumn(u"Orders", u"Amount", ValueType::number);
        addColumn(u"Orders", u"Price", ValueType::currency);
        records.rows = {{number(5), currency(2.5)}, {FLValue(), currency(1)}};
    }
};

TEST_F(Loops, EndWithTheRightValues) {
    addFormula(u"Counted", u"numberVar n; n := n + 1");
    const struct {
        const char16_t* formula;
        FLValue value;
    } cases[] = {
        {u"local numberVar x := 3; while x < 10 and not (x = 7) or x = 99 do x := x + 1; x", number(7)},
        {u"local numberVar x := 9; do x := x - 2 while not (x < 4 or x = 5); x", number(5)},
        {u"local numberVar x; local numberVar s; for x := 3 to 1 step -1 do s := s * 10 + x; s + x",
         number(321)},
        {u"local currencyVar c := $2; local numberVar i; for i := 1 to 3 do c := c * 2 + $1; c",
         currency(23)},
        {u"local numberVar x := {Orders.Amount}; if x / 2 <= {Orders.Price} then x else 0", number(5)},
        {u"{Orders.Price} * {Orders.Amount} - {Orders.Price}", currency(10)},
        // Variables that have never been assigned count as 0.
        {u"local numberVar x; local currencyVar c; if 5 - x > 4 + x then ($2 - c) * (1 - x)", currency(2)},
        // The formula `Counted` changes the variable in each pass.
        {u"numberVar n := 5; local numberVar s; local numberVar i; for i := 1 to 3 do (s := s + n; "
         u"{@Counted}); s",
         number(18)},
        // A text that grows must not change a copy of its former value.
        {u"local stringVar s := 'a'; local stringVar t; s := s & 'b'; t := s; s := s & 'c'; s := s & s; t & "
         u"s",
         text(u"ababcabc")},
        {u"local numberVar i; while i < 99999 do i := i + 1; i", number(99999)},
        // An array of constants is created only once, so a change of the variable must not reach the
        // constants.
        {u"local numberVar i; local stringVar s; local stringVar array a; for i := 1 to 2 do (a := ['x', "
         u"'y']; "
         u"s := s + a[1]; a[1] := 'z'); s + a[1]",
         text(u"xxz")},
        {u"local numberVar array a := [1, 2.5, {Orders.Amount}, 3]; a[3] + [7, 8][2] + (if 5 in [1, 3 to 6] "
         u"then 1)",
         number(14)},
        {u"Sum([if {Orders.Amount} > 1 then 10 else 20, 30])", number(40)},
        {u"local numberVar i; while [3, 2][1] > i do i := i + 1; i", number(3)},
    };
    for (const auto& tested : cases) {
        SCOPED_TRACE(narrow(tested.formula));
        EXPECT_EQ(valueOf(tested.formula), tested.value);
    }
    records.moveTo(1);
    EXPECT_TRUE(valueOf(u"if {Orders.Price} > $0 and {Orders.Amount} < 7 then 1 else 2").isNone());
}

TEST_F(Loops, FailAtThePlaceOfTheFault) {
    const struct {
        const char16_t* formula;
        ErrorNumber error;
        const char16_t* place;
    } cases[] = {
        {u"local numberVar x := 10 ^ 200; x := x * x; x", ErrorNumber{29313}, u"x * x"},
        {u"local numberVar x := 10 ^ 306; -x - x", ErrorNumber{29313}, u"-x - x"},
        {u"local numberVar x; if 7 / x > 2 then 1", ErrorNumber{29314}, u"7 / x"},
        {u"local numberVar i; for i := 1 to 100000 do 0; i", ErrorNumber{29352},
         u"for i := 1 to 100000 do 0;"},
        {u"local numberVar i; while i < 100000 do i := i + 1; i", ErrorNumber{29352},
         u"while i < 100000 do i := i + 1;"},
    };
    for (const auto& tested : cases) {
        SCOPED_TRACE(narrow(tested.formula));
        EXPECT_EQ(errorOf(tested.formula), tested.error);
        const CZErrorInfoPtr error = getCurrentError();
        const auto* info = error ? objectCast<FLFormulaErrorInfo>(error.get()) : nullptr;
        ASSERT_TRUE(info);
        const LONG length = info->sourceEnd() - info->sourceStart();
        EXPECT_EQ(narrow(CString(tested.formula).mid(info->sourceStart(), length)), narrow(tested.place));
    }
}

}  // namespace
}  // namespace varnock
