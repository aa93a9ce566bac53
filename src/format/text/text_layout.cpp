/*
 * Turns styled text into lines and answers questions about ranges of those lines. Creation hands
 * the paragraphs in order to one breaker, which fills the new layout, and passes the layout to the
 * caller only after the last paragraph succeeded. From then on the line table is only read: one
 * method picks a range, the fitting methods shorten it to a height, and the height method measures
 * it. Ranges passed in must lie within the table, because they index it without a check.
 */
#include "format/text/text_layout.h"

#include <algorithm>

#include "format/text/paragraph_breaker.h"
#include "foundation/drawing/draw_context.h"
#include "foundation/errors/error_chain.h"
#include "model/objects/lengths.h"

namespace varnock {

namespace {

// Lays out texts that are the same for every record. The report model calls this and stores the layouts.
class ScriptTextLayouter final : public RDTextLayouter {
public:
    ErrorNumber layout(const RDTextContent& content, CZDrawContext& context, LONG width,
                       CountedPtr<const RDTextLayout>& result) const override {
        return guarded([&] {
            CountedPtr<const ScriptTextLayout> made;
            const ErrorNumber error = ScriptTextLayout::create(StyledText(content), context, width, made);
            if (!error) result = made;
            return error;
        });
    }
};

const ScriptTextLayouter scriptTextLayouter;
const RDTextLayouterRegistration scriptTextLayouterRegistration(scriptTextLayouter);

// Whether the character belongs to a script whose characters join, stack or run from right to left, or is
// half of a surrogate pair.
bool needsShapingInViewers(char16_t character) {
    // The first range must begin lowest, because the test below gives up at once on characters
    // under 0x0590, such as 0x0041. The range from 0xD7B0 takes in the surrogates, 0xD800 to
    // 0xDFFF.
    static constexpr std::pair<char16_t, char16_t> ranges[] = {{0x0590, 0x10FF}, {0x1200, 0x1DFF},
                                                               {0x2070, 0x209F}, {0x20D0, 0x20FF},
                                                               {0xD7B0, 0xF8FF}, {0xFB00, 0xFE1F}};
    return character >= ranges[0].first && std::ranges::any_of(ranges, [&](const auto& range) {
               return character >= range.first && character <= range.second;
           });
}

}  // namespace

ErrorNumber ScriptTextLayout::create(StyledText text, CZDrawContext& context, LONG width,
                                     CountedPtr<const ScriptTextLayout>& layout) {
    return create(std::move(text).share(), context, width, layout);
}

ErrorNumber ScriptTextLayout::create(std::shared_ptr<const StyledText> text, CZDrawContext& context,
                                     LONG width, CountedPtr<const ScriptTextLayout>& layout) {
    const CountedPtr<ScriptTextLayout> made(new ScriptTextLayout);
    made->text_ = std::move(text);
    made->printer_ = context.measuringMapping();
    ParagraphBreaker breaker(*made, context, width);
    for (const StyledParagraph& paragraph : made->text_->paragraphs()) {
        if (ErrorNumber error = breaker.add(paragraph)) return error;
    }
    layout = made;
    return errors::none;
}

LONG ScriptTextLayout::getHeight(LineRange range) const noexcept {
    if (range.count == 0) return 0;
    const Line& last = lines_[range.end() - 1];
    return static_cast<LONG>(std::min<std::int64_t>(last.y + last.height - lines_[range.first].y, maxLength));
}

LineRange ScriptTextLayout::linesFrom(std::size_t first, std::size_t maximumLines) const noexcept {
    // The maximum counts from the start of the text, not from `first`: with 10 lines and a maximum
    // of 4, first 3 gives {3, 1} and first 6 gives {4, 0}.
    const std::size_t end = maximumLines == 0 ? lines_.size() : std::min(maximumLines, lines_.size());
    return {std::min(first, end), end - std::min(first, end)};
}

LineRange ScriptTextLayout::fitWholeLines(LineRange range, LONG height) const noexcept {
    const std::span<const Line> lines = std::span(lines_).subspan(range.first, range.count);
    // The binary search relies on line bottoms that never decrease through the range.
    const auto end = std::ranges::partition_point(
        lines, [&](const Line& line) { return line.y + line.height - lines.front().y <= height; });
    return {range.first, static_cast<std::size_t>(end - lines.begin())};
}

LineRange ScriptTextLayout::fitIntoBox(LineRange range, LONG height) const noexcept {
    LineRange shown = fitWholeLines(range, height);
    // True from 1.3 times the height of the whole lines: if they take 720, a box of 936 gets one
    // more line and a box of 935 doesn't.
    const bool isMuchLeft = 10 * std::int64_t{height} >= 13 * std::int64_t{getHeight(shown)};
    if (shown.count < range.count && (shown.count == 0 || isMuchLeft)) ++shown.count;
    return shown;
}

bool ScriptTextLayout::isSimple() const {
    // A text without lines counts as simple, one with several lines doesn't.
    if (lines_.size() != 1) return lines_.empty();
    const Line& line = lines_.front();
    const StyledParagraph& paragraph = *line.paragraph;
    const ParagraphFormat& format = paragraph.format;
    return line.startX == 0 && format.firstLineIndent == 0 && format.rightIndent == 0 &&
           !format.rightToLeft && format.lineSpacingType == LineSpacingType::multiple &&
           format.lineSpacing == ParagraphFormat::oneLine && paragraph.spans.size() == 1 &&
           paragraph.spans.front().style.characterSpacing == 0 &&
           std::ranges::none_of(paragraph.text,
                                [](char16_t c) { return c == u'\t' || needsShapingInViewers(c); });
}

}  // namespace varnock
