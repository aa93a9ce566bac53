#include <gtest/gtest.h>

#include "foundation/text/guarded_strings.h"
#include "foundation/text/locale_text.h"
#include "foundation/text/quoted_text.h"
#include "foundation/text/text_compare.h"
#include "support/text.h"

namespace varnock {

TEST(TextCompare, FindsBeginningsAndEnds) {
    EXPECT_EQ(compareStrings(u"", {}), 0);
    EXPECT_EQ(compareStrings(u"a", u"A"), -1);
    EXPECT_EQ(compareStringsNoCase(u"a", u"A"), 0);
    EXPECT_TRUE(startsWith(u"Report", u"rep", ignoreCase));
    EXPECT_FALSE(startsWith(u"Report", u"rep"));
    EXPECT_FALSE(startsWith(u"Re", u"Rep"));
    EXPECT_TRUE(endsWith(u"a.RPT", u".rpt", false));
    EXPECT_FALSE(endsWith(u"a.RPT", u".rpt"));
}

TEST(TextCompare, MatchesWildcards) {
    struct Case {
        TextView text, pattern;
        bool matchCase, matches;
    };
    const Case cases[] = {
        {u"Orders", u"Or?e*", true, true},
        {u"Orders", u"or?e*", true, false},
        {u"Orders", u"or?e*", false, true},
        {u"", u"*", true, true},
        {u"", u"?", true, false},
        {u"aXbXc", u"a*Xc", true, true},
        {u"a*c", u"a\\*c", true, true},
        {u"abc", u"a\\*c", true, false},
        {u"a?", u"*\\?", true, true},
        {u"a\\", u"a\\", true, true},
        {u"mississippi", u"m*iss*pi", true, true},
        {u"abc", u"abcd", true, false},
        {u"abcd", u"abc", true, false},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(matchWildcard(c.text, c.pattern, flagsOfValues(c.matchCase)), c.matches)
            << narrow(c.text) << ' ' << narrow(c.pattern);
    }
    // A pattern with many stars must not take exponentially many steps.
    EXPECT_FALSE(matchWildcard(CString(5000, u'a'), CString(u"*a*a*a*a*a*a*a*a*a*a*a*a*b"), 0));
}

TEST(TextCompare, FindsWholeWords) {
    EXPECT_EQ(findWholeWord(u"subtotal, Total", u"total", false, true), 10);
    EXPECT_EQ(findWholeWord(u"subtotal, Total", u"total", false, false), 3);
    EXPECT_EQ(findWholeWord(u"subtotal, Total", u"total", true, true), -1);
    EXPECT_EQ(findWholeWord(u"1total2", u"total", true, true), 1);
}

TEST(QuotedText, QuotesAreDoubled) {
    const CZQuotedText quotes;
    EXPECT_EQ(quotes.quote(u"a\"b"), u"\"a\"\"b\"");
    EXPECT_EQ(quotes.quote(u""), u"\"\"");
    EXPECT_EQ(quotes.unquote(u"\"a\"\"b\""), u"a\"b");
    EXPECT_FALSE(quotes.findTokenEnd(u"\"open\"\""));
}

TEST(QuotedText, AttributesAreParsedOneByOne) {
    const CZQuotedText quotes;
    TextView name, value, rest;
    ASSERT_TRUE(quotes.parseAttribute(u"server=\"a;\"\"b\";user=\"c\"", name, value, rest));
    EXPECT_EQ(name, u"server");
    EXPECT_EQ(value, u"\"a;\"\"b\"");
    ASSERT_TRUE(quotes.parseAttribute(rest, name, value, rest));
    EXPECT_EQ(name, u"user");
    EXPECT_TRUE(rest.empty());
    EXPECT_FALSE(quotes.parseAttribute(u"server=\"a", name, value, rest));
    EXPECT_TRUE(name.empty());
}

TEST(GuardedStrings, CopiesWhatFits) {
    char16_t room[4];
    copyStringN(room, u"abcdef", 4);
    EXPECT_EQ(TextView(room), u"abc");
    copyStringN(room, u"ab\U0001F600", 4);
    EXPECT_EQ(TextView(room), u"ab");
    EXPECT_EQ(getCharAt(u"ab", 2), u'\0');
    CString text;
    EXPECT_FALSE(safeLoadString(text, 1));
    EXPECT_TRUE(safeLoadString(text, 14594));
}

TEST(LocaleText, KnowsTheCalendarsOfTheUsersLocale) {
    EXPECT_TRUE(isCalendarAvailable(calendar::gregorian));
    EXPECT_FALSE(isCalendarAvailable(calendar::japanese));
    setUserLocale("ja-JP");
    EXPECT_TRUE(isCalendarAvailable(calendar::japanese));
    for (WORD i = 0; i < getCalendarCount(); ++i) EXPECT_LE(getCalendarId(i), 12u);
    setUserLocale("en-US");
    CString text;
    EXPECT_TRUE(getLocaleStringBool(text, 1033));
    EXPECT_EQ(text, u"ENU");
    EXPECT_FALSE(getDefaultLocaleString(0x7F, text));
}

}  // namespace varnock
