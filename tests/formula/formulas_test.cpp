// Complete formulas in both syntaxes, with their values or error messages.
#include <gmock/gmock.h>

#include "formula/compiler/compiler_front.h"
#include "formula/errors/formula_error.h"
#include "platform/locale/locale_settings.h"
#include "platform/text/code_page.h"
#include "support/formula_fixture.h"
#include "support/thread_stack.h"

namespace varnock {
namespace {

struct FormulaCase {
    const char* formula;
    const char* value;  // written as in a formula
};

class Formulas : public FormulaTest {
protected:
    Formulas() {
        addColumn(u"Orders", u"Amount", ValueType::number);
        addColumn(u"Orders", u"Name", ValueType::string);
        records.rows = {{number(5), text(u"Ann")}, {number(7), text(u"Bob")}};
    }

    void expect(std::span<const FormulaCase> cases, QVFormulaSyntax syntax = QVFormulaSyntax::varnock) {
        for (const FormulaCase& tested : cases) {
            SCOPED_TRACE(tested.formula);
            EXPECT_EQ(narrow(toFormulaText(valueOf(fromUtf8(tested.formula), syntax))), tested.value);
        }
    }
};

TEST_F(Formulas, CalculateByPrecedence) {
    const FormulaCase cases[] = {
        {"1 + 2 * 3", "7"},
        {"2 ^ 3 ^ 2", "64"},
        {"-2 ^ 2", "-4"},
        {"7.6 \\ 2", "4"},
        {"-7 \\ 2", "-3"},
        {"-7 mod 3", "-1"},
        {"10 % 50", "20"},
        {"true and false or true", "true"},
        {"5 > 3 = true", "true"},
        {"'North' = 'North\u00A0 ' and 'North\t' in ['South', 'North']", "true"},
        {"657353.0384326564 = 657353.038432656", "true"},
        {"1.101 + 2.202 - 3.303 = 0 and 100.005 - 96.702 = 3.303", "true"},
        {"Sum([1.101, 2.202, -3.303]) = 0", "true"},
        {"1 = 1 eqv 2 = 3", "false"},
        {"\"a\" & 1", "\"a1.00\""},
        {"'it''s'", "\"it's\""},
        {"$10 / $4", "2.5"},
        {"Date(2020, 2, 29) + 1", "#2020-03-01#"},
        {"DateTime(2020,1,2,3,4,5) - DateTime(2020,1,1,3,4,5)", "1"},
    };
    expect(cases);
}

TEST_F(Formulas, TreatNearlyWholeNumbersAsWhole) {
    // Returns a formula that counts for how many of 50,000 numbers `test` is true.
    const auto countWrong = [](const std::string& test) {
        return "local numberVar wrong; local numberVar n; "
               "local dateTimeVar start := DateTime(2024, 1, 31, 8, 0, 0); "
               "for n := 1 to 50000 do if " +
               test + " then wrong := wrong + 1; wrong";
    };
    for (const char* test :
         {"Int((start + n / 24 - start) * 24) <> n", "start + n / 1440 <> DateAdd('n', n, start)",
          "Time(0, 0, 0) + (start + n / 86400 - start) * 86400 <> TimeSerial(0, 0, n)",
          "Remainder((start + n / 1440 - start) * 24, n / 60) <> 0",
          "7000.0001 + n / 1000 - 7000 <> n / 1000 + 0.0001",
          "9000000 + n - (9000000 + n) / 3 - (9000000 + n) / 3 <> (9000000 + n) / 3",
          "Truncate(7000 + n / 1000, 3) * 1000 <> 7000000 + n",
          "Round(7000 + (n + 0.5) / 1000, 3) * 1000 <> 7000001 + n"})
        EXPECT_EQ(valueOf(fromUtf8(countWrong(test))), number(0)) << test;

    const FormulaCase cases[] = {
        {"Int({Orders.Amount} * 20 * 0.29)", "29"},
        {"Left(\"abcdefgh\", {Orders.Amount} * 20 * 0.07)", "\"abcdefg\""},
        {"Truncate(1.9999)", "1"},
        {"Truncate(-97268.2419, 3)", "-97268.241"},
        {"Round(123456789012345, -2)", "123456789012300"},
        {"123456789012345 mod 97", "12"},
        {"988245452377515 mod 7", "3"},
        {"Remainder(988245452377515, 7)", "3"},
        {"Remainder(15, 0.00000000001)", "0"},
        {"Remainder(1000000000000000, 7.35)", "3.55"},
        {"Remainder(-100000000000000000000, 0.3)", "-0.1"},
        {"913911517554650 \\ 10", "91391151755465"},
        {"DateTime(2024, 1, 31, 0, 0, 0) + 0.999999", "#2024-01-31 23:59:59#"},
    };
    expect(cases);
}

TEST_F(Formulas, ReadFieldsOfNeighbouringRecords) {
    const FormulaCase cases[] = {
        {"{Orders.Amount}\u00A0* 2 + 1", "11"},   {"{Orders.Name} like \"A*\"", "true"},
        {"Next({Orders.Amount})", "7"},           {"PreviousIsNull({Orders.Amount})", "true"},
        {"NextIsNull({Orders.Amount})", "false"}, {"OnFirstRecord and not OnLastRecord", "true"},
    };
    expect(cases);
    EXPECT_TRUE(valueOf(u"Previous({Orders.Amount})").isNone());
}

TEST_F(Formulas, ReadColumnsOfWholeNumbers) {
    const struct {
        const char16_t* name;
        ValueType type;
        double value;  // one that another size or sign would change
    } columns[] = {{u"Tiny", ValueType::int8s, -100},         {u"Byte", ValueType::int8u, 200},
                   {u"Short", ValueType::int16s, -30000},     {u"Word", ValueType::int16u, 60000},
                   {u"Long", ValueType::int32s, -2000000000}, {u"Unsigned", ValueType::int32u, 4000000000}};
    for (const auto& column : columns) {
        addColumn(u"Orders", column.name, column.type);
        records.rows[0].push_back(number(column.value));
    }
    for (const auto& column : columns)
        EXPECT_EQ(valueOf(u"{Orders." + CString(column.name) + u"}"), number(column.value))
            << narrow(column.name);
}

TEST_F(Formulas, KeepTheSummariesThatTheyName) {
    const RDFormulaFieldDefinition& formula =
        addFormula(u"Never", u"if false then Count({Orders.Name}) else 0");
    ASSERT_EQ(fields().findFormulaFieldByName(u"Never")->compile(), errors::none);
    ASSERT_EQ(formula.getUsedFieldCount(), 1u);
    EXPECT_EQ(formula.getUsedField(0)->getFormulaForm(), u"Count ({Orders.Name})");

    // Other code than formulas can also look up a summary by its name. This creates the summary, which exists
    // as long as somebody refers to it.
    FieldReference found;
    ASSERT_EQ(environment().compiler().findField(u"Maximum ({Orders.Amount})", found), errors::none);
    EXPECT_EQ(found->getFormulaForm(), u"Maximum ({Orders.Amount})");
    EXPECT_EQ(environment().compiler().findField(u"Abs (5)", found), ErrorNumber{29208});
    EXPECT_FALSE(found);
}

TEST_F(Formulas, BranchAndLoop) {
    const FormulaCase cases[] = {
        {"if {Orders.Amount} > 3 then \"big\" else \"small\"", "\"big\""},
        {"if false then 5", "0"},
        {"select 3 case 1: \"one\" case 2, 3: \"two\" default: \"x\"", "\"two\""},
        {"select 5 case 1: \"a\" case $5: \"b\" default: \"c\"", "\"b\""},
        {"local numberVar i; local numberVar s; for i := 1 to 10 do s := s + i; s", "55"},
        {"local numberVar i; local numberVar n; for i := 1 to 8 step 0.001 do n := n + 1; n", "7001"},
        {"local numberVar i; local numberVar n; for i := 1000000 to 999999.5 step 1000000 do n := n + 1; n",
         "0"},
        {"local numberVar i; for i := 5 to 1 do 0; i", "5"},
        {"numberVar x; for x := 10 to 1 step -3 do if x = 4 then exit for; x", "4"},
        {"numberVar i := 0; do (i := i + 1) while i < 7; i", "7"},
        {"local stringVar s; local numberVar i; for i := 1 to 10 do s := s & ToText(DatePart("
         "Split('yyyy q m y d w ww h n s')[i], #2024-08-16 17:45:59#), 0, '') & ' '; s",
         "\"2024 3 8 229 16 6 33 17 45 59 \""},
        // Exiting a loop in the middle of an expression must not leave half an expression behind.
        {"1 + (while true do 2 * (exit while; 3); 4)", "5"},
        {"numberVar i; 1 + (for i := 1 to 5 do 2 * (exit for; 3); i)", "2"},
        {"numberVar i; 1 + (while true do for i := 1 to (exit while; 5) do 1; 6)", "7"},
    };
    expect(cases);

    const FormulaCase basic[] = {
        {"dim x as number\nx = 5\nformula = x * 2", "10"},
        {"dim never as number\nformula = 7 - never", "7"},
        {"if 1 > 2 then\nformula = 1\nelse\nformula = 2\nend if", "2"},
        {"if 1 > 3 then\nformula = 1\nelseif 1 > 2 then\nformula = 2\nelseif 1 > 0 then\nformula = 3\nend if",
         "3"},
        {"select case 3\ncase 1\nformula = \"a\"\ncase 2 to 4\nformula = \"b\"\nend select", "\"b\""},
        {"dim i\ni = 0\ndo while i < 5\ni = i + 1\nloop\nformula = i", "5"},
        {"dim a() as number\nredim a(2)\na(2) = 4\nformula = a(2) + ubound(a)", "6"},
        {"rem a remark\nformula = 1 _\n + 2 ' another", "3"},
    };
    expect(basic, QVFormulaSyntax::basic);
}

TEST_F(Formulas, CalculateWithDatesAndLists) {
    const auto inAllUnits = [](const std::string& value) {
        return "local stringVar s; local stringVar u; local numberVar i; for i := 1 to 10 do (u := "
               "Split('yyyy q m y d w ww h n s')[i]; s := s & " +
               value + " & ' '); s";
    };
    const std::string between =
        inAllUnits("ToText(DateDiff(u, #2023-12-30 23:59:59#, #2025-04-06 00:00:01#), 0, '')");
    const std::string later = inAllUnits("ToText(DateAdd(u, 1, #2024-02-29 23:00:00#), 'yyMMdd HHmmss')");
    const FormulaCase cases[] = {
        {between.c_str(), "\"2 6 16 463 463 66 67 11089 665281 39916802 \""},
        {later.c_str(),
         "\"250228 230000 240529 230000 240329 230000 240301 230000 240301 230000 240301 230000 240307 "
         "230000 240301 000000 240229 230100 240229 230001 \""},
        // The week of each 1 January by the European rule: the first week of a year has at least four of its
        // days.
        {"local stringVar s; local numberVar y; for y := 2020 to 2028 do s := s & ToText(DatePart('ww', "
         "Date(y, 1, 1), qvMonday, qvFirstFourDays), 0, '') & ' '; s",
         "\"1 53 52 52 1 1 1 53 52 \""},
        {"ToText(#2024-02-05 15:04:09#, 'ddd d.M.yy h:m:s t')", "\"Mon  5.2.24  3: 4: 9 P\""},
        {"Days360(#2024-02-29#, #2024-03-31#, true)", "31"},
        {"#2024-03-01 00:00:00# - 0.5", "#2024-02-29 12:00:00#"},
        {"Time(8, 0, 0) - 60", "#07:59:00#"},
        {"Count([3, 1, 3]) * 100 + DistinctCount([3, 1, 3]) * 10 + Average([3, 1, 5])", "323"},
        {"[1, 2, 3, 4][2 to 3][2]", "3"},
        {"Asc('A')", "65"},
    };
    expect(cases);
}

TEST_F(Formulas, HaveRoomForTheirLongestText) {
    addFormula(u"Sharing", u"global stringVar both := \"changed\"; 1");
    addFunction(u"Leaving",
                u"function Leaving (passes as number)\ndim i as number\nfor i = 1 to passes\n"
                u"if i = 2 then exit function\nLeaving = \"first\"\nnext i\nLeaving = \"\"\nend function",
                QVFormulaSyntax::basic);
    addFunction(u"Latter", u"function (stringVar s, stringVar t) t");
    const FormulaCase cases[] = {
        {"ToText({Orders.Amount} * 24691357.8, \"0\", 0, \"\", \"\")", "\"123456789\""},
        {"ToText({Orders.Amount} * 24691357.8, \"#,##0\", 0, \" and \", \"\")", "\"123 and 456 and 789\""},
        {"ToText(CTime({Orders.Amount}, 0, 0), \"hh tt\", ReplicateString({Orders.Name}, 6))",
         "\"05 AnnAnnAnnAnnAnnAnn\""},
        // A variable needs room for any text that is assigned to it, even inside a condition, an argument or
        // an index.
        {"local stringVar s; if Left(s := {Orders.Name}, 1) = \"A\" then s", "\"Ann\""},
        {"local stringVar s; IIf((s := {Orders.Name}) = \"Ann\", \"yes \", \"no \") & s", "\"yes Ann\""},
        {"local stringVar s; \"abc\"[Length(s := {Orders.Name})] & s", "\"cAnn\""},
        {"local stringVar s := {Orders.Name}; if {Orders.Amount} < 0 and (s := \"\") = \"\" then 1; s",
         "\"Ann\""},
        {"global stringVar both := \"\"; {@Sharing}; both", "\"changed\""},
        {"Leaving({Orders.Amount})", "\"first\""},
        {"Latter(\"a\", {Orders.Name})", "\"Ann\""},
        {"IIf({Orders.Amount} > 9, \"many\", \"only a few\")", "\"only a few\""},
        {"Replace(Left({Orders.Name}, 3), \"n\", \"nnnn\")", "\"Annnnnnnn\""},
    };
    expect(cases);
}

TEST_F(Formulas, GiveTheSameInBothSyntaxes) {
    const struct {
        const char* first;
        const char* basic;
        const char* value;
    } programs[] = {
        {"{Orders.Amount} * 2 - 7 mod 4", "formula = {Orders.Amount} * 2 - 7 mod 4", "7"},
        {"if {Orders.Name} = 'Ann' then 1 else 2",
         "if {Orders.Name} = \"Ann\" then\nformula = 1\nelse\nformula = 2\nend if", "1"},
        {"local numberVar s; local numberVar i; for i := 1 to 9 step 2 do s := s + i; s",
         "dim s as number\ndim i as number\nfor i = 1 to 9 step 2\ns = s + i\nnext i\nformula = s", "25"},
        {"local numberVar i := 1; while i < 100 do i := i * 3; i",
         "dim i\ni = 1\nwhile i < 100\ni = i * 3\nwend\nformula = i", "243"},
        {"select {Orders.Amount} case 1 to 4: 'few' case 5, 6: 'some' default: 'many'",
         "select case {Orders.Amount}\ncase 1 to 4\nformula = \"few\"\ncase 5, 6\nformula = \"some\"\n"
         "case else\nformula = \"many\"\nend select",
         "\"some\""},
        {"local stringVar array a := ['x', 'y']; Join(a, '-') & UBound(a)",
         "dim a\na = array(\"x\", \"y\")\nformula = join(a, \"-\") & ubound(a)", "\"x-y2.00\""},
        {"DateAdd('m', 1, Date(2020, 1, 31)) in Date(2020, 2, 1) to Date(2020, 3, 1)",
         "formula = dateadd(\"m\", 1, dateserial(2020, 1, 31)) in dateserial(2020, 2, 1) to dateserial(2020, "
         "3, 1)",
         "true"},
    };
    for (const auto& program : programs) {
        SCOPED_TRACE(program.first);
        const FLValue first = valueOf(fromUtf8(program.first));
        EXPECT_EQ(narrow(toFormulaText(first)), program.value);
        EXPECT_EQ(valueOf(fromUtf8(program.basic), QVFormulaSyntax::basic), first);
    }
}

TEST_F(Formulas, HoldArraysAndRanges) {
    const FormulaCase cases[] = {
        {"[1, 2, 3][2]", "2"},
        {"\"abc\"[1 to 2]", "\"ab\""},
        {"3 in 1 to_ 3", "false"},
        {"5 in [1 to 3, 4 to 6]", "true"},
        {"DateTime(2024, 1, 1, 12, 0, 0) in Date(2024, 1, 2) to Date(2024, 1, 1)", "true"},
        {"DateTime(2024, 1, 1, 12, 0, 0) in Date(2024, 1, 1) _to_ Date(2024, 1, 1)", "false"},
        {"DateTime(2024, 1, 1, 12, 0, 0) in DateTime(2024, 1, 2, 0, 0, 0) to Date(2024, 1, 1)", "true"},
        {"DateTime(2024, 1, 1, 12, 0, 0) in Date(2024, 1, 1) _to DateTime(2024, 1, 2, 0, 0, 0)", "false"},
        {"DateTime(2024, 1, 1, 12, 0, 0) in DateTime(2024, 1, 1, 9, 0, 0) to_ Date(2024, 1, 1)", "false"},
        {"numberVar range r := 1 to 5; 3 in r", "true"},
        {"stringVar array a := [\"x\", \"y\"]; redim preserve a[3]; a[3] := \"z\"; Join(a, \"\")", "\"xyz\""},
        {"Sum([1, 2, 3]) + Maximum([3, 9, 2])", "15"},
        {"StdDev([1, 2, 3, 4])", "1.2909944487"},
        {"StdDev([1000000001, 1000000002, 1000000003])", "1"},
        {"StdDev([1.101, 1.101, 1.101]) = 0", "true"},
        {"PopulationVariance([2, 4, 4, 4, 5, 5, 7, 9])", "4"},
        {"UBound([true] + false)", "2"},
    };
    expect(cases);
}

TEST_F(Formulas, KeepAccentsAndEmojiWhole) {
    const std::pair<const char16_t*, const char16_t*> cases[] = {
        {u"StrReverse('a\U0001F600e\u0301b')", u"be\u0301\U0001F600a"},
        {u"ProperCase('e\u0301COLE du nord')", u"E\u0301cole Du Nord"},
    };
    for (const auto& [formula, expected] : cases)
        EXPECT_EQ(valueOf(formula), text(expected)) << narrow(formula);
}

TEST_F(Formulas, AcceptNamesWhoseVowelsAreMarks) {
    for (const CString name : {u"\u0E21\u0E39\u0E25\u0E04\u0E48\u0E32", u"\u092E\u0942\u0932\u094D\u092F",
                               u"cafe\u0301", u"\u0DC1\u0DCA\u200D\u0DBB\u0DD3"})
        EXPECT_EQ(valueOf(u"numberVar " + name + u" := 3; " + name + u" + 1"), number(4)) << narrow(name);
}

TEST_F(Formulas, IgnoreCaseAsTheUsersLanguageDoes) {
    setUserLocale("tr-TR");
    EXPECT_EQ(valueOf(u"StrCmp('SINIR', 's\u0131n\u0131r', 1)"), number(0));
    EXPECT_EQ(valueOf(u"StrCmp('SINIR', 'S\u0130N\u0130R', 1)"), number(-1));
    EXPECT_EQ(valueOf(u"InStr('SINIR S\u0130N\u0130R', 'sinir', 1)"), number(7));
    EXPECT_EQ(valueOf(u"UpperCase('ilk') + LowerCase('KIR') + ProperCase('izmir ISPARTA')"),
              text(u"\u0130LKk\u0131r\u0130zmir Isparta"));
    setUserLocale("en-US");
}

TEST_F(Formulas, ReportErrorsWithTheirPlace) {
    struct Wrong {
        const char16_t* formula;
        ErrorNumber error;
    };
    const Wrong cases[] = {
        {u"1 +", ErrorNumber{29133}},
        {u"\"abc", ErrorNumber{29122}},
        {u"(1", ErrorNumber{29131}},
        {u"{Orders.None}", ErrorNumber{29134}},
        {u"unknown", ErrorNumber{29138}},
        {u"numberVar x; x := \"a\"", ErrorNumber{29185}},
        {u"1 to 5", ErrorNumber{29219}},
        {u"1 / 0", ErrorNumber{29314}},
        {u"true + 1", ErrorNumber{29202}},
        {u"true + true", ErrorNumber{29196}},
        {u"Hour(5, 6)", ErrorNumber{29216}},
        {u"ToNumber([true])", ErrorNumber{29223}},
        {u"[1, 2, 3][4]", ErrorNumber{29321}},
        {u"\"123\"[-4 to -1]", ErrorNumber{29320}},
        {u"while true do 1", ErrorNumber{29352}},
        {u"10 ^ 400", ErrorNumber{29313}},
        {u"Mid(\"abc\", 0)", ErrorNumber{29343}},
        {u"ReplicateString(\"abcdefgh\", 100000000)", ErrorNumber{29328}},
        {u"CDate(\"foo\")", ErrorNumber{29338}},
        {u"VDB(1000, 0, 5, 4, 5, true, true)", ErrorNumber{29185}},
    };
    for (const Wrong& wrong : cases) {
        SCOPED_TRACE(narrow(wrong.formula));
        EXPECT_EQ(errorOf(wrong.formula), wrong.error);
    }
    const std::u16string endless(400, u'9');
    EXPECT_EQ(errorOf(TextView(endless)), ErrorNumber{29313});

    const std::pair<const char16_t*, const char16_t*> places[] = {
        {u"if {Orders.Amount} > 5 then\ncrGreen", u"At 'crGreen' (line 2)."},
        {u"{Orders.Name} + {Orders.None}", u"At '{Orders.None}' (line 1)."},
        {u"1 +\r\n \"a b\"", u"At \"a b\" (line 2)."},
        {u"1 + \"a b", u"At \"a b (line 1)."},
        {u"1 + #2024-13-01#", u"At '#2024-13-01#' (line 1)."},
        {u"if $12.5 then 1", u"At '$12.5' (line 1)."},
        {u"1 + Orders.Amount", u"At 'Orders.Amount' (line 1; a field is written {Orders.Amount})."},
        {u"(1 + 2 ", u"At the end of the formula."},
        // The error is at the part whose type doesn't match the parts before it.
        {u"if {Orders.Amount} = 1 then 'one'\nelse if {Orders.Amount} = 2 then 2\nelse 'many'",
         u"At '2' (line 2)."},
        {u"if {Orders.Amount} = 1 then 1\nelse if {Orders.Amount} = 2 then [2, 3]\nelse 4",
         u"At '[' (line 2)."},
        {u"if {Orders.Amount} then 1\nelse 'many'", u"At '{Orders.Amount}' (line 1)."},
        {u"select {Orders.Amount}\ncase 1: 'a'\ncase 2: 5\ndefault: 'x'", u"At '5' (line 3)."},
        {u"select {Orders.Amount}\ncase 1: 'a'\ncase 2: 5", u"At '5' (line 3)."},
        {u"[1, 2] =\n{Orders.Name}", u"At '{Orders.Name}' (line 2)."},
        {u"numberVar x := (1;\n{Orders.Name})", u"At '{Orders.Name}' (line 2)."},
        {u"1;\n[1, 2]", u"At '[' (line 2)."},
        // Expressions of constants are calculated while the formula is compiled, so they fail at once.
        {u"numberVar x;\nif {Orders.Amount} > 3 then\nx := 1 / 0;\nx", u"At '1' (line 3)."},
        {u"{Orders.Amount} +\nDay(Date(2024, 2, 30))", u"At 'Date' (line 2)."}};
    for (const auto& [formula, place] : places) {
        EXPECT_NE(errorOf(formula), errors::none);
        EXPECT_THAT(narrow(getCurrentError()->formatMessage()), testing::EndsWith("\n" + narrow(place)));
    }
    // If a formula uses another one that fails, the message names the place in the other one.
    addFormula(u"Spoilt", u"1 +\n'a'");
    addFunction(u"Inverse", u"function (numberVar x) 1 / x");
    addFormula(u"Endless", u"2 *\nInverse(0)");
    for (const auto& [formula, place] : {std::pair(u"{@Spoilt}", "\nAt 'a' (line 2) in @Spoilt."),
                                         {u"1 +\nInverse(0)", "\nAt 'Inverse' (line 2)."},
                                         {u"{@Endless} + 1", "\nAt 'Inverse' (line 2) in @Endless."}}) {
        EXPECT_NE(errorOf(formula), errors::none);
        CString message;
        getErrorMessageText(getCurrentError(), message).ignore();
        EXPECT_THAT(narrow(message), testing::EndsWith(place));
    }
    EXPECT_NE(errorOf(u"formula = Left(\"a\"\nx = 1", QVFormulaSyntax::basic), errors::none);
    EXPECT_THAT(narrow(getCurrentError()->formatMessage()), testing::EndsWith("\nAt the end of line 1."));

    // The error's range begins at `select` and includes the token after it.
    EXPECT_EQ(errorOf(u"1 + (2 + select 3 case 1: 'a' default: 'b')"), ErrorNumber{29202});
    const CZErrorInfoPtr error = getCurrentError();
    const auto* info = error ? objectCast<FLFormulaErrorInfo>(error.get()) : nullptr;
    ASSERT_TRUE(info);
    EXPECT_EQ(info->sourceStart(), 9);
    EXPECT_EQ(info->sourceEnd(), 43);
}

TEST_F(Formulas, ShowTheValuesThatTheyUsedWhenTheyFail) {
    RDFormulaFieldDefinition& formula = addFormula(u"Ratio", u"7 / ({Orders.Amount} - 5)");
    const auto itemsOfError = [&] {
        std::string items;
        const CZErrorInfoPtr error = getCurrentError();
        const auto* info = error ? objectCast<FLFormulaErrorInfo>(error.get()) : nullptr;
        for (const FLErrorValueItem& item : info->valueItems()) {
            items += narrow(item.name) + "=" + narrow(item.value) + ";";
        }
        return items;
    };
    EXPECT_EQ(formula.compile(), errors::none);
    EXPECT_EQ(formula.evaluate(&records), ErrorNumber{29314});
    EXPECT_EQ(itemsOfError(), "{Orders.Amount}=5;({Orders.Amount} - 5)=0;");
    // The variable is shown as null, because nothing has been assigned to it yet.
    formula.setFormulaText(u"stringVar t := Space({Orders.Amount} * 9000) + Space({Orders.Amount} * 9000)",
                           QVFormulaSyntax::varnock);
    EXPECT_EQ(formula.compile(), errors::none);
    EXPECT_EQ(formula.evaluate(&records), ErrorNumber{29319});
    EXPECT_THAT(itemsOfError(), testing::StartsWith("{Orders.Amount}=5;t=<null>;"));
    // After the text of a formula has changed, its errors must not show fields of the old text.
    formula.setFormulaText(u"7 / 0", QVFormulaSyntax::varnock);
    EXPECT_EQ(formula.compile(), ErrorNumber{29314});
    EXPECT_EQ(itemsOfError(), "");
}

TEST_F(Formulas, AreEditedTogetherWithTheirVariables) {
    RDFormulaFieldDefinition& formula = addFormula(u"Edited", u"numberVar x := 1; x");
    EXPECT_EQ(formula.compile(), errors::none);
    formula.setFormulaText(u"numberVar x := 1; x + \"a\"", QVFormulaSyntax::varnock);
    EXPECT_EQ(formula.compile(), ErrorNumber{29202});
    formula.setFormulaText(u"stringVar x := \"a\"; x", QVFormulaSyntax::varnock);
    EXPECT_EQ(formula.compile(), errors::none);
    EXPECT_EQ(formula.evaluate(&records), errors::none);
    EXPECT_EQ(formula.result(), text(u"a"));

    // The formula `Below` loses its last user, and so gives up the variable `y`, just when `formula` begins
    // to use this variable.
    RDFormulaFieldDefinition* below = nullptr;
    ASSERT_EQ(fields().createFormulaField(u"Below", below), errors::none);
    below->setFormulaText(u"numberVar y := 1; y", QVFormulaSyntax::varnock);
    formula.setFormulaText(u"{@Below}", QVFormulaSyntax::varnock);
    EXPECT_EQ(formula.compile(), errors::none);
    formula.setFormulaText(u"numberVar y := 2; y", QVFormulaSyntax::varnock);
    EXPECT_EQ(formula.compile(), errors::none);
    EXPECT_EQ(formula.evaluate(&records), errors::none);
    EXPECT_EQ(formula.result(), number(2));
}

TEST_F(Formulas, FailBecauseOfTheFormulasThatTheyUse) {
    // The error shows the values of each level, which must not run all formulas below that level again: with
    // 150 levels, that would never end.
    const RDFormulaFieldDefinition& first = addFormula(u"F0", u"7 / ({Orders.Amount} - 5)");
    constexpr int levels = 150;
    for (int i = 1; i <= levels; ++i) {
        const std::string below = "{@F" + std::to_string(i - 1) + "}";
        addFormula(fromUtf8("F" + std::to_string(i)), fromUtf8(below + " + " + below));
    }
    EXPECT_EQ(errorOf(u"{@F150}"), ErrorNumber{29314});
    const CZErrorInfoPtr error = getCurrentError();
    const CZErrorInfo* cause = error.get();
    int causes = 0;
    while (cause->cause()) {
        cause = cause->cause().get();
        ++causes;
    }
    EXPECT_EQ(causes, levels + 1);
    const auto* info = objectCast<const FLFormulaErrorInfo>(cause);
    EXPECT_EQ(info ? info->formula() : nullptr, &first);
}

TEST_F(Formulas, OfAnyShapeEndWithAValueOrAnError) {
    const std::size_t depth = 100000;
    const auto repeated = [](TextView part, std::size_t times) {
        std::u16string text;
        for (std::size_t i = 0; i < times; ++i) text += part;
        return text;
    };
    const auto numbered = [](TextView before, TextView behind) {
        std::u16string text;
        for (int i = 0; i < 20000; ++i) {
            text += before;
            for (const char digit : std::to_string(i)) text += static_cast<char16_t>(digit);
            text += behind;
        }
        return text;
    };
    const std::u16string parameters = numbered(u"numberVar p", u", ") + u"numberVar last";
    addFunction(u"Wide", TextView(u"function (" + parameters + u") 1"));
    EXPECT_EQ(errorOf(u"Wide (1)"), ErrorNumber{29270});

    const std::u16string deep[] = {
        numbered(u"numberVar v", u" := 1;"),
        repeated(u"(", depth),
        repeated(u"-", depth) + u"1",
        repeated(u"not ", depth),
        repeated(u"1+", depth) + u"1",
        repeated(u"if true then ", depth),
        repeated(u"Abs(", depth),
        repeated(u"[", depth),
        repeated(u"1;", depth),
        repeated(u"2^", depth) + u"1",
        repeated(u"\"a\" & ", depth) + u"\"a\"",
    };
    for (const std::u16string& formula : deep) {
        for (const auto syntax : {QVFormulaSyntax::varnock, QVFormulaSyntax::basic}) {
            FLValue value;
            (void)errorOf(CString(TextView(formula)), syntax);
        }
    }
    const std::u16string conditions = u"numberVar x := 3; " + repeated(u"x = 1 or ", 10'000) + u"x = 3";
    EXPECT_EQ(valueOf(CString(TextView(conditions))), truth(true));

    const TextView whole =
        u"local numberVar array a := [1, 2]; stringVar s; for i := 1 to 3 do (redim a[i]; s := s & "
        u"ToText(a[1], 2));"
        u"if {Orders.Amount} in [1 to 5] then s[1 to 2] else Mid(s, 1, Date(2020, 1, 2) - #1/1/2020#)";
    const TextView basic =
        u"dim a(3) as number\nfor i = 1 to 3\na(i) = i * {Orders.Amount}\nnext i\nselect case a(1)\ncase is "
        u"> 2, 1\n"
        u"formula = \"a\" & _\n a(2)\nend select";
    std::uint32_t random = 7;
    const auto next = [&random](std::size_t below) {
        random = random * 1664525 + 1013904223;
        return (random >> 8) % below;
    };
    for (int round = 0; round < 3000; ++round) {
        const bool first = round % 2 == 0;
        std::u16string text(first ? whole : basic);
        for (std::size_t changes = next(4) + 1; changes > 0; --changes) {
            const std::size_t from = next(text.size());
            const std::size_t length = next(12);
            const std::u16string piece = text.substr(next(text.size()), next(12));
            text.replace(from, length, piece);
        }
        (void)errorOf(CString(TextView(text)), first ? QVFormulaSyntax::varnock : QVFormulaSyntax::basic);
    }
}

TEST_F(Formulas, FitThreadsWithSmallStacks) {
    const auto repeated = [](TextView part, int times) {
        CString text;
        for (int i = 0; i < times; ++i) text += part;
        return text;
    };
    addFormula(u"f0", u"{Orders.Amount}");
    for (int i = 1; i < 100; ++i) {
        const CString before = u"{@f" + fromUtf8(std::to_string(i - 1)) + u"}";
        addFormula(u"f" + fromUtf8(std::to_string(i)), repeated(u"(", 20) + before + repeated(u"+1)", 20));
    }
    const CString nested[] = {u"{@f99}", u"1" + repeated(u"+1", 2900), u"'a'" + repeated(u"&'a'", 2900),
                              repeated(u"(", 390) + u"1" + repeated(u")", 390)};
    for (const CString& formula : nested) {
        for (const std::size_t kibibytes : {128, 256, 1024}) {
            ErrorNumber error;
            runWithStack(kibibytes * 1024, [&] { error = errorOf(formula); });
            EXPECT_TRUE(!error || error == formulaErrors::tooComplex) << narrow(formula.view().substr(0, 9));
        }
    }
}

}  // namespace
}  // namespace varnock
