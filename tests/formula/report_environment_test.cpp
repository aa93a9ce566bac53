// Values and rules that formulas get from their report, such as its records, its date and its names.
#include "formula/environment/condition_names.h"
#include "formula/errors/evaluation_errors.h"
#include "foundation/dates/day_numbers.h"
#include "platform/locale/local_clock.h"
#include "support/formula_fixture.h"

namespace varnock {
namespace {

class ReportEnvironment : public FormulaTest {};

TEST_F(ReportEnvironment, KnowsItsRecords) {
    addColumn(u"Orders", u"Amount", ValueType::currency);
    records.rows = {{currency(5)}, {FLValue()}, {currency(7)}};
    EXPECT_EQ(valueOf(u"{Orders.Amount}"), currency(5));
    EXPECT_EQ(valueOf(u"OnFirstRecord and not OnLastRecord and NextIsNull ({Orders.Amount})"), truth(true));
    records.moveTo(1);
    EXPECT_EQ(valueOf(u"{Orders.Amount}"), FLValue());
    EXPECT_EQ(valueOf(u"Previous ({Orders.Amount}) + Next ({Orders.Amount})"), currency(12));
}

TEST_F(ReportEnvironment, UsesThePrintDateAsToday) {
    report.printDate = makeDayNumber(2004, 2, 29);
    EXPECT_EQ(valueOf(u"CurrentDate = Date (2004, 2, 29)"), truth(true));
    stopLocalClock(DateFields{.year = 2004, .month = 2, .day = 29, .hour = 10});
    EXPECT_EQ(valueOf(u"CurrentDateTime"), FLValue::dateTime(report.printDate, makeTimeSeconds(10, 0, 0)));
    stopLocalClock(std::nullopt);
    environment().setTodayAndNow(-1, -1);
    EXPECT_EQ(environment().getToday(), getTodayDayNumber());
}

TEST_F(ReportEnvironment, CountsBusinessDays) {
    const LONG monday = makeDayNumber(2024, 1, 1);
    EXPECT_EQ(errorOf(u"IsBusinessDay (Date (2024, 1, 1))"), evaluationErrors::noBusinessCalendar);
    report.calendar = std::make_unique<BusinessCalendar>();
    *report.calendar = {monday, {true, true, true, true, true, false, false, true}};
    std::vector<LONG> days;
    const struct {
        LONG day;
        LONG count;
        std::vector<LONG> found;
    } cases[] = {{4, 2, {4, 7}}, {5, 9, {7}}, {3, -3, {3, 2, 1}}, {-1, 1, {}}, {8, 1, {}}};
    for (const auto& one : cases) {
        ASSERT_EQ(environment().getNextBusinessDays(monday + one.day, one.count, days), errors::none);
        for (LONG& day : days) day -= monday;
        EXPECT_EQ(days, one.found) << one.day;
    }
    EXPECT_EQ(valueOf(u"IsBusinessDay (Date (2024, 1, 6))"), truth(false));
    report.printDate = monday + 4;
    EXPECT_EQ(valueOf(u"NextNBusinessDays (2)[2]"), FLValue::date(monday + 7));
    EXPECT_EQ(errorOf(u"NextNBusinessDays (3)[1]"), evaluationErrors::outsideBusinessCalendar);
    EXPECT_EQ(errorOf(u"NextNBusinessDays (0)[1]"), evaluationErrors::daysOutOfRange);
    EXPECT_EQ(errorOf(u"IsBusinessDay (Date (2025, 1, 6))"), evaluationErrors::outsideBusinessCalendar);
}

TEST_F(ReportEnvironment, UnderstandsGroupConditions) {
    const struct {
        ValueType type;
        const char16_t* word;
        bool isKnown;
        LONG condition;
    } cases[] = {{ValueType::date, u"", true, 0},
                 {ValueType::date, u"Monthly", true, 4},
                 {ValueType::date, u"by hour", false, 0},
                 {ValueType::time, u"by ampm", true, 3},
                 {ValueType::time, u"daily", false, 0},
                 {ValueType::dateTime, u"BY HOUR", true, 10},
                 {ValueType::boolean, u"any change", true, 0},
                 {ValueType::boolean, u"next is No", true, 6}};
    for (const auto& one : cases) {
        LONG condition = -1;
        EXPECT_EQ(environment().parseGroupCondition(one.type, one.word, condition), one.isKnown)
            << narrow(one.word);
        EXPECT_EQ(condition, one.condition) << narrow(one.word);
    }
    EXPECT_EQ(getConditionFormulaName(57), u"Expand");
    EXPECT_EQ(getConditionFormulaName(89), u"Display_String");
    EXPECT_TRUE(getConditionFormulaName(0).empty() && getConditionFormulaName(90).empty());
}

TEST_F(ReportEnvironment, ChecksNamesOfNewFunctions) {
    addFunction(u"Taken", u"Function (numberVar x) x");
    const RDFormulaFieldDefinition& keeper = addFormula(u"Keeper", u"global numberVar Surcharge; 0");
    EXPECT_EQ(keeper.variables().size(), 1u);
    const std::pair<const char16_t*, LONG> cases[] = {{u"", 18101},          {u"TAKEN", 18100},
                                                      {u"2nd", 18102},       {u"While", 18103},
                                                      {u"surcharge", 18104}, {u"Free", 0}};
    for (const auto& [name, error] : cases) {
        EXPECT_EQ(environment().checkNewFunctionName(name), ErrorNumber(error)) << narrow(name);
    }
}

class TestAlert final : public ReportAlert {
public:
    explicit TestAlert(CString name) : name_(std::move(name)) {}
    OwnerDocument* getDocument() const override { return nullptr; }
    CString alertName() const override { return name_; }
    bool isEnabled() const override { return true; }
    RDFormulaFieldDefinitionBase* conditionFormula() const override { return nullptr; }
    RDFormulaFieldDefinitionBase* messageFormula() const override { return nullptr; }
    CString defaultMessage() const override { return {}; }
    void addRef() override { ++count_; }
    void release() override {
        if (--count_ == 0) delete this;
    }

private:
    CString name_;
    int count_ = 0;
};

TEST_F(ReportEnvironment, AlertsAreRenamedInFormulas) {
    report.alerts = {new TestAlert(u"Late"), new TestAlert(u"Early")};
    const struct {
        const char16_t* before;
        const char16_t* after;
    } cases[] = {{u"// 'Late'\nIsAlertEnabled ( 'late' ) and \"Late\" = 'x'",
                  u"// 'Late'\nIsAlertEnabled ( \"So \"\"so\"\"\" ) and \"Late\" = 'x'"},
                 {u"IsAlertEnabled ('Early') or IsAlertEnabled (\"LATE\")",
                  u"IsAlertEnabled ('Early') or IsAlertEnabled (\"So \"\"so\"\"\")"},
                 {u"IsAlertEnabled ('Early')", u"IsAlertEnabled ('Early')"},
                 {u"IsAlertEnabled ('Late') +", u"IsAlertEnabled ('Late') +"}};
    std::vector<const RDFormulaFieldDefinition*> formulas;
    for (const auto& one : cases) {
        formulas.push_back(
            &addFormula(u"F" + CString(1, static_cast<char16_t>(u'0' + formulas.size())), one.before));
    }
    EXPECT_TRUE(fields().renameAlertInFormulas(u"So \"so\"", *report.alerts[0]));
    for (std::size_t i = 0; i < formulas.size(); ++i) EXPECT_EQ(formulas[i]->text(), cases[i].after);
}

}  // namespace
}  // namespace varnock
