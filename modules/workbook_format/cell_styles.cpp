#include "workbook_format/cell_styles.h"

#include <algorithm>
#include <limits>

#include "platform/drawing/pens.h"
#include "workbook_format/biff_record.h"

namespace varnock::kit {

namespace {

constexpr WORD firstOwnColour = 8;
constexpr std::size_t paletteSize = 56;
constexpr WORD automaticColour = 0x7FFF;
// Every workbook begins with four usual fonts, and no font has the number 4.
constexpr WORD defaultFontCount = 4;
constexpr WORD firstOwnFont = 5;
constexpr WORD firstOwnNumberFormat = 164;
// Before the workbook's own looks come fifteen styles and the usual look of cells.
constexpr WORD defaultCellStyle = 15;

int distanceOf(COLORREF a, COLORREF b) {
    return std::abs(redOf(a) - redOf(b)) + std::abs(greenOf(a) - greenOf(b)) +
           std::abs(blueOf(a) - blueOf(b));
}

// The colours that the workbook can have. If there are too many, keeps those that differ most from one
// another, and replaces each other colour by the nearest of them.
class Palette {
public:
    explicit Palette(const std::vector<COLORREF>& wanted) : places_(wanted.size()) {
        std::vector<int> distances(wanted.size(), std::numeric_limits<int>::max());
        for (std::size_t next = 0; next < wanted.size() && colours_.size() < paletteSize;) {
            for (std::size_t i = 0; i < wanted.size(); ++i) {
                const int distance = distanceOf(wanted[i], wanted[next]);
                if (distance >= distances[i]) continue;
                distances[i] = distance;
                places_[i] = static_cast<WORD>(firstOwnColour + colours_.size());
            }
            colours_.push_back(wanted[next]);
            const auto farthest = std::ranges::max_element(distances);
            if (*farthest == 0) break;
            next = static_cast<std::size_t>(farthest - distances.begin());
        }
    }

    WORD placeOf(WORD number) const {
        return number < firstOwnColour || number == automaticColour ? number
                                                                    : places_[number - firstOwnColour];
    }
    void append(std::string& bytes) const {
        BiffRecord record(bytes, biff::palette);
        record.word(paletteSize);
        for (std::size_t i = 0; i < paletteSize; ++i) record.dword(i < colours_.size() ? colours_[i] : 0);
    }

private:
    std::vector<COLORREF> colours_;
    std::vector<WORD> places_;
};

}  // namespace

WORD cellLines::of(const ExportBorderRecord& border) {
    // The codes of no line, and of a single, double, dashed and dotted line.
    constexpr WORD codes[] = {0, 1, 6, 3, 4};
    WORD lines = 0;
    for (const std::uint16_t side : {border.bottom, border.top, border.right, border.left})
        lines = static_cast<WORD>(lines << 4 | codes[side < std::size(codes) ? side : 0]);
    return lines;
}

WORD CellStyles::colourNumberOf(COLORREF colour) {
    // After so many shades, similar colours count as one, because there is room for few fonts and styles.
    constexpr std::size_t maxShades = 300, maxColours = maxShades + 16 * 16 * 16;
    colour &= 0xFFFFFF;
    std::optional<WORD> number = colours_.numberOf(colour, maxShades);
    if (!number) number = colours_.numberOf((colour & 0xF0F0F0) | 0x080808, maxColours);
    return firstOwnColour + number.value_or(0);
}

WORD CellStyles::fontNumberOf(const ExportFontRecord& record) {
    const std::pair key(record.fontHandle, record.colour);
    const auto known = fontNumbers_.find(key);
    return known != fontNumbers_.end() ? known->second : fontNumbers_[key] = addFont(record);
}

WORD CellStyles::addFont(const ExportFontRecord& record) {
    const ExportLogicalFont& font = record.font;
    const Font own{*font.faceName ? font.faceName : u"Arial",
                   static_cast<WORD>(std::clamp(record.sizeInTwips, 20, 8180)),
                   static_cast<WORD>(font.weight ? std::clamp(font.weight, 100, 1000) : 400),
                   colourNumberOf(record.colour),
                   font.italic != 0,
                   font.underline != 0,
                   font.strikeOut != 0};
    const std::optional<WORD> number = fonts_.numberOf(own, 500);
    return number ? firstOwnFont + *number : 0;
}

WORD CellStyles::numberOf(const CellLook& look) {
    const std::optional<WORD> format =
        look.numberFormat.empty() ? std::nullopt : numberFormats_.numberOf(look.numberFormat, 200);
    // Justifies only text that wraps, because spreadsheets wrap justified text even if the row has no room
    // for it.
    constexpr WORD justified = 5;
    const WORD alignment = look.alignment <= exportAlignRight ? look.alignment
                           : look.wraps                       ? justified
                                                              : WORD{exportAlignLeft};
    const Style style{look.font ? fontNumberOf(*look.font) : WORD{0},
                      static_cast<WORD>(format ? firstOwnNumberFormat + *format : 0),
                      alignment,
                      look.background ? colourNumberOf(*look.background) : WORD{0},
                      look.wraps,
                      look.rightToLeft,
                      look.lines,
                      look.lines ? colourNumberOf(look.lineColour) : WORD{0}};
    // After 3000 styles, adds only styles that have nothing but a number format, because a date would show as
    // a number without its format.
    std::optional<WORD> number = styles_.numberOf(style, std::max<std::size_t>(styles_.values.size(), 3000));
    if (!number) number = styles_.numberOf(Style{0, style.numberFormat, 0, 0, false, false}, 4000);
    return number ? defaultCellStyle + 1 + *number : defaultCellStyle;
}

void CellStyles::appendRecords(std::string& bytes) const {
    const Palette palette(colours_.values);
    const auto addFont = [&](const Font& font) {
        BiffRecord(bytes, biff::font)
            .word(font.height)
            .word(font.italic << 1 | font.strikeOut << 3)
            .word(palette.placeOf(font.colour))
            .word(font.weight)
            .word(0)
            .byte(font.underline)
            .byte(0)
            .byte(1)
            .byte(0)
            .byte(font.face.size())
            .characters(font.face);
    };
    for (WORD i = 0; i < defaultFontCount; ++i)
        addFont({u"Arial", 200, 400, automaticColour, false, false, false});
    std::ranges::for_each(fonts_.values, addFont);

    WORD number = firstOwnNumberFormat;
    for (const std::u16string& format : numberFormats_.values)
        BiffRecord(bytes, biff::numberFormat).word(number++).word(format.size()).characters(format);

    const auto addStyle = [&](const Style& style, bool isOfCells) {
        constexpr WORD locked = 0x0001, isStyle = 0xFFF4, allAttributes = 0xFC;
        // Without this, a number that is wider than its column shows as "###".
        constexpr BYTE shrinkToFit = 0x10;
        constexpr BYTE readFromRight = 0x80;
        constexpr DWORD solidFill = 1 << 26;
        constexpr WORD windowText = 0x40, windowBackground = 0x41;
        const DWORD lineColour = palette.placeOf(style.lineColour);
        BiffRecord(bytes, biff::cellFormat)
            .word(style.font)
            .word(style.numberFormat)
            .word(isOfCells ? locked : locked | isStyle)
            .byte(style.alignment | style.wraps << 3)
            .byte(0)
            .byte((style.numberFormat ? shrinkToFit : 0) | (style.rightToLeft ? readFromRight : 0))
            .byte(isOfCells ? allAttributes : 0)
            .dword(style.lines | lineColour << 16 | lineColour << 23)
            .dword(lineColour | lineColour << 7 | (style.background ? solidFill : 0))
            .word((style.background ? palette.placeOf(style.background) : windowText) | windowBackground
                                                                                            << 7);
    };
    for (WORD i = 0; i <= defaultCellStyle; ++i) addStyle({}, i == defaultCellStyle);
    for (const Style& style : styles_.values) addStyle(style, true);
    BiffRecord(bytes, biff::style).word(0x8000).byte(0).byte(0xFF);

    palette.append(bytes);
}

}  // namespace varnock::kit
