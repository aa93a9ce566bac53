// A drawing target that draws on bitmaps with cairo.
#pragma once

#include "platform/drawing/draw_target.h"
#include "platform/drawing/line_styles.h"

struct _cairo;

namespace varnock {

class CairoTarget final : public DrawTarget {
public:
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
    void invert(const RECT& box) override;

private:
    void requireSuccess() const;
    void setColour(COLORREF colour);
    void addPath(const Path& path, PathPoint shift = {});
    void strokeWith(const Path& path, const StrokeStyle& style);

    _cairo* context_ = nullptr;
    BitmapPtr bitmap_;
    double screenPixel_;
};

}  // namespace varnock
