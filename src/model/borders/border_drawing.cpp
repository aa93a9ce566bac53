/*
 * Paints the background, lines and drop shadow of a border in device units. draw builds a second
 * set of options from the border's own and the defaults, puts in other colours if the caller
 * passes them, and scales line width and corner size to pixels. A BorderPainter made for that one
 * call then paints the background, the lines and the shadow, in this order. Its edges come from
 * computeDeviceRects, so the strips it fills must have the same line thickness as those
 * rectangles. Round corners take one roundRect call instead of four separate sides.
 */
#include <algorithm>

#include "foundation/drawing/draw_context.h"
#include "model/borders/border.h"

namespace varnock {

namespace {

// Wider lines are always solid.
constexpr LONG widestDashedLine = 20;  // twips

enum class Side { top, right, bottom, left };

// The strip lies inside `edge`, along one side. With an edge of {10, 10, 110, 60} and a thickness
// of 3, the right strip is {107, 10, 110, 60}. Neighbouring strips overlap at the corners.
RECT stripAt(Side side, const RECT& edge, SIZE thickness) {
    switch (side) {
        case Side::top:
            return {edge.left, edge.top, edge.right, edge.top + thickness.cy};
        case Side::right:
            return {edge.right - thickness.cx, edge.top, edge.right, edge.bottom};
        case Side::bottom:
            return {edge.left, edge.bottom - thickness.cy, edge.right, edge.bottom};
        default:
            return {edge.left, edge.top, edge.left + thickness.cx, edge.bottom};
    }
}

// Returns an empty brush if nothing is to be painted.
Brush brushFor(FillStyle style, COLORREF colour) {
    switch (style) {
        case FillStyle::solid:
            return Brush::solid(colour);
        case FillStyle::horizontal:
            return Brush::hatched(Hatch::horizontal, colour);
        case FillStyle::vertical:
            return Brush::hatched(Hatch::vertical, colour);
        case FillStyle::cross:
            return Brush::hatched(Hatch::cross, colour);
        case FillStyle::backwardDiagonal:
            return Brush::hatched(Hatch::backwardDiagonal, colour);
        case FillStyle::forwardDiagonal:
            return Brush::hatched(Hatch::forwardDiagonal, colour);
        case FillStyle::diagonalCross:
            return Brush::hatched(Hatch::diagonalCross, colour);
        default:
            return Brush::none();
    }
}

// Styles other than dashed and dotted give a solid pen, so a double line around round corners
// becomes one solid outline.
PenStyle penStyleFor(QVLineStyle style) {
    return style == QVLineStyle::dashed   ? PenStyle::dash
           : style == QVLineStyle::dotted ? PenStyle::dot
                                          : PenStyle::solid;
}

class BorderPainter {
public:
    BorderPainter(const RDAdornmentTypeInstance& border, const RDAdornmentTypeInstance& shown,
                  const RDAdornmentTypeInstance::DeviceRects& rects, SIZE thickness, DeviceContext& device)
        : border_(border), shown_(shown), rects_(rects), thickness_(thickness), device_(device) {}

    void paint(SIZE corner) {
        const RECT& content = rects_.content;
        const bool isRounded = shown_.isRounded();
        const bool hasBackground = shown_.backColor != RDAdornmentTypeInstance::noBackColor;
        // Comes before the lines, which would otherwise be covered. With round corners the brush
        // in paintRounded fills the background, because a plain rectangle would show outside the
        // curves.
        if (!isRounded && hasBackground) fill(content, brushFor(border_.fillStyle, shown_.backColor));
        const bool isInside = border_.linePlacement == LinePlacement::inside;
        // A strip thicker than the content would stick out on the far side: with a width of 2 and
        // a thickness of 3, the right strip would start one pixel left of the content. The whole
        // content is filled instead.
        if (isInside && (content.width() < thickness_.cx || content.height() < thickness_.cy)) {
            fill(content, ink());
        } else if (isRounded) {
            paintRounded(corner, hasBackground && shown_.fillStyle != FillStyle::none);
        } else {
            paintSide(Side::top, shown_.topLineStyle);
            paintSide(Side::right, shown_.rightLineStyle);
            paintSide(Side::bottom, shown_.bottomLineStyle);
            paintSide(Side::left, shown_.leftLineStyle);
        }
        // For lines placed inside, outerEdge can lie within the content, because double lines
        // shrink it. The shadow then has to start from the content itself.
        if (shown_.dropShadow) paintShadow(isInside ? content : rects_.outerEdge);
    }

private:
    Brush ink() const { return Brush::solid(shown_.borderColor); }

    void fill(const RECT& box, const Brush& brush) {
        if (brush.style != BrushStyle::none) device_.fillRect(box, brush);
    }

    void paintRounded(SIZE corner, bool hasBackground) {
        // The outline is a single shape with a single pen, so the left style stands for all four
        // sides.
        const QVLineStyle style = shown_.leftLineStyle;
        const bool hasLine = style != QVLineStyle::none && style != QVLineStyle::open;
        if (!hasBackground && !hasLine) return;
        // Without a line, a thin pen in the background colour makes the outline merge with the
        // filled area.
        const Pen pen = hasLine ? Pen{penStyleFor(style), thickness_.cy, shown_.borderColor}
                                : Pen{PenStyle::solid, 0, shown_.backColor};
        const Brush brush = hasBackground ? brushFor(shown_.fillStyle, shown_.backColor) : Brush::none();
        // Moves the outline inwards by half the pen's width, because the pen draws on both sides of it.
        const LONG half = (thickness_.cy + 1) / 2;
        const RECT& edge = rects_.outerEdge;
        const Pen oldPen = device_.select(pen);
        const Brush oldBrush = device_.select(brush);
        // With a pen 3 pixels wide, half is 2, and an edge of {0, 0, 100, 50} gives the outline
        // {2, 2, 98, 48}.
        device_.roundRect({edge.left + half, edge.top + half, edge.right - half, edge.bottom - half}, corner);
        device_.select(oldPen);
        device_.select(oldBrush);
    }

    void paintSide(Side side, QVLineStyle style) {
        const RECT strip = stripAt(side, rects_.outerEdge, thickness_);
        switch (style) {
            case QVLineStyle::single:
                fill(strip, ink());
                break;
            case QVLineStyle::twofold:
                // Inside a small object, outerEdge can shrink until a strip has no length or a
                // negative one. That line is left out, and the line at innerEdge is still drawn.
                if (strip.width() > 0 && strip.height() > 0) fill(strip, ink());
                fill(stripAt(side, rects_.innerEdge, thickness_), ink());
                break;
            case QVLineStyle::dashed:
            case QVLineStyle::dotted:
                if (border_.lineWidth > widestDashedLine) {
                    fill(strip, ink());
                } else {
                    paintBroken(side, penStyleFor(style));
                }
                break;
            default:
                break;
        }
    }

    // Draws a dashed or dotted line, one pixel wide.
    void paintBroken(Side side, PenStyle style) {
        const RECT& edge = rects_.outerEdge;
        const Pen oldPen = device_.select(Pen{style, 0, shown_.borderColor});
        // Lets the background show through the gaps between dashes instead of filling them.
        const BackgroundMode oldMode = device_.setBackgroundMode(BackgroundMode::transparent);
        switch (side) {
            case Side::top:
                device_.moveTo({edge.left, edge.top});
                device_.lineTo({edge.right, edge.top});
                break;
            case Side::right:
                // The right and bottom of a rectangle lie one past its last pixel. With edge.right
                // at 100, the line runs in column 99.
                device_.moveTo({edge.right - 1, edge.top});
                device_.lineTo({edge.right - 1, edge.bottom});
                break;
            case Side::bottom:
                device_.moveTo({edge.right - 1, edge.bottom - 1});
                device_.lineTo({edge.left, edge.bottom - 1});
                break;
            case Side::left:
                device_.moveTo({edge.left, edge.bottom - 1});
                device_.lineTo({edge.left, edge.top});
                break;
        }
        device_.setBackgroundMode(oldMode);
        device_.select(oldPen);
    }

    // Fills two strips outside `edge`, moved by the offset. An edge of {0, 0, 100, 50} with an
    // offset of 4 gives {100, 4, 104, 54} and {4, 50, 104, 54}. An open top lets the right strip
    // start level with the edge; an open bottom ends it there and drops the lower strip.
    void paintShadow(const RECT& edge) {
        const SIZE offset = rects_.shadowOffset;
        const bool isBottomOpen = shown_.bottomLineStyle == QVLineStyle::open;
        const LONG top = edge.top + (shown_.topLineStyle == QVLineStyle::open ? 0 : offset.cy);
        const LONG bottom = edge.bottom + (isBottomOpen ? 0 : offset.cy);
        fill({edge.right, top, edge.right + offset.cx, bottom}, ink());
        if (!isBottomOpen) fill({edge.left + offset.cx, edge.bottom, edge.right + offset.cx, bottom}, ink());
    }

    // The options as the border holds them, without the defaults.
    const RDAdornmentTypeInstance& border_;
    // The options after merging with the defaults, and with the other colours if there are any.
    const RDAdornmentTypeInstance& shown_;
    const RDAdornmentTypeInstance::DeviceRects& rects_;
    SIZE thickness_;
    DeviceContext& device_;
};

}  // namespace

void RDAdornmentTypeInstance::draw(const RECT& object, CZDrawContext& context,
                                   const Colours* otherColours) const {
    if (!context.device()) return;
    // Options that the border doesn't define have their defaults.
    RDAdornmentTypeInstance shown;
    shown.mergeSetOptions(*this);
    // Has to follow the merge, which would otherwise put the border's own colours back.
    if (otherColours) {
        shown.borderColor = otherColours->border;
        shown.backColor = otherColours->back;
    }
    const SIZE line = context.scaleToDevice({singleLineWidth(), singleLineWidth()});
    // At low resolutions a thin line can scale to 0 pixels and would vanish, so one pixel is the
    // least.
    const SIZE thickness{std::max<LONG>(line.cx, 1), std::max<LONG>(line.cy, 1)};
    const SIZE corner = context.scaleToDevice({cornerWidth, cornerHeight});
    // The painter keeps references to the rectangles, which are a temporary. They last until the
    // end of this statement, so paint has to be called within it.
    BorderPainter(*this, shown, computeDeviceRects(object, context), thickness, *context.device())
        .paint(corner);
}

}  // namespace varnock
