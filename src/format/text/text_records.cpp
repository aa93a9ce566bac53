// Writes the lines of a text as page data, which viewers read (docs/page-data.md).
#include <algorithm>

#include "format/records/format_registry.h"
#include "format/text/text_layout.h"
#include "platform/fonts/line_breaks.h"

namespace varnock {

namespace {

// The numbers of one family of records. The writing functions take them as a parameter, so both
// families share the same code and structure.
struct TextRecordTags {
    WORD paragraph, paragraphEnd, tabStop, line, lineEnd, piece, run, tab, emptyLine;
};

// The values go to the members by position, so reordering the members would change the numbers in
// the page data: 34 is the tab stop, 32 the line.
constexpr TextRecordTags defaultTextTags{30, 31, 34, 32, 33, 95, 35, 36, 37};
constexpr TextRecordTags captionTextTags{97, 98, 102, 99, 100, 101, 103, 104, 108};

// `begins` and `ends` say whether the lines that follow include the first and the last line of the paragraph.
ErrorNumber writeParagraphRecords(const StyledParagraph& paragraph, bool begins, bool ends,
                                  FormatRegistry& registry, const TextRecordTags& tags) {
    const ParagraphFormat& format = paragraph.format;
    PageRecord record(registry, tags.paragraph, LengthWidth::two);
    record.packed15(format.alignment()).packed31(0).packed31(format.leftIndent).packed31(format.rightIndent);
    record.packed15(format.lineSpacingType).int32(format.lineSpacing);
    // A paragraph continued from an earlier range has no first line here, so it must not be
    // indented again.
    record.int32(begins ? format.firstLineIndent : 0);
    // A paragraph from right to left whose last line is beyond the range gets 0x01 | 0x02 = 3.
    record.int8((format.rightToLeft ? 0x01 : 0) | (ends ? 0 : 0x02) | (paragraph.goesOnWithValue ? 0x04 : 0));
    if (ErrorNumber error = record.end()) return error;
    for (const RDTabStop& stop : format.tabStops()) {
        PageRecord stopRecord(registry, tags.tabStop, LengthWidth::one);
        if (ErrorNumber error = stopRecord.packed31(stop.position).packed15(stop.alignment).end())
            return error;
    }
    return errors::none;
}

ErrorNumber writeRunRecord(const ScriptTextLayout::Run& run, FormatRegistry& registry,
                           const TextRecordTags& tags) {
    const LONG font = registry.findFontColourIndex(*run.style);
    // A tab needs only its font here, because the record of its piece has the alignment and
    // position.
    if (run.isTab) return PageRecord(registry, tags.tab, LengthWidth::one).packed15(font).end();

    const TextView text = run.glyphs.text;
    // One bit for each character16 unit, rounded up to whole bytes: 9 units take 2 bytes. Unit 10
    // is bit 2 of byte 1.
    std::vector<BYTE> clusters((text.size() + 7) / 8);
    std::vector<BYTE> blanks(clusters.size());
    const auto set = [](std::vector<BYTE>& bits, std::size_t unit) {
        bits[unit / 8] |= static_cast<BYTE>(1 << unit % 8);
    };
    // Glyphs that share a unit set the same bit, and units that no glyph names stay clear.
    for (const PlacedGlyph& glyph : run.glyphs.glyphs) set(clusters, static_cast<std::size_t>(glyph.unit));
    for (std::size_t unit = 0; unit < text.size(); ++unit) {
        if (isBreakingSpace(text[unit])) set(blanks, unit);
    }
    PageRecord record(registry, tags.run, LengthWidth::four);
    // Only the parity of the level is written, since odd levels run from right to left.
    record.packed15(font).string(text).packed31(run.style->characterSpacing).int8(run.level % 2);
    // The unit count comes before the two bit arrays because their length follows from it.
    return record.packed15(text.size()).raw(clusters).raw(blanks).end();
}

ErrorNumber writeLineRecords(const ScriptTextLayout& layout, const ScriptTextLayout::Line& line,
                             FormatRegistry& registry, const TextRecordTags& tags) {
    PageRecord record(registry, tags.line, LengthWidth::one);
    record.packed31(line.y + line.ascent).packed31(line.ascent).packed31(line.descent).packed31(line.width);
    if (ErrorNumber error = record.end()) return error;
    // A line without pieces has no run to take a font from, so the first span of the paragraph
    // supplies it. The paragraph therefore needs at least one span.
    if (line.pieceCount == 0) {
        const LONG font = registry.findFontColourIndex(line.paragraph->spans.front().style);
        if (ErrorNumber error = PageRecord(registry, tags.emptyLine, LengthWidth::one).packed15(font).end()) {
            return error;
        }
    }
    for (const ScriptTextLayout::Piece& piece : layout.piecesOf(line)) {
        PageRecord pieceRecord(registry, tags.piece, LengthWidth::one);
        pieceRecord.packed15(piece.alignment).packed31(piece.position);
        pieceRecord.packed15(piece.decimalRun).packed31(piece.decimalOffset).packed15(piece.runCount);
        // These indexes give the order from left to right, while the run records that follow are
        // in the order of the text. For runs 0, 1, 2 shown as 2, 1, 0, the piece lists 2, 1, 0.
        for (const std::size_t index : layout.visualOrderOf(piece)) pieceRecord.packed15(index);
        if (ErrorNumber error = pieceRecord.end()) return error;
        for (const ScriptTextLayout::Run& run : layout.runsOf(piece)) {
            if (ErrorNumber error = writeRunRecord(run, registry, tags)) return error;
        }
    }
    return registry.writeMark(tags.lineEnd);
}

}  // namespace

// Adds the styles that the run and empty line records later look up by index, so it belongs before
// writing.
void ScriptTextLayout::registerFonts(FormatRegistry& registry) const {
    for (const StyledParagraph& paragraph : text_->paragraphs()) {
        for (const StyledParagraph::Span& span : paragraph.spans) registry.addFontColour(span.style);
    }
}

ErrorNumber ScriptTextLayout::writeRecords(LineRange range, FormatRegistry& registry,
                                           TextRecordFamily family) const {
    const TextRecordTags& tags = family == TextRecordFamily::standard ? defaultTextTags : captionTextTags;
    for (std::size_t index = range.first; index < range.end(); ++index) {
        const Line& line = lines_[index];
        const bool begins = index == 0 || lines_[index - 1].endsParagraph;
        // A range may start in the middle of a paragraph, which then still needs a paragraph
        // record around its lines.
        if (begins || index == range.first) {
            const auto rest = std::span(lines_).subspan(index, range.end() - index);
            const bool ends = std::ranges::any_of(rest, &Line::endsParagraph);
            if (ErrorNumber error = writeParagraphRecords(*line.paragraph, begins, ends, registry, tags))
                return error;
        }
        if (ErrorNumber error = writeLineRecords(*this, line, registry, tags)) return error;
        // Also closes a paragraph that the range cuts off, so that each paragraph record has its
        // end mark.
        if (line.endsParagraph || index + 1 == range.end()) {
            if (ErrorNumber error = registry.writeMark(tags.paragraphEnd)) return error;
        }
    }
    return errors::none;
}

ErrorNumber ScriptTextLayout::writePageRecords(TslvStream& stream) const {
    // The pointer form of the cast gives null for another kind of stream, which becomes an error
    // instead of an exception.
    auto* const registry = dynamic_cast<FormatRegistry*>(&stream);
    return registry ? writeRecords(linesFrom(0), *registry) : errors::notSupported;
}

}  // namespace varnock
