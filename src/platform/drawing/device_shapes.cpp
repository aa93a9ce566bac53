// Lines, areas and pictures on a device context.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "platform/drawing/device_context.h"
#include "platform/drawing/draw_target.h"

namespace varnock {

namespace {

// Builds shapes as paths in device units and hands them to the target, as fills and strokes made
// with the selected tools. Outlines go through `draw`, which either paints them at once or,
// between `beginPath` and `endPath`, appends them to `path_` for a later `drawPath` or
// `clipToPath`. `fillRect`, `patBlt`, the inverting functions and bitmaps bypass that collection
// and paint immediately. Painting asks `clippedTarget` for the target, which is null for a context
// that only measures. The current position stays in logical units and is updated even if nothing
// can be drawn.
enum Closing { open, chordLine, pieSlice };

}  // namespace

// Draws the path, or only collects it between `beginPath` and `endPath`.
void DeviceContext::draw(const Path& path, bool fill, bool stroke) {
    // The path is already in device units, so a mapping changed before `drawPath` doesn't move
    // what was collected. `fill` and `stroke` are ignored here, because `drawPath` chooses them
    // later.
    if (collecting_) {
        path_.append(path);
        return;
    }
    // Fills first, so that the pen's line lies on top of the area's edge.
    if (fill) fillDevice(path, state_.fillMode, state_.brush);
    if (!stroke || state_.pen.style == PenStyle::none) return;
    DrawTarget* target = clippedTarget();
    if (!target) return;
    Pen pen = state_.pen;
    // Pen widths are logical. With a scale of 2, a width of 3 becomes 6 device units, and a width
    // of 0 becomes 1, so that a thin line never vanishes.
    pen.width = std::max<LONG>(1, static_cast<LONG>(std::lround(pen.width * toDevice_.widthScale())));
    if (pen.style == PenStyle::insideFrame) pen.style = PenStyle::solid;
    // A broken line in opaque mode is stroked twice: first solid in the background colour, then
    // with its own style on top, so that the gaps show the background colour.
    if (pen.style != PenStyle::solid && state_.backgroundMode == BackgroundMode::opaque) {
        Pen gaps = pen;
        gaps.style = PenStyle::solid;
        gaps.colour = state_.backgroundColour;
        target->stroke(path, gaps, state_.miterLimit);
    }
    target->stroke(path, pen, state_.miterLimit);
}

// Takes a path in device units and fills it even while a path is collected. A brush without style
// ends the call before the target is asked for.
void DeviceContext::fillDevice(const Path& path, FillMode mode, const Brush& brush) {
    DrawTarget* target = brush.style == BrushStyle::none ? nullptr : clippedTarget();
    if (!target) return;
    // A hatch covers only its lines, so in opaque mode the space between them is filled first.
    if (brush.style == BrushStyle::hatched && state_.backgroundMode == BackgroundMode::opaque) {
        target->fill(path, mode, Brush::solid(state_.backgroundColour), state_.brushOrigin);
    }
    target->fill(path, mode, brush, state_.brushOrigin);
}

// Outside a path, only the position changes. While collecting, the point also starts a new figure,
// which a following `lineTo` continues.
POINT DeviceContext::moveTo(POINT point) {
    if (collecting_) path_.moveTo(whole(point));
    return std::exchange(state_.position, point);
}

void DeviceContext::lineTo(POINT point) {
    polylineTo(std::span(&point, 1));
}

// Neither uses nor moves the current position, unlike `polylineTo`. A single point draws nothing.
void DeviceContext::polyline(std::span<const POINT> points) {
    if (points.size() < 2) return;
    Path path;
    path.moveTo(whole(points[0]));
    for (const POINT& point : points.subspan(1)) path.lineTo(whole(point));
    draw(path, false, true);
}

void DeviceContext::polygon(std::span<const POINT> points) {
    const auto count = static_cast<DWORD>(points.size());
    polyPolygon(points, std::span(&count, 1));
}

// Puts all polygons into one path, so that the fill mode decides what happens where they overlap.
// Filling them one by one would lose the holes.
void DeviceContext::polyPolygon(std::span<const POINT> points, std::span<const DWORD> counts) {
    Path path;
    for (const DWORD count : counts) {
        // A count larger than the number of points left ends the loop, but the polygons before it
        // are still drawn.
        if (count > points.size()) break;
        for (DWORD i = 0; i < count; ++i) {
            if (i == 0) {
                path.moveTo(whole(points[i]));
            } else {
                path.lineTo(whole(points[i]));
            }
        }
        if (count) path.close();
        // Drops the points just used, so that index 0 is the start of the next polygon. With
        // counts 3 and 4, the second one begins at the original point 3.
        points = points.subspan(count);
    }
    if (!path.empty()) draw(path, true, true);
}

// The first point is the start, and each further three are two control points and an end. Points
// left over are ignored: of 6 points, the first 4 give one curve.
void DeviceContext::polyBezier(std::span<const POINT> points) {
    if (points.size() < 4) return;
    Path path;
    path.moveTo(whole(points[0]));
    for (std::size_t i = 3; i < points.size(); i += 3) {
        path.curveTo(whole(points[i - 2]), whole(points[i - 1]), whole(points[i]));
    }
    draw(path, false, true);
}

// Expects a path without a starting point, because it continues from what came before. `end` is
// the logical point that becomes the current position.
void DeviceContext::drawJoined(Path path, POINT end) {
    if (collecting_) {
        // A path that is still empty needs the current position as its start. Otherwise the new
        // lines continue from its last point, and a second `moveTo` here would split the figure.
        if (path_.empty()) path_.moveTo(whole(state_.position));
        path_.append(path);
    } else {
        Path joined;
        joined.moveTo(whole(state_.position));
        joined.append(path);
        draw(joined, false, true);
    }
    state_.position = end;
}

void DeviceContext::polylineTo(std::span<const POINT> points) {
    if (points.empty()) return;
    Path path;
    for (const POINT& point : points) path.lineTo(whole(point));
    drawJoined(std::move(path), points.back());
}

void DeviceContext::polyBezierTo(std::span<const POINT> points) {
    if (points.size() < 3) return;
    Path path;
    std::size_t i = 2;
    // With 7 points, `i` takes the values 2 and 5 and ends at 8. The last end point used is then
    // `points[i - 3]`, which is point 5, and point 6 is ignored. The check for 3 points guarantees
    // one round, so the index is valid.
    for (; i < points.size(); i += 3)
        path.curveTo(whole(points[i - 2]), whole(points[i - 1]), whole(points[i]));
    drawJoined(std::move(path), points[i - 3]);
}

// Returns the outline of a box. Its right and bottom edges are moved inwards by one unit, as they aren't part
// of a box.
Path DeviceContext::boxOutline(const RECT& box) const {
    const RECT device = normalized(toDevice(box));
    Path path;
    // The maximum keeps a thin box from turning inside out: with left and right both 10, the right
    // edge stays at 10 instead of 9.
    path.addRectangle({device.left, device.top, std::max(device.left, device.right - 1),
                       std::max(device.top, device.bottom - 1)});
    return path;
}

void DeviceContext::rectangle(const RECT& box) {
    // A rotated or sheared box is no longer a `RECT` on the device, so it is drawn as a polygon.
    // While collecting, this also adds just one figure, where the two calls below would add both
    // the area and the outline.
    if (collecting_ || toDevice_.xy != 0 || toDevice_.yx != 0) {
        const POINT corners[] = {
            {box.left, box.top}, {box.right, box.top}, {box.right, box.bottom}, {box.left, box.bottom}};
        polygon(corners);
        return;
    }
    Path area;
    area.addRectangle(normalized(toDevice(box)));
    // The area and the outline differ by one unit at the right and bottom, so each is drawn
    // separately. The fill covers the whole box, and the pen stays inside it.
    draw(area, true, false);
    draw(boxOutline(box), false, true);
}

void DeviceContext::roundRect(const RECT& box, SIZE corner) {
    // Draws the corners in logical units, so that the world transform rotates them.
    const RECT r = normalized(box);
    // `corner` holds the full width and height of the corner's ellipse, not its radii, and is
    // limited to the box. In a box of 100 by 40, a corner of 60 by 60 becomes 60 by 40.
    const double width = std::min<double>(std::fabs(corner.cx), static_cast<double>(r.right) - r.left);
    const double height = std::min<double>(std::fabs(corner.cy), static_cast<double>(r.bottom) - r.top);
    if (width == 0 || height == 0) {
        rectangle(box);
        return;
    }
    constexpr double quarter = std::numbers::pi / 2;
    const double left = r.left;
    const double top = r.top;
    const double right = r.right;
    const double bottom = r.bottom;
    Path path;
    // Angles start at the right and grow towards the top. The arcs run from the top right corner
    // over the left side to the bottom right, each joined to the one before by a straight edge,
    // and `close` adds the right edge.
    path.addArc({right - width, top}, {right, top + height}, 0, quarter, false);
    path.addArc({left, top}, {left + width, top + height}, quarter, 2 * quarter, true);
    path.addArc({left, bottom - height}, {left + width, bottom}, 2 * quarter, 3 * quarter, true);
    path.addArc({right - width, bottom - height}, {right, bottom}, 3 * quarter, 4 * quarter, true);
    path.close();
    path.transform(toDevice_);
    draw(path, true, true);
}

void DeviceContext::ellipse(const RECT& box) {
    const RECT r = normalized(box);
    Path path;
    path.addArc({static_cast<double>(r.left), static_cast<double>(r.top)},
                {static_cast<double>(r.right), static_cast<double>(r.bottom)}, 0, 2 * std::numbers::pi,
                false);
    path.close();
    path.transform(toDevice_);
    draw(path, true, true);
}

void DeviceContext::arc(const RECT& box, POINT start, POINT end) {
    drawArc(box, start, end, open);
}

void DeviceContext::chord(const RECT& box, POINT start, POINT end) {
    drawArc(box, start, end, chordLine);
}

void DeviceContext::pie(const RECT& box, POINT start, POINT end) {
    drawArc(box, start, end, pieSlice);
}

// Finds both angles in logical units and transforms the finished path, so that a rotation also
// applies to the arc. `closing` is a value of `Closing`.
void DeviceContext::drawArc(const RECT& box, POINT start, POINT end, int closing) {
    const RECT r = normalized(box);
    // An empty box would make the divisions in `angleOf` divide by zero.
    if (isEmpty(r)) return;
    const PathPoint centre{(static_cast<double>(r.left) + r.right) / 2,
                           (static_cast<double>(r.top) + r.bottom) / 2};
    const double width = static_cast<double>(r.right) - r.left;
    const double height = static_cast<double>(r.bottom) - r.top;
    // Dividing by the size turns a direction into the angle parameter of the ellipse. In a box of
    // 200 by 100, the direction from the centre to the top right corner gives 45 degrees, although
    // it looks flatter.
    const auto angleOf = [&](POINT p) {
        return std::atan2((centre.y - p.y) / height, (p.x - centre.x) / width);
    };
    double from = angleOf(start);
    double to = angleOf(end);
    // Swaps the ends if the arc would run the wrong way as seen on the device, where axes may be mirrored.
    const bool mirrored = toDevice_.xx * toDevice_.yy < toDevice_.xy * toDevice_.yx;
    if (state_.arcsClockwise != mirrored) std::swap(from, to);
    // The arc must run towards larger angles. From 90 to 0 degrees, it becomes 90 to 360, which is
    // three quarters of the ellipse. Equal directions give the whole ellipse.
    if (to <= from) to += 2 * std::numbers::pi;
    Path path;
    // A pie starts at the centre, and its arc is joined to that point by a line. `close` then
    // draws the second line back, or for a chord the straight line between the ends.
    if (closing == pieSlice) path.moveTo(centre);
    path.addArc({static_cast<double>(r.left), static_cast<double>(r.top)},
                {static_cast<double>(r.right), static_cast<double>(r.bottom)}, from, to, closing == pieSlice);
    if (closing != open) path.close();
    path.transform(toDevice_);
    draw(path, closing != open, true);
}

// Calls `fillDevice` rather than `draw`, so it uses no pen and never becomes part of a collected
// path.
void DeviceContext::fillRect(const RECT& box, const Brush& brush) {
    Path path;
    if (toDevice_.xy == 0 && toDevice_.yx == 0) {
        path.addRectangle(normalized(toDevice(box)));
    } else {
        path.addRectangle(box);
        path.transform(toDevice_);
    }
    fillDevice(path, FillMode::winding, brush);
}

bool DeviceContext::patBlt(const RECT& box, DWORD operation) {
    switch (operation) {
        case rasterOperation::patternCopy:
            fillRect(box, state_.brush);
            return true;
        case rasterOperation::blackness:
            fillRect(box, Brush::solid(black));
            return true;
        case rasterOperation::whiteness:
            fillRect(box, Brush::solid(white));
            return true;
        default:
            return false;
    }
}

void DeviceContext::beginPath() {
    path_.clear();
    collecting_ = true;
}

// Keeps the collected path, which waits for `drawPath` or `clipToPath`.
void DeviceContext::endPath() {
    collecting_ = false;
}

void DeviceContext::invertRect(const RECT& box) {
    if (DrawTarget* target = clippedTarget()) target->invert(normalized(toDevice(box)));
}

void DeviceContext::drawFocusRect(const RECT& box) {
    DrawTarget* target = clippedTarget();
    const auto [left, top, right, bottom] = normalized(toDevice(box));
    // In a box narrower or lower than 2 units, opposite edges would coincide and the second
    // inversion would undo the first.
    if (!target || right - left < 2 || bottom - top < 2) return;
    // The side edges leave out the top and bottom rows, so that no corner is inverted twice. In a
    // box from 0, 0 to 10, 6, the rows are 0 and 5, and the sides cover 1 to 4.
    for (const RECT& edge :
         {RECT{left, top, right, top + 1}, RECT{left, bottom - 1, right, bottom},
          RECT{left, top + 1, left + 1, bottom - 1}, RECT{right - 1, top + 1, right, bottom - 1}})
        target->invert(edge);
}

void DeviceContext::abortPath() {
    collecting_ = false;
    path_.clear();
}

void DeviceContext::closeFigure() {
    if (collecting_ && !path_.empty()) path_.close();
}

void DeviceContext::drawPath(bool fill, bool stroke) {
    // Must come before `draw`, which would otherwise collect the path again instead of painting
    // it.
    collecting_ = false;
    const Path path = std::exchange(path_, {});
    if (!path.empty()) draw(path, fill, stroke);
}

void DeviceContext::clipToPath() {
    collecting_ = false;
    Path path = std::exchange(path_, {});
    constexpr std::size_t maxShapes = 32;  // limited, because each shape slows down all drawing
    // At the limit, the clip stays as it is, but the collected path is gone all the same.
    if (state_.clip.shapes.size() == maxShapes) return;
    // The shape keeps the present fill mode, so a later `setFillMode` doesn't change the clip.
    state_.clip.shapes.push_back(std::make_shared<Clip::Shape>(std::move(path), state_.fillMode));
    clipChanged_ = true;
}

bool DeviceContext::stretchPacked(const RECT& target, std::span<const BYTE> packed, DWORD operation) {
    // A context that only measures still reports whether the bitmap can be read, but doesn't
    // create it.
    if (isInformationOnly()) return readPackedBitmap(packed).has_value();
    const BitmapPtr bitmap = Bitmap::fromPacked(packed);
    return bitmap && stretchBitmap(target, *bitmap, {0, 0, bitmap->width(), bitmap->height()}, operation);
}

bool DeviceContext::stretchPicture(const RECT& target, const GlobalBlockPtr& packed, JpegSourcePtr jpeg) {
    constexpr std::size_t maxCachedShapes = 6;
    constexpr std::int64_t maxCachedPixels = 1 << 22;
    if (isInformationOnly()) return stretchPacked(target, packed->bytes());
    const auto kept = std::ranges::find_if(unpacked_, [&](const auto& one) { return one.first == packed; });
    const BitmapPtr bitmap = kept != unpacked_.end() ? kept->second : Bitmap::ofPacked(packed);
    if (!bitmap) return false;
    // Set on each call, also for a cached bitmap, so the source passed last is the one in effect.
    bitmap->setJpeg(std::move(jpeg));
    if (kept != unpacked_.end()) {
        // Moves the picture to the front and keeps the order of the others: A, B, C, D becomes C,
        // A, B, D when C is drawn. The last entry is therefore the one unused for longest, and is
        // dropped when a seventh picture arrives.
        std::rotate(unpacked_.begin(), kept, kept + 1);
    } else if (std::int64_t{bitmap->width()} * bitmap->height() <= maxCachedPixels) {
        if (unpacked_.size() == maxCachedShapes) unpacked_.pop_back();
        unpacked_.emplace(unpacked_.begin(), packed, bitmap);
    }
    return stretchBitmap(target, *bitmap, {0, 0, bitmap->width(), bitmap->height()});
}

bool DeviceContext::stretchBitmap(const RECT& target, const Bitmap& bitmap, const RECT& source,
                                  DWORD operation) {
    Blend blend = Blend::copy;
    switch (operation) {
        case rasterOperation::copy:
            break;
        // The next three operations draw pictures with holes in two steps: `sourceAnd` draws the mask, and
        // one of the others the image.
        case rasterOperation::sourceAnd:
            blend = Blend::multiply;
            break;
        case rasterOperation::sourceOr:
        case rasterOperation::sourceInvert:
            // With a black pixel on either side, screening keeps the other one, as OR and XOR do.
            // The mask leaves black where the image goes, and the image is black where the
            // background must stay.
            blend = Blend::screen;
            break;
        case rasterOperation::blackness:
        case rasterOperation::whiteness:
        case rasterOperation::patternCopy:
            return patBlt(target, operation);
        default:
            return false;
    }
    // Keeps the order of the edges, so a mirrored target reaches `drawBitmap` as such. Only the
    // test for emptiness uses the normalized box, and an empty one counts as success.
    const RECT device = toDevice(target);
    if (isEmpty(normalized(device)) || isEmpty(source)) return true;
    if (DrawTarget* drawn = clippedTarget())
        drawn->drawBitmap(bitmap, source, device, state_.stretchMode, blend);
    return true;
}

}  // namespace varnock
