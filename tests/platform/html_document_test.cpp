#include "platform/markup/html_document.h"

#include <gtest/gtest.h>

#include <clocale>
#include <string>

#include "support/changed_variable.h"
#include "support/text.h"
#include "support/thread_stack.h"

namespace varnock {

namespace {

// Returns the tree as text, such as "b(one, i(two))".
std::string outline(const HtmlNode& node) {
    if (node.isText()) return narrow(node.text);
    std::string text = narrow(node.name);
    for (const auto& [name, value] : node.attributes) text += " " + narrow(name) + "=" + narrow(value);
    std::string children;
    for (const HtmlNode& child : node.children) children += (children.empty() ? "" : ", ") + outline(child);
    return children.empty() ? text : text + "(" + children + ")";
}

std::string outlineOfBody(TextView text) {
    const auto root = parseHtml(text);
    const HtmlNode* document = root ? root->child(u"html") : nullptr;
    const HtmlNode* body = document ? document->child(u"body") : nullptr;
    return body ? outline(*body) : "none";
}

std::u16string repeated(TextView text, int count) {
    std::u16string result;
    for (int i = 0; i < count; ++i) result += text;
    return result;
}

}  // namespace

TEST(HtmlDocumentTest, MakesTreesOfAnyText) {
    const std::pair<TextView, std::string> cases[] = {
        {u"", "body"},
        {u"a &amp; b\x00E9&lt;", "body(a & b\\u00E9<)"},
        {u"<P ALIGN=right>x<p>y", "body(p align=right(x), p(y))"},
        {u"<b>x<i>y</b>z", "body(b(x, i(y)), i(z))"},
        {u"a<br/>b<!-- <b> -->", "body(a, br, b)"},
        {u"<a <?x?> id=1>b</a><a <% x %>>c</a><a <?php x ?>>d</a>", "body(a id=1(b), a(c), a(d))"},
        {u"<div>a<tr>b</tr><TR><th>c</TR>d</div>", "body(div(a, table(tr(td(b))), table(tr(th(c))), d))"},
        {u"<table><tr><td>a</table><!-- <tr> <b -->b<tr>c", "body(table(tr(td(a))), b, table(tr(td(c))))"},
        {u"<font size=2>a<font size=2>b</font>c</font>d", "body(font size=2(abc), d)"},
        {u"a <style>b {}</style>c<p>d<style>", "body(a c, p(d), style)"},
        {u"<p>a<p>b < c <", "body(p(a), p(b < c <))"},
        {u"a </ ", "body(a </)"},
        {u"a <€5<b>b", R"(body(a <\u20AC5, b(b)))"},
        {TextView(u"a\0<b>b", 6), "body(a)"}};
    for (const auto& [text, expected] : cases) EXPECT_EQ(outlineOfBody(text), expected) << narrow(text);
}

TEST(HtmlDocumentTest, LeavesTheLocaleOfTheHost) {
    const ChangedVariable environment("LC_ALL", "C.UTF-8");
    EXPECT_TRUE(parseHtml(u"<b>x</b>"));
    EXPECT_STREQ(std::setlocale(LC_ALL, nullptr), "C");
}

TEST(HtmlDocumentTest, RefusesExcessiveNesting) {
    const TextView endless[] = {u"<div>",
                                u"<font size=2><i>",
                                u"<div></x>",
                                u"<div><!--</div>-->",
                                u"<div title=\"></div>\">",
                                u"<<style></style>div>",
                                u"<p <div>",
                                u"<div><!x </div>"};
    for (const TextView text : endless) EXPECT_FALSE(parseHtml(repeated(text, 100'000))) << narrow(text);
    const auto tagWith = [](TextView attribute, std::u16string start = u"<p ") {
        return start + repeated(attribute, 30'000) + u">a";
    };
    EXPECT_FALSE(parseHtml(tagWith(u"a ")));
    EXPECT_FALSE(parseHtml(tagWith(u"a=''")));
    EXPECT_FALSE(parseHtml(tagWith(u"a ", u"<?xml ")));
    EXPECT_TRUE(parseHtml(tagWith(u"\n")));
    // Thousands of elements are accepted if they aren't nested, even without end tags.
    for (const TextView text :
         {TextView(u"<b>a</b>"), TextView(u"<p>a"), TextView(u"a<br>"), TextView(u"<ul><li>a</ul>"),
          TextView(u"<p><b>a</p>"), TextView(u"<p><font size=2>a</p>")}) {
        EXPECT_TRUE(parseHtml(repeated(text, 2'000))) << narrow(text);
    }
}

TEST(HtmlDocumentTest, FitsSmallStacks) {
    for (const TextView text : {TextView(u"<p <dl>"), TextView(u"<div>"), TextView(u"<table><tr><td>")}) {
        const std::u16string nested = repeated(text, 7'500);
        runWithStack(256 * 1024, [&] { EXPECT_FALSE(parseHtml(nested)) << narrow(text); });
    }
}

}  // namespace varnock
