// The colours that HTML knows by name.
#include <algorithm>

#include "model/text/html_styles.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

// One row of the table below. The search goes through the rows one by one, so their order has no
// meaning, and two names may share a value, as Aqua and Cyan do.
struct NamedColour {
    TextView name;
    DWORD value;  // 0xRRGGBB
};

// clang-format off
constexpr NamedColour colours[] = {
    {u"AliceBlue", 0xF0F8FF}, {u"AntiqueWhite", 0xFAEBD7}, {u"Aqua", 0x00FFFF}, {u"Aquamarine", 0x7FFFD4},
    {u"Azure", 0xF0FFFF}, {u"Beige", 0xF5F5DC}, {u"Bisque", 0xFFE4C4}, {u"Black", 0x000000},
    {u"BlanchedAlmond", 0xFFEBCD}, {u"Blue", 0x0000FF}, {u"BlueViolet", 0x8A2BE2}, {u"Brown", 0xA52A2A},
    {u"BurlyWood", 0xDEB887}, {u"CadetBlue", 0x5F9EA0}, {u"Chartreuse", 0x7FFF00}, {u"Chocolate", 0xD2691E},
    {u"Coral", 0xFF7F50}, {u"CornflowerBlue", 0x6495ED}, {u"Cornsilk", 0xFFF8DC}, {u"Crimson", 0xDC143C},
    {u"Cyan", 0x00FFFF}, {u"DarkBlue", 0x00008B}, {u"DarkCyan", 0x008B8B}, {u"DarkGoldenRod", 0xB8860B},
    {u"DarkGray", 0xA9A9A9}, {u"DarkGreen", 0x006400}, {u"DarkKhaki", 0xBDB76B}, {u"DarkMagenta", 0x8B008B},
    {u"DarkOliveGreen", 0x556B2F}, {u"DarkOrange", 0xFF8C00}, {u"DarkOrchid", 0x9932CC},
    {u"DarkRed", 0x8B0000}, {u"DarkSalmon", 0xE9967A}, {u"DarkSeaGreen", 0x8FBC8F},
    {u"DarkSlateBlue", 0x483D8B}, {u"DarkSlateGray", 0x2F4F4F}, {u"DarkTurquoise", 0x00CED1},
    {u"DarkViolet", 0x9400D3}, {u"DeepPink", 0xFF1493}, {u"DeepSkyBlue", 0x00BFFF}, {u"DimGray", 0x696969},
    {u"DodgerBlue", 0x1E90FF}, {u"FireBrick", 0xB22222}, {u"FloralWhite", 0xFFFAF0},
    {u"ForestGreen", 0x228B22}, {u"Fuchsia", 0xFF00FF}, {u"Gainsboro", 0xDCDCDC}, {u"GhostWhite", 0xF8F8FF},
    {u"Gold", 0xFFD700}, {u"GoldenRod", 0xDAA520}, {u"Gray", 0x808080}, {u"Green", 0x008000},
    {u"GreenYellow", 0xADFF2F}, {u"HoneyDew", 0xF0FFF0}, {u"HotPink", 0xFF69B4}, {u"IndianRed", 0xCD5C5C},
    {u"Indigo", 0x4B0082}, {u"Ivory", 0xFFFFF0}, {u"Khaki", 0xF0E68C}, {u"Lavender", 0xE6E6FA},
    {u"LavenderBlush", 0xFFF0F5}, {u"LawnGreen", 0x7CFC00}, {u"LemonChiffon", 0xFFFACD},
    {u"LightBlue", 0xADD8E6}, {u"LightCoral", 0xF08080}, {u"LightCyan", 0xE0FFFF},
    {u"LightGoldenRodYellow", 0xFAFAD2}, {u"LightGreen", 0x90EE90}, {u"LightGrey", 0xD3D3D3},
    {u"LightPink", 0xFFB6C1}, {u"LightSalmon", 0xFFA07A}, {u"LightSeaGreen", 0x20B2AA},
    {u"LightSkyBlue", 0x87CEFA}, {u"LightSlateBlue", 0x8470FF}, {u"LightSlateGray", 0x778899},
    {u"LightSteelBlue", 0xB0C4DE}, {u"LightYellow", 0xFFFFE0}, {u"Lime", 0x00FF00}, {u"LimeGreen", 0x32CD32},
    {u"Linen", 0xFAF0E6}, {u"Magenta", 0xFF00FF}, {u"Maroon", 0x800000}, {u"MediumAquaMarine", 0x66CDAA},
    {u"MediumBlue", 0x0000CD}, {u"MediumOrchid", 0xBA55D3}, {u"MediumPurple", 0x9370D8},
    {u"MediumSeaGreen", 0x3CB371}, {u"MediumSlateBlue", 0x7B68EE}, {u"MediumSpringGreen", 0x00FA9A},
    {u"MediumTurquoise", 0x48D1CC}, {u"MediumVioletRed", 0xC71585}, {u"MidnightBlue", 0x191970},
    {u"MintCream", 0xF5FFFA}, {u"MistyRose", 0xFFE4E1}, {u"Moccasin", 0xFFE4B5}, {u"NavajoWhite", 0xFFDEAD},
    {u"Navy", 0x000080}, {u"OldLace", 0xFDF5E6}, {u"Olive", 0x808000}, {u"OliveDrab", 0x6B8E23},
    {u"Orange", 0xFFA500}, {u"OrangeRed", 0xFF4500}, {u"Orchid", 0xDA70D6}, {u"PaleGoldenRod", 0xEEE8AA},
    {u"PaleGreen", 0x98FB98}, {u"PaleTurquoise", 0xAFEEEE}, {u"PaleVioletRed", 0xD87093},
    {u"PapayaWhip", 0xFFEFD5}, {u"PeachPuff", 0xFFDAB9}, {u"Peru", 0xCD853F}, {u"Pink", 0xFFC0CB},
    {u"Plum", 0xDDA0DD}, {u"PowderBlue", 0xB0E0E6}, {u"Purple", 0x800080}, {u"Red", 0xFF0000},
    {u"RosyBrown", 0xBC8F8F}, {u"RoyalBlue", 0x4169E1}, {u"SaddleBrown", 0x8B4513}, {u"Salmon", 0xFA8072},
    {u"SandyBrown", 0xF4A460}, {u"SeaGreen", 0x2E8B57}, {u"SeaShell", 0xFFF5EE}, {u"Sienna", 0xA0522D},
    {u"Silver", 0xC0C0C0}, {u"SkyBlue", 0x87CEEB}, {u"SlateBlue", 0x6A5ACD}, {u"SlateGray", 0x708090},
    {u"Snow", 0xFFFAFA}, {u"SpringGreen", 0x00FF7F}, {u"SteelBlue", 0x4682B4}, {u"Tan", 0xD2B48C},
    {u"Teal", 0x008080}, {u"Thistle", 0xD8BFD8}, {u"Tomato", 0xFF6347}, {u"Turquoise", 0x40E0D0},
    {u"Violet", 0xEE82EE}, {u"VioletRed", 0xD02090}, {u"Wheat", 0xF5DEB3}, {u"White", 0xFFFFFF},
    {u"WhiteSmoke", 0xF5F5F5}, {u"Yellow", 0xFFFF00}, {u"YellowGreen", 0x9ACD32}};
// clang-format on

constexpr char16_t smallLetter(char16_t c) {
    // Setting bit 0x20 turns `A` (0x41) into `a` (0x61) and leaves small letters as they are. The
    // test for a letter has to come first, because the same bit would turn `@` (0x40) into a
    // backquote (0x60) and make different words equal. Letters outside ASCII are compared as they
    // stand.
    return isAsciiLetter(c) ? static_cast<char16_t>(c | 0x20) : c;
}

}  // namespace

// Compares without regard to the case of ASCII letters, by passing both sides through
// `smallLetter`. Texts of different length are never the same, so a prefix doesn't match. Two
// empty texts are the same, which `applyFontSize` needs to recognise a number without a unit.
bool isSameHtmlWord(TextView a, TextView b) noexcept {
    return std::ranges::equal(a, b, {}, smallLetter, smallLetter);
}

// Takes the name in any case but without blanks around it, since the whole text is compared. An
// unknown or empty name gives no value, so that the caller can tell it from black, whose value is
// 0.
std::optional<COLORREF> findHtmlColour(TextView name) {
    const auto* found = std::ranges::find_if(
        colours, [&](const NamedColour& colour) { return isSameHtmlWord(colour.name, name); });
    if (found == std::end(colours)) return std::nullopt;
    const DWORD value = found->value;
    // Swaps red and blue, because a COLORREF holds red in its lowest byte while the table holds it
    // in the highest. Orange, 0xFFA500, becomes 0x00A5FF: 0xFF moves down, 0xA500 stays and the
    // blue 0x00 moves up. The shift binds tighter than `&`, so the first term shifts before it
    // masks, and the last one needs its parentheses to mask first.
    return (value >> 16 & 0xFF) | (value & 0xFF00) | (value & 0xFF) << 16;
}

}  // namespace varnock
