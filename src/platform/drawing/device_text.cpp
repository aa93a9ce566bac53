// Measuring and drawing text on a device context.
#include <algorithm>
#include <cmath>

#include "platform/drawing/device_context.h"
#include "platform/drawing/draw_target.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

// Longer than any line on a device; twice as much still fits in a LONG.
constexpr std::int64_t maxLineLength = 1 << 29;

// Callers add widths in 64 bits and limit only the sum, so a very long text can't overflow on the
// way.
LONG bounded(std::int64_t width) {
    return static_cast<LONG>(std::clamp(width, -maxLineLength, maxLineLength));
}

// Splits the text into items, which are shaped in their order on the line from left to right. The
// runs refer to `text`, which must outlive them.
std::vector<GlyphRun> shapeWholeLine(const ScaledFont& font, TextView text, bool rightToLeft) {
    std::vector<GlyphRun> runs;
    if (text.empty()) return runs;
    const std::vector<TextItem> items = itemizeText(text, rightToLeft);
    for (const std::size_t i : visualOrder(items)) runs.push_back(shapeText(font, text, items[i]));
    return runs;
}

// Works only for a run whose text is a part of `text`, as it subtracts their addresses.
std::size_t startOf(const GlyphRun& run, TextView text) {
    return static_cast<std::size_t>(run.text.data() - text.data());
}

}  // namespace

// Builds the font only when `scaled_` is empty, so any change of font, scale or rotation must
// reset it first. Without a selected font it uses the system font, but doesn't select it.
const ScaledFont& DeviceContext::scaledFont() const {
    if (!scaled_) {
        const DeviceFontPtr font = state_.font ? state_.font : stockFont(StockFont::system);
        if (!font->match().face) {
            // Remembers the failure as a font without a face. `scaledMetrics_` isn't set then, so
            // callers must check `face` before they use it.
            scaled_.emplace();
        } else {
            ScaledFont scaled = scaleFont(font->description(), font->match(), toDevice_.widthScale(),
                                          toDevice_.heightScale());
            // Adds the rotation of the transforms to the font's own angle. Both are in tenths of a
            // degree, so a font at 900 under a rotation of 450 is drawn at 1350.
            scaled.escapement += static_cast<LONG>(std::lround(baselineAngle_));
            scaledMetrics_ = metricsOf(scaled, font->description(), font->match());
            scaled_ = std::move(scaled);
        }
    }
    return *scaled_;
}

// Adds up the advances of plain glyphs and shapes the text only if it meets a unit without one.
// Empty text has a width of 0, but still the height of a line.
SIZE DeviceContext::textExtent(TextView text) const {
    const ScaledFont& font = scaledFont();
    if (!font.face) return {};
    std::int64_t width = 0;
    std::size_t plain = 0;
    for (; plain < text.size(); ++plain) {
        const FontFace::PlainGlyph glyph = font.face->plainGlyph(text[plain]);
        if (!glyph.glyph) break;
        width += font.toDevice(glyph.advance);
    }
    if (plain < text.size()) {
        // Drops the partial sum, because shaping begins again with the whole text. The order of
        // the items doesn't matter for a sum, so they aren't sorted.
        width = 0;
        for (const TextItem& item : itemizeText(text, false)) width += shapeText(font, text, item).width();
    }
    return {toLogicalWidth(bounded(width)), toLogicalHeight(scaledMetrics_.height)};
}

// First stores the width of each unit, then turns the widths into running sums. `positions` must
// have room for every unit of the text.
SIZE DeviceContext::characterPositions(TextView text, std::span<LONG> positions) const {
    const ScaledFont& font = scaledFont();
    if (!font.face) return {};
    // Units drawn together with an earlier one get no width of their own and must count as 0.
    std::fill(positions.begin(), positions.end(), 0);
    if (isPlainText(font, text)) {
        for (std::size_t i = 0; i < text.size(); ++i) {
            positions[i] = font.toDevice(font.face->plainGlyph(text[i]).advance);
        }
    } else {
        // Goes through the items in the order of the text, not of the line, and each writes to its
        // own part of `positions`.
        for (const TextItem& item : itemizeText(text, false)) {
            shapeText(font, text, item)
                .addWidths(positions.subspan(static_cast<std::size_t>(item.start),
                                             static_cast<std::size_t>(item.length)));
        }
    }
    std::int64_t sum = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        sum += positions[i];
        // Converts the sum rather than the single width, so that rounding errors don't add up.
        // Device widths of 7, 0 and 5 at a scale of 1 give 7, 7 and 12.
        positions[i] = toLogicalWidth(bounded(sum));
    }
    return {toLogicalWidth(bounded(sum)), toLogicalHeight(scaledMetrics_.height)};
}

TextMetrics DeviceContext::textMetrics() const {
    const ScaledFont& font = scaledFont();
    if (!font.face) return {};
    TextMetrics metrics = scaledMetrics_;
    // Heights and widths are converted separately, because the two axes may have different scales.
    for (LONG* height : {&metrics.height, &metrics.ascent, &metrics.descent, &metrics.internalLeading,
                         &metrics.externalLeading}) {
        *height = toLogicalHeight(*height);
    }
    for (LONG* width : {&metrics.averageWidth, &metrics.maximumWidth}) *width = toLogicalWidth(*width);
    return metrics;
}

CString DeviceContext::textFace() const {
    // Falls back to the same font as `scaledFont`, so that the name matches what is drawn.
    return state_.font ? state_.font->match().family : stockFont(StockFont::system)->match().family;
}

bool DeviceContext::textOut(POINT start, DWORD options, const RECT* box, TextView text,
                            std::span<const LONG> advances) {
    const ScaledFont& font = scaledFont();
    if (!font.face) return false;
    // The fast way is open only if `tellsOrder` is the sole option, or none is set. `box` can be
    // ignored there, as it matters only for `opaque` and `clipped`.
    if (!(options & ~textOption::tellsOrder) && advances.empty() && drawPlainText(font, start, text))
        return true;
    bool rightToLeft = state_.textAlignment & textAlign::rightToLeft || options & textOption::rightToLeft;
    std::vector<GlyphRun> shaped;
    // Refers to the reused run for plain text, or to nothing for empty text. `shaped` is declared
    // outside the branch below because `runs` may point into it until the end.
    std::span<GlyphRun> runs(&plainRun_, text.empty() ? 0 : 1);
    if (rightToLeft || !placePlainText(font, text, plainRun_)) {
        // The text itself is examined only if nobody asked for right to left and `tellsOrder` is
        // absent.
        rightToLeft = rightToLeft || (!(options & textOption::tellsOrder) && isReadFromRight(text));
        shaped = shapeWholeLine(font, text, rightToLeft);
        runs = shaped;
    }
    if (!advances.empty()) {
        std::vector<LONG> widths(text.size());
        const double scale = toDevice_.widthScale();
        // Limits each width so that even their sum stays near `maxLineLength`: for 1024 units,
        // each may have at most 524288. The maximum with 1 avoids a division by zero for empty
        // text.
        const double widest = static_cast<double>(maxLineLength) / std::max<std::size_t>(text.size(), 1);
        // Units beyond the end of `advances` keep a width of 0.
        for (std::size_t i = 0; i < std::min(text.size(), advances.size()); ++i) {
            widths[i] = static_cast<LONG>(std::lround(std::clamp(advances[i] * scale, -widest, widest)));
        }
        // Runs may be in another order than the text, so each one finds its widths by its place in
        // the text.
        for (GlyphRun& run : runs)
            run.applyWidths(std::span(widths).subspan(startOf(run, text), run.text.size()));
    }
    return glyphsOut(start, options, box, runs);
}

// Draws plain text, which is most of the text in lists. Returns false, and draws nothing, for other text or
// if the target needs glyphs.
bool DeviceContext::drawPlainText(const ScaledFont& font, POINT start, TextView text) {
    const DWORD alignment = state_.textAlignment;
    // These cases need a background, lines, a rotation or another anchor, which `glyphsOut`
    // handles. Alignment must be exactly `left` or `right`, so any further flag also leads there.
    if (text.empty() || font.escapement != 0 || font.underline || font.strikeout ||
        state_.backgroundMode == BackgroundMode::opaque ||
        (alignment != textAlign::left && alignment != textAlign::right)) {
        return false;
    }
    DrawTarget* const target = clippedTarget();
    PathPoint anchor = whole(start);
    // The start is the top of the line, but the target expects the baseline. Moving straight down
    // is enough, because rotated fonts were excluded above.
    anchor.y += scaledMetrics_.ascent;
    return target &&
           target->drawPlainText(font, anchor, alignment == textAlign::right, text, state_.textColour);
}

// Finds the left end of the baseline relative to the start, paints the background and then the
// runs. The position moves even without a target, so that a measuring context follows the same
// layout.
bool DeviceContext::glyphsOut(POINT start, DWORD options, const RECT* box, std::span<const GlyphRun> runs) {
    const ScaledFont& font = scaledFont();
    if (!font.face) return false;
    // Must come before `targetWithin` below, because filling sets the target's clip anew.
    if (box && options & textOption::opaque) fillRect(*box, Brush::solid(state_.backgroundColour));
    const DWORD alignment = state_.textAlignment;
    if (alignment & textAlign::updatePosition) start = state_.position;

    std::int64_t sum = 0;
    for (const GlyphRun& run : runs) sum += run.width();
    const LONG width = bounded(sum);

    const TextMetrics& metrics = scaledMetrics_;
    LONG along = 0;
    // `centre` contains the bit of `right`, and `baseline` that of `bottom`, so the combined
    // values are compared whole and first. With a width of 100, `along` is -50 for `centre` and
    // -100 for `right`.
    if ((alignment & textAlign::centre) == textAlign::centre) {
        along = -width / 2;
    } else if (alignment & textAlign::right) {
        along = -width;
    }
    // With an ascent of 12 and a descent of 3, the baseline lies 12 below the start for `top`, and
    // 3 above it for `bottom`.
    LONG down = metrics.ascent;
    if ((alignment & textAlign::baseline) == textAlign::baseline) {
        down = 0;
    } else if (alignment & textAlign::bottom) {
        down = -metrics.descent;
    }
    // Offsets are measured along the line and across it, so that rotated text turns around its
    // start.
    const Transform line = Transform::alongLine(whole(start), font.escapement);
    const auto at = [&line](LONG x, LONG y) {
        return line.apply({static_cast<double>(x), static_cast<double>(y)});
    };

    if (DrawTarget* target = box && options & textOption::clipped ? targetWithin(*box) : clippedTarget()) {
        // Skipped with the option `opaque`, which has its own background. Fills through `target`
        // directly, because `fillRect` would replace the clip that `targetWithin` has set.
        if (state_.backgroundMode == BackgroundMode::opaque && !(options & textOption::opaque) && width > 0) {
            Path cell;
            cell.addRectangle({along, down - metrics.ascent, along + width, down + metrics.descent});
            cell.transform(line);
            target->fill(cell, FillMode::winding, Brush::solid(state_.backgroundColour), state_.brushOrigin);
        }
        drawRuns(*target, at(along, down), runs, width);
    }
    if (alignment & textAlign::updatePosition) {
        // Left-aligned text moves the position to its right end, and right-aligned text to its
        // left end, so that the next text adjoins it. The 0 keeps the position on the line of the
        // start rather than on the baseline.
        const PathPoint end = at(alignment & textAlign::right ? along : along + width, 0);
        state_.position =
            toLogical(POINT{static_cast<LONG>(std::lround(end.x)), static_cast<LONG>(std::lround(end.y))});
    }
    return true;
}

// Returns the target, clipped to a box in logical units in addition to the current clip. The next drawing
// resets its clip.
DrawTarget* DeviceContext::targetWithin(const RECT& box) {
    if (!target_) return nullptr;
    const RECT device = normalized(toDevice(box));
    // Reuses `textClip_`, so everything left from the previous text must be overwritten: the
    // shapes here, the region in both branches below.
    textClip_.shapes = state_.clip.shapes;
    if (!textClip_.region) textClip_.region.emplace();
    if (state_.clip.region) {
        *textClip_.region = *state_.clip.region;
        textClip_.region->intersect(device);
    } else {
        textClip_.region->assign(device);
    }
    target_->setClip(textClip_);
    // The target now has a clip that differs from `state_.clip`. Without this mark, later drawings
    // would stay confined to the box.
    clipChanged_ = true;
    return target_.get();
}

// Places each run behind the one before and then draws the lines under or through the whole text.
// `start` is the left end of the baseline, and `width` the length of those lines.
void DeviceContext::drawRuns(DrawTarget& target, PathPoint start, std::span<const GlyphRun> runs,
                             LONG width) {
    const ScaledFont& font = scaledFont();
    const Transform baseline = Transform::alongLine(start, font.escapement);
    double x = 0;
    for (const GlyphRun& run : runs) {
        target.drawGlyphs(font, baseline.apply({x, 0}), run, state_.textColour);
        // The width of the last run isn't needed, as nothing follows it.
        if (&run != &runs.back()) x += static_cast<double>(run.width());
    }
    const auto line = [&](LONG middle, LONG thickness) {
        // Converts the font's design units to device units. With an `em` of 20 and 1000 units, a
        // thickness of 50 becomes 1 and a middle of 100 becomes 2, so the strip reaches from 2 to
        // 3. A thinner line still gets one unit.
        const double scale = static_cast<double>(font.em) / font.face->metrics().unitsPerEm;
        const double height = std::max(1.0, std::round(thickness * scale));
        const double top = std::round(middle * scale - height / 2);
        Path strip;
        strip.addRectangle({0, static_cast<LONG>(top), width, static_cast<LONG>(top + height)});
        strip.transform(baseline);
        target.fill(strip, FillMode::winding, Brush::solid(state_.textColour), {});
    };
    const FontFace::Metrics& m = font.face->metrics();
    if (font.underline) line(m.underlinePosition, m.underlineThickness);
    // The strikeout position counts upwards from the baseline, but y grows downwards here, hence
    // the sign.
    if (font.strikeout) line(-m.strikeoutPosition, m.strikeoutThickness);
}

}  // namespace varnock
