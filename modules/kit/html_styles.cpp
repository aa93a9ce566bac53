#include "kit/html_styles.h"

#include <algorithm>
#include <charconv>
#include <cstdio>

#include "kit/markup.h"
#include "platform/drawing/pens.h"
#include "platform/fonts/font_catalogue.h"

namespace varnock::kit {

namespace {

// Limits the style sheet. Further looks are written in the elements themselves.
constexpr std::size_t maxClasses = 10'000;
constexpr std::size_t maxPictures = 1'000;
constexpr std::size_t maxPictureBytes = 16 << 20;

// Returns the font's family, and a generic one in case it is missing. Takes the kind of font from the
// installed face, because the kind that reports and hosts state may be wrong.
std::string cssFamily(const PageFont& font) {
    std::u16string face(font.face.view());
    std::erase_if(face, [](char16_t c) { return c < 0x80 && !std::isalnum(c) && c != u' ' && c != u'-'; });
    const BYTE found = FontCatalogue::match(logicalFontOf(font)).pitchAndFamily;
    const int family = found & 0xF0;
    const bool isFixed = family == fontFamily::modern || (found & 3) == fontPitch::fixed;
    return "'" + escaped(face) + "'," +
           (isFixed                       ? "monospace"
            : family == fontFamily::roman ? "serif"
                                          : "sans-serif");
}

// Leaves the line height to the browser if no font could be measured.
std::string cssFont(const PageFont& font) {
    std::string rules = std::string("font:") + (font.italic ? "italic " : "") +
                        std::to_string(std::clamp(font.weight, 100, 900)) + " " + points(font.size) +
                        (font.lineHeight > 0 ? "/" + points(font.lineHeight) : "") + " " + cssFamily(font) +
                        ";font-kerning:none;color:" + cssColour(font.colour);
    if (font.underline || font.strikeOut)
        rules += std::string(";text-decoration:") + (font.underline ? " underline" : "") +
                 (font.strikeOut ? " line-through" : "");
    return rules;
}

}  // namespace

LOGFONTW logicalFontOf(const PageFont& font) {
    LOGFONTW logical;
    logical.setFaceName(font.face);
    logical.lfPitchAndFamily = font.pitchAndFamily;
    logical.lfWeight = font.weight;
    logical.lfItalic = font.italic;
    return logical;
}

void appendPoints(std::string& css, std::int64_t twips) {
    const std::int64_t hundredths = std::abs(twips) * 5;
    char text[32] = "-";
    char* const start = twips < 0 ? text + 1 : text;
    char* end = std::to_chars(start, std::end(text), hundredths / 100).ptr;
    if (const auto rest = static_cast<char>(hundredths % 100)) {
        *end++ = '.';
        *end++ = static_cast<char>('0' + rest / 10);
        *end++ = static_cast<char>('0' + rest % 10);
    }
    *end++ = 'p';
    *end++ = 't';
    css.append(text, end);
}

std::string points(std::int64_t twips) {
    std::string css;
    appendPoints(css, twips);
    return css;
}

std::string cssColour(COLORREF colour) {
    char text[8];
    std::snprintf(text, sizeof text, "#%02x%02x%02x", redOf(colour), greenOf(colour), blueOf(colour));
    return text;
}

std::string HtmlLook::attributes() const {
    return joined({classes.empty() ? "" : " class=\"", classes, classes.empty() ? "" : "\"",
                   rules.empty() ? "" : " style=\"", rules, rules.empty() ? "" : "\""});
}

// Adds a CSS class to the look. If `name` is empty, names the class and writes its rules. The name is short,
// because it may be repeated in every row. It begins with "_" to differ from the class names that hosts give
// to report objects. `.page` gives the rules priority over the document's general ones.
void HtmlStyles::addClass(HtmlLook& look, std::string& name, const std::string& rules) {
    if (name.empty()) {
        name = "_" + std::to_string(classCount_++);
        sheet_ += ".page ." + name + "{" + rules + "}";
    }
    look.classes += (look.classes.empty() ? "" : " ") + name;
}

void HtmlStyles::add(HtmlLook& look, const std::string& rules) {
    const auto known = rules_.find(rules);
    if (known == rules_.end() && classCount_ >= maxClasses) return look.addRules(rules);
    addClass(look, known == rules_.end() ? rules_[rules] : known->second, rules);
}

void HtmlStyles::add(HtmlLook& look, const PageFont& font) {
    const auto known = fonts_.find(font);
    if (known != fonts_.end()) return addClass(look, known->second, {});
    if (classCount_ >= maxClasses) return look.addRules(cssFont(font));
    addClass(look, fonts_[font], cssFont(font));
}

void HtmlStyles::addPaper(HtmlLook& look, SIZE paper) {
    std::string& name = papers_[{paper.cx, paper.cy}];
    if (name.empty()) {
        name = "p" + std::to_string(papers_.size());
        const bool isFirst = papers_.size() == 1;
        const std::string width = points(paper.cx), height = points(paper.cy);
        sheet_ += "@page" + (isFirst ? "" : " " + name) + "{margin:0;size:" + width + " " + height + "}." +
                  name + "[id]{width:" + width + ";height:" + height +
                  (isFirst ? "}" : ";page:" + name + "}");
    }
    look.classes += (look.classes.empty() ? "" : " ") + name;
}

bool HtmlStyles::addPicture(HtmlLook& look, std::span<const BYTE> packedBitmap) {
    const auto known = std::ranges::find_if(pictures_, [&](const Picture& picture) {
        return std::ranges::equal(picture.packedBitmap, packedBitmap);
    });
    if (known != pictures_.end()) {
        pictures_.splice(pictures_.begin(), pictures_, known);
        std::string rules;
        if (known->className.empty())
            rules = "background:url(data:image/png;base64," + base64(pngOf(packedBitmap)) + ") 0 0/100% 100%";
        addClass(look, known->className, rules);
        return true;
    }
    pictureBytes_ += packedBitmap.size();
    pictures_.push_front({{packedBitmap.begin(), packedBitmap.end()}, {}});
    while (pictures_.size() > maxPictures || (pictureBytes_ > maxPictureBytes && pictures_.size() > 1)) {
        pictureBytes_ -= pictures_.back().packedBitmap.size();
        pictures_.pop_back();
    }
    return false;
}

}  // namespace varnock::kit
