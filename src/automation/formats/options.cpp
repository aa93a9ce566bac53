#include "automation/formats/options.h"

#include "platform/com/stock_objects.h"

namespace varnock {

COLORREF rgbOf(COLORREF hostsColour) {
    COLORREF rgb = 0;
    check(translateOleColor(hostsColour, rgb));
    return rgb;
}

}  // namespace varnock
