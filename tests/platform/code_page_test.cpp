#include "platform/text/code_page.h"

#include <gtest/gtest.h>

#include "support/text.h"

namespace varnock {

TEST(CodePage, ConvertsBothWays) {
    struct Case {
        CodePage codePage;
        TextView wide;
        std::string_view narrow;
    };
    const Case cases[] = {
        {1252, u"plain", "plain"},
        {1252, u"\u20AC \u00FC\u0081", "\x80 \xFC\x81"},
        {1250, u"\u0159", "\xF8"},
        {932, u"\u65E5a",
         "\x93\xFA"
         "a"},
        {65001, u"\U0001F600", "\xF0\x9F\x98\x80"},
        {1200, u"ab", {"a\0b\0", 4}},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(toMultiByte(c.wide, c.codePage), c.narrow) << c.codePage;
        EXPECT_EQ(toWideString(c.narrow, c.codePage), c.wide) << c.codePage;
    }
    EXPECT_EQ(toMultiByte(u"\u65E5", 1252), "?");
    EXPECT_EQ(toWideString("a\xFF", 65001), u"a\uFFFD");
    EXPECT_EQ(toWideString("\x93", 932).length(), 1);
}

TEST(CodePage, NarrowTextFollowsTheSetting) {
    EXPECT_EQ(ansiCodePage(), 1252);
    EXPECT_FALSE(setAnsiCodePage(12345));
    EXPECT_TRUE(setAnsiCodePage(932));
    EXPECT_EQ(toWideString("\x93\xFA"), u"\u65E5");
    EXPECT_TRUE(isLeadByte(0x93));
    EXPECT_TRUE(setAnsiCodePage(1252));
    EXPECT_FALSE(isLeadByte(0x93));
}

}  // namespace varnock
