#include "foundation/text/message_texts.h"

#include <gtest/gtest.h>

#include "support/text.h"

namespace varnock {

TEST(MessageTexts, LoadsByNumberWithArguments) {
    CString text(u"before");
    EXPECT_TRUE(loadFormattedMessage(text, 14531));
    EXPECT_EQ(text, u"File not found.");
    EXPECT_TRUE(loadFormattedMessage(text, 4445, u"a.rpt"));
    EXPECT_EQ(text, u"Details: a.rpt");
    EXPECT_FALSE(loadFormattedMessage(text, 14598));
    EXPECT_TRUE(text.empty());
}

TEST(MessageTexts, FillsPlaceholders) {
    struct Case {
        TextView format;
        const char16_t* expected;  // null if the format is malformed
    };
    const Case cases[] = {
        {u"<%2s-%1d>", u"<x-7>"},
        {u"%2s%2s 100%%", u"xx 100%"},
        {u"%3d %3l", u"4464 70000"},
        {u"%4c", u"A"},
        {u"%4d", u"65"},
        {u"[%9s%10l]", u"[]"},
        {u"%1q", nullptr},
        {u"%11s", nullptr},
        {u"%s", nullptr},
        {u"100%", nullptr},
        {u"%1", nullptr},
        {u"%0s", nullptr},
        {u"%99999999999999999s", nullptr},
        {u"%2d", u"x"},
    };
    for (const Case& c : cases) {
        CString text(u"before");
        EXPECT_EQ(formatMessageArgs(text, c.format, {7, u"x", 70000, u'A'}), c.expected != nullptr)
            << narrow(c.format);
        EXPECT_EQ(text, c.expected ? c.expected : u"") << narrow(c.format);
    }
}

TEST(MessageTexts, LongArgumentsAreCutToTheRoomLeft) {
    const CString many(600, u'm');
    CString text;
    EXPECT_TRUE(formatMessageArgs(text, u"a%1s%1s", {many}));
    EXPECT_EQ(text.length(), 511);
    EXPECT_EQ(text.right(4), u"m...");

    EXPECT_TRUE(formatMessageArgs(text, CString(508, u'f') + u"%1s", {many}));
    EXPECT_EQ(text, CString(508, u'f'));
    EXPECT_TRUE(formatMessageArgs(text, CString(700, u'f'), {}));
    EXPECT_EQ(text.length(), 511);
}

TEST(MessageTexts, ATranslatedTableComesFirst) {
    struct German : MessageTable {
        bool load(LONG id, CString& text) const override {
            if (id != 14594) return false;
            text = u"Speicher voll.";
            return true;
        }
    };
    replaceMessageTable(std::make_shared<German>());
    CString text;
    EXPECT_TRUE(loadMessageText(14594, text));
    EXPECT_EQ(text, u"Speicher voll.");
    EXPECT_TRUE(loadMessageText(14593, text));
    EXPECT_EQ(text, u"Not implemented.");
    EXPECT_TRUE(preloadOutOfMemoryTexts());
    EXPECT_EQ(outOfMemoryText(), u"Speicher voll.");
    EXPECT_EQ(outOfMemoryCaption(), u"Varnock Reports: Error");

    replaceMessageTable(nullptr);
    EXPECT_TRUE(loadMessageText(14594, text));
    EXPECT_EQ(text, u"Memory full.");
}

}  // namespace varnock
