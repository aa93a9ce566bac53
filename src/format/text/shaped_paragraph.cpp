#include "format/text/shaped_paragraph.h"

#include <algorithm>
#include <cassert>
#include <numeric>

#include "foundation/drawing/draw_context.h"
#include "foundation/errors/error_chain.h"

namespace varnock {

namespace {

// Wider than any paper, but small enough that adding many can't overflow.
constexpr LONG widestCharacterSpacing = 1 << 16;

const ScaledFont* selectForMeasuring(const TextStyle& style, CZDrawContext& context) {
    return context.selectFont(style.font.get()) ? context.measuringFont() : nullptr;
}

// Centres each cluster in a cell of the width `spacing`. Rounds the ends of the cells instead of their
// widths, which would drift away from the boxes that a form has printed for the letters.
void spaceClusters(GlyphRun& run, LONG spacing, const TwipsMapping& mapping) {
    constexpr LONG maxCellsInARow = 1 << 10;
    LONG cells = 0;
    for (auto first = run.glyphs.begin(); first != run.glyphs.end();) {
        const auto end = std::find_if(first, run.glyphs.end(),
                                      [&](const PlacedGlyph& glyph) { return glyph.unit != first->unit; });
        cells = cells % maxCellsInARow + 1;
        LONG spare = mapping.scaleToDeviceX(cells * spacing) - mapping.scaleToDeviceX((cells - 1) * spacing);
        for (auto glyph = first; glyph != end; ++glyph) spare -= glyph->advance;
        for (auto glyph = first; glyph != end; ++glyph) glyph->dx += spare / 2;
        (end - 1)->advance += spare;
        first = end;
    }
}

}  // namespace

bool ShapedParagraph::cutIntoItems(const StyledParagraph& paragraph, std::span<const TextItem> scripts,
                                   CZDrawContext& context) {
    const TextView text = paragraph.text;
    auto script = scripts.begin();
    std::size_t start = 0;
    for (const StyledParagraph::Span& span : paragraph.spans) {
        const ScaledFont* font = selectForMeasuring(span.style, context);
        if (!font) return false;
        while (start < span.end) {
            std::size_t end = span.end;
            TextAnalysis analysis;
            if (!scripts.empty()) {
                while (static_cast<std::size_t>(script->start + script->length) <= start) ++script;
                end = std::min(end, static_cast<std::size_t>(script->start + script->length));
                analysis = script->analysis;
            }
            const bool isTab = text[start] == u'\t';
            end = isTab ? start + 1 : std::min(end, text.substr(0, end).find(u'\t', start));

            const TextView characters = text.substr(start, end - start);
            GlyphRun glyphs;
            if (isTab) {
                glyphs.text = characters;
            } else if (scripts.empty()) {
                if (!placePlainText(*font, characters, glyphs)) return false;
            } else {
                glyphs = shapeText(*font, text,
                                   {static_cast<LONG>(start), static_cast<LONG>(end - start), analysis});
            }
            if (const LONG spacing = span.style.characterSpacing; spacing > 0)
                spaceClusters(glyphs, std::min(spacing, widestCharacterSpacing), context.measuringMapping());
            const std::int64_t width = glyphs.width();
            items_.push_back({start, end, &span.style, analysis.level(), std::move(glyphs), width});
            start = end;
        }
    }
    return true;
}

ErrorNumber ShapedParagraph::shape(const StyledParagraph& paragraph, CZDrawContext& context) {
    items_.clear();
    widths_.clear();
    starts_.clear();
    const bool rightToLeft = paragraph.format.rightToLeft;
    if (!rightToLeft && cutIntoItems(paragraph, {}, context)) return errors::none;
    items_.clear();
    const std::vector<TextItem> scripts = itemizeText(paragraph.text, rightToLeft);
    if (cutIntoItems(paragraph, scripts, context)) return errors::none;
    return failWithoutFont();
}

void ShapedParagraph::measureUnits() {
    if (!widths_.empty() || items_.empty()) return;
    widths_.assign(items_.back().end, 0);
    starts_.assign(items_.back().end, false);
    for (const Item& item : items_) {
        starts_[item.start] = true;
        for (const PlacedGlyph& glyph : item.glyphs.glyphs) {
            const std::size_t unit = item.start + static_cast<std::size_t>(glyph.unit);
            widths_[unit] += glyph.advance;
            starts_[unit] = true;
        }
    }
}

std::int64_t ShapedParagraph::widthOf(std::size_t start, std::size_t end) const noexcept {
    if (widths_.empty()) return items_.empty() ? 0 : items_.front().width;
    const std::span<const LONG> widths = std::span(widths_).subspan(start, end - start);
    return std::accumulate(widths.begin(), widths.end(), std::int64_t{0});
}

GlyphRun ShapedParagraph::takeGlyphs(std::size_t index, std::size_t start, std::size_t end) {
    Item& item = items_[index];
    assert(item.start <= start && end <= item.end);
    if (start == item.start && end == item.end) return std::move(item.glyphs);

    // The glyphs are sorted from left to right, so in right-to-left text their units descend.
    const GlyphRun& whole = item.glyphs;
    const auto boundary = [&](std::size_t unit) {
        const auto offset = static_cast<LONG>(unit - item.start);
        return std::ranges::partition_point(whole.glyphs, [&](const PlacedGlyph& glyph) {
            return (glyph.unit < offset) != whole.rightToLeft;
        });
    };
    GlyphRun part;
    part.text = whole.text.substr(start - item.start, end - start);
    part.rightToLeft = whole.rightToLeft;
    part.glyphs.assign(boundary(whole.rightToLeft ? end : start), boundary(whole.rightToLeft ? start : end));
    for (PlacedGlyph& glyph : part.glyphs) glyph.unit -= static_cast<LONG>(start - item.start);
    return part;
}

}  // namespace varnock
