// The drawing of grids: first the background colours, then the values, then the lines.
#include <algorithm>
#include <utility>
#include <vector>

#include "format/grids/formatted_grid.h"
#include "foundation/drawing/draw_context.h"
#include "model/grids/grid_object.h"

namespace varnock {

namespace {

// How far borders and slanted letters may extend beyond their objects.
constexpr LONG overhangOfCells = 360;
constexpr COLORREF paperWhite = 0xFFFFFF;

void fillGridArea(CZDrawContext& context, const RECT& rect, POINT corner, COLORREF colour) {
    if (colour != RDGridGroup::noBackColor)
        context.fillRect(movedToCorner(rect, corner), Brush::solid(colour));
}

void drawHairLine(CZDrawContext& context, const RECT& strip, PenStyle style, COLORREF colour) {
    DeviceContext& device = *context.device();
    const Pen formerPen = device.select(Pen{style, 0, colour});
    const BackgroundMode formerMode = device.setBackgroundMode(BackgroundMode::transparent);
    context.moveTo({strip.left, strip.top});
    context.lineTo({strip.right, strip.bottom});
    device.setBackgroundMode(formerMode);
    device.select(formerPen);
}

void drawGridStroke(CZDrawContext& context, const RECT& strip, const GridLine& line, bool coversAnother) {
    if (strip.width() > 0 && strip.height() > 0) {
        // Makes each line at least one pixel wide, so that none disappears on a coarse device.
        RECT pixels = context.toDeviceRect(strip);
        pixels.left = std::min(pixels.left, pixels.right - 1);
        pixels.top = std::min(pixels.top, pixels.bottom - 1);
        context.device()->fillRect(pixels, Brush::solid(line.colour));
    } else if (line.width == 0) {
        const PenStyle style = line.style == GridLine::dashed   ? PenStyle::dash
                               : line.style == GridLine::dotted ? PenStyle::dot
                                                                : PenStyle::solid;
        if (coversAnother && style != PenStyle::solid)
            drawHairLine(context, strip, PenStyle::solid, paperWhite);
        drawHairLine(context, strip, style, line.colour);
    }
}

}  // namespace

void PFFormattedGridObject::drawContent(CZDrawContext& context, POINT origin) const {
    RECT visible;
    if (!piece_ || !context.getClipBox(visible)) return;
    const POINT own{origin.x + getBounds().left, origin.y + getBounds().top};
    const POINT corner{own.x + bodyOffset_.x, own.y + bodyOffset_.y};
    const auto isInSight = [&](const RECT& inside, POINT from) {
        const RECT rect = movedToCorner(inside, from);
        return rect.left - overhangOfCells < visible.right && rect.right + overhangOfCells > visible.left &&
               rect.top - overhangOfCells < visible.bottom && rect.bottom + overhangOfCells > visible.top;
    };
    if (!isInSight(getBounds(), origin)) return;

    drawBackgrounds(context, corner);
    // Draws row by row, so that text copied from an exported file is in reading order.
    std::vector<const PFFormattedReportObject*> objects;
    forEachObject([&](const PFFormattedReportObject& object) {
        if (isInSight(object.getBounds(), own)) objects.push_back(&object);
    });
    std::ranges::stable_sort(objects, {}, [](const auto* object) {
        return std::pair(object->getBounds().top, object->getBounds().left);
    });
    for (const PFFormattedReportObject* object : objects) object->drawAt(context, own);
    for (const PFGridLine& stroke : piece_->collectLines()) {
        if (!isInSight(stroke.strip, corner)) continue;
        drawGridStroke(context, movedToCorner(stroke.strip, corner), gridObject().style().lines[stroke.line],
                       stroke.line >= grid_line::firstOfGrandTotals);
    }
}

void PFFormattedGridObject::drawBackgrounds(CZDrawContext& context, POINT corner) const {
    const auto fillBand = [&](GridAxis axis, const PFGridBand& band) {
        fillGridArea(context, gridRect(axis, band.along, piece_->cells(otherAxis(axis))), corner,
                     band.group->backColor());
    };
    for (const GridAxis axis : gridAxes) {
        for (const PFGridBand& band : piece_->bands[axis]) fillBand(axis, band);
    }
    // Fills grand totals again, so that they keep their colours where they cross other bands.
    for (const GridAxis axis : gridAxes) {
        if (const PFGridBand* total = piece_->findGrandTotal(axis)) fillBand(axis, *total);
    }
    for (const PFGridHeadingCell& cell : piece_->headings) {
        if (cell.role != PFGridHeadingCell::Role::indentedLabel)
            fillGridArea(context, cell.rect(), corner, cell.backColor);
    }
}

}  // namespace varnock
