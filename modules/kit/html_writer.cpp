#include "kit/html_writer.h"

#include <algorithm>
#include <array>

#include "kit/markup.h"
#include "platform/fonts/symbol_letters.h"
#include "platform/locale/locale_items.h"

namespace varnock::kit {

namespace {

constexpr std::string_view documentStyle =
    "body{margin:0;background:#e8e8e8;font:10pt sans-serif}"
    "nav{margin:8pt;text-align:center}nav>*{margin:0 5pt}nav form{display:inline}nav span{color:#666}"
    // `[id]` restricts the rule to pages: hosts may give the class "page" to objects, but these have no id.
    // Browsers lay out a page only when it comes into view, as all pages of a long report would take a
    // gigabyte.
    ".page[id]{position:relative;margin:8pt auto;background:#fff;overflow:hidden;box-shadow:0 0 4pt #999;"
    "-webkit-print-color-adjust:exact;print-color-adjust:exact;content-visibility:auto}"
    ".page div,.page img,.page i{position:absolute;box-sizing:border-box}"
    ".page a{position:absolute;color:inherit;text-decoration:none}"
    // Shows marks above letters, which reach beyond a line's box in many scripts. Older browsers can only
    // hide everything outside the box.
    ".page div{overflow:hidden;overflow:clip visible;white-space:pre}"
    ".page div div{left:0;right:0;overflow:visible}.page div div,.page i{font:0 a}"
    ".page b{display:inline-block;text-align:center;font-weight:inherit}"
    "@media "
    "print{body{background:none}nav{display:none}.page[id]{margin:0;box-shadow:none;break-after:page}}";

// Returns the place without the top, which differs between the rows of a list.
std::string cssPlace(const RECT& rect) {
    return joined(
        {"left:", points(rect.left), ";width:", points(rect.width()), ";height:", points(rect.height())});
}

std::string cssTop(LONG top) {
    return "top:" + points(top);
}

// Cuts off the parts of the item that are outside its subreport or in the page's right margin. Browsers
// rotate an item after cutting it, so the rule names its sides before the rotation.
std::string cssClip(const PageItem& item, const RECT& shown, LONG rotation = 0) {
    if (!item.clip) return {};
    const RECT& clip = *item.clip;
    // The widths to cut off at the top, right, bottom and left; nothing is cut off where they are negative.
    std::array cuts{clip.top - shown.top, shown.right - clip.right, shown.bottom - clip.bottom,
                    clip.left - shown.left};
    if (std::ranges::max(cuts) <= 0) return {};
    std::ranges::rotate(cuts, cuts.begin() + (360 - rotation) / 90 % 4);
    std::string css = ";clip-path:inset(";
    for (const LONG& cut : cuts) css += points(cut) + (&cut == &cuts.back() ? ")" : " ");
    return css;
}

// Whether the line is justified: its words are spread over its width. If the line has tabs, only the text
// after the last tab is spread.
bool isStretched(const PageTextLine& line) {
    return line.alignment == PageAlignment::justified && !line.endsParagraph;
}
constexpr std::string_view cssStretched = ";white-space:nowrap;text-align-last:justify";

std::string cssAlignment(const PageTextLine& line) {
    const std::string css(isStretched(line) && !line.hasTabs() ? cssStretched : "");
    const bool isAtFarLeft = line.rightToLeft && line.alignment == PageAlignment::left;
    return css + (line.alignment == PageAlignment::centre  ? ";text-align:center"
                  : line.alignment == PageAlignment::right ? ";text-align:right"
                  : isAtFarLeft                            ? ";text-align:left"
                                                           : "");
}

// Returns the overflow rules for a line that is an element of its own. Text that is too wide is cut as on
// paper: centred text loses its end, but right-aligned text its beginning, because the first digits of a
// number could be taken for the whole number.
std::string cssOverflow(bool isCut, const PageTextLine& line) {
    const std::string css = isCut ? "" : ";overflow:visible";
    if (line.alignment == PageAlignment::centre)
        return isCut ? css : css + ";display:flex;justify-content:center";
    const bool reachesLeft = line.alignment == PageAlignment::right && !line.rightToLeft;
    return reachesLeft ? css + ";display:flex;justify-content:flex-end" : css;
}

// Returns the overflow rules for lines inside a text's element. If the last of several lines doesn't fit, it
// is cut off at the box's lower edge.
std::string cssOverflowOfLines(const PageItem& item, LONG height) {
    const PageTextLine& last = item.lines.back();
    if (item.lines.size() == 1 || item.topOf(last) + last.drop + last.height <= height)
        return ";overflow:visible";
    return item.clip ? ";overflow:hidden;overflow:visible clip"
                     : ";overflow:visible;clip-path:inset(-" + points(item.lines.front().height) + " -50% 0)";
}

std::string directionOf(const PageTextLine& line) {
    return line.rightToLeft ? " dir=\"rtl\"" : "";
}

std::string titleOf(const PageItem& item) {
    return item.toolTip.empty() ? "" : " title=\"" + escaped(item.toolTip) + "\"";
}

// Removes the blanks at the end, because those at a line break would push the line away from its edge.
TextView withoutLastBlanks(TextView text) {
    while (text.ends_with(u' ')) text.remove_suffix(1);
    return text;
}

// Writes symbols in place of the letters of symbol fonts, because few readers have these fonts.
void appendLetters(std::string& markup, const PageFont& font, TextView text) {
    const SymbolLetters* const letters = SymbolLetters::of(font.face);
    if (!letters) return appendEscaped(markup, text);
    std::u16string symbols(text);
    for (char16_t& letter : symbols) letter = static_cast<char16_t>(letters->symbolFor(letter));
    appendEscaped(markup, symbols);
}

std::string markupOfText(const PageFont& font, TextView text) {
    std::string markup;
    appendLetters(markup, font, text);
    return markup;
}

// Returns the run of a line that needs no elements inside it; none for other lines.
const PageTextLine::Run* onlyRunOf(const PageTextLine& line) {
    const bool isPlain = line.pieces.size() == 1 && !line.pieces[0].position &&
                         line.pieces[0].runs.size() == 1 && line.pieces[0].runs[0].spacing == 0;
    return isPlain ? &line.pieces[0].runs[0] : nullptr;
}

// Returns the width that the item has for a line of its text.
LONG roomIn(const PageItem& item) {
    const RECT box = item.inside();
    return item.rotation == 90 || item.rotation == 270 ? box.height() : box.width();
}

}  // namespace

std::string linkTo(TextView address, std::string_view label, std::string_view attributes) {
    if (!isSafeLink(address)) return std::string(label);
    return joined({"<a", attributes, " href=\"", escaped(address), "\">", label, "</a>"});
}

HtmlWriter::HtmlWriter(Output& out, TextView title) : out_(out) {
    const std::string language = eastAsianLanguage();
    // "und" tells browsers that the language is unknown, because reports don't state it.
    out_ << "<!DOCTYPE html>\n<html lang=\"" << (language.empty() ? "und" : language)
         << "\">\n<head>\n<meta charset=\"utf-8\"/>\n<title>" << escaped(title) << "</title>\n<style>"
         << documentStyle << "</style>\n</head>\n<body>\n";
}

void HtmlWriter::end() {
    out_ << "</body>\n</html>\n";
}

void HtmlWriter::writePage(const PageContent& page, bool isLastInFile) {
    page_.clear();
    plainLooks_.clear();
    HtmlLook look{"page", {}};
    styles_.addPaper(look, page.paper);
    for (const PageItem& item : page.items) writeItem(item, page.margins);
    if (const std::string sheet = styles_.takeStyleSheet(); !sheet.empty())
        out_ << "<style>" << sheet << "</style>\n";
    out_ << "<div" << look.attributes() << " id=\"page" << std::to_string(page.number) << "\">\n"
         << (isLastInFile ? "<div id=\"last\"></div>\n" : "") << page_ << "</div>\n";
}

void HtmlWriter::writeNavigator(const PageContent& page, const std::function<CString(LONG)>& addressOfPage,
                                const CString& addressOfLast, std::string_view more) {
    const auto step = [&](bool leadsOn, const CString& address, const std::string& label) {
        out_ << (leadsOn && isSafeLink(address) ? linkTo(address, label) : "<span>" + label + "</span>")
             << " ";
    };
    out_ << "<nav>";
    step(page.number > 1, addressOfPage(1), "First");
    step(page.number > 1, addressOfPage(page.number - 1), "Previous");
    out_ << "<b>" << std::to_string(page.number) << (page.count ? " / " + std::to_string(*page.count) : "")
         << "</b> ";
    step(!page.isLast, addressOfPage(page.number + 1), "Next");
    step(!page.isLast, addressOfLast, "Last");
    out_ << more << "</nav>\n";
}

void HtmlWriter::writeFrame(const PageItem& item) {
    constexpr const char* sides[] = {"left", "right", "top", "bottom"};
    constexpr const char* styles[] = {"none", "solid", "double", "dashed", "dotted"};
    constexpr LONG hairline = 10;
    constexpr LONG shadow = 50;
    const PageBorder& border = item.border;
    std::string css;
    RECT outer = item.rect;
    for (int side = 0; side < 4; ++side) {
        const LONG style = border.styles[side];
        if (style <= 0 || style >= std::ssize(styles)) continue;
        const LONG width = std::max(border.width, hairline) * (style == 2 ? 3 : 1);
        css += std::string(";border-") + sides[side] + ":" + points(width) + " " + styles[style] + " " +
               cssColour(border.colour);
        LONG* const edges[] = {&outer.left, &outer.right, &outer.top, &outer.bottom};
        if (!border.isInside) *edges[side] += side % 2 ? width : -width;
    }
    if (border.background) css += ";background:" + cssColour(*border.background);
    if (border.hasShadow)
        css += ";box-shadow:" + points(shadow) + " " + points(shadow) + " " + cssColour(border.colour);
    if (css.empty()) return;
    if (border.corner.cx > 0 && border.corner.cy > 0)
        css += ";border-radius:" + points(border.corner.cx / 2) + "/" + points(border.corner.cy / 2);
    HtmlLook look{{}, cssTop(outer.top)};
    styles_.add(look, cssPlace(outer) + css + cssClip(item, outer));
    page_ += "<div" + look.attributes() + "></div>\n";
}

CString HtmlWriter::addressBehind(const PageItem& item, POINT margins) const {
    if (!item.link.empty()) return CString(item.link);
    if (item.opensSubreport && addressOfSubreport)
        return addressOfSubreport(item.groupPath, {(item.rect.left + item.rect.right) / 2 - margins.x,
                                                   (item.rect.top + item.rect.bottom) / 2 - margins.y});
    return addressOfGroup && !item.groupPath.empty() ? addressOfGroup(item.groupPath) : CString();
}

void HtmlWriter::writeItem(const PageItem& item, POINT margins) {
    if (item.clip && item.rect.left > item.clip->right) return;
    if (item.excess == PageItem::Excess::marked && isTooWide(item)) return writeMarks(item, margins);
    writeFrame(item);
    const RECT box = item.inside();
    if (writePlainText(item, box)) return;
    const CString address = addressBehind(item, margins);
    if (isSafeLink(address)) return writeLink(item, box, address);
    page_ += markupOfPicture(item, box, item.toolTip) + markupOfLines(item, box);
    page_ += '\n';
}

// Positions the link itself rather than its contents, because browsers draw the focus frame around the link's
// own box, and scroll to that.
void HtmlWriter::writeLink(const PageItem& item, const RECT& box, const CString& address) {
    PageItem inside = item;
    if (inside.clip) inside.clip = movedBy(*inside.clip, {-box.left, -box.top});
    const RECT whole{0, 0, box.width(), box.height()};
    // A link needs a name even if its picture has none.
    const TextView name = !item.toolTip.empty() ? item.toolTip : item.link.empty() ? u"Open" : item.link;
    const std::string markup = markupOfPicture(inside, whole, name) + markupOfLines(inside, whole);
    if (markup.empty()) return;
    HtmlLook look{{}, cssTop(box.top)};
    styles_.add(look, cssPlace(box));
    const bool leavesFrame = isInFrame && hasHost(item.link);
    page_ += linkTo(address, markup, look.attributes() + (leavesFrame ? " target=\"_top\"" : ""));
    page_ += '\n';
}

DeviceContext& HtmlWriter::screenFor(const PageFont& font) {
    DeviceContextPtr& screen = screens_[font];
    if (!screen) {
        screen = createScreenContext();
        // Uses one dot for each twip, so that widths are in twips.
        LOGFONTW logical = logicalFontOf(font);
        logical.lfHeight = -font.size;
        screen->select(DeviceFont::create(logical));
    }
    return *screen;
}

// Measures with the page's own font, because the reader's font may be wider.
bool HtmlWriter::isTooWide(const PageItem& item) {
    const PageTextLine& line = item.lines.front();
    const PageTextLine::Run* const run = onlyRunOf(line);
    if (!run) return false;
    // Letters have empty space around them, which may lie outside the box.
    const LONG margin = run->font->size / 10;
    // Ignores a currency symbol at the left edge if the number is cut off, because the digits may overlap the
    // symbol. A number that must be whole needs room for both.
    const bool isWhole = item.excess == PageItem::Excess::marked;
    const TextView text = run->text.substr(isWhole ? 0 : line.symbolLength);
    LONG spare = roomIn(item) + margin - screenFor(*run->font).textExtent(text).cx;
    // Measures more only if the result depends on it: this takes time, and no sign is wider than its font is
    // high.
    const auto signs = static_cast<LONG>(line.hiddenBefore.size() + line.hiddenBehind.size());
    if (spare >= signs * run->font->size) return false;
    // Pages show marks only if more than a fifth of one is missing. Tolerates slightly more, because pages
    // round widths to the printer's dots.
    if (isWhole) spare += screenFor(*run->font).textExtent(u"#").cx / 5 - margin / 2;
    return spare < 0 || widthOfSigns(*run, line.hiddenBefore) + widthOfSigns(*run, line.hiddenBehind) > spare;
}

LONG HtmlWriter::widthOfSigns(const PageTextLine::Run& run, TextView signs) {
    return signs.empty() ? 0 : screenFor(*run.font).textExtent(signs).cx;
}

void HtmlWriter::leaveRoomForSigns(RECT& box, const PageItem& item, const PageTextLine::Run& run) {
    const PageTextLine& line = item.lines.front();
    const LONG before = line.alignment == PageAlignment::right ? 0 : widthOfSigns(run, line.hiddenBefore);
    const LONG behind = line.alignment == PageAlignment::left ? 0 : widthOfSigns(run, line.hiddenBehind);
    if (item.rotation == 90) {
        box.top += behind;
        box.bottom -= before;
    } else if (item.rotation == 270) {
        box.top += before;
        box.bottom -= behind;
    } else {
        box.left += before;
        box.right -= behind;
    }
}

void HtmlWriter::writeMarks(PageItem item, POINT margins) {
    PageTextLine line = item.lines.front();
    PageTextLine::Piece piece = line.pieces.front();
    PageTextLine::Run run = piece.runs.front();
    const LONG mark = std::max<LONG>(screenFor(*run.font).textExtent(u"#").cx, 1);
    const std::u16string marks(static_cast<std::size_t>(std::max<LONG>(roomIn(item) / mark, 1)), u'#');
    run.text = marks;
    piece.runs = {&run, 1};
    line.pieces = {&piece, 1};
    line.symbolLength = 0;
    line.hiddenBefore = line.hiddenBehind = {};
    item.lines = {&line, 1};
    item.excess = PageItem::Excess::cut;
    writeItem(item, margins);
}

// Computes the classes once for each column, because the rows of a list differ only in their texts and tops.
bool HtmlWriter::writePlainText(const PageItem& item, RECT box) {
    const bool isLink =
        !item.link.empty() || item.opensSubreport || (addressOfGroup && !item.groupPath.empty());
    if (item.lines.size() != 1 || !item.packedBitmap.empty() || item.clip || item.rotation != 0 ||
        !item.toolTip.empty() || isLink) {
        return false;
    }
    const PageTextLine& line = item.lines.front();
    const PageTextLine::Run* const run = onlyRunOf(line);
    if (!run || line.drop != 0 || line.leftIndent != 0 || line.rightIndent != 0 || line.rightToLeft ||
        line.symbolLength > 0 || line.alignment == PageAlignment::justified) {
        return false;
    }
    const TextView text = withoutLastBlanks(run->text);
    if (text.empty()) return true;
    leaveRoomForSigns(box, item, *run);
    const bool isCut = item.excess == PageItem::Excess::cut && isTooWide(item);
    const PlainLook wanted{run->font, box.left, box.width(), box.height(), line.alignment, isCut};
    std::string& classes = plainLooks_[wanted];
    if (classes.empty()) {
        HtmlLook look;
        styles_.add(look, *run->font);
        styles_.add(look, cssPlace(box) + cssOverflow(isCut, line) + cssAlignment(line));
        // Returns false if there are too many classes, so that rules would have to be in the element itself.
        if (!look.rules.empty()) return false;
        classes = std::move(look.classes);
    }
    page_.append("<div class=\"").append(classes);
    if (!item.styleName.empty()) appendEscaped(page_ += ' ', item.styleName);
    page_ += "\" style=\"top:";
    appendPoints(page_, box.top);
    page_ += "\">";
    appendLetters(page_, *run->font, text);
    page_ += "</div>\n";
    return true;
}

// Uses a background only for a repeated picture, because mail programs and word processors show no
// backgrounds.
std::string HtmlWriter::markupOfPicture(const PageItem& item, const RECT& box, TextView name) {
    if (item.packedBitmap.empty()) return {};
    HtmlLook look{escaped(item.styleName), cssTop(box.top)};
    const std::string place = cssPlace(box) + cssClip(item, box);
    if (styles_.addPicture(look, item.packedBitmap)) {
        styles_.add(look, place);
        const std::string role = name.empty() ? "" : " role=\"img\" aria-label=\"" + escaped(name) + "\"";
        return joined({"<div", role, titleOf(item), look.attributes(), "></div>"});
    }
    const std::vector<BYTE> png = pngOf(item.packedBitmap);
    if (png.empty()) return {};
    look.addRules(place);
    return joined({"<img alt=\"", escaped(name), "\"", titleOf(item), look.attributes(),
                   " src=\"data:image/png;base64,", base64(png), "\"/>"});
}

std::string HtmlWriter::markupOfLines(const PageItem& item, RECT box) {
    if (item.lines.empty()) return {};
    const PageTextLine& first = item.lines.front();
    const bool isOneElement = item.lines.size() == 1 && first.drop == 0 && first.leftIndent == 0 &&
                              first.rightIndent == 0 && onlyRunOf(first);
    const bool isTurned = item.rotation == 90 || item.rotation == 270;
    HtmlLook look{escaped(item.styleName), {}};
    std::string content;
    std::string more;
    if (isOneElement) {
        leaveRoomForSigns(box, item, *onlyRunOf(first));
        content = contentOf(first, look);
        const bool isCut = item.excess == PageItem::Excess::cut && isTooWide(item);
        more = cssOverflow(isCut, first) + cssAlignment(first);
    } else {
        for (const PageTextLine& unplaced : item.lines) {
            const PageTextLine line = unplaced.placedIn(isTurned ? box.height() : box.width());
            HtmlLook lineLook{{}, cssTop(item.topOf(line) + line.drop)};
            const std::string inside = contentOf(line, lineLook);
            if (inside.empty()) continue;
            if (line.leftIndent) lineLook.addRules("left:" + points(line.leftIndent));
            if (line.rightIndent) lineLook.addRules("right:" + points(line.rightIndent));
            if (const std::string css = cssAlignment(line); !css.empty())
                styles_.add(lineLook, css.substr(1));
            content += "<div" + directionOf(line) + lineLook.attributes() + ">" + inside + "</div>";
        }
        more = cssOverflowOfLines(item, isTurned ? box.width() : box.height());
    }
    if (content.empty()) return {};
    more += cssClip(item, box, isTurned ? item.rotation : 0);
    if (isTurned) {
        // Swaps the width and height of the box around its middle, because browsers rotate it there.
        const LONG shift = (box.height() - box.width()) / 2;
        box = {box.left - shift, box.top + shift, box.right + shift, box.bottom - shift};
        more += ";transform:rotate(-" + std::to_string(item.rotation) + "deg)";
    }
    styles_.add(look, cssPlace(box) + more);
    look.addRules(cssTop(box.top));
    return joined({"<div", isOneElement ? directionOf(first) : "", titleOf(item), look.attributes(), ">",
                   content, "</div>"});
}

std::string HtmlWriter::contentOf(const PageTextLine& line, HtmlLook& look) {
    if (const PageTextLine::Run* run = onlyRunOf(line)) {
        const TextView text = withoutLastBlanks(run->text);
        if (!text.empty()) styles_.add(look, *run->font);
        const std::size_t symbolLength = std::min(line.symbolLength, text.size());
        if (symbolLength == 0) return markupOfText(*run->font, text);
        HtmlLook symbolLook;
        styles_.add(symbolLook, *run->font);
        styles_.add(symbolLook, "left:0");
        return "<i" + symbolLook.attributes() + ">" + markupOfText(*run->font, text.substr(0, symbolLength)) +
               "</i>" + markupOfText(*run->font, text.substr(symbolLength));
    }
    std::string pieces;
    for (const PageTextLine::Piece& piece : line.pieces) pieces += markupOfPiece(line, piece);
    return pieces;
}

std::string HtmlWriter::markupOfPiece(const PageTextLine& line, const PageTextLine::Piece& piece) {
    const bool isLast = &piece == &line.pieces.back();
    const bool hasPoint = piece.position && piece.alignment == PageAlignment::decimal && !line.rightToLeft;
    std::string runs;
    std::string end;
    for (const PageTextLine::Run& run : piece.runs) {
        const TextView text = isLast && &run == &piece.runs.back() ? withoutLastBlanks(run.text) : run.text;
        const auto index = static_cast<std::size_t>(&run - piece.runs.data());
        if (!hasPoint || index != piece.decimalRun || run.spacing) {
            runs += markupOfRun(line, run, text);
            continue;
        }
        // Gives the text a width of 0 from the decimal point on, so that the piece ends at the point.
        const std::size_t point = std::min(piece.decimalOffset, text.size());
        HtmlLook rest;
        styles_.add(rest, "width:0;text-align:left");
        runs += markupOfRun(line, run, text.substr(0, point)) + "<b" + rest.attributes() + ">" +
                markupOfRun(line, run, text.substr(point));
        end = "</b>";
    }
    runs += end;
    if (!piece.position || runs.empty()) return runs;
    const std::string towardsStart = line.rightToLeft ? ";translate:" : ";translate:-";
    std::string css = (line.rightToLeft ? "right:" : "left:") + points(*piece.position);
    if (piece.alignment != PageAlignment::left) {
        css += towardsStart + (piece.alignment == PageAlignment::centre ? "50%" : "100%");
    } else if (isLast && isStretched(line)) {
        css += (line.rightToLeft ? ";left:0" : ";right:0") + std::string(cssStretched);
    }
    HtmlLook look;
    styles_.add(look, css);
    return "<i" + look.attributes() + ">" + runs + "</i>";
}

std::string HtmlWriter::markupOfRun(const PageTextLine& line, const PageTextLine::Run& run, TextView text) {
    if (text.empty()) return {};
    HtmlLook look;
    styles_.add(look, *run.font);
    const bool turnsOrder = run.spacing && run.rightToLeft != line.rightToLeft;
    return std::string("<span") + (turnsOrder ? run.rightToLeft ? " dir=\"rtl\"" : " dir=\"ltr\"" : "") +
           look.attributes() + ">" +
           (run.spacing ? markupOfLetters(run, text) : markupOfText(*run.font, text)) + "</span>";
}

std::string HtmlWriter::markupOfLetters(const PageTextLine::Run& run, TextView text) {
    HtmlLook cell;
    styles_.add(cell, "width:" + points(run.spacing));
    std::string letters;
    for (std::size_t i = 0; i < run.letterStarts.size() && run.letterStarts[i] < text.size(); ++i) {
        const std::size_t start = run.letterStarts[i];
        const std::size_t end = i + 1 < run.letterStarts.size() ? run.letterStarts[i + 1] : text.size();
        letters += "<b" + cell.attributes() + ">" + markupOfText(*run.font, text.substr(start, end - start)) +
                   "</b>";
    }
    return letters;
}

}  // namespace varnock::kit
