/*
 * Checks how the dialog for parameter values turns what a user does into stored values. A test
 * defines parameters with add, which names them p0, p1 and so on, then calls ask with a script
 * that plays the user in the open dialog, and at last compares the values the dialog wrote back.
 * ask may run again on the same values, which then count as the earlier answers. Numbers and
 * currency amounts are stored in hundredths, so 700 is shown as 7.00.
 */
#include "ui/prompting/prompting_dialog.h"

#include <gmock/gmock.h>

#include "fields/formats/default_formats.h"
#include "fields/manager/field_manager.h"
#include "formula/value.h"
#include "foundation/dates/day_numbers.h"
#include "platform/locale/locale_settings.h"
#include "records/parameters/run_parameters.h"
#include "support/database_report.h"
#include "support/scripted_view.h"

namespace varnock {
namespace {

using namespace prompt_item;

class PromptingDialogTest : public testing::Test {
protected:
    // The settings must be complete before the field is built from them, so define runs first. The
    // returned reference stays valid when more parameters are added, because the vector holds
    // pointers.
    DSPromptingVarValue& add(ValueType type, const std::function<void(ParameterSettings&)>& define) {
        ParameterSettings settings;
        settings.name = fromUtf8("p" + std::to_string(fields.size()));
        settings.valueType = type;
        define(settings);
        fields.push_back(
            std::make_unique<RDPromptingVarFieldDefinition>(document->report().getFieldManager(), settings));
        return *values.emplace_back(std::make_unique<DSPromptingVarValue>(fields.back().get()));
    }
    // Passes on the parameters in the order of add and is true if the dialog reports that values
    // were given. The script must be queued first, because collectValues runs the dialog to its
    // end before it returns.
    bool ask(ScriptedView::Script script) {
        user.expect("Enter Parameter Values", std::move(script));
        std::vector<DSPromptingVarValue*> asked;
        for (const auto& value : values) asked.push_back(value.get());
        return PromptingDialog::collectValues(0, asked, nullptr) == PromptAnswer::given;
    }

    // Members are destroyed from last to first: the values go before the fields they point to, and
    // the fields before the document whose field manager they use.
    CountedPtr<DatabaseReport> document = DatabaseReport::create();
    std::vector<std::unique_ptr<RDPromptingVarFieldDefinition>> fields;
    std::vector<std::unique_ptr<DSPromptingVarValue>> values;
    ScriptedView user;
};

TEST_F(PromptingDialogTest, KeysFromBeforeTheTextWasReplacedAreIgnored) {
    auto& words = add(ValueType::string, [](auto& it) { it.allowMultipleValues = true; });
    EXPECT_TRUE(ask([](ScriptedWindow& dialog) {
        dialog.type(discreteSlot.edit, "a");
        // This copy keeps the version of the text before Add emptied the field. The late key event
        // carries that version, so the dialog must drop it; otherwise ab would stand in the field
        // and OK would add a second value.
        const wire::ControlState beforeAdd = dialog[discreteSlot.edit];
        dialog.click(addDiscrete);
        dialog.tell({.kind = wire::EventKind::textChanged,
                     .key = beforeAdd.key,
                     .text = u"ab",
                     .valueVersion = beforeAdd.valueVersion});
        EXPECT_EQ(dialog.text(discreteSlot.edit), "");
        EXPECT_FALSE(dialog.canUse(addDiscrete)) << "an empty text can't be added";
        dialog.click(dialogId::ok);
    }));
    EXPECT_EQ(words.getValueCount(), 1u);
}

TEST_F(PromptingDialogTest, OnlyAProcedureTakesNull) {
    auto& ofProcedure =
        add(ValueType::dateTime, [](auto& it) { it.parameterType = QVParameterFieldType::storedProcedure; });
    auto& ofReport = add(ValueType::string, [](auto&) {});
    auto& kept = add(ValueType::number, [](auto& it) { it.madeForLink = 1; });
    EXPECT_TRUE(ask([](ScriptedWindow& dialog) {
        EXPECT_THAT(dialog.items(parameterList), testing::ElementsAre("p0", "p1"));
        dialog.click(setToNull);
        EXPECT_FALSE(dialog.canUse(discreteSlot.datePicker));
        dialog.select(parameterList, "p1");
        EXPECT_FALSE(dialog.canUse(setToNull));
        dialog.click(dialogId::ok);
    }));
    EXPECT_TRUE(ofProcedure.isEmptyButSet());
    EXPECT_EQ(ofReport.getValueCount(), 1u);
    EXPECT_FALSE(kept.isGiven());

    EXPECT_TRUE(ask([](ScriptedWindow& dialog) {
        // Null is still set from the first round, so this click takes it away.
        dialog.click(setToNull);
        EXPECT_TRUE(dialog.hasFocus(discreteSlot.edit)) << "the user must be able to type a value at once";
        // Dates come as days since 1970-01-01, so 31 is 1 February 1970; times come as seconds
        // since midnight, so 46799 is 12:59:59.
        dialog.use(discreteSlot.datePicker, {.kind = wire::EventKind::picked, .first = 31});
        dialog.use(discreteSlot.timePicker, {.kind = wire::EventKind::picked, .first = 46799});
        dialog.click(dialogId::ok);
    }));
    EXPECT_EQ(PromptMoment::of(ValueType::dateTime, ofProcedure.getValueDataAt(0)),
              (PromptMoment{makeDayNumber(1970, 2, 1), 46799}));
}

TEST_F(PromptingDialogTest, EarlierAnswersStayUnchanged) {
    const double small = 12.5, large = 700;
    auto& ranges = add(ValueType::currency, [](auto& it) {
        it.allowMultipleValues = it.rangeValues = true, it.discreteValues = false;
    });
    // A square bracket marks an included bound: 12.5 to 700 with just the lower one included reads
    // [$0.125|$7.00). With noUpper, the upper value passed is ignored and its place stays empty.
    ASSERT_EQ(ranges.addRange(&small, &large, rangeFlag::lowerIncluded), errors::none);
    ASSERT_EQ(ranges.addRange(&large, &large, rangeFlag::noUpper), errors::none);
    auto& chosen = add(ValueType::number, [](auto& it) {
        it.showDescriptionOnly = it.disallowEditing = true;
        // The long list checks that 700 is found by its value and shown by its description, #700.
        for (double value = 1; value <= 10000; ++value)
            it.defaultValues.push_back(
                {{ValueType::number, &value}, fromUtf8("#" + std::to_string(static_cast<int>(value)))});
    });
    chosen.setSingleValue(&large);
    const DSPromptingVarValue rangesBefore(ranges), chosenBefore(chosen);
    EXPECT_TRUE(ask([](ScriptedWindow& dialog) {
        EXPECT_THAT(dialog.items(valueList), testing::ElementsAre("[$0.125|$7.00)", "($7.00|)"));
        dialog.select(parameterList, "p1");
        EXPECT_EQ(dialog.text(discreteSlot.combo), "#700");
        dialog.click(dialogId::ok);
    }));
    EXPECT_TRUE(ranges.hasEqualValues(rangesBefore) && chosen.hasEqualValues(chosenBefore));
}

TEST_F(PromptingDialogTest, TheRangeAfterAnOpenOneHasBothBounds) {
    auto& ranges = add(ValueType::number, [](auto& it) {
        it.allowMultipleValues = it.rangeValues = true, it.discreteValues = false;
    });
    EXPECT_TRUE(ask([](ScriptedWindow& dialog) {
        // Once the first range is added, the box must be clear again, or 7 couldn't become a lower
        // bound. The second range isn't added with the button: OK takes it from the fields.
        dialog.click(noLowerBound);
        dialog.type(endSlot.edit, "5");
        dialog.click(addRange);
        dialog.type(startSlot.edit, "7");
        dialog.type(endSlot.edit, "9");
        dialog.click(dialogId::ok);
    }));
    ASSERT_EQ(ranges.getRangeCount(), 2u);
    EXPECT_EQ(ranges.getRangeAt(0).flags, rangeFlag::upperIncluded | rangeFlag::noLower);
    EXPECT_EQ(ranges.getRangeAt(1).flags, rangeFlag::closed);
}

TEST_F(PromptingDialogTest, ADefaultValueMayLackTheLiteralsOfTheMask) {
    auto& phone = add(ValueType::string, [](auto& it) {
        it.editMask = u"000-000";
        // The digits come without the hyphen; the dialog shows 654-321 and must accept that value
        // without a message.
        for (const char16_t* digits : {u"123456", u"654321"})
            it.defaultValues.push_back({{ValueType::string, digits}, {}});
    });
    EXPECT_TRUE(ask([](ScriptedWindow& dialog) {
        dialog.select(discreteSlot.combo, "654-321");
        dialog.click(dialogId::ok);
    }));
    EXPECT_EQ(user.takeMessages(), "");
    EXPECT_EQ(phone.getValueCount(), 1u);
}

TEST_F(PromptingDialogTest, SuggestsTheDefaultValueInASortedListWithinTheLimits) {
    // Held in hundredths, unlike the maximum below: 3000 is 30.00, within the limit of 50 for p0
    // but above the 25 for p1. It is suggested because it was given first, though the list sorts
    // it last.
    const double amounts[] = {3000, 1000, 2000};
    for (const double most : {50.0, 25.0}) {
        add(ValueType::number, [&](auto& it) {
            it.picklistSortMethod = QVParameterPicklistSortMethod::numericAscending;
            it.rangeLimitEnabled = true;
            it.maximum = most;
            for (const double& one : amounts) it.defaultValues.push_back({{ValueType::number, &one}, {}});
        });
    }
    EXPECT_TRUE(ask([](ScriptedWindow& dialog) {
        EXPECT_THAT(dialog.items(discreteSlot.combo), testing::ElementsAre("10.00", "20.00", "30.00"));
        EXPECT_EQ(dialog.selected(discreteSlot.combo), "30.00");
        dialog.click(dialogId::ok);
        EXPECT_EQ(dialog.selected(parameterList), "p1")
            << "the dialog must show p1, because its default value is too large";
        dialog.select(discreteSlot.combo, "20.00");
        dialog.click(dialogId::ok);
    }));
    EXPECT_THAT(user.takeMessages(), testing::HasSubstr("The value must be between 0.00 and 25.00."));
    EXPECT_EQ(*static_cast<const double*>(values[1]->getValueDataAt(0)), 2000);
}

TEST_F(PromptingDialogTest, OkShowsUnseenParametersWithoutADefaultValue) {
    const auto namesRegions = [](ParameterSettings& it) {
        for (const char16_t* name : {u"North", u"South"})
            it.defaultValues.push_back({{ValueType::string, name}, {}});
    };
    // p0 to p2 have default values, p3 to p5 and p7 have none, and p5 and p6 share one group.
    add(ValueType::string, namesRegions);
    add(ValueType::string, [&](auto& it) {
        it.allowMultipleValues = true;
        namesRegions(it);
    });
    add(ValueType::string, namesRegions);
    add(ValueType::string, [](auto&) {});
    add(ValueType::date, [](auto&) {});
    add(ValueType::boolean, [](auto& it) { it.placeInGroup = true; });
    add(ValueType::boolean, [](auto& it) {
        constexpr WORD yes = 1;
        it.placeInGroup = true;
        it.defaultValues.push_back({{ValueType::boolean, &yes}, {}});
    });
    add(ValueType::number, [](auto&) {});
    EXPECT_TRUE(ask([](ScriptedWindow& dialog) {
        dialog.type(discreteSlot.combo, "");
        // OK passes over p1 and p2, whose default values can stand in, and stops at each parameter
        // not yet seen that has none. The two booleans appear as the single entry Group #0.
        for (const char* next : {"p3", "p4", "Group #0", "p7"}) {
            dialog.click(dialogId::ok);
            EXPECT_EQ(dialog.selected(parameterList), next);
        }
        dialog.type(discreteSlot.edit, "5");
        dialog.select(parameterList, "p1");
        // Nothing is added in advance for p1, whose default values are just suggestions.
        EXPECT_THAT(dialog.items(valueList), testing::IsEmpty());
        dialog.select(discreteSlot.combo, "South");
        dialog.click(dialogId::ok);
    }));
    EXPECT_EQ(user.takeMessages(), "");
    std::vector<std::string> answers;
    for (const auto& value : values) {
        ASSERT_EQ(value->getValueCount(), 1u);
        const PromptValueRules rules(value->valueType(), {});
        // The date of p4 is left out, so eight parameters give seven answers. p2 was not opened
        // and gets North, its first default value.
        if (!isMomentType(value->valueType()))
            answers.push_back(toUtf8(rules.textOf(value->getValueDataAt(0))));
    }
    EXPECT_THAT(answers, testing::ElementsAre("", "South", "North", "", "False", "True", "5.00"));
}

TEST_F(PromptingDialogTest, ATypedDescriptionMeansItsValue) {
    auto& power = add(ValueType::number, [&](auto& it) {
        it.showDescriptionOnly = it.allowMultipleValues = true;
        for (const auto& [value, description] : {std::pair(1.0, u"One mW"), {2.0, u"One MW"}, {3.0, u"Sun"}})
            it.defaultValues.push_back({{ValueType::number, &value}, description});
    });
    EXPECT_TRUE(ask([](ScriptedWindow& dialog) {
        // Exact spelling wins, so One MW is 2 and not 1. Without an exact match, case and a space
        // at the start are ignored: sun is 3, and one mw takes the first that fits, 1.
        for (const char* typed : {"One MW", " sun"}) {
            dialog.type(discreteSlot.combo, typed);
            dialog.click(addDiscrete);
        }
        EXPECT_THAT(dialog.items(valueList), testing::ElementsAre("One MW", "Sun"));
        dialog.type(discreteSlot.combo, "one mw");
        dialog.click(dialogId::ok);
    }));
    EXPECT_EQ(user.takeMessages(), "");
    std::vector<double> chosen;
    for (std::size_t index = 0; index < power.getValueCount(); ++index)
        chosen.push_back(*static_cast<const double*>(power.getValueDataAt(index)));
    EXPECT_THAT(chosen, testing::ElementsAre(2, 3, 1));
}

TEST_F(PromptingDialogTest, OkAddsWhatWasEnteredAndNothingThatIsOnlySuggested) {
    const double one = 1, two = 2;
    auto& ranges = add(ValueType::number, [&](auto& it) {
        it.allowMultipleValues = it.rangeValues = true, it.discreteValues = false;
        for (const double* value : {&one, &two}) it.defaultValues.push_back({{ValueType::number, value}, {}});
    });
    const struct {
        const char* deed;
        ScriptedView::Script script;
        std::size_t count;
    } cases[] = {
        {"nothing", [](auto&) {}, 1},
        {"a bound left open and closed again",
         [](auto& dialog) {
             // The upper bound is opened between two openings of the lower one. The fields must
             // count as untouched after the last click, though the clicks changed them on the way.
             for (const DWORD box : {noLowerBound, noLowerBound, noUpperBound, noLowerBound, noLowerBound})
                 dialog.click(box);
         },
         1},
        {"a value excluded", [](auto& dialog) { dialog.click(includeStart); }, 2},
        {"the suggested value chosen",
         [](auto& dialog) {
             dialog.click(noLowerBound);
             dialog.click(noLowerBound);
             // Choosing the value that is already selected changes no text but is a deed of the
             // user, so OK adds the range.
             dialog.select(startSlot.combo, dialog.selected(startSlot.combo));
         },
         2},
    };
    for (const auto& [deed, script, count] : cases) {
        // Each case starts from the one range 2 to 2, so a count of 2 means that OK added another.
        ranges.clearValues();
        ASSERT_EQ(ranges.addRange(&two, &two, rangeFlag::closed), errors::none);
        EXPECT_TRUE(ask([&](ScriptedWindow& dialog) {
            script(dialog);
            dialog.click(dialogId::ok);
        }));
        EXPECT_EQ(ranges.getRangeCount(), count) << deed;
    }
}

// The text of a date doesn't tell its calendar, so the dialog must not get the day from the text.
TEST_F(PromptingDialogTest, PickedAndEarlierDaysAreKeptInEveryCalendar) {
    auto& listed = add(ValueType::dateTime, [](auto& it) { it.allowMultipleValues = true; });
    auto& single = add(ValueType::date, [](auto&) {});
    const PromptMoment early{makeDayNumber(1850, 6, 1), 46799}, picked{makeDayNumber(1970, 2, 1), 0};
    for (const char* locale : {"th-TH", "ar-SA", "bg-BG"}) {
        SCOPED_TRACE(locale);
        setUserLocale(locale);
        // The default formats are cached and must be built again for the new locale.
        releaseDefaultFieldFormats();
        // p0 begins with the early moment as an earlier answer, and p1 begins without the answer
        // from the previous locale.
        listed.setSingleValue(early.asValue(ValueType::dateTime).get());
        single.clearValues();
        EXPECT_TRUE(ask([](ScriptedWindow& dialog) {
            dialog.use(discreteSlot.datePicker, {.kind = wire::EventKind::picked, .first = 31});
            dialog.use(discreteSlot.timePicker, {.kind = wire::EventKind::picked, .first = 0});
            dialog.click(addDiscrete);
            dialog.select(parameterList, "p1");
            dialog.use(discreteSlot.datePicker, {.kind = wire::EventKind::picked, .first = 31});
            dialog.click(dialogId::ok);
        }));
        ASSERT_EQ(listed.getValueCount(), 2u);
        EXPECT_EQ(PromptMoment::of(ValueType::dateTime, listed.getValueDataAt(0)), early);
        EXPECT_EQ(PromptMoment::of(ValueType::dateTime, listed.getValueDataAt(1)), picked);
        EXPECT_EQ(PromptMoment::of(ValueType::date, single.getValueDataAt(0)), picked);
    }
    // Both the locale and the cached formats outlive the test, and other tests compare texts such
    // as 30.00.
    setUserLocale("en-US");
    releaseDefaultFieldFormats();
}

}  // namespace
}  // namespace varnock
