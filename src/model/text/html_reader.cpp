/*
 * Turns an HTML text into paragraphs and text elements appended to an `RDTextContent`.
 * `interpretHtml` parses the text and hands the body to an `HtmlWalk`, which visits the nodes
 * depth first. Each element may end the current paragraph and change the current style and font,
 * which are put back after its children. The text nodes in between become elements of the current
 * paragraph, or start a new one if there is none.
 */
#include "model/text/html_reader.h"

#include <algorithm>
#include <cassert>

#include "foundation/errors/error_chain.h"
#include "model/report/report_definition.h"
#include "model/text/html_styles.h"
#include "model/text/text_content.h"
#include "model/text/text_style.h"
#include "platform/markup/html_document.h"

namespace varnock {

namespace {

// A `block` ends the paragraph before and after itself, and `inlined` only changes the style. With
// `skipped` the whole subtree is dropped, while the children of an `unknown` element are still
// walked, in the style around it.
enum class HtmlElement { unknown, block, inlined, skipped };

// The lists are searched by plain equality, so names must come in small letters. `td` is in none
// of them: its content is walked as that of an unknown element.
HtmlElement kindOf(const HtmlNode& node) {
    // Elements that HTML shows on lines of their own.
    static constexpr TextView blocks[] = {
        u"div",        u"tr",      u"li",      u"dt",         u"dd",      u"p",        u"br",     u"hr",
        u"h1",         u"h2",      u"h3",      u"h4",         u"h5",      u"h6",       u"center", u"pre",
        u"blockquote", u"address", u"caption", u"article",    u"section", u"header",   u"footer", u"main",
        u"nav",        u"aside",   u"figure",  u"figcaption", u"form",    u"fieldset", u"legend", u"details",
        u"summary",    u"ul",      u"ol",      u"dl"};
    static constexpr TextView styles[] = {u"html", u"body",   u"span", u"font", u"big", u"small",
                                          u"b",    u"strong", u"em",   u"i",    u"s",   u"u",
                                          u"sub",  u"strike", u"sup",  u"del"};
    static constexpr TextView hidden[] = {u"script", u"object", u"style", u"title"};
    const auto isIn = [&](const auto& names) {
        return std::ranges::find(names, node.name.view()) != std::end(names);
    };
    // A self-closed `<div/>` has no content and so breaks no line. `br` and `hr` are exempt
    // because they never have content.
    if (node.isSelfClosed && node.name != u"br" && node.name != u"hr") return HtmlElement::unknown;
    return isIn(blocks)   ? HtmlElement::block
           : isIn(styles) ? HtmlElement::inlined
           : isIn(hidden) ? HtmlElement::skipped
                          : HtmlElement::unknown;
}

// Keeps references to all its arguments, so it must not outlive them.
class HtmlWalk {
public:
    HtmlWalk(RDTextContent& target, const ParagraphFormat& paragraphAround, const TextStyle& styleAround,
             RDReportDefinition& report)
        : target_(target),
          report_(report),
          paragraphAround_(paragraphAround),
          styleAround_(styleAround),
          font_(styleAround.font),
          style_{paragraphAround.alignment(), paragraphAround.rightToLeft, styleAround.colour, {}} {
        // Elements change this description step by step, so it has to start as that of the
        // surrounding font.
        font_->toFontDescription(style_.font);
    }

    void walk(const HtmlNode& node) {
        if (node.isText()) return addText(node.text);
        const HtmlElement kind = kindOf(node);
        if (kind == HtmlElement::skipped) return;
        // Restored after the children, so that in `a<b>b</b>c` the `c` looks like the `a` again.
        const HtmlStyle outer = style_;
        const LogicalFontPtr outerFont = font_;
        // Must run before `endParagraph`. In `a<br>b` the paragraph of `a` is still open, so the
        // break only ends it. In `a<br><br>b` the second break finds none and adds an empty
        // paragraph, the blank line.
        if (node.name == u"br" && !paragraph_) addText({});
        if (kind == HtmlElement::block) endParagraph();
        if (kind != HtmlElement::unknown) applyStyle(node);
        if (node.name == u"tr") {
            walkRow(node);
        } else {
            for (const HtmlNode& child : node.children) walk(child);
        }
        if (kind == HtmlElement::block) endParagraph();
        style_ = outer;
        font_ = outerFont;
    }

private:
    // Puts the cells of a row on one line, separated by tabs, even if they contain blocks. A blank before
    // each tab keeps cells apart where a text ends just before a tab stop.
    void walkRow(const HtmlNode& row) {
        // Tells whether the row has added a paragraph yet. If not, the last paragraph belongs to
        // what precedes the row and must not be continued.
        const std::size_t countBefore = target_.paragraphs().size();
        for (const HtmlNode& cell : row.children) {
            if (&cell != &row.children.front()) {
                // A block in the previous cell has ended the paragraph, so this picks it up again:
                // `<p>a</p>` and `<p>b</p>` in two cells give one line.
                if (target_.paragraphs().size() > countBefore) paragraph_ = target_.paragraphs().back().get();
                addText(u" \t");
                // Set after `addText`, which clears it. Until the cell's first text,
                // `endParagraph` then does nothing.
                beginsCell_ = true;
            }
            walk(cell);
        }
        // An empty last cell leaves the flag set, and the row's own `endParagraph` would then not
        // end the line.
        beginsCell_ = false;
    }

    void endParagraph() {
        if (!beginsCell_) paragraph_ = nullptr;
    }

    void applyStyle(const HtmlNode& node) {
        const FontDescription before = style_.font;
        // Passes the size of the surrounding font, not the current one, so that sizes from 1 to 7
        // don't build up in nested elements.
        applyHtmlElement(style_, node, styleAround_.font->size());
        if (before == style_.font) return;
        // Keeps the previous font if the new one isn't available.
        if (LogicalFont* found = report_.getFontCache()->getFontForDescription(style_.font)) font_ = found;
    }

    void addText(const CString& text) {
        // The paragraph takes its alignment and direction from the style at its first text. A
        // later change within it shows only in the next paragraph.
        if (!paragraph_) {
            auto made = std::make_unique<RDParagraph>(&report_);
            made->format = paragraphAround_;
            made->format.setAlignment(style_.alignment);
            made->format.rightToLeft = style_.rightToLeft;
            paragraph_ = &target_.appendParagraph(std::move(made));
        }
        paragraph_->addElement(std::make_unique<RDTextElement>(atHeight(text, style_.height), font_.get(),
                                                               style_.colour, styleAround_.characterSpacing));
        beginsCell_ = false;
    }

    RDTextContent& target_;
    RDReportDefinition& report_;
    const ParagraphFormat& paragraphAround_;
    const TextStyle& styleAround_;
    LogicalFontPtr font_;
    HtmlStyle style_;
    // Not owned: `target_` holds the paragraph. Null means that the next text starts a new one.
    RDParagraph* paragraph_ = nullptr;
    // Whether the next text continues the line, because it is the first one after the tab between two cells.
    bool beginsCell_ = false;
};

}  // namespace

ErrorNumber interpretHtml(RDTextContent& target, TextView text, const ParagraphFormat& paragraphAround,
                          const TextStyle& styleAround, RDReportDefinition& report) {
    assert(styleAround.font);
    return guarded([&]() -> ErrorNumber {
        const std::optional<HtmlNode> root = parseHtml(text);
        const HtmlNode* const document = root ? root->child(u"html") : nullptr;
        const HtmlNode* const body = document ? document->child(u"body") : nullptr;
        // Nothing has been added at this point, so a text without a body leaves `target` as it
        // was.
        if (!body) return setError(errors::notSupported);
        HtmlWalk(target, paragraphAround, styleAround, report).walk(*body);
        return errors::none;
    });
}

}  // namespace varnock
