// Reads lines and boxes in reports of version 4 and earlier, whose ends are given by band, line and offset.
#include "document/legacy_reader/legacy_report_reader.h"
#include "model/objects/drawing_object.h"

namespace varnock::legacy {

namespace {

constexpr LONG bottomOfLine = 32767;

RDSection& sectionBelow(const RDSection& section, std::size_t steps) {
    const auto& sections = section.area()->sections();
    const std::size_t index = section.code().sectionIndex + steps;
    require(index < sections.size());
    return *sections[index];
}

bool isFooterOf(const RDSection& section, AreaPairKind kind) {
    return section.code().kind == kind && !section.code().isHeader;
}

void addDrawing(std::unique_ptr<RDDrawingObject> drawing, const Record& record) {
    drawing->formatToChange().visible = record.flag(0);
    RDSection* section = drawing->getSection();
    section->addObject(std::move(drawing));
}

}  // namespace

LegacyReportReader::Endpoint LegacyReportReader::resolveEndpoint(const Record& record,
                                                                 std::size_t offset) const {
    const RDSection* first = mapSectionIndex(record.word(offset));
    require(first != nullptr);
    const std::size_t line = record.word(offset + 2);
    const LONG below = record.signedWord(offset + 6);
    const bool hasSectionPerLine = first->getOptions().suppressIfBlank;
    const std::size_t underlays = first->getOptions().underlaySection ? 1 : 0;
    if (!hasSectionPerLine) first = &sectionBelow(*first, underlays);

    const auto table = lineTables_.find(first);
    require(table != lineTables_.end());
    const std::vector<LONG>& tops = table->second;
    // The last element of `tops` is the bottom of the last line.
    require(line + (below == bottomOfLine ? 1 : 0) < tops.size());

    Endpoint end{.isAtBottom = below == bottomOfLine && line + 2 == tops.size()};
    LONG y = 0;
    if (hasSectionPerLine) {
        end.section = &sectionBelow(*first, line + underlays);
        y = below == bottomOfLine ? tops[line + 1] - tops[line] : below;
    } else {
        // Counts the sections that begin up to this line. `tops` starts again at 0 in each section, so a top
        // that doesn't increase marks a new one. The top after a line without a height looks the same, so
        // `sectionsBelow` limits the result.
        std::size_t splits = 0;
        for (std::size_t index = 1; index <= line; ++index) splits += tops[index] <= tops[index - 1];
        const std::size_t sectionsBelow = first->area()->sections().size() - 1 - first->code().sectionIndex;
        end.section = &sectionBelow(*first, std::min(splits, sectionsBelow));
        if (below != bottomOfLine) {
            y = tops[line] + below;
        } else {
            y = tops[line + 1] > tops[line] ? tops[line + 1] : end.section->getHeight();
        }
    }
    require(y != -1);
    end.point = {boundedLength(record.signedWord(offset + 4)), boundedLength(y)};
    return end;
}

// Sets `section` to the section in which the shape begins.
DrawingShape LegacyReportReader::readShape(const Record& record, std::size_t endpoints, RDSection*& section) {
    records_.readAny();
    Endpoint start = resolveEndpoint(record, endpoints);
    Endpoint end = resolveEndpoint(record, endpoints + 8);
    // Swaps the ends, because the file has the page footer before the report footer.
    if (isFooterOf(*start.section, AreaPairKind::page) && isFooterOf(*end.section, AreaPairKind::report)) {
        std::swap(start.section, end.section);
        std::swap(start.point.y, end.point.y);
    }
    require(report().findSection(*start.section) <= report().findSection(*end.section) &&
            record.signedWord(6) >= 0);
    if (start.section == end.section && start.point.y > end.point.y) std::swap(start.point.y, end.point.y);
    section = start.section;
    return {.start = start.point,
            .endSection = end.section,
            .end = end.point,
            .lineStyle = upTo(QVLineStyle::dotted, record.word(4)),
            .lineWidth = record.signedWord(6),
            .lineColour = record.dword(8),
            .extendToBottomOfSection = end.isAtBottom};
}

// Moves the line by half its width, because the file has the middle of the stroke, but an object has its
// edge.
void LegacyReportReader::readLineObject() {
    const Record record = records_.read(RecordTag::lineObject);
    require(record.size() == 28);
    RDSection* section = nullptr;
    DrawingShape shape = readShape(record, 12, section);
    const LONG half = shape.lineWidth / 2;
    if (section == shape.endSection && shape.start.y == shape.end.y) {
        shape.start.y = shape.end.y = boundedLength(shape.start.y - half);
        if (shape.start.x > shape.end.x) std::swap(shape.start.x, shape.end.x);
    } else {
        shape.start.x = shape.end.x = boundedLength(shape.start.x - half);
    }
    addDrawing(std::make_unique<RDLineObject>(section, shape), record);
}

void LegacyReportReader::readBoxObject() {
    const Record record = records_.read(RecordTag::boxObject);
    require(record.size() == 58 || record.size() == 60);
    const bool hasClosing = record.size() == 60;
    RDSection* section = nullptr;
    DrawingShape shape = readShape(record, hasClosing ? 44 : 42, section);
    if (shape.start.x > shape.end.x) std::swap(shape.start.x, shape.end.x);
    const LONG half = shape.lineWidth / 2;
    shape.start = {boundedLength(shape.start.x - half), boundedLength(shape.start.y - half)};
    shape.end = {shape.end.x + half, std::max(shape.end.y + half, shape.lineWidth)};

    auto box = std::make_unique<RDBoxObject>(
        section, shape, record.flag(2), record.flag(36) ? record.dword(38) : RDAdornmentOptions::noBackColor);
    box->setClosedAtPageBreak(hasClosing && record.flag(42));
    addDrawing(std::move(box), record);
}

}  // namespace varnock::legacy
