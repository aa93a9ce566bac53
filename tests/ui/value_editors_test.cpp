// Edit masks, and the rules for values that users enter for parameters.
#include <gtest/gtest.h>

#include "foundation/dates/day_numbers.h"
#include "platform/text/code_page.h"
#include "support/text.h"
#include "ui/prompting/value_rules.h"

namespace varnock {
namespace {

// Returns the text after typing, with the selection in brackets and a "!" for each refused key. In `keys`,
// "<" and ">" are arrows, "{" and "}" arrows with Shift, "^" Home, "$" End, "~" Delete, "`" Backspace and "!"
// Escape. "@" pastes the rest.
std::string afterTyping(TextView mask, TextView value, TextView keys) {
    using enum wire::Key;
    constexpr TextView signs = u"<>{}^$~`!";
    constexpr wire::Key meanings[] = {left, right, left, right, home, end, erase, backspace, escape};
    MaskedText masked(EditMask(mask), value);
    const std::size_t pasteAt = keys.find(u'@');
    CString refusals;
    for (const char16_t key : keys.substr(0, pasteAt)) {
        const std::size_t sign = signs.find(key);
        if (!masked.press(sign == TextView::npos ? character : meanings[sign], key == u'{' || key == u'}',
                          {&key, 1}))
            refusals += u'!';
    }
    if (pasteAt != TextView::npos) masked.paste(keys.substr(pasteAt + 1));
    CString text = masked.text();
    text.insert(std::max(masked.selection().start, masked.selection().end), u"]");
    text.insert(std::min(masked.selection().start, masked.selection().end), u"[");
    return toUtf8(text + refusals);
}

TEST(EditMasks, TakeKeysAndPastes) {
    const struct {
        TextView mask, value, keys;
        const char* result;
    } cases[] = {
        {u"000-000", u"", u"", "[_]__-___"},
        {u"000-000", u"", u"1234", "123-4[_]_"},
        {u"000-000", u"", u"1-2", "1__-2[_]_"},
        {u"000-000", u"", u"x", "[_]__-___!"},
        {u"00", u"", u"123", "12[]!"},
        {u">LL<L\\0?", u"", u"a\u00E4Cd", "A\u00C4c0d[]"},
        {u"(99) #", u"", u" 1+", "( 1) +[]"},
        {u"00/00/00", u"12/34/56", u">>~", "12/[_]4/56"},
        {u"00/00/00", u"123456", u">>`", "1[_]/34/56"},
        {u"00/00/00", u"1/2/345", u"$<", "1_/2_/3[4]"},
        {u"00/00/00", u"12/34/56", u">}}9", "19/[_]4/56"},
        {u"00/00/00", u"12/34/56", u">>>{{~", "12/[_]_/56"},
        {u"(000) 000", u"", u"@5551x34", "(555) 1_3[]"},
        {u"000-000", u"987-654", u">@12-3", "912-3[5]4"},
        {u"000", u"123", u"4!!", "[_]__!"},
    };
    for (const auto& [mask, value, keys, result] : cases)
        EXPECT_EQ(afterTyping(mask, value, keys), result) << toUtf8(mask) << " " << toUtf8(keys);

    // The mask's placeholders (_) never become part of the value.
    EXPECT_EQ(EditMask(u"L?-??").valueText(u"A_-B_"), u"A -B");
    EXPECT_EQ(EditMask(u"L?-??").valueText(u"__-__"), u"");

    for (const TextView value : {u"123456", u"123-456"})
        EXPECT_EQ(EditMask(u"000-000").withLiterals(value), u"123-456");
    EXPECT_EQ(EditMask(u"(000)").withLiterals(u"123"), u"(123)");
    for (const TextView value : {u"12345", u"1234567", u"12-3456", u"abcdef"})
        EXPECT_EQ(EditMask(u"000-000").withLiterals(value), value);
}

TEST(PromptValueRules, RefuseWithAMessageAndThePlaceOfAWrongCharacter) {
    using enum ValueType;
    const auto limited = [](double least, double most) {
        ParameterOptions options;
        options.rangeLimitEnabled = true;
        options.minimum = least;
        options.maximum = most;
        options.minimumDate = makeDayNumber(2024, 1, 1);
        options.maximumDate = makeDayNumber(2024, 12, 31);
        options.minimumTime = makeTimeSeconds(8, 0, 0);
        return options;
    };
    const auto masked = [](TextView mask) {
        ParameterOptions options;
        options.editMask = mask;
        return options;
    };
    const struct {
        ValueType type;
        ParameterOptions options;
        TextView text;
        const char* refusal;
    } cases[] = {
        {number, limited(0.07, 10), u"0.07", ""},
        {number, limited(0.125, 10), u"11", "The value must be between 0.125 and 10.00."},
        {number, {}, u"1x", "1 This character should be a digit."},
        {currency, {}, u"", "You must enter a value for this field."},
        {string, {}, u"", ""},
        {string, limited(0, 0), u"", "You must enter a value for this field."},
        {string, limited(2, 3), u"a", "The minimum length for this field is 2."},
        {string, limited(2, 3), u"abc", ""},
        {string, limited(2, 3), u"abcd", "The maximum length for this field is 3."},
        {string, masked(u">LL-99"), u"AB-1", ""},
        {string, masked(u">LL-99"), u"Ab-1", "1 This character should be a letter."},
        {string, masked(u">LL-99"), u"AB+1", "2 This character should match the mask."},
        {string, masked(u"000"), u"12", "2 This character should be a digit."},
        {string, masked(u"000"), u"1234", "3 The maximum length for this field is 3."},
        {string, masked(u"PASSWORD"), u"anything", ""},
        {date, limited(0, 0), u"12/31/2024", ""},
        {date, limited(0, 0), u"Date (2025, 1, 1)", "The date must be between 1/1/2024 and 12/31/2024."},
        {date, {}, u"soon", "Please enter a date value.\nFor example: \"12/31/2001\"."},
        {time, limited(0, 0), u"23:00", ""},
        {time, limited(0, 0), u"7:59", "The time must be between 8:00:00AM and 11:59:59PM."},
        {dateTime, {}, u"1/2/2024", "Please enter a datetime value.\nFor example: \"12/31/2001 1:45:30PM\"."},
    };
    for (const auto& [type, options, text, expected] : cases) {
        const auto refusal = PromptValueRules(type, options).validate(text);
        std::string told;
        if (refusal && refusal->position) told = std::to_string(*refusal->position) + " ";
        if (refusal) told += toUtf8(refusal->message);
        EXPECT_EQ(told, expected) << toUtf8(text);
    }
}

}  // namespace
}  // namespace varnock
