#include "workbook_format/cell_styles.h"

#include <algorithm>

#include "platform/drawing/pens.h"
#include "workbook_format/biff_record.h"

namespace varnock::kit {

namespace {

constexpr WORD firstOwnColour = 8;
constexpr std::size_t paletteSize = 56;
constexpr WORD automaticColour = 0x7FFF;
// Every workbook begins with four usual fonts, and no font has the number 4.
constexpr WORD usualFontCount = 4;
constexpr WORD firstOwnFont = 5;
constexpr WORD firstOwnNumberFormat = 164;
// Before the workbook's own looks come fifteen styles and the usual look of cells.
constexpr WORD usualCellStyle = 15;

}  // namespace

WORD cellLines::of(const ExportBorderRecord& border) {
    // For no line, a single, double, dashed and dotted one.
    constexpr WORD codes[] = {0, 1, 6, 3, 4};
    WORD lines = 0;
    for (const std::uint16_t side : {border.bottom, border.top, border.right, border.left})
        lines = static_cast<WORD>(lines << 4 | codes[side < std::size(codes) ? side : 0]);
    return lines;
}

WORD CellStyles::colourNumberOf(COLORREF colour) {
    colour &= 0xFFFFFF;
    if (const std::optional<WORD> number = colours_.numberOf(colour, paletteSize))
        return firstOwnColour + *number;
    const auto nearest = std::ranges::min_element(colours_.values, {}, [colour](COLORREF other) {
        return std::abs(redOf(other) - redOf(colour)) + std::abs(greenOf(other) - greenOf(colour)) +
               std::abs(blueOf(other) - blueOf(colour));
    });
    return static_cast<WORD>(firstOwnColour + (nearest - colours_.values.begin()));
}

WORD CellStyles::fontNumberOf(const ExportFontRecord& record) {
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
    const std::optional<WORD> format = look.numberFormat.empty()
                                           ? std::nullopt
                                           : numberFormats_.numberOf(std::u16string(look.numberFormat), 200);
    // Spreadsheets break whatever is justified, also where the row has no room for it.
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
    // The last thousand are kept for bare number formats, without which a date would show as a number.
    std::optional<WORD> number = styles_.numberOf(style, std::max<std::size_t>(styles_.values.size(), 3000));
    if (!number) number = styles_.numberOf({0, style.numberFormat, 0, 0, false, false}, 4000);
    return number ? usualCellStyle + 1 + *number : usualCellStyle;
}

void CellStyles::appendRecords(std::string& bytes) const {
    const auto addFont = [&](const Font& font) {
        BiffRecord(bytes, biff::font)
            .word(font.height)
            .word(font.italic << 1 | font.strikeOut << 3)
            .word(font.colour)
            .word(font.weight)
            .word(0)
            .byte(font.underline)
            .byte(0)
            .byte(1)
            .byte(0)
            .byte(font.face.size())
            .characters(font.face);
    };
    for (WORD i = 0; i < usualFontCount; ++i)
        addFont({u"Arial", 200, 400, automaticColour, false, false, false});
    std::ranges::for_each(fonts_.values, addFont);

    WORD number = firstOwnNumberFormat;
    for (const std::u16string& format : numberFormats_.values)
        BiffRecord(bytes, biff::numberFormat).word(number++).word(format.size()).characters(format);

    const auto addStyle = [&](const Style& style, bool isOfCells) {
        constexpr WORD locked = 0x0001, isStyle = 0xFFF4, allAttributes = 0xFC;
        // Else a number that is wider than its column shows as "###".
        constexpr BYTE shrinkToFit = 0x10;
        constexpr BYTE readFromRight = 0x80;
        constexpr DWORD solidFill = 1 << 26;
        constexpr WORD windowText = 0x40, windowBackground = 0x41;
        BiffRecord(bytes, biff::cellFormat)
            .word(style.font)
            .word(style.numberFormat)
            .word(isOfCells ? locked : locked | isStyle)
            .byte(style.alignment | style.wraps << 3)
            .byte(0)
            .byte((style.numberFormat ? shrinkToFit : 0) | (style.rightToLeft ? readFromRight : 0))
            .byte(isOfCells ? allAttributes : 0)
            .dword(style.lines | style.lineColour << 16 | style.lineColour << 23)
            .dword(style.lineColour | style.lineColour << 7 | (style.background ? solidFill : 0))
            .word((style.background ? style.background : windowText) | windowBackground << 7);
    };
    for (WORD i = 0; i <= usualCellStyle; ++i) addStyle({}, i == usualCellStyle);
    for (const Style& style : styles_.values) addStyle(style, true);
    BiffRecord(bytes, biff::style).word(0x8000).byte(0).byte(0xFF);

    BiffRecord palette(bytes, biff::palette);
    palette.word(paletteSize);
    for (std::size_t i = 0; i < paletteSize; ++i)
        palette.dword(i < colours_.values.size() ? colours_.values[i] : 0);
}

}  // namespace varnock::kit
