#include "platform/drawing/cairo_target.h"

#include <cairo.h>

#include <algorithm>
#include <cmath>
#include <new>
#include <stdexcept>

#include "platform/drawing/device_context.h"
#include "platform/fonts/font_catalogue.h"

namespace varnock {

namespace {

class Saved {
public:
    explicit Saved(cairo_t* context) : context_(context) { cairo_save(context); }
    ~Saved() { cairo_restore(context_); }
    Saved(const Saved&) = delete;
    Saved& operator=(const Saved&) = delete;

private:
    cairo_t* context_;
};

// Limits a coordinate to what cairo can handle: it stores positions and distances in 256ths of a pixel, in 32
// bits. With larger values it draws in the wrong place, or accesses memory outside its own. The limit also
// keeps the distance between the two ends below 32 bits.
double bounded(double place) {
    constexpr double farthest = 1 << 21;
    // With the arguments in this order, NaN becomes `farthest`.
    return std::max(-farthest, std::min(farthest, place));
}

void addBox(cairo_t* context, const RECT& box) {
    const double left = bounded(box.left), top = bounded(box.top);
    cairo_rectangle(context, left, top, bounded(box.right) - left, bounded(box.bottom) - top);
}

}  // namespace

CairoTarget::CairoTarget(BitmapPtr bitmap, LONG dotsPerInch)
    : bitmap_(std::move(bitmap)), screenPixel_(screenPixelAt(dotsPerInch)) {
    cairo_surface_t* surface = cairo_image_surface_create_for_data(
        reinterpret_cast<unsigned char*>(bitmap_->row(0)), CAIRO_FORMAT_RGB24, bitmap_->width(),
        bitmap_->height(), bitmap_->width() * 4);
    context_ = cairo_create(surface);
    cairo_surface_destroy(surface);
    cairo_font_options_t* options = cairo_font_options_create();
    cairo_font_options_set_hint_style(options, CAIRO_HINT_STYLE_NONE);
    cairo_font_options_set_hint_metrics(options, CAIRO_HINT_METRICS_OFF);
    cairo_font_options_set_antialias(options, CAIRO_ANTIALIAS_GRAY);
    cairo_set_font_options(context_, options);
    cairo_font_options_destroy(options);
}

CairoTarget::~CairoTarget() {
    cairo_destroy(context_);
}

// Throws if drawing has failed: cairo then silently ignores all further drawing, and the page would seem
// complete.
void CairoTarget::requireSuccess() const {
    const cairo_status_t status = cairo_status(context_);
    if (status == CAIRO_STATUS_NO_MEMORY) throw std::bad_alloc();
    if (status != CAIRO_STATUS_SUCCESS) throw std::runtime_error(cairo_status_to_string(status));
}

void CairoTarget::setColour(COLORREF colour) {
    cairo_set_source_rgb(context_, redOf(colour) / 255.0, greenOf(colour) / 255.0, blueOf(colour) / 255.0);
}

void CairoTarget::addPath(const Path& path, PathPoint shift) {
    const auto placeOf = [&](PathPoint point) {
        return PathPoint{bounded(point.x + shift.x), bounded(point.y + shift.y)};
    };
    cairo_new_path(context_);
    const PathPoint* next = path.points().data();
    for (const Path::Step step : path.steps()) {
        if (step == Path::Step::close) {
            cairo_close_path(context_);
            continue;
        }
        const PathPoint point = placeOf(*next++);
        if (step == Path::Step::move) {
            cairo_move_to(context_, point.x, point.y);
        } else if (step == Path::Step::line) {
            cairo_line_to(context_, point.x, point.y);
        } else {
            const PathPoint second = placeOf(*next++), end = placeOf(*next++);
            cairo_curve_to(context_, point.x, point.y, second.x, second.y, end.x, end.y);
        }
    }
}

void CairoTarget::setClip(const Clip& clip) {
    cairo_reset_clip(context_);
    if (clip.region) {
        cairo_new_path(context_);
        for (const RECT& r : clip.region->rectangles()) addBox(context_, r);
        cairo_set_fill_rule(context_, CAIRO_FILL_RULE_WINDING);
        cairo_clip(context_);
    }
    for (const auto& shape : clip.shapes) {
        addPath(shape->path);
        cairo_set_fill_rule(
            context_, shape->mode == FillMode::winding ? CAIRO_FILL_RULE_WINDING : CAIRO_FILL_RULE_EVEN_ODD);
        cairo_clip(context_);
    }
}

void CairoTarget::fill(const Path& path, FillMode mode, const Brush& brush, POINT brushOrigin) {
    setColour(brush.colour);
    addPath(path);
    cairo_set_fill_rule(context_,
                        mode == FillMode::winding ? CAIRO_FILL_RULE_WINDING : CAIRO_FILL_RULE_EVEN_ODD);
    if (brush.style == BrushStyle::hatched) {
        const Saved saved(context_);
        cairo_clip(context_);
        PathPoint topLeft, bottomRight;
        cairo_clip_extents(context_, &topLeft.x, &topLeft.y, &bottomRight.x, &bottomRight.y);
        strokeWith(hatchLines(brush.hatch, topLeft, bottomRight, brushOrigin, screenPixel_),
                   hatchStyle(screenPixel_));
    } else {
        cairo_fill(context_);
    }
    requireSuccess();
}

void CairoTarget::invert(const RECT& box) {
    if (cairo_surface_get_type(cairo_get_target(context_)) != CAIRO_SURFACE_TYPE_IMAGE) return;
    const Saved saved(context_);
    setColour(white);
    cairo_set_operator(context_, CAIRO_OPERATOR_DIFFERENCE);
    addBox(context_, box);
    cairo_fill(context_);
    requireSuccess();
}

void CairoTarget::stroke(const Path& path, const Pen& pen, double miterLimit) {
    setColour(pen.colour);
    cairo_set_miter_limit(context_, std::max(1.0, miterLimit));
    strokeWith(path, strokeStyleOf(pen, path, screenPixel_));
    requireSuccess();
}

void CairoTarget::strokeWith(const Path& path, const StrokeStyle& style) {
    addPath(path, style.shift);
    cairo_set_dash(context_, style.dashes.data(), style.dashCount, 0);
    cairo_set_line_width(context_, style.width);
    cairo_set_line_cap(context_, style.cap == LineCap::square ? CAIRO_LINE_CAP_SQUARE
                                 : style.cap == LineCap::flat ? CAIRO_LINE_CAP_BUTT
                                                              : CAIRO_LINE_CAP_ROUND);
    cairo_set_line_join(context_, style.join == LineJoin::miter   ? CAIRO_LINE_JOIN_MITER
                                  : style.join == LineJoin::bevel ? CAIRO_LINE_JOIN_BEVEL
                                                                  : CAIRO_LINE_JOIN_ROUND);
    cairo_stroke(context_);
}

void CairoTarget::drawGlyphs(const ScaledFont& font, PathPoint start, const GlyphRun& run, COLORREF colour) {
    if (run.glyphs.empty()) return;
    const Transform line = Transform::alongLine(start, font.escapement);
    std::vector<cairo_glyph_t> placed;
    placed.reserve(run.glyphs.size());
    double x = 0;
    for (const PlacedGlyph& glyph : run.glyphs) {
        const PathPoint point = line.apply({x + glyph.dx, -static_cast<double>(glyph.dy)});
        placed.push_back({glyph.glyph & 0xFFFFFF, point.x, point.y});
        x += glyph.advance;
    }

    const double c = line.xx;
    const double s = line.xy;
    const double slant = font.slant ? 0.2 * font.em : 0;
    setColour(colour);
    for (std::size_t first = 0; first < run.glyphs.size();) {
        const auto number = static_cast<BYTE>(run.glyphs[first].glyph >> 24);
        std::size_t end = first + 1;
        while (end < run.glyphs.size() && run.glyphs[end].glyph >> 24 == number) ++end;
        const ScaledFont own = number ? font.withFace(FontCatalogue::fallback(number)) : font;
        const double width = own.em * own.stretch;
        const cairo_matrix_t matrix{
            width * c, -width * s, slant * c * -1 + font.em * s, slant * s + font.em * c, 0, 0};
        cairo_set_font_matrix(context_, &matrix);
        cairo_set_font_face(context_, own.face->outlines(own.embolden));
        const auto count = static_cast<int>(end - first);
        constexpr double maxImageSize = 500;
        if (std::max<double>(font.em, width) > maxImageSize) {
            // Draws very large glyphs as outlines, because their images would fill the memory, or fail and
            // end the drawing.
            cairo_new_path(context_);
            cairo_glyph_path(context_, &placed[first], count);
            cairo_fill(context_);
        } else {
            cairo_show_glyphs(context_, &placed[first], count);
        }
        first = end;
    }
    requireSuccess();
}

void CairoTarget::drawBitmap(const Bitmap& bitmap, const RECT& source, const RECT& target, StretchMode mode,
                             Blend blend) {
    const Saved saved(context_);
    cairo_surface_t* image = cairo_image_surface_create_for_data(
        reinterpret_cast<unsigned char*>(const_cast<DWORD*>(bitmap.row(0))),
        bitmap.isTransparent() ? CAIRO_FORMAT_ARGB32 : CAIRO_FORMAT_RGB24, bitmap.width(), bitmap.height(),
        bitmap.width() * 4);
    const double width = static_cast<double>(target.right) - target.left;
    const double height = static_cast<double>(target.bottom) - target.top;
    addBox(context_, target);
    cairo_clip(context_);
    cairo_translate(context_, target.left, target.top);
    cairo_scale(context_, width / source.width(), height / source.height());
    cairo_set_source_surface(context_, image, -source.left, -source.top);
    cairo_pattern_t* pattern = cairo_get_source(context_);
    cairo_pattern_set_filter(pattern,
                             mode == StretchMode::halftone ? CAIRO_FILTER_GOOD : CAIRO_FILTER_NEAREST);
    // Prevents pixels at the edge from fading into nothing.
    cairo_pattern_set_extend(pattern, CAIRO_EXTEND_PAD);
    if (blend != Blend::copy) {
        cairo_set_operator(context_,
                           blend == Blend::multiply ? CAIRO_OPERATOR_MULTIPLY : CAIRO_OPERATOR_SCREEN);
    }
    cairo_paint(context_);
    cairo_surface_destroy(image);
    requireSuccess();
}

DeviceContextPtr createBitmapContext(BitmapPtr bitmap, const DeviceContext* like) {
    if (!bitmap) return {};
    DeviceInfo device;
    if (like) device = like->device();
    device.physicalSize = device.printableSize = {bitmap->width(), bitmap->height()};
    device.printableOffset = {};
    device.bitsPerPixel = 32;
    device.planes = 1;
    return DeviceContextPtr(
        new DeviceContext(device, std::make_unique<CairoTarget>(std::move(bitmap), device.dotsPerInch.cx)));
}

}  // namespace varnock
