#include "platform/printing/device_settings.h"

#include <iterator>
#include <utility>

namespace varnock {

namespace {

constexpr LONG twipsPerInch = 1440;

constexpr SIZE inches(double width, double height) {
    return {static_cast<LONG>(width * twipsPerInch + 0.5), static_cast<LONG>(height * twipsPerInch + 0.5)};
}
constexpr SIZE millimetres(LONG width, LONG height) {
    return {width * 567 / 10, height * 567 / 10};
}

// Paper sizes in the order of their codes, from 0 on. Letter extra and legal extra differ from the real
// papers, but reports are laid out with these sizes.
constexpr SIZE papers[] = {
    inches(8.5, 11),        // none given
    inches(8.5, 11),        // letter
    inches(8.5, 11),        // letter small
    inches(11, 17),         // tabloid
    inches(17, 11),         // ledger
    inches(8.5, 14),        // legal
    inches(5.5, 8.5),       // statement
    inches(7.25, 10.5),     // executive
    millimetres(297, 420),  // A3
    millimetres(210, 297),  // A4
    millimetres(210, 297),  // A4 small
    millimetres(148, 210),  // A5
    millimetres(250, 354),  // B4
    millimetres(182, 257),  // B5
    inches(8.5, 13),        // folio
    millimetres(215, 275),  // quarto
    inches(10, 14),         // 10 x 14
    inches(11, 17),         // 11 x 17
    inches(8.5, 11),        // note
    inches(3.875, 8.875),   // envelope 9
    inches(4.125, 9.5),     // envelope 10
    inches(4.5, 10.375),    // envelope 11
    inches(4.75, 11),       // envelope 12
    inches(5, 11.5),        // envelope 14
    inches(17, 22),         // C sheet
    inches(22, 34),         // D sheet
    inches(34, 44),         // E sheet
    millimetres(110, 220),  // envelope DL
    millimetres(162, 229),  // envelope C5
    millimetres(324, 458),  // envelope C3
    millimetres(229, 324),  // envelope C4
    millimetres(114, 162),  // envelope C6
    millimetres(114, 229),  // envelope C65
    millimetres(250, 353),  // envelope B4
    millimetres(176, 250),  // envelope B5
    millimetres(176, 125),  // envelope B6
    millimetres(110, 230),  // Italian envelope
    inches(3.875, 7.5),     // monarch envelope
    inches(3.625, 6.5),     // envelope 6 3/4
    inches(14.875, 11),     // fanfold
    inches(8.5, 12),        // German fanfold
    inches(8.5, 13),        // German legal fanfold
    millimetres(250, 353),  // ISO B4
    millimetres(100, 148),  // Japanese postcard
    inches(9, 11),          // 9 x 11
    inches(10, 11),         // 10 x 11
    inches(15, 11),         // 15 x 11
    millimetres(220, 220),  // invitation
    inches(8.5, 11),        // reserved
    inches(8.5, 11),        // reserved
    {13680, 21600},         // letter extra
    {12240, 18720},         // legal extra
    {16833, 25920},         // tabloid extra
    {13348, 18273},         // A4 extra
    inches(8.5, 11),        // letter transverse
    millimetres(210, 297),  // A4 transverse
    inches(9.5, 12),        // letter extra transverse
    millimetres(227, 356),  // super A
    millimetres(305, 487),  // super B
    {12240, 18273},         // letter plus
    millimetres(210, 330),  // A4 plus
    millimetres(148, 210),  // A5 transverse
    millimetres(182, 257),  // B5 transverse
    millimetres(322, 445),  // A3 extra
    millimetres(174, 235),  // A5 extra
    millimetres(201, 276),  // B5 extra
    millimetres(420, 594),  // A2
    millimetres(297, 420),  // A3 transverse
    millimetres(322, 445),  // A3 extra transverse
};
static_assert(std::size(papers) == 69);

}  // namespace

SIZE paperSizeInTwips(int paperCode) {
    return paperCode < 0 || paperCode >= static_cast<int>(std::size(papers)) ? SIZE() : papers[paperCode];
}

SIZE paperSizeInTwips(const DEVMODEW* settings, SIZE defaultSize) {
    SIZE size = defaultSize.cx > 0 && defaultSize.cy > 0 ? defaultSize : paperSizeInTwips(0);
    if (!settings) return size;
    const auto has = [&](DWORD field) { return (settings->dmFields & field) != 0; };
    if (has(pageField::paperSize)) {
        const SIZE known = paperSizeInTwips(settings->dmPaperSize);
        if (known.cx) size = known;
    }
    if (has(pageField::paperWidth) && settings->dmPaperWidth > 0)
        size.cx = settings->dmPaperWidth * 567 / 100;
    if (has(pageField::paperLength) && settings->dmPaperLength > 0)
        size.cy = settings->dmPaperLength * 567 / 100;
    if (has(pageField::orientation) && settings->dmOrientation == DEVMODEW::landscape)
        std::swap(size.cx, size.cy);
    return size;
}

}  // namespace varnock
