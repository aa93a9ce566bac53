// The room that lines, gaps and shadows take around an object.
#include <algorithm>

#include "foundation/drawing/draw_context.h"
#include "model/borders/border.h"

namespace varnock {

namespace {

constexpr LONG shadowOffset = 60;  // twips, to the right and down

// An open side counts as having no line, so it takes neither width nor gap.
constexpr bool hasLine(QVLineStyle style) {
    return style != QVLineStyle::none && style != QVLineStyle::open;
}

LONG widthOf(QVLineStyle style, const RDAdornmentTypeInstance& border) {
    switch (style) {
        case QVLineStyle::single:
        case QVLineStyle::dashed:
        case QVLineStyle::dotted:
            return border.singleLineWidth();
        case QVLineStyle::twofold:
            return border.doubleLineWidth();
        default:
            return 0;
    }
}

// `by` isn't a rectangle but four amounts, one for each side. Growing {10, 10, 50, 30} by {1, 2,
// 3, 4} gives {9, 8, 53, 34}.
constexpr RECT grown(const RECT& rect, const RECT& by) {
    return {rect.left - by.left, rect.top - by.top, rect.right + by.right, rect.bottom + by.bottom};
}

constexpr RECT shrunk(const RECT& rect, const RECT& by) {
    return {rect.left + by.left, rect.top + by.top, rect.right - by.right, rect.bottom - by.bottom};
}

constexpr RECT opposite(const RECT& sides) {
    return {sides.right, sides.bottom, sides.left, sides.top};
}

}  // namespace

// Adds the gap only at sides that have a line. The shadow counts as a line at the right and
// bottom. With a gap of 20 and just a left line outside, {100, 100, 200, 150} becomes {80, 100,
// 200, 150}.
RECT RDAdornmentTypeInstance::applyContentGap(const RECT& object) const {
    const LONG gap = gapToContent ? lineGap() : 0;
    const RECT gaps{hasLine(leftLineStyle) ? gap : 0, hasLine(topLineStyle) ? gap : 0,
                    hasLine(rightLineStyle) || dropShadow ? gap : 0,
                    hasLine(bottomLineStyle) || dropShadow ? gap : 0};
    switch (linePlacement) {
        case LinePlacement::outside:
            return grown(object, gaps);
        case LinePlacement::inside:
            return shrunk(object, gaps);
        default:
            return object;
    }
}

RECT RDAdornmentTypeInstance::getAdornedRect(const RECT& object) const {
    const RECT widths{widthOf(leftLineStyle, *this), widthOf(topLineStyle, *this),
                      widthOf(rightLineStyle, *this), widthOf(bottomLineStyle, *this)};
    RECT rect = object;
    // Lines placed inside take no room around the object, so neither of these two steps applies to
    // them.
    if (linePlacement == LinePlacement::outside) rect = grown(applyContentGap(object), widths);
    if (linePlacement == LinePlacement::crossed) rect = grown(object, opposite(widths));
    // Comes last, because the shadow starts at the outermost line. It widens the rectangle for
    // every placement.
    if (dropShadow) rect = grown(rect, {0, 0, shadowOffset, shadowOffset});
    return rect;
}

RDAdornmentTypeInstance::DeviceRects RDAdornmentTypeInstance::computeDeviceRects(
    const RECT& object, const CZDrawContext& context) const {
    const auto deviceWidth = [&](LONG twips) {
        const SIZE scaled = context.scaleToDevice({twips, twips});
        return SIZE{std::max<LONG>(scaled.cx, 1), std::max<LONG>(scaled.cy, 1)};
    };
    // Has to give the same width as the thickness in draw, since the painter fills strips of that
    // thickness along these edges.
    const SIZE one = deviceWidth(singleLineWidth());
    const SIZE two = deviceWidth(doubleLineWidth());
    const auto single = [](QVLineStyle style, LONG width) { return hasLine(style) ? width : 0; };
    const auto full = [&](QVLineStyle style, LONG singleWidth, LONG doubleWidth) {
        return style == QVLineStyle::twofold ? doubleWidth : single(style, singleWidth);
    };
    // The room for the first line of each side. `fulls` has the room for both lines and the space
    // between them, if the line is double.
    const RECT singles{single(leftLineStyle, one.cx), single(topLineStyle, one.cy),
                       single(rightLineStyle, one.cx), single(bottomLineStyle, one.cy)};
    const RECT fulls{full(leftLineStyle, one.cx, two.cx), full(topLineStyle, one.cy, two.cy),
                     full(rightLineStyle, one.cx, two.cx), full(bottomLineStyle, one.cy, two.cy)};

    DeviceRects rects;
    rects.content = context.toDeviceRect(applyContentGap(object));
    // Stays this way for lines placed inside or crossed; only outside placement moves it.
    rects.innerEdge = rects.content;
    rects.shadowOffset = context.scaleToDevice({shadowOffset, shadowOffset});
    switch (linePlacement) {
        case LinePlacement::outside:
            // With widths of 1 and 3, a content that starts at column 10 gives an innerEdge at 9
            // and an outerEdge at 7. The lines fill columns 9 and 7, and column 8 stays free
            // between them.
            rects.innerEdge = grown(rects.content, singles);
            rects.outerEdge = grown(rects.content, fulls);
            break;
        // With the same widths, content and innerEdge start at column 10 and outerEdge at 12, so
        // the second line is further in. For single lines the differences are 0 and all three
        // edges agree.
        case LinePlacement::inside:
            // A single line is drawn at the edge of `content`. A double line has its second line inside the
            // first.
            rects.outerEdge =
                shrunk(rects.content, {fulls.left - singles.left, fulls.top - singles.top,
                                       fulls.right - singles.right, fulls.bottom - singles.bottom});
            break;
        default:
            // Each width is added at the far side, just as in getAdornedRect: a left line moves
            // the right edge.
            rects.outerEdge = grown(rects.content, opposite(fulls));
            break;
    }
    return rects;
}

}  // namespace varnock
