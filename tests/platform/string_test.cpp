/*
 * Checks the string class by its visible text and, where storage matters, by comparing the
 * addresses that c_str() returns. The cases cover sharing, empty strings, clamped ranges,
 * trimming, case mapping and replacement. They work on local strings alone, so no test depends on
 * another having run.
 */
#include "platform/text/string.h"

#include <gtest/gtest.h>

#include "support/text.h"

namespace varnock {

TEST(String, CopiesShareTheTextUntilOneChanges) {
    CString first(u"report");
    CString second = first;
    // These are pointers, so the check compares addresses, not text: an unchanged copy has to use
    // the same block.
    EXPECT_EQ(first.c_str(), second.c_str());
    second.setAt(0, u'R');
    EXPECT_EQ(first, u"report");
    EXPECT_EQ(second, u"Report");
}

TEST(String, EmptyStringsTakeNoBlock) {
    EXPECT_EQ(CString().c_str(), CString(u"").c_str());
    CString text(u"x");
    text.clear();
    EXPECT_EQ(text.c_str(), CString().c_str());
    text += u'y';
    EXPECT_EQ(text, u"y");
    EXPECT_TRUE(CString().empty());
}

TEST(String, EditsClampToTheText) {
    CString text(u"abcdef");
    EXPECT_EQ(text.mid(4, 10), u"ef");
    EXPECT_EQ(text.mid(9), u"");
    EXPECT_EQ(text.right(2), u"ef");
    text.insert(3, u"--");
    EXPECT_EQ(text, u"abc--def");
    text.erase(3, 2);
    EXPECT_EQ(text, u"abcdef");
    text.erase(4, 99);
    EXPECT_EQ(text, u"abcd");
    // The argument is the string being changed, so append has to read the old four units even
    // while the text grows.
    text.append(text);
    EXPECT_EQ(text, u"abcdabcd");
    // The search begins at 3, so it passes over the match at 2.
    EXPECT_EQ(text.find(u"cd", 3), 6);
    EXPECT_EQ(text.findLast(u'a'), 4);
}

TEST(String, TrimsEveryBlankButLineBreaks) {
    CString text(u"\t \u00A0x y\n\u3000 ");
    // The line break stops the trim from the right, although blanks follow it.
    text.trim();
    EXPECT_EQ(text, u"x y\n");
    text = u" \t";
    text.trimRight();
    EXPECT_TRUE(text.empty());
}

TEST(String, CaseMapsUnitByUnit) {
    CString text(u"stra\u00DFe \u00E9\u03C9 \U00010428");
    const LONG length = text.length();
    text.makeUpper();
    // The sharp s has no capital of one unit and the last character takes two units, so both stay
    // as they are.
    EXPECT_EQ(text, u"STRA\u00DFE \u00C9\u03A9 \U00010428");
    EXPECT_EQ(text.length(), length);
    EXPECT_EQ(text.findNoCase(u"\u00E9\u03C9"), 7);
    EXPECT_EQ(text.findNoCase(u"q"), -1);
}

TEST(String, ReplacesEveryOccurrence) {
    CString text(u"aaa");
    EXPECT_EQ(text.replace(u"aa", u"b"), 1);
    EXPECT_EQ(text, u"ba");
    EXPECT_EQ(text.replace(u"", u"x"), 0);
    // Pattern and text are the same object here.
    EXPECT_EQ(text.replace(text, u""), 1);
    EXPECT_TRUE(text.empty());

    text.setOrAppendChar(0, u'a');
    text.setOrAppendChar(0, u'b');
    text.setOrAppendChar(2, u'c');
    // Index 0 appends to the empty text, then replaces; index 2 lies beyond the end of "b" and is
    // ignored.
    EXPECT_EQ(text, u"b");
    EXPECT_EQ(CString(u"a,b;c").findOneOf(u";,", 2), 3);
}

}  // namespace varnock
