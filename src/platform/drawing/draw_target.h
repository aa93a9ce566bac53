// What really draws: a context has settled every position, size and colour before it calls here.
#pragma once

#include "platform/drawing/bitmap.h"
#include "platform/drawing/clip.h"
#include "platform/fonts/text_shaping.h"

namespace varnock {

// How a picture's pixels meet those that are there.
enum class Blend { copy, multiply, screen };

// Everything is in device units.
class DrawTarget {
public:
    virtual ~DrawTarget() = default;

    virtual void setClip(const Clip& clip) = 0;
    virtual void fill(const Path& path, FillMode mode, const Brush& brush, POINT brushOrigin) = 0;
    // The pen's width is at least 1.
    virtual void stroke(const Path& path, const Pen& pen, double miterLimit) = 0;
    // The run starts on its baseline.
    virtual void drawGlyphs(const ScaledFont& font, PathPoint start, const GlyphRun& run,
                            COLORREF colour) = 0;
    // Upright text, whose baseline starts or ends at the anchor. False, with nothing drawn, when the target
    // wants glyphs instead.
    virtual bool drawPlainText(const ScaledFont&, PathPoint /*anchor*/, bool /*endsAtAnchor*/, TextView,
                               COLORREF) {
        return false;
    }
    // The picture is mirrored when the right edge of `target` lies left of its left one, or its bottom above
    // its top.
    virtual void drawBitmap(const Bitmap& bitmap, const RECT& source, const RECT& target, StretchMode mode,
                            Blend blend) = 0;

    // Only documents for a screen have links.
    virtual void addLink(const RECT& /*area*/, TextView /*address*/) {}

    // Only pixels can be inverted, and inverted back.
    virtual void invert(const RECT&) {}

    // Only printers take jobs.
    virtual bool startJob(TextView, TextView) { return false; }
    virtual bool startPage() { return false; }
    virtual bool endPage() { return false; }
    virtual bool endJob() { return false; }
    virtual bool abortJob() { return false; }
};

}  // namespace varnock
