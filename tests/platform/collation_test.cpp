#include "platform/locale/compare_strings.h"

#include <gtest/gtest.h>

#include <random>

#include "platform/locale/locale_settings.h"
#include "support/text.h"

namespace varnock {

TEST(Collation, OrdersAsPeopleDo) {
    struct Case {
        TextView a, b;
        int exact, ignoringCase;
    };
    const Case cases[] = {
        {u"", u"", 2, 2},
        {u"", u"a", 1, 1},
        {u"a", u"B", 1, 1},
        {u"a", u"A", 1, 2},
        {u"ab", u"A", 3, 3},
        {u"Ab", u"aB", 3, 2},
        {u"a-b", u"ab", 1, 1},
        {u"item 10", u"item 9", 1, 1},
        {u"cote", u"cot\u00E9", 1, 1},
        {u"\u00C9t\u00E9", u"\u00E9t\u00E9", 3, 2},
        {u"e\u0301", u"\u00E9", 2, 2},
        {u"a\u030A", u"b", 1, 1},
        // Invisible marks such as soft hyphens don't count, but control characters do, because scanners put
        // them between the fields of a code.
        {u"soft\u00ADhyphen", u"softhyphen", 2, 2},
        {u"10AB\u001D21", u"10AB21", 3, 3},
        {u"10AB\u001D21", u"10A\u001DB21", 3, 3},
        // Full-width letters and the two Japanese syllabaries differ even if case is ignored.
        {u"\uFF21", u"A", 3, 3},
        {u"\u3042", u"\u30A2", 1, 1},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(compareStringLocale(0, c.a, c.b), c.exact) << narrow(c.a) << " " << narrow(c.b);
        EXPECT_EQ(compareStringLocale(ignoreCase, c.a, c.b), c.ignoringCase)
            << narrow(c.a) << " " << narrow(c.b);
        EXPECT_EQ(compareStringLocale(0, c.b, c.a), 4 - c.exact) << narrow(c.a) << " " << narrow(c.b);
    }
}

TEST(Collation, FollowsTheUserLocale) {
    EXPECT_EQ(compareStringLocale(0, u"\u00E4", u"z"), stringIsLess);
    setUserLocale("sv-SE");
    EXPECT_EQ(compareStringLocale(0, u"\u00E4", u"z"), stringIsGreater);
    setUserLocale("cs-CZ");
    EXPECT_EQ(compareStringLocale(0, u"ch", u"h"), stringIsGreater);
    setUserLocale("tr-TR");
    EXPECT_EQ(compareStringLocale(ignoreCase, u"IF", u"if"), stringsAreEqual);
    EXPECT_EQ(compareStringLocale(ignoreCase | asInLanguage, u"IF", u"if"), stringIsLess);
    EXPECT_EQ(compareStringLocale(ignoreCase | asInLanguage, u"KIR", u"k\u0131r"), stringsAreEqual);
    setUserLocale("ja-JP");
    EXPECT_EQ(compareStringLocale(ignoreCase, u"\u3042\u3044", u"\u30A2\u3042"), stringIsGreater);
    EXPECT_EQ(compareStringLocale(ignoreCase, u"\u3042", u"\u30A2"), stringIsLess);
    EXPECT_FALSE(setUserLocale("no such locale"));
    setUserLocale("en-US");
}

// Plain letters are compared by a faster method, which must agree with the full rules in every locale.
TEST(Collation, PlainTextsOrderLikeAllOthers) {
    std::mt19937 random(1);
    for (const char* tag : {"en-US", "de-DE", "da-DK", "tr-TR", "ja-JP", "th-TH", "lt-LT", "hu-HU"}) {
        setUserLocale(tag);
        const auto text = [&] {
            std::u16string result;
            const TextView letters = u"aAbBiIyYhzZ0 _-'.{@\u0301\u00E5";
            for (auto length = random() % 6; length > 0; --length)
                result += letters[random() % letters.size()];
            return result;
        };
        for (int i = 0; i < 3000; ++i) {
            const std::u16string a = text(), b = text();
            for (const DWORD flags : {DWORD{0}, ignoreCase, ignoreCase | asInLanguage}) {
                // A soft hyphen doesn't count, but makes the same texts take the slow method.
                ASSERT_EQ(compareStringLocale(flags, a, b),
                          compareStringLocale(flags, u"\u00AD" + a, u"\u00AD" + b))
                    << tag << ' ' << narrow(a) << " | " << narrow(b);
            }
        }
    }
    setUserLocale("en-US");
}

}  // namespace varnock
