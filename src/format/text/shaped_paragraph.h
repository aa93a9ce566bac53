// The glyphs of one paragraph before it is broken into lines. Lines take their glyphs from here, so that
// nothing is shaped twice.
#pragma once

#include "format/text/styled_text.h"
#include "platform/fonts/text_shaping.h"

namespace varnock {

// Widths are in the units of the measuring context.
class ShapedParagraph {
public:
    // A part with one style, script and direction. A tab is an item of its own, without glyphs.
    struct Item {
        std::size_t start;
        std::size_t end;
        const TextStyle* style;
        BYTE level;
        GlyphRun glyphs;
        std::int64_t width;
    };

    // Shapes the paragraph, which must outlive this object and its runs.
    ErrorNumber shape(const StyledParagraph& paragraph, CZDrawContext& context);

    const TextParts<Item>& items() const noexcept { return items_; }
    // Determines the width of each unit. Must be called before any glyphs are taken. Until then, only a
    // paragraph with a single item has a width, and only as a whole.
    void measureUnits();
    // Returns the width of one unit. A cluster, whose units are drawn together, has its whole width at its
    // first unit.
    LONG widthOf(std::size_t unit) const noexcept { return widths_[unit]; }
    std::int64_t widthOf(std::size_t start, std::size_t end) const noexcept;
    bool startsCluster(std::size_t unit) const noexcept { return unit >= starts_.size() || starts_[unit]; }
    // Returns the glyphs from `start` to `end`, which must be whole clusters of the item.
    GlyphRun takeGlyphs(std::size_t item, std::size_t start, std::size_t end);

private:
    // Divides the paragraph into items with glyphs. Returns false if this fails. Without `scripts`, it also
    // fails for a text that must be shaped.
    bool cutIntoItems(const StyledParagraph& paragraph, std::span<const TextItem> scripts,
                      CZDrawContext& context);

    TextParts<Item> items_;
    std::vector<LONG> widths_;
    std::vector<bool> starts_;
};

}  // namespace varnock
