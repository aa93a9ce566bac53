// Converts characters to placed glyphs. Finds their scripts, their directions, and fonts that have them.
#pragma once

#include <span>
#include <vector>

#include "platform/fonts/scaled_font.h"

namespace varnock {

// The script and direction of a stretch of text, for the shaper. They fit in a 32-bit word: the script in the
// low ten bits (0: undefined), then the embedding level.
class TextAnalysis {
public:
    TextAnalysis() = default;
    TextAnalysis(int script, BYTE level)
        : bits_((static_cast<std::uint32_t>(script) & 0x3FF) | static_cast<std::uint32_t>(level) << 10) {}

    int script() const noexcept { return static_cast<int>(bits_ & 0x3FF); }
    BYTE level() const noexcept { return static_cast<BYTE>(bits_ >> 10); }
    bool rightToLeft() const noexcept { return level() % 2 != 0; }

    friend bool operator==(TextAnalysis, TextAnalysis) = default;

private:
    std::uint32_t bits_ = 0;
};

struct TextItem {
    LONG start = 0;
    LONG length = 0;
    TextAnalysis analysis;
};

// Divides a paragraph into stretches of one script and direction, in logical order.
std::vector<TextItem> itemizeText(TextView text, bool rightToLeft);

// Returns the indices of the items in their order on the line, from left to right.
std::vector<std::size_t> visualOrder(std::span<const TextItem> items);

struct PlacedGlyph {
    std::uint32_t glyph;  // top byte: number of the fallback face, 0 for the font itself
    LONG advance;
    LONG dx;    // shift to the right
    LONG dy;    // shift upwards
    LONG unit;  // index in the run's text of the first UTF-16 unit that the glyph shows
};

// Glyphs from left to right, with the text that they show. PDF files need the text for searches, and
// metafiles store it.
struct GlyphRun {
    TextView text;
    std::vector<PlacedGlyph> glyphs;
    bool rightToLeft = false;

    std::int64_t width() const;
    // Adds each UTF-16 unit's width to `widths`. Where several units are drawn together, the first one gets
    // the whole width.
    void addWidths(std::span<LONG> widths) const;
    // Changes the advances to these widths, one for each UTF-16 unit. Units that are drawn together get the
    // sum of their widths.
    void applyWidths(std::span<const LONG> widths);
};

// Shapes one item of a paragraph. Needs the whole paragraph, because neighbours decide the shape of joined
// letters. Takes characters that the font lacks from other fonts.
GlyphRun shapeText(const ScaledFont& font, TextView paragraph, const TextItem& item);

// Whether the text needs no shaping: it has no joined, stacked or right-to-left characters, and the font has
// a glyph for each character.
bool isPlainText(const ScaledFont& font, TextView text);
// Fills `run` with the glyphs of plain text. Returns false for other text, and leaves `run` incomplete.
bool placePlainText(const ScaledFont& font, TextView text, GlyphRun& run);

}  // namespace varnock
