// The glyphs of one paragraph before it is broken into lines. Lines take their share and never shape again.
#pragma once

#include "format/text/styled_text.h"
#include "platform/fonts/text_shaping.h"

namespace varnock {

// Widths are the units of the context that measures.
class ShapedParagraph {
public:
    // Of one style, script and direction; a tab is an item by itself, without glyphs.
    struct Item {
        std::size_t start;
        std::size_t end;
        const TextStyle* style;
        BYTE level;
        GlyphRun glyphs;
        std::int64_t width;
    };

    // The paragraph outlives this and its runs.
    ErrorNumber shape(const StyledParagraph& paragraph, CZDrawContext& context);

    const TextParts<Item>& items() const noexcept { return items_; }
    // Before any glyphs are taken. Without this, only the whole of a paragraph of one item has a width.
    void measureUnits();
    // What is drawn as one piece, a cluster, has its whole width at its first unit.
    LONG widthOf(std::size_t unit) const noexcept { return widths_[unit]; }
    std::int64_t widthOf(std::size_t start, std::size_t end) const noexcept;
    bool startsCluster(std::size_t unit) const noexcept { return unit >= starts_.size() || starts_[unit]; }
    // Whole clusters of the item.
    GlyphRun takeGlyphs(std::size_t item, std::size_t start, std::size_t end);

private:
    // Without scripts, false also for a text that must be shaped.
    bool cutIntoItems(const StyledParagraph& paragraph, std::span<const TextItem> scripts,
                      CZDrawContext& context);

    TextParts<Item> items_;
    std::vector<LONG> widths_;
    std::vector<bool> starts_;
};

}  // namespace varnock
