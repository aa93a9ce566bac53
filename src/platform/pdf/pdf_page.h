// A page of a PDF file, which writes drawings as the operators of its content stream.
#pragma once

#include <optional>
#include <set>

#include "platform/drawing/device_context.h"
#include "platform/drawing/draw_target.h"
#include "platform/drawing/line_styles.h"
#include "platform/pdf/pdf_fonts.h"
#include "platform/pdf/pdf_pictures.h"

namespace varnock::pdf {

// A page whose drawings have their places in device units. Writes a setting only when it changes, and a clip
// only if it may cut off a part of the drawing.
class Page final : public DrawTarget {
public:
    Page(const DeviceInfo& device, Fonts& fonts, Pictures& pictures, std::size_t likelyStreamSize);

    void setClip(const Clip& clip) override;
    void fill(const Path& path, FillMode mode, const Brush& brush, POINT brushOrigin) override;
    void stroke(const Path& path, const Pen& pen, double miterLimit) override;
    void drawGlyphs(const ScaledFont& font, PathPoint start, const GlyphRun& run, COLORREF colour) override;
    bool drawPlainText(const ScaledFont& font, PathPoint anchor, bool endsAtAnchor, TextView text,
                       COLORREF colour) override;
    void drawBitmap(const Bitmap& bitmap, const RECT& source, const RECT& target, StretchMode mode,
                    Blend blend) override;
    // Ignores addresses that `isSafeLink` refuses.
    void addLink(const RECT& area, TextView address) override;

    // Returns the content stream. `addResources` adds all resources except fonts to their dictionary, and
    // `addLinks` adds the links to the page's dictionary.
    Syntax finish();
    void addResources(Syntax& dictionary) const;
    void addLinks(Syntax& dictionary, File& file) const;

private:
    struct Bounds {
        double left = HUGE_VAL;
        double top = HUGE_VAL;
        double right = -HUGE_VAL;
        double bottom = -HUGE_VAL;

        static Bounds of(std::span<const PathPoint> points, double margin = 0);
        bool liesIn(const RECT& box) const;
        bool misses(const RECT& box) const;
    };
    // Settings that the stream has made. The end of a clip restores those from before the clip.
    struct Settings {
        COLORREF fillColour = black;
        const Fonts::Font* font = nullptr;
        std::string strokeOperators;
    };

    // Begins or ends a clip if drawing inside `bounds` needs that. Returns false if nothing would be visible.
    bool prepare(const Bounds& bounds);
    void beginClip();
    void endClip();

    void addPath(const Path& path, PathPoint shift = {});
    void setFillColour(COLORREF colour);
    void setStroke(const StrokeStyle& style, COLORREF colour, double miterLimit);

    // A range of the glyphs of a run.
    struct Part {
        std::size_t first;
        std::size_t end;
    };

    const Fonts::Font& fontOf(const ScaledFont& font, const PlacedGlyph& glyph);
    Bounds inkOf(const ScaledFont& font, PathPoint start, std::span<const PlacedGlyph> glyphs);
    // Returns the range without the glyphs at both ends that the clip hides. Moves `start` to the first
    // remaining glyph.
    Part shownPart(const ScaledFont& font, PathPoint& start, std::span<const PlacedGlyph> glyphs);
    void placeText(const ScaledFont& font, PathPoint start);
    void setFont(const Fonts::Font& font);
    void showGlyphs(const ScaledFont& font, const GlyphRun& run, Part part);
    // Text that is written as nothing but the codes of its characters. Valid until the next call of
    // `findPlainText`.
    struct PlainText {
        const Fonts::Font* font = nullptr;
        std::span<const Fonts::Font::Character* const> characters;
        std::int64_t width = 0;
    };
    // Prepares a text for `showPlainText`. The result's `font` is null if the text can't be written in this
    // way, for instance because one of its characters is new in this font.
    PlainText findPlainText(const ScaledFont& font, TextView text);
    // Prepares a part of a run for `showPlainText`. The result's `font` is null unless each character has one
    // glyph in its natural place.
    PlainText findPlainText(const ScaledFont& font, const GlyphRun& run, Part part);
    // Returns false, and draws nothing, if `text.font` is null or the clip may cut off a part of the text.
    bool drawPlainText(const PlainText& text, const ScaledFont& font, PathPoint anchor, bool endsAtAnchor,
                       COLORREF colour);
    void showPlainText(const PlainText& text);
    void endText();

    Fonts& fonts_;
    Pictures& pictures_;
    RECT paper_;
    double pointsAcross_;  // points per device unit
    double pointsDown_;
    double screenPixel_;
    Syntax out_;
    std::set<Reference> usedPictures_;
    bool blends_ = false;
    struct Link {
        RECT area;
        std::string address;
    };
    std::vector<Link> links_;

    // The clip for the next drawing. `shapedClip_` is empty if the clip is just the box.
    RECT clipBox_;
    std::optional<Clip> shapedClip_;
    // The clip that the stream has now, if any. `writtenBox_` is empty if that clip is a shape.
    bool isClipped_ = false;
    std::optional<RECT> writtenBox_;
    bool shapeIsWritten_ = false;

    Settings settings_;
    Settings unclippedSettings_;
    Syntax strokeOperators_;
    bool inText_ = false;
    // Where the last upright text began. The position of the next one is written relative to it.
    std::optional<POINT> lineStart_;
    // A buffer for the characters of a `PlainText`.
    std::vector<const Fonts::Font::Character*> plainText_;
};

}  // namespace varnock::pdf
