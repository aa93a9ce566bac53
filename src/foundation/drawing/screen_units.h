// Conversion between screen pixels and twips, and the font of dialogs.
#pragma once

#include "platform/drawing/device_context.h"

namespace varnock {

// Sets the context's units to twips, drawn at `percent` of their size.
void setTwipsMapMode(DeviceContext& context, LONG percent);
// Creates a context that measures on the screen in twips.
DeviceContextPtr createDisplayInfoContext();
// Returns 0 for negative coordinates.
POINT screenPixelsToTwips(POINT pixels);
// Returns the height of a number of screen pixels in twips, for thin lines and hairline offsets.
LONG pixelsToTwipsHeight(WORD pixels);

struct ScreenFont {
    DeviceFontPtr font;
    TextMetrics metrics;
};
// The font of dialogs and lists.
ScreenFont getScreenGuiFont();

}  // namespace varnock
