/*
 * Applies one HTML element to an `HtmlStyle`. The element's name comes first and then its
 * attributes in their order, so that an attribute overrides what the name implies and a later one
 * overrides an earlier one. A `style` attribute is split into declarations, which go to the same
 * functions as the older attributes where both exist, as for colour, face and alignment. The style
 * is changed in place, and restoring it after the element is up to the caller.
 */
#include "model/text/html_styles.h"

#include <algorithm>
#include <ranges>

#include "foundation/text/number_text.h"
#include "platform/markup/html_document.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

// Font sizes are held in twips, twentieths of a point. The limits below therefore are 1 point and
// 1638 points.
constexpr LONG twipsPerPoint = 20;
constexpr LONG minFontSize = 20;
constexpr LONG maxFontSize = 32760;
constexpr DWORD bold = 700;

// Takes 64 bits with a sign, because the size itself is unsigned. Taking 20 points from 200 twips
// gives -200, which ends up as the minimum of 20 instead of wrapping round to a huge size.
void setSize(FontDescription& font, std::int64_t twips) {
    font.size = static_cast<DWORD>(std::clamp<std::int64_t>(twips, minFontSize, maxFontSize));
}

void setEffect(FontDescription& font, DWORD effect, bool on) {
    font.effects = on ? font.effects | effect : font.effects & ~effect;
}

// Converts an HTML font size from 1 to 7 to twips. Size 3 is `base`, the size of ordinary text.
LONG htmlSize(LONG number, LONG base) {
    // The added constants round to the nearest twip. With a base of 200, sizes 1 to 7 give 125,
    // 167, 200, 225, 300, 400 and 600. Any other number gives the base.
    switch (number) {
        case 1:
            return (base * 5 + 4) / 8;
        case 2:
            return (base * 5 + 3) / 6;
        case 4:
            return (base * 9 + 4) / 8;
        case 5:
            return (base * 3 + 1) / 2;
        case 6:
            return base * 2;
        case 7:
            return base * 3;
        default:
            return base;
    }
}

// Formats a heading of level 1 to 6.
void applyHeading(FontDescription& font, LONG level, LONG base) {
    font.weight = bold;
    // Level 1 becomes size 6, twice the base, level 4 is as large as ordinary text, and level 6
    // becomes size 1.
    setSize(font, htmlSize(7 - level, base));
}

void applyElement(HtmlStyle& style, TextView name, LONG baseSize) {
    constexpr LONG step = 2 * twipsPerPoint;
    constexpr DWORD minShrinkableSize = 7 * twipsPerPoint;
    FontDescription& font = style.font;
    // The length is tested before the characters are read, and the range of digits keeps `hr` out.
    if (name.size() == 2 && name[0] == u'h' && name[1] >= u'1' && name[1] <= u'6') {
        applyHeading(font, name[1] - u'0', baseSize);
    } else if (name == u"center") {
        style.alignment = QVAlignment::centred;
    } else if (name == u"big") {
        setSize(font, std::int64_t{font.size} + step);
    } else if (name == u"small") {
        // Tests the size before the step: 160 twips become 120, but 140 stay as they are.
        if (font.size > minShrinkableSize) setSize(font, std::int64_t{font.size} - step);
    } else if (name == u"b" || name == u"strong") {
        font.weight = bold;
    } else if (name == u"i" || name == u"em") {
        setEffect(font, fontGroup::italic, true);
    } else if (name == u"u") {
        setEffect(font, fontGroup::underline, true);
    } else if (name == u"s" || name == u"strike" || name == u"del") {
        setEffect(font, fontGroup::strikeout, true);
    } else if (name == u"sup" || name == u"sub") {
        style.height = name == u"sup" ? TextHeight::raised : TextHeight::lowered;
    }
}

// --- Values of attributes and of inline styles

void applyAlignment(HtmlStyle& style, TextView value) {
    // Any value that isn't one of the three words, `left` included, aligns to the left.
    style.alignment = isSameHtmlWord(value, u"center")    ? QVAlignment::centred
                      : isSameHtmlWord(value, u"right")   ? QVAlignment::right
                      : isSameHtmlWord(value, u"justify") ? QVAlignment::justified
                                                          : QVAlignment::left;
}

void applySize(HtmlStyle& style, TextView value, LONG baseSize) {
    // A sign makes the number a change in points from the current size: `+2` turns 200 twips into
    // 240. Without a sign it is a size from 1 to 7, and other numbers change nothing.
    const bool isRelative = value.starts_with(u'+') || value.starts_with(u'-');
    if (isRelative) {
        const std::int64_t points = parseInteger(value.substr(1));
        const std::int64_t change = points * twipsPerPoint;
        setSize(style.font, std::int64_t{style.font.size} + (value.starts_with(u'-') ? -change : change));
    } else if (const LONG number = parseInteger(value); number >= 1 && number <= 7) {
        setSize(style.font, htmlSize(number, baseSize));
    }
}

// Parses the rest of a colour such as "rgb(230, 0, 0)", after the opening parenthesis.
COLORREF colourOfParts(TextView parts) {
    COLORREF colour = 0;
    int shift = 0;
    // The first part goes into the lowest byte, where a COLORREF holds red, so "230, 0, 0)" gives
    // 0x0000E6. A fourth part, such as opacity, is ignored, a missing one counts as 0, and each is
    // limited to 0 to 255.
    for (const auto part : std::views::split(parts, u',') | std::views::take(3)) {
        const LONG number = parseInteger(TextView(part.begin(), part.end()));
        colour |= static_cast<COLORREF>(std::clamp<LONG>(number, 0, 255)) << shift;
        shift += 8;
    }
    return colour;
}

void applyColour(HtmlStyle& style, TextView value) {
    constexpr std::size_t lengthOfRgb = 4;
    if (isSameHtmlWord(value.substr(0, lengthOfRgb), u"rgb(")) {
        style.colour = colourOfParts(value.substr(lengthOfRgb));
        return;
    }
    if (!value.starts_with(u'#')) {
        // An unknown name keeps the current colour.
        style.colour = findHtmlColour(value).value_or(style.colour);
        return;
    }
    // In a colour of three digits, each digit stands for two equal ones.
    const auto end = std::ranges::find_if(value.begin() + 1, value.end(),
                                          [](char16_t digit) { return hexDigitValue(digit) < 0; });
    const TextView digits(value.begin() + 1, end);
    DWORD number = 0;
    for (const char16_t digit : digits) {
        const auto half = static_cast<DWORD>(hexDigitValue(digit));
        // Multiplying by 0x11 doubles a digit, 8 to 0x88, so `#F80` gives 0xFF8800, the same as
        // `#FF8800`.
        number = digits.size() == 3 ? number << 8 | half * 0x11 : number << 4 | half;
    }
    // Swaps red and blue for the COLORREF, as `findHtmlColour` does: 0xFF8800 becomes 0x0088FF.
    style.colour = (number >> 16 & 0xFF) | (number & 0xFF00) | (number & 0xFF) << 16;
}

void applyFace(HtmlStyle& style, TextView value) {
    // Only the first name of a list is used. Without a comma, `find` gives `npos` and the whole
    // value stays.
    value = value.substr(0, value.find(u','));
    if (value.starts_with(u'"')) {
        value.remove_prefix(1);
        // The value may have been a single quotation mark, and removing a character from an empty
        // view is undefined.
        if (!value.empty()) value.remove_suffix(1);
    }
    if (value.empty()) return;
    style.font.faceName = value;
    // The old pitch and family described the previous face.
    style.font.pitchAndFamily = 0;
}

// Applies a font size. Treats pixels and numbers without a unit as points.
void applyFontSize(HtmlStyle& style, TextView value, LONG baseSize) {
    std::size_t length = 0;
    while (length < value.size() && (isAsciiDigit(value[length]) || value[length] == u'.')) ++length;
    bool isValid = false;
    const double number = parseNumberWithDot(value.substr(0, length), isValid);
    // Each unit with its length in twips. `em` and `%` refer to the current size, `rem` to the
    // base: at 200 twips, both `1.5em` and `150%` give 300.
    const std::pair<TextView, double> units[] = {
        {u"", twipsPerPoint},     {u"pt", twipsPerPoint},          {u"px", twipsPerPoint},
        {u"em", style.font.size}, {u"%", style.font.size / 100.0}, {u"rem", baseSize}};
    for (const auto& [unit, twips] : units) {
        // An unknown unit matches nothing and leaves the size alone. The limit is applied before
        // the cast, because converting a double that is too large for the integer is undefined.
        // `setSize` then does the exact clamping.
        if (isValid && isSameHtmlWord(trimmed(value.substr(length)), unit))
            return setSize(style.font, static_cast<std::int64_t>(
                                           std::min<double>(number * twips, maxFontSize * twipsPerPoint)));
    }
}

void applyFontStyle(HtmlStyle& style, TextView value) {
    const bool isItalic = isSameHtmlWord(value, u"italic") || isSameHtmlWord(value, u"oblique");
    if (isItalic || isSameHtmlWord(value, u"normal")) setEffect(style.font, fontGroup::italic, isItalic);
}

void applyFontWeight(HtmlStyle& style, TextView value) {
    // `bolder` and `lighter` are fixed weights here and don't depend on the current one.
    constexpr std::pair<TextView, DWORD> words[] = {
        {u"normal", 400}, {u"bold", bold}, {u"bolder", 900}, {u"lighter", 200}};
    for (const auto& [word, weight] : words) {
        if (isSameHtmlWord(value, word)) style.font.weight = weight;
    }
    const LONG weight = parseInteger(value);
    if (weight >= 100 && weight <= 900) style.font.weight = static_cast<DWORD>(weight);
}

void applyDecoration(HtmlStyle& style, TextView value) {
    if (isSameHtmlWord(value, u"underline")) setEffect(style.font, fontGroup::underline, true);
    if (isSameHtmlWord(value, u"line-through")) setEffect(style.font, fontGroup::strikeout, true);
}

// Applies the value of a `style` attribute, such as "color: red; font-weight: bold".
void applyDeclarations(HtmlStyle& style, TextView text, LONG baseSize) {
    using Apply = void (*)(HtmlStyle&, TextView);
    // `font-size` isn't in the table because its function also needs the base size.
    constexpr std::pair<TextView, Apply> properties[] = {
        {u"color", applyColour},         {u"font-family", applyFace},
        {u"font-style", applyFontStyle}, {u"font-weight", applyFontWeight},
        {u"text-align", applyAlignment}, {u"text-decoration", applyDecoration}};
    while (!text.empty()) {
        // `find` gives `npos` for the last declaration, and the minimum turns that into the rest
        // of the text.
        const std::size_t length = std::min(text.find(u';'), text.size());
        const TextView declaration = text.substr(0, length);
        // Takes the semicolon away too. The text gets shorter in each round, so the loop ends.
        text.remove_prefix(std::min(length + 1, text.size()));
        const std::size_t colon = std::min(declaration.find(u':'), declaration.size());
        const TextView name = trimmed(declaration.substr(0, colon));
        // Without a colon, `colon + 1` would lie past the end, where `substr` throws. The minimum
        // gives an empty value instead.
        const TextView value = trimmed(declaration.substr(std::min(colon + 1, declaration.size())));
        if (name.empty() || value.empty()) return;
        if (isSameHtmlWord(name, u"font-size")) applyFontSize(style, value, baseSize);
        for (const auto& [known, apply] : properties) {
            if (isSameHtmlWord(name, known)) apply(style, value);
        }
    }
}

}  // namespace

void applyHtmlElement(HtmlStyle& style, const HtmlNode& element, LONG baseSize) {
    // Comes before the attributes, so `<h1 style="font-weight: normal">` keeps the size of a
    // heading but loses its bold weight.
    applyElement(style, element.name, baseSize);
    for (const auto& [name, value] : element.attributes) {
        if (isSameHtmlWord(name, u"align")) {
            applyAlignment(style, value);
        } else if (isSameHtmlWord(name, u"dir")) {
            // Any value other than `rtl` sets left to right, even inside an element that runs from
            // right to left.
            style.rightToLeft = isSameHtmlWord(value, u"rtl");
        } else if (isSameHtmlWord(name, u"face")) {
            applyFace(style, value);
        } else if (isSameHtmlWord(name, u"size")) {
            applySize(style, value, baseSize);
        } else if (isSameHtmlWord(name, u"color")) {
            applyColour(style, value);
        } else if (isSameHtmlWord(name, u"style")) {
            applyDeclarations(style, value, baseSize);
        }
    }
}

}  // namespace varnock
