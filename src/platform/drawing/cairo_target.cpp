#include "platform/drawing/cairo_target.h"

#include <cairo.h>
#include <unicode/unistr.h>

#include <cmath>
#include <numeric>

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

double lengthOf(const Path& path) {
    double length = 0;
    for (std::size_t i = 1; i < path.points().size(); ++i) {
        const PathPoint& from = path.points()[i - 1];
        const PathPoint& to = path.points()[i];
        length += std::hypot(to.x - from.x, to.y - from.y);
    }
    return length;
}

bool isUprightLine(const Path& path) {
    const std::vector<PathPoint>& points = path.points();
    return path.steps() == std::vector{Path::Step::move, Path::Step::line} &&
           (points[0].x == points[1].x || points[0].y == points[1].y);
}

// Glyphs of one face, as the library wants them: with the text that they show, piece by piece.
struct FacedGlyphs {
    std::vector<cairo_glyph_t> glyphs;
    std::vector<cairo_text_cluster_t> pieces;
    std::string text;
};

FacedGlyphs gather(const GlyphRun& run, std::size_t first, std::size_t end,
                   const std::vector<PathPoint>& places) {
    FacedGlyphs result;
    for (std::size_t i = first; i < end; ++i) {
        result.glyphs.push_back({run.glyphs[i].glyph & 0xFFFFFF, places[i].x, places[i].y});
    }
    struct Piece {
        std::size_t unit;
        std::size_t unitEnd;
        int glyphs;
    };
    std::vector<Piece> pieces;
    for (std::size_t i = first; i < end;) {
        std::size_t next = i + 1;
        while (next < end && run.glyphs[next].unit == run.glyphs[i].unit) ++next;
        std::size_t unitEnd = run.text.size();
        if (run.rightToLeft ? i > 0 : next < run.glyphs.size()) {
            unitEnd = static_cast<std::size_t>(run.glyphs[run.rightToLeft ? i - 1 : next].unit);
        }
        pieces.push_back({static_cast<std::size_t>(run.glyphs[i].unit), unitEnd, static_cast<int>(next - i)});
        i = next;
    }
    if (run.rightToLeft) std::reverse(pieces.begin(), pieces.end());
    for (const Piece& piece : pieces) {
        const std::size_t before = result.text.size();
        if (piece.unitEnd > piece.unit) {
            icu::UnicodeString(false, run.text.data() + piece.unit,
                               static_cast<int32_t>(piece.unitEnd - piece.unit))
                .toUTF8String(result.text);
        }
        result.pieces.push_back({static_cast<int>(result.text.size() - before), piece.glyphs});
    }
    return result;
}

}  // namespace

CairoTarget::CairoTarget(BitmapPtr bitmap, LONG dotsPerInch) : CairoTarget(dotsPerInch) {
    bitmap_ = std::move(bitmap);
    setSurface(cairo_image_surface_create_for_data(reinterpret_cast<unsigned char*>(bitmap_->row(0)),
                                                   CAIRO_FORMAT_RGB24, bitmap_->width(), bitmap_->height(),
                                                   bitmap_->width() * 4));
}

CairoTarget::~CairoTarget() {
    if (context_) cairo_destroy(context_);
}

void CairoTarget::setSurface(_cairo_surface* surface, double scale, POINT origin) {
    if (context_) cairo_destroy(std::exchange(context_, nullptr));
    if (!surface) return;
    context_ = cairo_create(surface);
    cairo_surface_destroy(surface);
    cairo_scale(context_, scale, scale);
    cairo_translate(context_, origin.x, origin.y);
    cairo_font_options_t* options = cairo_font_options_create();
    cairo_font_options_set_hint_style(options, CAIRO_HINT_STYLE_NONE);
    cairo_font_options_set_hint_metrics(options, CAIRO_HINT_METRICS_OFF);
    cairo_font_options_set_antialias(options, CAIRO_ANTIALIAS_GRAY);
    cairo_set_font_options(context_, options);
    cairo_font_options_destroy(options);
}

void CairoTarget::setColour(COLORREF colour) {
    cairo_set_source_rgb(context_, redOf(colour) / 255.0, greenOf(colour) / 255.0, blueOf(colour) / 255.0);
}

void CairoTarget::addPath(const Path& path, double shift) {
    cairo_new_path(context_);
    const PathPoint* point = path.points().data();
    for (const Path::Step step : path.steps()) {
        switch (step) {
            case Path::Step::move:
                cairo_move_to(context_, point[0].x + shift, point[0].y + shift);
                break;
            case Path::Step::line:
                cairo_line_to(context_, point[0].x + shift, point[0].y + shift);
                break;
            case Path::Step::curve:
                cairo_curve_to(context_, point[0].x + shift, point[0].y + shift, point[1].x + shift,
                               point[1].y + shift, point[2].x + shift, point[2].y + shift);
                point += 2;
                break;
            case Path::Step::close:
                cairo_close_path(context_);
                continue;
        }
        ++point;
    }
}

void CairoTarget::setClip(const Clip& clip) {
    if (!context_) return;
    cairo_reset_clip(context_);
    if (clip.region) {
        cairo_new_path(context_);
        for (const RECT& r : clip.region->rectangles()) {
            cairo_rectangle(context_, r.left, r.top, static_cast<double>(r.right) - r.left,
                            static_cast<double>(r.bottom) - r.top);
        }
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
    if (!context_) return;
    setColour(brush.colour);
    addPath(path);
    cairo_set_fill_rule(context_,
                        mode == FillMode::winding ? CAIRO_FILL_RULE_WINDING : CAIRO_FILL_RULE_EVEN_ODD);
    if (brush.style == BrushStyle::hatched) {
        const Saved saved(context_);
        cairo_clip(context_);
        hatch(brush.hatch, brushOrigin);
    } else {
        cairo_fill(context_);
    }
}

void CairoTarget::hatch(Hatch hatch, POINT origin) {
    double left, top, right, bottom;
    cairo_clip_extents(context_, &left, &top, &right, &bottom);
    const double step = 8 * screenPixel_;
    const double middle = std::floor(screenPixel_) / 2;
    const double height = bottom - top;
    cairo_new_path(context_);
    const auto lines = [&](double from, double to, double start, auto&& line) {
        for (double at = start + std::floor((from - start) / step) * step; at <= to; at += step)
            line(at + middle);
    };
    const auto upright = [&](double x) {
        cairo_move_to(context_, x, top);
        cairo_line_to(context_, x, bottom);
    };
    const auto level = [&](double y) {
        cairo_move_to(context_, left, y);
        cairo_line_to(context_, right, y);
    };
    const auto falling = [&](double x) {
        cairo_move_to(context_, x, top);
        cairo_line_to(context_, x + height, bottom);
    };
    const auto rising = [&](double x) {
        cairo_move_to(context_, x, top);
        cairo_line_to(context_, x - height, bottom);
    };
    if (hatch == Hatch::horizontal || hatch == Hatch::cross) lines(top, bottom, origin.y, level);
    if (hatch == Hatch::vertical || hatch == Hatch::cross) lines(left, right, origin.x, upright);
    if (hatch == Hatch::forwardDiagonal || hatch == Hatch::diagonalCross) {
        lines(left - height, right, origin.x + std::fmod(top - origin.y, step), falling);
    }
    if (hatch == Hatch::backwardDiagonal || hatch == Hatch::diagonalCross) {
        lines(left, right + height, origin.x - std::fmod(top - origin.y, step), rising);
    }
    cairo_set_line_width(context_, std::floor(screenPixel_));
    cairo_set_dash(context_, nullptr, 0, 0);
    cairo_set_line_cap(context_, CAIRO_LINE_CAP_BUTT);
    cairo_stroke(context_);
}

void CairoTarget::setDashes(const Pen& pen, const Path& path) {
    // Thin pens have the screen's well-known patterns, thick ones go by their width.
    static constexpr struct {
        int count;
        double thin[6];
        double thick[6];
    } patterns[] = {
        {0, {}, {}},
        {2, {18, 6}, {3, 1}},
        {2, {3, 3}, {1, 1}},
        {4, {9, 6, 3, 6}, {3, 1, 1, 1}},
        {6, {9, 3, 3, 3, 3, 3}, {3, 1, 1, 1, 1, 1}},
    };
    const auto style = static_cast<std::size_t>(pen.style);
    const auto& pattern = patterns[style < std::size(patterns) ? style : 0];
    double lengths[6] = {};
    for (int i = 0; i < pattern.count; ++i) {
        lengths[i] = pen.width > screenPixel_ ? pattern.thick[i] * pen.width : pattern.thin[i] * screenPixel_;
    }
    // A line that runs far beyond every page would keep us cutting it for ever.
    constexpr double mostDashes = 100'000;
    const double period = std::accumulate(lengths, lengths + pattern.count, 0.0);
    const bool endless = period > 0 && lengthOf(path) / period > mostDashes;
    cairo_set_dash(context_, lengths, endless ? 0 : pattern.count, 0);
}

void CairoTarget::stroke(const Path& path, const Pen& pen, double miterLimit) {
    if (!context_) return;
    setColour(pen.colour);
    setDashes(pen, path);
    cairo_set_line_width(context_, pen.width);
    cairo_set_miter_limit(context_, std::max(1.0, miterLimit));
    const double middle = pen.width % 2 ? 0.5 : 0;
    if (pen.width == 1 && isUprightLine(path)) {
        // One row or column of device units, without the last one.
        const PathPoint from = path.points()[0];
        const PathPoint to = path.points()[1];
        const bool level = from.y == to.y;
        cairo_new_path(context_);
        cairo_move_to(context_, from.x + (level ? 0 : middle), from.y + (level ? middle : 0));
        cairo_line_to(context_, to.x + (level ? 0 : middle), to.y + (level ? middle : 0));
        cairo_set_line_cap(context_, CAIRO_LINE_CAP_BUTT);
    } else {
        addPath(path, middle);
        const bool thin = pen.width <= 1;
        cairo_set_line_cap(context_, thin || pen.cap == LineCap::square ? CAIRO_LINE_CAP_SQUARE
                                     : pen.cap == LineCap::flat         ? CAIRO_LINE_CAP_BUTT
                                                                        : CAIRO_LINE_CAP_ROUND);
        cairo_set_line_join(context_, thin || pen.join == LineJoin::miter ? CAIRO_LINE_JOIN_MITER
                                      : pen.join == LineJoin::bevel       ? CAIRO_LINE_JOIN_BEVEL
                                                                          : CAIRO_LINE_JOIN_ROUND);
        if (pen.style != PenStyle::solid) cairo_set_line_cap(context_, CAIRO_LINE_CAP_BUTT);
    }
    cairo_stroke(context_);
}

void CairoTarget::drawGlyphs(const ScaledFont& font, PathPoint start, const GlyphRun& run, COLORREF colour) {
    if (!context_ || run.glyphs.empty()) return;
    const Transform line = Transform::alongLine(start, font.escapement);
    std::vector<PathPoint> places;
    places.reserve(run.glyphs.size());
    double x = 0;
    for (const PlacedGlyph& glyph : run.glyphs) {
        places.push_back(line.apply({x + glyph.dx, -static_cast<double>(glyph.dy)}));
        x += glyph.advance;
    }

    const double c = line.xx;
    const double s = line.xy;
    const double width = font.em * font.stretch;
    const double slant = font.slant ? 0.2 * font.em : 0;
    const cairo_matrix_t matrix{width * c, -width * s, slant * c * -1 + font.em * s, slant * s + font.em * c,
                                0,         0};
    setColour(colour);
    cairo_set_font_matrix(context_, &matrix);
    const bool keepsText = cairo_surface_has_show_text_glyphs(cairo_get_target(context_));
    for (std::size_t first = 0; first < run.glyphs.size();) {
        const auto number = static_cast<BYTE>(run.glyphs[first].glyph >> 24);
        std::size_t end = first + 1;
        while (end < run.glyphs.size() && run.glyphs[end].glyph >> 24 == number) ++end;
        const FontFace& face = number ? FontCatalogue::fallback(number) : *font.face;
        cairo_set_font_face(context_, face.outlines(font.embolden));
        const FacedGlyphs faced = gather(run, first, end, places);
        const auto count = static_cast<int>(faced.glyphs.size());
        constexpr LONG largestImage = 1000;
        if (bitmap_ && font.em > largestImage) {
            // As outlines: images of such letters would fill the memory.
            cairo_new_path(context_);
            cairo_glyph_path(context_, faced.glyphs.data(), count);
            cairo_fill(context_);
        } else if (keepsText) {
            cairo_show_text_glyphs(
                context_, faced.text.data(), static_cast<int>(faced.text.size()), faced.glyphs.data(), count,
                faced.pieces.data(), static_cast<int>(faced.pieces.size()),
                run.rightToLeft ? CAIRO_TEXT_CLUSTER_FLAG_BACKWARD : cairo_text_cluster_flags_t{});
        } else {
            cairo_show_glyphs(context_, faced.glyphs.data(), count);
        }
        first = end;
    }
}

void CairoTarget::drawBitmap(const Bitmap& bitmap, const RECT& source, const RECT& target, StretchMode mode,
                             Blend blend) {
    if (!context_) return;
    const Saved saved(context_);
    cairo_surface_t* image = cairo_image_surface_create_for_data(
        reinterpret_cast<unsigned char*>(const_cast<DWORD*>(bitmap.row(0))),
        bitmap.isTransparent() ? CAIRO_FORMAT_ARGB32 : CAIRO_FORMAT_RGB24, bitmap.width(), bitmap.height(),
        bitmap.width() * 4);
    const double width = static_cast<double>(target.right) - target.left;
    const double height = static_cast<double>(target.bottom) - target.top;
    cairo_rectangle(context_, target.left, target.top, width, height);
    cairo_clip(context_);
    cairo_translate(context_, target.left, target.top);
    cairo_scale(context_, width / source.width(), height / source.height());
    cairo_set_source_surface(context_, image, -source.left, -source.top);
    cairo_pattern_t* pattern = cairo_get_source(context_);
    cairo_pattern_set_filter(pattern,
                             mode == StretchMode::halftone ? CAIRO_FILTER_GOOD : CAIRO_FILTER_NEAREST);
    // Pixels at the edge don't fade into nothing.
    if (bitmap_) cairo_pattern_set_extend(pattern, CAIRO_EXTEND_PAD);
    if (blend != Blend::copy) {
        cairo_set_operator(context_,
                           blend == Blend::multiply ? CAIRO_OPERATOR_MULTIPLY : CAIRO_OPERATOR_SCREEN);
    }
    cairo_paint(context_);
    cairo_surface_destroy(image);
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
