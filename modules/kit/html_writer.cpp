#include "kit/html_writer.h"

#include <algorithm>
#include <array>
#include <cstdio>

#include "kit/markup.h"
#include "platform/drawing/pens.h"
#include "platform/fonts/font_catalogue.h"

namespace varnock::kit {

namespace {

constexpr std::string_view documentStyle =
    "body{margin:0;background:#e8e8e8;font:10pt sans-serif}"
    "nav{margin:8pt;text-align:center}nav>*{margin:0 5pt}nav form{display:inline}nav span{color:#777}"
    ".page{position:relative;margin:8pt auto;background:#fff;overflow:hidden;box-shadow:0 0 4pt #999}"
    ".page div,.page img,.page i{position:absolute;box-sizing:border-box}"
    ".page a{color:inherit;text-decoration:none}"
    ".o{overflow:hidden}.o div,.o i{white-space:pre;font:0 a}"
    ".o b{display:inline-block;text-align:center;font-weight:inherit}"
    "@media print{body{background:none}nav{display:none}.page{margin:0;box-shadow:none;break-after:page}}"
    "";

std::string points(std::int64_t twips) {
    const std::int64_t hundredths = std::abs(twips) * 5;
    std::string text = (twips < 0 ? "-" : "") + std::to_string(hundredths / 100);
    if (hundredths % 100) text += "." + std::to_string(100 + hundredths % 100).substr(1);
    return text + "pt";
}

std::string cssColour(COLORREF colour) {
    char text[8];
    std::snprintf(text, sizeof text, "#%02x%02x%02x", redOf(colour), greenOf(colour), blueOf(colour));
    return text;
}

std::string cssPlace(const RECT& rect) {
    return "left:" + points(rect.left) + ";top:" + points(rect.top) + ";width:" + points(rect.width()) +
           ";height:" + points(rect.height());
}

// For an item that stands out of its subreport. A turned one is cut before it is turned.
std::string cssClip(const PageItem& item, const RECT& shown, LONG rotation = 0) {
    if (!item.clip) return {};
    const RECT& clip = *item.clip;
    // Above, at the right, below and at the left; what is below 0 lies outside.
    std::array cuts{clip.top - shown.top, shown.right - clip.right, shown.bottom - clip.bottom,
                    clip.left - shown.left};
    if (std::ranges::max(cuts) <= 0) return {};
    std::ranges::rotate(cuts, cuts.begin() + (360 - rotation) / 90 % 4);
    std::string css = ";clip-path:inset(";
    for (const LONG& cut : cuts) css += points(cut) + (&cut == &cuts.back() ? ")" : " ");
    return css;
}

// Of the font that stands for it here: what reports and hosts say of the kind of an unknown font may be
// wrong.
std::string cssFamily(const PageFont& font) {
    std::u16string face(font.face.view());
    std::erase_if(face, [](char16_t c) { return c < 0x80 && !std::isalnum(c) && c != u' ' && c != u'-'; });
    LOGFONTW wanted;
    wanted.setFaceName(font.face);
    wanted.lfPitchAndFamily = font.pitchAndFamily;
    const BYTE found = FontCatalogue::match(wanted).pitchAndFamily;
    const int family = found & 0xF0;
    const bool isFixed = family == fontFamily::modern || (found & 3) == fontPitch::fixed;
    return "\"" + escaped(face) + "\"," +
           (isFixed                       ? "monospace"
            : family == fontFamily::roman ? "serif"
                                          : "sans-serif");
}

}  // namespace

bool isSafeLink(TextView address) {
    // Browsers pass over these when they look for the scheme.
    if (address.empty() || address.front() == u' ' ||
        std::ranges::any_of(address, [](char16_t c) { return c < u' '; }))
        return false;
    const std::size_t colon = address.find_first_of(u":/?#");
    if (colon == TextView::npos || address[colon] != u':') return true;
    CString scheme = address.substr(0, colon);
    scheme.makeLower();
    return scheme == u"http" || scheme == u"https" || scheme == u"mailto";
}

std::string linkTo(TextView address, std::string_view label, std::string_view target) {
    if (!isSafeLink(address)) return std::string(label);
    return "<a href=\"" + escaped(address) + (target.empty() ? "" : "\" target=\"" + std::string(target)) +
           "\">" + std::string(label) + "</a>";
}

HtmlWriter::HtmlWriter(Output& out, TextView title) : out_(out) {
    out_ << "<!DOCTYPE html>\n<html>\n<head>\n<meta charset=\"utf-8\"/>\n<title>" << escaped(title)
         << "</title>\n<style>" << documentStyle << "</style>\n</head>\n<body>\n";
}

void HtmlWriter::end() {
    out_ << "</body>\n</html>\n";
}

void HtmlWriter::writePage(const PageContent& page, bool isLastInFile) {
    page_.clear();
    const std::string paper = classOfPaper(page.paper);
    for (const PageItem& item : page.items) writeItem(item);
    if (!newRules_.empty()) out_ << "<style>" << std::exchange(newRules_, {}) << "</style>\n";
    out_ << "<div class=\"page " << paper << "\" id=\"page" << std::to_string(page.number) << "\">\n"
         << (isLastInFile ? "<div id=\"last\"></div>\n" : "") << page_ << "</div>\n";
}

// Without a size, browsers print on the paper that they are set to. Those that know no named pages take that
// of the first page for all.
std::string HtmlWriter::classOfPaper(SIZE paper) {
    const std::string width = points(paper.cx), height = points(paper.cy);
    const auto [known, isNew] = papers_.try_emplace(width + " " + height, papers_.size());
    const std::string name = "p" + std::to_string(known->second);
    if (isNew) {
        const std::string size = "{margin:0;size:" + known->first + "}";
        if (papers_.size() == 1) newRules_ += "@page" + size;
        newRules_ += "@page " + name + size + "." + name + "{width:" + width + ";height:" + height +
                     ";page:" + name + "}";
    }
    return name;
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
    css += cssClip(item, outer);
    page_ += "<div style=\"" + cssPlace(outer) + css + "\"></div>\n";
}

void HtmlWriter::writeItem(const PageItem& item) {
    writeFrame(item);
    RECT box{item.rect.left + item.insets.left, item.rect.top + item.insets.top,
             item.rect.right - item.insets.right, item.rect.bottom - item.insets.bottom};
    const std::string title = item.toolTip.empty() ? "" : " title=\"" + escaped(item.toolTip) + "\"";
    std::string markup;
    if (const std::vector<BYTE> png = pngOf(item.packedBitmap); !png.empty()) {
        markup = "<img alt=\"\"" + title + " style=\"" + cssPlace(box) + cssClip(item, box) +
                 "\" src=\"data:image/png;base64," + base64(png) + "\"/>";
    }
    std::string lines;
    for (const PageTextLine& line : item.lines) lines += markupOf(line);
    if (!lines.empty()) {
        std::string more = item.mayBeClipped ? "" : ";overflow:visible";
        const bool isTurned = item.rotation == 90 || item.rotation == 270;
        more += cssClip(item, box, isTurned ? item.rotation : 0);
        if (isTurned) {
            // Laid out lying, and turned about its middle.
            const LONG shift = (box.height() - box.width()) / 2;
            box = {box.left - shift, box.top + shift, box.right + shift, box.bottom - shift};
            more += ";transform:rotate(-" + std::to_string(item.rotation) + "deg)";
        }
        markup += "<div class=\"o\"" + title + " style=\"" + cssPlace(box) + more + "\">" + lines + "</div>";
    }
    if (markup.empty()) return;
    const bool drills = item.link.empty() && addressOfGroup && !item.groupPath.empty();
    page_ += linkTo(drills ? addressOfGroup(item.groupPath) : item.link, markup) + "\n";
}

std::string HtmlWriter::markupOf(const PageTextLine& line) {
    std::string pieces;
    for (const PageTextLine::Piece& piece : line.pieces) {
        std::string runs;
        for (const PageTextLine::Run& run : piece.runs) {
            // The blanks at which the line was broken would push it from its edge.
            const bool isLast = &piece == &line.pieces.back() && &run == &piece.runs.back();
            TextView text = run.text;
            while (isLast && text.ends_with(u' ')) text.remove_suffix(1);
            if (text.empty()) continue;
            const bool turnsOrder = run.spacing && run.rightToLeft != line.rightToLeft;
            runs += "<span class=\"" + classOf(run.font) +
                    (turnsOrder ? run.rightToLeft ? "\" dir=\"rtl" : "\" dir=\"ltr" : "") + "\">" +
                    (run.spacing ? markupOfLetters(run, text) : escaped(text)) + "</span>";
        }
        if (!piece.position || runs.empty()) {
            pieces += runs;
            continue;
        }
        const char* shift = piece.alignment == PageAlignment::left     ? ""
                            : piece.alignment == PageAlignment::centre ? ";translate:-50%"
                                                                       : ";translate:-100%";
        pieces +=
            "<i style=\"left:" + points(*piece.position - line.leftIndent) + shift + "\">" + runs + "</i>";
    }
    if (pieces.empty()) return {};
    std::string css =
        "left:" + points(line.leftIndent) + ";right:" + points(line.rightIndent) + ";top:" + points(line.top);
    if (line.alignment == PageAlignment::justified && !line.endsParagraph && line.pieces.size() == 1)
        css += ";white-space:nowrap;text-align-last:justify";
    css += line.alignment == PageAlignment::centre  ? ";text-align:center"
           : line.alignment == PageAlignment::right ? ";text-align:right"
           : line.rightToLeft                       ? ";text-align:left"
                                                    : "";
    return std::string("<div") + (line.rightToLeft ? " dir=\"rtl\"" : "") + " style=\"" + css + "\">" +
           pieces + "</div>";
}

std::string HtmlWriter::markupOfLetters(const PageTextLine::Run& run, TextView text) {
    std::string letters;
    for (std::size_t i = 0; i < run.letterStarts.size() && run.letterStarts[i] < text.size(); ++i) {
        const std::size_t start = run.letterStarts[i];
        const std::size_t end = i + 1 < run.letterStarts.size() ? run.letterStarts[i + 1] : text.size();
        letters += "<b style=\"width:" + points(run.spacing) + "\">" +
                   escaped(text.substr(start, end - start)) + "</b>";
    }
    return letters;
}

std::string HtmlWriter::classOf(const PageFont& font) {
    std::string rules = std::string("font:") + (font.italic ? "italic " : "") +
                        std::to_string(std::clamp(font.weight, 100, 900)) + " " + points(font.size) + "/" +
                        points(font.lineHeight) + " " + cssFamily(font) +
                        ";font-kerning:none;color:" + cssColour(font.colour);
    if (font.underline || font.strikeOut)
        rules += std::string(";text-decoration:") + (font.underline ? " underline" : "") +
                 (font.strikeOut ? " line-through" : "");
    const auto [known, isNew] = fontClasses_.try_emplace(std::move(rules), fontClasses_.size());
    const std::string name = "f" + std::to_string(known->second);
    if (isNew) newRules_ += "." + name + "{" + known->first + "}";
    return name;
}

}  // namespace varnock::kit
