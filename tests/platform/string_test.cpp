#include "platform/text/string.h"

#include <gtest/gtest.h>

#include "support/text.h"

namespace varnock {

TEST(String, CopiesShareTheTextUntilOneChanges) {
    CString first(u"report");
    CString second = first;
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
    text.append(text);
    EXPECT_EQ(text, u"abcdabcd");
    EXPECT_EQ(text.find(u"cd", 3), 6);
    EXPECT_EQ(text.findLast(u'a'), 4);
}

}  // namespace varnock
