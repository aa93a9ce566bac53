// What is drawn on one page of a PDF file, as the operators of its content stream.
#pragma once

#include <optional>
#include <set>

#include "platform/drawing/device_context.h"
#include "platform/drawing/draw_target.h"
#include "platform/drawing/line_styles.h"
#include "platform/pdf/pdf_fonts.h"
#include "platform/pdf/pdf_pictures.h"

namespace varnock::pdf {

// It draws in device units. Only settings that change are written, and a clip only for what it cuts.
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
    // An address that isn't safe leads nowhere.
    void addLink(const RECT& area, TextView address) override;

    // Answers the content stream. `addResources` adds resources other than fonts to their dictionary,
    // `addLinks` the links to the page's.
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
    // What the stream has set; the end of a clip takes it back.
    struct Settings {
        COLORREF fillColour = black;
        const Fonts::Font* font = nullptr;
        std::string strokeOperators;
    };

    // Makes the clip fit for drawing inside the bounds; false when nothing of it would show.
    bool prepare(const Bounds& bounds);
    void beginClip();
    void endClip();

    void addPath(const Path& path, PathPoint shift = {});
    void setFillColour(COLORREF colour);
    void setStroke(const StrokeStyle& style, COLORREF colour, double miterLimit);

    // Some of the glyphs of a run.
    struct Part {
        std::size_t first;
        std::size_t end;
    };

    const Fonts::Font& fontOf(const ScaledFont& font, const PlacedGlyph& glyph);
    Bounds inkOf(const ScaledFont& font, PathPoint start, std::span<const PlacedGlyph> glyphs);
    // Those without the ends that the clip hides; `start` moves along.
    Part shownPart(const ScaledFont& font, PathPoint& start, std::span<const PlacedGlyph> glyphs);
    void placeText(const ScaledFont& font, PathPoint start);
    void setFont(const Fonts::Font& font);
    void showGlyphs(const ScaledFont& font, const GlyphRun& run, Part part);
    // A text that needs nothing but the codes of its characters, until the next one is looked for.
    struct PlainText {
        const Fonts::Font* font = nullptr;
        std::span<const Fonts::Font::Character* const> characters;
        std::int64_t width = 0;
    };
    // Without a font unless all characters were shown before.
    PlainText findPlainText(const ScaledFont& font, TextView text);
    // The same for glyphs that are what plain text has: one for each character, in its natural place.
    PlainText findPlainText(const ScaledFont& font, const GlyphRun& run, Part part);
    // False, with nothing drawn, unless there is a text, and it stands well inside the clip.
    bool drawPlainText(const PlainText& text, const ScaledFont& font, PathPoint anchor, bool endsAtAnchor,
                       COLORREF colour);
    void showPlainText(const PlainText& text);
    void endText();

    Fonts& fonts_;
    Pictures& pictures_;
    RECT paper_;
    double pointsAcross_;  // to a device unit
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

    // The clip that is wanted: a box around it, and all of it when it isn't just that box.
    RECT clipBox_;
    std::optional<Clip> shapedClip_;
    // The clip in the stream: none, a box, or a shape, for which `writtenBox_` is empty.
    bool isClipped_ = false;
    std::optional<RECT> writtenBox_;
    bool shapeIsWritten_ = false;

    Settings settings_;
    Settings unclippedSettings_;
    Syntax strokeOperators_;
    bool inText_ = false;
    // of the last upright text; the next is placed by a step from there
    std::optional<POINT> lineStart_;
    // Room for the characters of a PlainText.
    std::vector<const Fonts::Font::Character*> plainText_;
};

}  // namespace varnock::pdf
