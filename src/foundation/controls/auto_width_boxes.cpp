#include "foundation/controls/auto_width_boxes.h"

#include "platform/drawing/device_context.h"

namespace varnock {

LONG itemWidth(TextView text, const DeviceFontPtr& font) {
    // Creates one context per thread, because creating one per item is slow.
    thread_local const DeviceContextPtr screen = createScreenContext();
    screen->select(font ? font : stockFont(StockFont::userInterface));
    return screen->textExtent(text).cx + screen->textMetrics().averageWidth;
}

void CZAutoWidthComboBox::setAutoWidth(bool on) {
    autoWidth_ = on;
    useWidth(widest());
}

RECT CZAutoWidthComboBox::placeList(const RECT& present, LONG itemHeight) {
    constexpr LONG scrollBarHeight = 17;
    constexpr LONG rowsInSight = 4;
    RECT rect = present;
    if (!autoWidth_ || !showsWholeItems || count() == 0 || rect.right - rect.left >= widest()) return rect;
    const LONG needed = std::min(count(), rowsInSight) * itemHeight + scrollBarHeight;
    if (needed > rect.bottom - rect.top) {
        rect.bottom += scrollBarHeight;
    } else if (!std::exchange(nudged_, true)) {
        // Moves the list by a pixel once, because a list that has room for its scroll bar shows it only after
        // a move.
        ++rect.left;
        ++rect.right;
    }
    return rect;
}

void CZAutoWidthComboBox::listClosed() {
    nudged_ = false;
    if (onListClosed) onListClosed();
}

}  // namespace varnock
