/*
 * Measures in twips by setting up a screen context's mapping and letting the context convert. Each
 * conversion creates a context of its own, which is why small heights are cached.
 */
#include "foundation/drawing/screen_units.h"

#include <algorithm>

#include "foundation/drawing/twips_mapping.h"

namespace varnock {

void setTwipsMapMode(DeviceContext& context, LONG percent) {
    const SIZE dots = context.device().dotsPerInch;
    // The mode comes first, because the system ignores extents in modes of fixed scale.
    context.setMapping(MappingMode::anisotropic);
    context.setWindowExtent({twipsPerInch, twipsPerInch});
    // At 96 dots per inch and 150 percent, 1440 units cover 144 pixels.
    context.setViewportExtent({dots.cx * percent / 100, dots.cy * percent / 100});
}

DeviceContextPtr createDisplayInfoContext() {
    DeviceContextPtr context = createScreenContext();
    setTwipsMapMode(*context, 100);
    return context;
}

POINT screenPixelsToTwips(POINT pixels) {
    const POINT twips = createDisplayInfoContext()->toLogical(pixels);
    return {std::max(twips.x, 0), std::max(twips.y, 0)};
}

LONG pixelsToTwipsHeight(WORD pixels) {
    // Caches the heights of thin lines, which drawing requests again and again.
    static const std::array<LONG, 6> steps = [] {
        std::array<LONG, 6> heights{};
        // Starts at 1, so that 0 pixels stay 0 twips, while other heights are at least 1.
        for (LONG i = 1; i < 6; ++i)
            heights[static_cast<std::size_t>(i)] = std::max(screenPixelsToTwips({i, i}).y, 1);
        return heights;
    }();
    return pixels < steps.size() ? steps[pixels] : std::max(screenPixelsToTwips({1, pixels}).y, 1);
}

ScreenFont getScreenGuiFont() {
    const DeviceContextPtr screen = createScreenContext();
    const DeviceFontPtr font = stockFont(StockFont::userInterface);
    // The metrics are those of the selected font.
    screen->select(font);
    return {font, screen->textMetrics()};
}

}  // namespace varnock
