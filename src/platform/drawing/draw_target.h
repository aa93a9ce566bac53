// The interface through which a device context draws on bitmaps, PDF pages and metafiles. The context has
// already worked out all positions, sizes and colours.
#pragma once

#include "platform/drawing/bitmap.h"
#include "platform/drawing/clip.h"
#include "platform/fonts/text_shaping.h"

namespace varnock {

// How a picture's pixels are combined with those already drawn.
enum class Blend { copy, multiply, screen };

// A target for drawing. All values are in device units.
class DrawTarget {
public:
    virtual ~DrawTarget() = default;

    virtual void setClip(const Clip& clip) = 0;
    virtual void fill(const Path& path, FillMode mode, const Brush& brush, POINT brushOrigin) = 0;
    // The pen's width is at least 1.
    virtual void stroke(const Path& path, const Pen& pen, double miterLimit) = 0;
    // Draws a run of glyphs whose baseline begins at `start`.
    virtual void drawGlyphs(const ScaledFont& font, PathPoint start, const GlyphRun& run,
                            COLORREF colour) = 0;
    // Draws horizontal text whose baseline starts or ends at the anchor. Returns false, and draws nothing, if
    // the target needs glyphs instead.
    virtual bool drawPlainText(const ScaledFont&, PathPoint /*anchor*/, bool /*endsAtAnchor*/, TextView,
                               COLORREF) {
        return false;
    }
    // Mirrors the picture if the right edge of `target` is left of its left edge, or its bottom is above its
    // top.
    virtual void drawBitmap(const Bitmap& bitmap, const RECT& source, const RECT& target, StretchMode mode,
                            Blend blend) = 0;

    // Adds a link. Only PDF files support links.
    virtual void addLink(const RECT& /*area*/, TextView /*address*/) {}

    // Inverts colours. Only bitmaps support this.
    virtual void invert(const RECT&) {}

    // Only printers and PDF files support jobs.
    virtual bool startJob(TextView, TextView) { return false; }
    virtual bool startPage() { return false; }
    virtual bool endPage() { return false; }
    virtual bool endJob() { return false; }
    virtual bool abortJob() { return false; }
};

}  // namespace varnock
