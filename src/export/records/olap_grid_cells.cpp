// Adds the parts of an OLAP grid that a cross-tab doesn't have.
#include "export/records/grid_cells.h"
#include "records/cursor/record_cursor.h"
#include "records/instances/olap_instance.h"

namespace varnock {

// Fills the table with the number of levels that each dimension covers on both axes, then with the
// labels of the section heading, line by line, where each label is an object record whose text is
// looked up through the cursor.
void GridCells::addOlapParts(RDOlapGridObject& grid, ExportGridCellTable& table) {
    for (const GridAxis axis : gridAxes) {
        const std::vector<OlapAxisDimension> dimensions = grid.getDimensions(axis);
        WORD* const spans = arena_.makeArray<WORD>(dimensions.size());
        std::ranges::transform(dimensions, spans, [](const OlapAxisDimension& dimension) {
            // Both ends count: first level 2 and last level 4 give a span of 3.
            return static_cast<WORD>(GridLength{dimension.lastLevel} - dimension.firstLevel + 1);
        });
        (axis == GridAxis::rows ? table.rowDimensionSpans : table.columnDimensionSpans) = spans;
    }
    const RDOlapGridSectionHeadingObject& heading = grid.getSectionHeading();
    arena_.makeList(table.headingElementCount, table.headingElements, heading.lines(), [&](const auto& line) {
        auto& record = arena_.make<ExportGridHeadingElementsRecord>();
        arena_.makeList(record.partCount, record.parts,
                        std::span(heading.elements()).subspan(line.first, line.count),
                        [&](const RDOlapGridSectionHeadingObject::Element& label) {
                            CString text;
                            orThrow(getOlapLabelText(cursor_, grid, label, text));
                            return &describeLabel(*label.text, text);
                        });
        return &record;
    });
}

const ExportObjectRecord& GridCells::describeLabel(RDTextObject& label, const CString& text) {
    auto& record = arena_.make<ExportObjectRecord>({.object = &label});
    // Works on a copy, so that the new text doesn't change the record that describeObject keeps
    // for the label.
    record = objects_.describeObject(label);
    const auto& paragraphs = label.content().paragraphs();
    // Without a first element there is no font to use, so the label keeps its designed text.
    if (paragraphs.empty() || paragraphs.front()->elements().empty()) return record;
    RDParagraphElement& first = *paragraphs.front()->elements().front();
    TextRecordBuilder builder(arena_, objects_.fonts());
    builder.beginParagraph(paragraphs.front()->format);
    // The looked-up text becomes a single run in the first element's font; further elements and
    // paragraphs are left out.
    builder.addRun(text, first.fontColour(), {.object = &label, .element = &first});
    record.kindRecord = &builder.finish(label);
    return record;
}

}  // namespace varnock
