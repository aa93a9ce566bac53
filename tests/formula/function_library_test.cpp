// User function libraries: finding their manager, calling their functions, and the words for numbers.
#include "formula/errors/evaluation_errors.h"
#include "formula/function_libraries/function_usage.h"
#include "formula/function_libraries/manager_module.h"
#include "platform/locale/locale_settings.h"
#include "platform/modules/loader.h"
#include "platform/text/code_page.h"
#include "support/common_modules.h"
#include "support/formula_fixture.h"
#include "support/temp_folder.h"

namespace varnock {
namespace {

// Makes the library load the manager module from `folder` instead of its own folder.
class ManagerFolder {
public:
    explicit ManagerFolder(const CString& folder) {
        unloadFXManager();
        setCurrentInstanceFolder(folder);
    }
    ~ManagerFolder() {
        unloadFXManager();
        setCurrentInstanceFolder({});
    }
};

struct TestLibraries {
    ManagerFolder folder{fromUtf8(TEST_MODULES)};
};
class FunctionLibraries : public TestLibraries, public FormulaTest {};

TEST_F(FunctionLibraries, AreCalledByFormulas) {
    EXPECT_EQ(valueOf(u"Twice (1.5)"), currency(3));
    EXPECT_EQ(valueOf(u"glue ([\"a\", \"ü\"])"), text(u"aü"));
    EXPECT_EQ(valueOf(u"2 in Turn (1 _to_ 2)"), truth(true));
    EXPECT_EQ(valueOf(u"2 in Turn (1 to 2)"), truth(false));
    EXPECT_EQ(valueOf(u"Sum (CountUp (4))"), number(10));
}

TEST_F(FunctionLibraries, CannotReturnMoreThanTheirMemoryHolds) {
    EXPECT_EQ(errorOf(u"Sum (CountUp (6))"), evaluationErrors::badCode);
    const CString longText(200, u'x');
    const FLValue joined = valueOf(u"Glue ([\"" + longText + u"\", \"" + longText + u"\"])");
    EXPECT_EQ(joined, text(CString(254, u'x')));
}

TEST_F(FunctionLibraries, TellHowLongTheirTextsGet) {
    addColumn(u"Orders", u"Name", ValueType::string);
    const std::pair<const char16_t*, DWORD> cases[] = {
        {u"Glue ([\"ab\", \"c\"])", 8}, {u"Glue ([{Orders.Name}, \"c\"])", 510}, {u"Glue ([\"\"])", 2}};
    for (const auto& [formulaText, length] : cases) {
        RDFormulaFieldDefinition& formula = addFormula(formulaText, formulaText);
        EXPECT_EQ(formula.compile(), errors::none);
        EXPECT_EQ(formula.valueLength(), length) << narrow(formulaText);
    }
}

TEST_F(FunctionLibraries, FailWithErrorsOfTheFormulaLanguage) {
    const std::pair<const char16_t*, ErrorNumber> cases[] = {
        {u"Fail (1)", errors::memoryFull},
        {u"Fail (3)", evaluationErrors::divisionByZero},
        {u"Fail (4)", evaluationErrors::arraySubscript},
        {u"Fail (99)", evaluationErrors::badCode},
        {u"Fail (-1)", evaluationErrors::libraryMessage}};
    for (const auto& [formula, error] : cases) EXPECT_EQ(errorOf(formula), error) << narrow(formula);
    EXPECT_EQ(getCurrentError()->formatMessage(), u"It went wrong.");
}

TEST_F(FunctionLibraries, AreRememberedByTheirUsers) {
    FLUserFunctionUsage& usage = *environment().userFunctions();
    addFormula(u"Both", u"Glue ([ToText (Twice (1))])");
    usage.addFormulaUser();
    usage.setRememberedLibraries({{u"ALPHA", {u"Other"}}, {u"Gamma", {u"Gone"}}, {u"Unused", {}}});

    std::vector<UFUsedFunctionsInUFL> libraries;
    bool anyInUse = false;
    ASSERT_EQ(usage.getUsedLibraries(libraries, anyInUse), errors::none);
    EXPECT_TRUE(anyInUse);
    ASSERT_EQ(libraries.size(), 2u);
    EXPECT_EQ(libraries[0].library, u"Alpha");
    EXPECT_EQ(libraries[0].functions, (std::vector<CString>{u"Twice", u"Glue"}));
    EXPECT_EQ(libraries[1].library, u"Gamma");
    CString library;
    EXPECT_TRUE(usage.findLibraryOfFunction(u"GONE", library));
    EXPECT_EQ(library, u"Gamma");

    // Both functions have a state, but they share it, because they are in one library.
    std::vector<CountedPtr<FLLibraryState>> states;
    usage.startJob(1);
    ASSERT_EQ(usage.saveLibraryStates(1, states), errors::none);
    ASSERT_EQ(states.size(), 1u);
    EXPECT_EQ(std::string(states[0]->state.begin(), states[0]->state.end()), "fresh");
    states[0]->state = {'o', 'l', 'd'};
    ASSERT_EQ(FLUserFunctionUsage::restoreLibraryStates(1, states), errors::none);
    ASSERT_EQ(usage.saveLibraryStates(1, states), errors::none);
    EXPECT_EQ(std::string(states[0]->state.begin(), states[0]->state.end()), "old");
    usage.endJob(1);
}

TEST(FunctionLibraryManager, IsNeededByEveryReport) {
    if (hasCommonModules()) GTEST_SKIP();
    const TempFolder folder;
    const ManagerFolder elsewhere(folder.text() + u"/");
    FLFormulaInterface environment;
    EXPECT_EQ(environment.initialize(false), libraryErrors::managerMissing);

    // A module of another kind lacks the entry points.
    std::filesystem::copy(TEST_MODULES "worker.so", folder.path("fxmanager.so"));
    EXPECT_EQ(environment.initialize(false), errors::moduleLoadFailed);
    EXPECT_EQ(getCurrentError()->rootCode(), libraryErrors::moduleDamaged);

    std::filesystem::copy(TEST_MODULES "fxmanager.so", folder.path("fxmanager.so"),
                          std::filesystem::copy_options::overwrite_existing);
    EXPECT_EQ(environment.initialize(false), errors::none);
}

TEST(NumberWords, ComeInTheUsersLanguage) {
    FLFormulaInterface environment;
    ASSERT_EQ(environment.initialize(false), errors::none);
    ASSERT_EQ(callFXManagerGetQVToWordsDLLLoadStatus(), 0);
    struct Case {
        double number;
        LONG decimals;
        LONG form;
        const char16_t* english;
        const char16_t* german;
    };
    const Case cases[] = {
        {0, 0, 0, u"zero", u"null"},
        {1, 0, 0, u"one", u"eins"},
        {-21, 0, 0, u"minus twenty-one", u"minus einundzwanzig"},
        {-0.001, 2, 0, u"zero and 00/100", u"null und 00/100"},
        {2.675, 2, 0, u"two and 68/100", u"zwei und 68/100"},
        {999.995, 2, 2, u"One thousand and 00/100", u"Eintausend und 00/100"},
        {12.5, 2, 1, u"twelve point five zero", u"zwölf Komma fünf null"},
        {1234.56, 1, 0, u"one thousand two hundred thirty-four and 6/10",
         u"eintausendzweihundertvierunddreißig und 6/10"},
        {1001000001, 0, 0, u"one billion one million one", u"eine Milliarde eine Million eins"},
        {2.0003e12, 0, 0, u"two trillion three hundred million", u"zwei Billionen dreihundert Millionen"}};
    for (const Case& one : cases) {
        CString words;
        setUserLocale("en-GB");
        EXPECT_TRUE(callFXManagerTranslateNumberToWordsUnicode(one.number, one.decimals, one.form, words));
        EXPECT_EQ(words, one.english);
        setUserLocale("de-AT");
        EXPECT_TRUE(callFXManagerTranslateNumberToWordsUnicode(one.number, one.decimals, one.form, words));
        EXPECT_EQ(words, one.german);
    }
    setUserLocale("en-US");
    CString words;
    EXPECT_FALSE(callFXManagerTranslateNumberToWordsUnicode(1e21, 0, 0, words));
}

}  // namespace
}  // namespace varnock
