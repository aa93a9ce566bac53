// The glyphs of one paragraph before it is broken into lines. Lines take their glyphs from here, so that
// nothing is shaped twice.
#pragma once

#include "format/text/styled_text.h"
#include "platform/fonts/text_shaping.h"

namespace varnock {

// A paragraph that is divided into items, with the glyphs of each. Widths are in the units of the measuring
// context.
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
    // Determines the width of each UTF-16 unit. Must be called before any glyphs are taken. Without this
    // call, `widthOf` returns the width of the whole first item.
    void measureUnits();
    // Returns the width of one unit. A cluster, whose units are drawn together, has its whole width at its
    // first unit.
    LONG widthOf(std::size_t unit) const noexcept { return widths_[unit]; }
    std::int64_t widthOf(std::size_t start, std::size_t end) const noexcept;
    bool startsCluster(std::size_t unit) const noexcept { return unit >= starts_.size() || starts_[unit]; }
    // Returns the item's glyphs from `start` to `end`. If a cluster is divided there, for instance because it
    // is very long, its glyphs belong to the part with its first unit.
    GlyphRun takeGlyphs(std::size_t item, std::size_t start, std::size_t end);

private:
    // Divides the paragraph into items with glyphs. Returns false if this fails. Without `scripts`, it also
    // fails for characters that must be joined, stacked or written from right to left.
    bool cutIntoItems(const StyledParagraph& paragraph, std::span<const TextItem> scripts,
                      CZDrawContext& context);

    TextParts<Item> items_;
    std::vector<LONG> widths_;
    std::vector<bool> starts_;
};

}  // namespace varnock
