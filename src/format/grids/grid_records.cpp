// Writes a piece of a grid as page data, which viewers read (docs/page-data.md).
#include "format/grids/formatted_grid.h"
#include "format/objects/formatted_field.h"
#include "format/objects/formatted_text.h"
#include "format/records/format_registry.h"
#include "model/grids/grid_object.h"

namespace varnock {

namespace {

constexpr WORD gridRecordTag = 52;
constexpr WORD gridEndTag = 53;
constexpr PerAxis<WORD> bandRecordTags{54, 55};
constexpr WORD headingRecordTag = 56;
constexpr WORD headingEndTag = 57;
constexpr WORD gridLineRecordTag = 88;

// Writes a position on the page and a size, whereas writeLineRecords writes two opposite corners.
PageRecord& writeGridRect(PageRecord& record, const RECT& rect, POINT corner) {
    return record.point({rect.left + corner.x, rect.top + corner.y}).size({rect.width(), rect.height()});
}

// The casts rest on isTextObject alone: whatever isn't a text object is treated as a field, so a
// grid may hold only these two kinds of objects here.
ErrorNumber writeObjectInGrid(FormatRegistry& registry, const PFFormattedReportObject& object,
                              const GridCellPlace& place) {
    return object.reportObject().isTextObject()
               ? static_cast<const PFFormattedTextObject&>(object).writeCellPageRecord(registry, place)
               : static_cast<const PFFormattedFieldObject&>(object).writeGridCellRecord(registry, place);
}

}  // namespace

void PFFormattedGridObject::recordFormatUse(FormatRegistry& registry) const {
    PFFormattedReportObject::recordFormatUse(registry);
    forEachObject([&](const PFFormattedReportObject& object) { object.recordFormatUse(registry); });
    const RDGridStyle& style = gridObject().style();
    if (!style.gridLinesTakeSpace) return;
    for (const GridLine& line : style.lines) registry.registerGridLine(line);
}

// The order of the records is bands, headings, cells and lines, between the grid's own record and
// its end record. An invisible grid writes nothing, and one without a piece writes only the outer
// two. The first error stops the writing, so no end record follows it.
ErrorNumber PFFormattedGridObject::writePageRecord(FormatRegistry& registry) const {
    if (!isVisible()) return errors::none;
    const RECT& bounds = getBounds();
    PageRecord record(registry, gridRecordTag, LengthWidth::four);
    writeCommonRecordPart(record, registry);
    writeLinkTexts(record);
    // A negative top shortens the height by the part above 0: with a top of -100 and a height of
    // 1000, 900 is written.
    record.point(getPosition()).size({bounds.width(), bounds.height() + std::min<LONG>(bounds.top, 0)});
    saveLinkRecord(record);
    // The grid's record is completed before the others begin, so they follow it and aren't nested
    // in its length.
    if (ErrorNumber error = record.end()) return error;

    if (piece_) {
        if (ErrorNumber error = writeBandRecords(registry)) return error;
        for (std::size_t index = 0; index < headingObjects_.size(); ++index) {
            if (ErrorNumber error = writeHeadingRecords(registry, index)) return error;
        }
        for (const CellObject& cell : cellObjects_) {
            const GridCellPlace place{cell.line.rows, cell.line.columns, getPosition()};
            if (ErrorNumber error = writeObjectInGrid(registry, *cell.object, place)) return error;
        }
        if (ErrorNumber error = writeLineRecords(registry)) return error;
    }
    return PageRecord(registry, gridEndTag, LengthWidth::four).end();
}

ErrorNumber PFFormattedGridObject::writeBandRecords(FormatRegistry& registry) const {
    for (const GridAxis axis : gridAxes) {
        for (std::size_t index = 0; index < piece_->bands[axis].size(); ++index) {
            const PFGridBand& band = piece_->bands[axis][index];
            PageRecord record(registry, bandRecordTags[axis], LengthWidth::one);
            // The rectangle covers the band only where it crosses the cells; the headings write
            // their own rectangles.
            writeGridRect(record, gridRect(axis, band.along, piece_->cells(otherAxis(axis))),
                          getBodyCorner());
            record.int32(band.group->backColor()).packed15(piece_->lineOfBand(axis, index));
            if (ErrorNumber error = record.int8(band.group->getConditionField() == nullptr).end())
                return error;
        }
    }
    return errors::none;
}

// `headingObjects_` runs parallel to the headings of the piece: the same index gives a cell and
// the object that it shows, which may be null. The caller counts by the objects, so there must be
// a heading for each of them.
ErrorNumber PFFormattedGridObject::writeHeadingRecords(FormatRegistry& registry, std::size_t index) const {
    using Role = PFGridHeadingCell::Role;
    const PFGridHeadingCell& cell = piece_->headings[index];
    // A label with an indentation of 0 has no record of its own: it uses the record of its background, which
    // is the `filler` before it.
    const WORD line = cell.lines.columns.first;
    // The indentation is the distance from the first entry of the dimension. If that entry is 2, a
    // label in column 3 has its own record and one in column 2 has none.
    const bool hasOwnRecord = cell.role != Role::indentedLabel ||
                              line > gridObject().getFirstEntryOfDimension(
                                         cell.axis, gridObject().getDimensionOfEntry(cell.axis, line));
    if (hasOwnRecord) {
        PageRecord record(registry, headingRecordTag, LengthWidth::two);
        writeGridRect(record, cell.rect(), getBodyCorner()).int32(cell.backColor);
        record.packed15(cell.lines.rows.first).packed15(cell.lines.columns.first);
        record.packed15(cell.lines.rows.last).packed15(cell.lines.columns.last);
        // A plain row label gives 0x01 + 0x08 = 0x09, a bare column heading 0x02 + 0x04 + 0x08 =
        // 0x0E, and a later summary label of a row just 0x01.
        record.int8((cell.axis == GridAxis::rows ? 0x01 : 0x02) | (cell.role == Role::bare ? 0x04 : 0) |
                    (cell.role == Role::laterSummaryLabel ? 0 : 0x08));
        if (ErrorNumber error = record.end()) return error;
    }
    if (const auto& object = headingObjects_[index]) {
        const GridCellPlace place{cell.lines.rows.first, cell.lines.columns.first, getPosition()};
        if (ErrorNumber error = writeObjectInGrid(registry, *object, place)) return error;
    }
    // The end mark depends on the same condition as the record, so that each mark has a record to
    // close.
    return hasOwnRecord ? registry.writeMark(headingEndTag) : errors::none;
}

ErrorNumber PFFormattedGridObject::writeLineRecords(FormatRegistry& registry) const {
    const POINT corner = getBodyCorner();
    // The order of collectLines is the drawing order and has to be kept here.
    for (const auto& [line, strip] : piece_->collectLines()) {
        PageRecord record(registry, gridLineRecordTag, LengthWidth::one);
        record.point({strip.left + corner.x, strip.top + corner.y});
        record.point({strip.right + corner.x, strip.bottom + corner.y});
        // `line` is an index into the lines of the style; the record holds what the registry finds
        // for that line, not the index.
        if (ErrorNumber error =
                record.packed15(registry.findGridLine(gridObject().style().lines[line])).end())
            return error;
    }
    return errors::none;
}

}  // namespace varnock
