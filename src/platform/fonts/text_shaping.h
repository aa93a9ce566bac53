// From characters to placed glyphs: scripts, directions, and the fonts that have the characters.
#pragma once

#include <span>
#include <vector>

#include "platform/fonts/scaled_font.h"

namespace varnock {

// What the shaper has to know of a stretch of text. It fits in a 32-bit word: script in the low ten bits
// (0: undefined), then the embedding level.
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

// Indices of the items in the order in which they stand on the line.
std::vector<std::size_t> visualOrder(std::span<const TextItem> items);

struct PlacedGlyph {
    std::uint32_t glyph;  // top byte: number of the fallback face, 0 for the font itself
    LONG advance;
    LONG dx;    // from where it would stand, to the right
    LONG dy;    // and up
    LONG unit;  // first unit, in the run's text, of the character or characters that it shows
};

// Glyphs from left to right, with the text that they show: search in printed files and recorded pictures
// need it.
struct GlyphRun {
    TextView text;
    std::vector<PlacedGlyph> glyphs;
    bool rightToLeft = false;

    std::int64_t width() const;
    // Each unit's width; what is drawn as one piece counts at its first unit.
    void addWidths(std::span<LONG> widths) const;
    // Gives each piece the sum of its units' widths.
    void applyWidths(std::span<const LONG> widths);
};

// The text is the whole paragraph: neighbours decide the shape of joined letters. Characters that the font
// lacks are taken from others.
GlyphRun shapeText(const ScaledFont& font, TextView paragraph, const TextItem& item);

// Text without joined, stacked or right-to-left characters that the font has whole: nothing to shape.
bool isPlainText(const ScaledFont& font, TextView text);
// False, with the run spoilt, for other text.
bool placePlainText(const ScaledFont& font, TextView text, GlyphRun& run);

}  // namespace varnock
