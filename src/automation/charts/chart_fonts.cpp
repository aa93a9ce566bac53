#include "automation/charts/chart_fonts.h"

#include "foundation/drawing/font_manager.h"
#include "foundation/drawing/twips_mapping.h"
#include "platform/drawing/device_context.h"

namespace varnock {

// Converts negative heights in the style, which are in pixels of the screen, to twips.
LogicalFont* ChartFontObjects::Link::shownFont() {
    LOGFONTW record = styleOf(proxy_.chart()).font(which_);
    if (record.lfHeight < 0)
        record.lfHeight = mulDiv(record.lfHeight, -twipsPerInch, DeviceInfo().dotsPerInch.cy);
    return existing(reportOf(proxy_.chart()).getFontCache()).getFontForLogFont(record);
}

void ChartFontObjects::Link::showFont(LogicalFont& font) {
    LOGFONTW& record = styleOf(proxy_.chart()).font(which_);
    font.toLogFont(record, false);
    // Stores the font's size, not the height of its cells, or the font would grow with every change.
    record.lfHeight = static_cast<LONG>(font.size());
    record.lfWidth = 0;
    showNewStyle(proxy_.chart());
}

void ChartFontObjects::onModelObjectEnding() noexcept {
    for (auto& [which, link] : links_) link.disconnectFont();
}

}  // namespace varnock
