#include "automation/formats/options.h"

#include "automation/frame/explained_refusal.h"
#include "platform/com/stock_objects.h"

namespace varnock {

COLORREF rgbOf(COLORREF hostsColour) {
    COLORREF rgb = 0;
    require(succeeded(translateOleColor(hostsColour, rgb)), E_INVALIDARG, u"Colours are 0xBBGGRR.");
    return rgb;
}

}  // namespace varnock
