// Twips on the screen.
#pragma once

#include "platform/drawing/device_context.h"

namespace varnock {

// The context then takes twips, and draws them at `percent` of their size.
void setTwipsMapMode(DeviceContext& context, LONG percent);
// Measures on the screen in twips.
DeviceContextPtr createDisplayInfoContext();
// Never below 0.
POINT screenPixelsToTwips(POINT pixels);
// The height in twips of a number of screen pixels: thin lines and hairline offsets use it.
LONG pixelsToTwipsHeight(WORD pixels);

struct ScreenFont {
    DeviceFontPtr font;
    TextMetrics metrics;
};
// The font of dialogs and lists.
ScreenFont getScreenGuiFont();

}  // namespace varnock
