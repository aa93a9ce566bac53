// Drawing on bitmaps and pages through the 2D library.
#pragma once

#include "platform/drawing/draw_target.h"

struct _cairo;
struct _cairo_surface;

namespace varnock {

class CairoTarget : public DrawTarget {
public:
    // Hatches and dashes look the same on all devices, so they grow with the dots an inch.
    explicit CairoTarget(LONG dotsPerInch) : screenPixel_(std::max(1.0, dotsPerInch / 96.0)) {}
    CairoTarget(BitmapPtr bitmap, LONG dotsPerInch);
    ~CairoTarget() override;
    CairoTarget(const CairoTarget&) = delete;
    CairoTarget& operator=(const CairoTarget&) = delete;

    void setClip(const Clip& clip) override;
    void fill(const Path& path, FillMode mode, const Brush& brush, POINT brushOrigin) override;
    void stroke(const Path& path, const Pen& pen, double miterLimit) override;
    void drawGlyphs(const ScaledFont& font, PathPoint start, const GlyphRun& run, COLORREF colour) override;
    void drawBitmap(const Bitmap& bitmap, const RECT& source, const RECT& target, StretchMode mode,
                    Blend blend) override;

protected:
    // Draws on another surface from now on, which it takes over; none swallows drawing. The origin is in
    // device units.
    void setSurface(_cairo_surface* surface, double scale = 1, POINT origin = {});

private:
    void setColour(COLORREF colour);
    void addPath(const Path& path, double shift = 0);
    void setDashes(const Pen& pen, const Path& path);
    void hatch(Hatch hatch, POINT origin);

    _cairo* context_ = nullptr;
    BitmapPtr bitmap_;
    double screenPixel_;
};

}  // namespace varnock
