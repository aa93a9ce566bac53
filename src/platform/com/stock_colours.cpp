#include <iterator>

#include "platform/com/stock_objects.h"

namespace varnock {

HRESULT translateOleColor(COLORREF colour, COLORREF& rgb) noexcept {
    // These colours are the same on every machine, so that a report looks the same wherever it is created.
    // Blue is the high byte.
    static constexpr COLORREF desktop[] = {
        0xC8C8C8, 0x000000, 0xD1B499, 0xDBCDBF, 0xF0F0F0,  // scroll bar, desktop, two captions, menu
        0xFFFFFF, 0x646464, 0x000000, 0x000000, 0x000000,  // window, frame; texts: menu, window, caption
        0xB4B4B4, 0xFCF7F4, 0xABABAB, 0xD77800, 0xFFFFFF,  // two borders, workspace, highlight, its text
        0xF0F0F0, 0xA0A0A0, 0x6D6D6D, 0x000000, 0x000000,  // button, shadow; texts: disabled, button, caption
        0xFFFFFF, 0x696969, 0xE3E3E3, 0x000000, 0xE1FFFF,  // edges of buttons, tool tips
        0x000000, 0xCC6600, 0xEAD1B9, 0xF2E4D7, 0xD77800,  // unused, link, caption gradients, menu highlight
        0xF0F0F0};                                         // menu bar
    constexpr COLORREF desktopMark = 0x80000000;
    if (colour <= 0xFFFFFF) {
        rgb = colour;
    } else if (colour >= desktopMark && colour - desktopMark < std::size(desktop)) {
        rgb = desktop[colour - desktopMark];
    } else {
        return E_INVALIDARG;
    }
    return S_OK;
}

}  // namespace varnock
