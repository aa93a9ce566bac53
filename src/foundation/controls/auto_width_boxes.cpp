#include "foundation/controls/auto_width_boxes.h"

#include "platform/drawing/device_context.h"

namespace varnock {

LONG itemWidth(TextView text, const DeviceFontPtr& font) {
    // Of the thread's own, since making one for each item is slow.
    thread_local const DeviceContextPtr screen = createScreenContext();
    screen->select(font ? font : stockFont(StockFont::userInterface));
    return screen->textExtent(text).cx + screen->textMetrics().averageWidth;
}

SIZE CZAutoWidthComboBox::listSize(SIZE offered, LONG itemHeight) const {
    constexpr LONG scrollBarHeight = 17;
    constexpr LONG rowsInSight = 4;
    if (count() == 0 || offered.cx >= widest()) return offered;
    const LONG needed = std::min(count(), rowsInSight) * itemHeight + scrollBarHeight;
    return {offered.cx, needed <= offered.cy ? offered.cy : offered.cy + scrollBarHeight};
}

}  // namespace varnock
