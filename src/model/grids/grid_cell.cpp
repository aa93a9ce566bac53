/*
 * Holds the summaries' field objects where a row group and a column group cross, and keeps the
 * cell's own position, size and margins around them. The objects are in a field grid, which does
 * the inner layout, while this code adds the cell's margins outside it. Both groups must be set
 * and numbered before a summary is added, because the look depends on their indexes. Changing a
 * thickness leaves the stored size as it was until `recomputeSize` runs. Report files are read and
 * written by the same functions, while archives are only read.
 */
#include "model/grids/grid_cell.h"

#include "fields/formats/default_formats.h"
#include "foundation/archives/archive_fields.h"
#include "model/grids/grid_field_object.h"
#include "model/report/report_definition.h"
#include "model/settings/new_object_defaults.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDGridCell, CZObject)

namespace {

// Gives `RDGridCell` a second class record under the name RDCrossTabCell, whose factory creates an
// `RDGridCell`.
const CRuntimeClass archivedCellClass{"RDCrossTabCell", sizeof(RDGridCell), 0,
                                      []() -> CObject* { return new RDGridCell; }, &RDGridCell::runtimeClass};
// Must come after the record it refers to, because objects in one source file are initialised in
// the order of their definitions.
const StoredClassRegistration archivedCells{archivedCellClass};

SIZE boundedSize(const SIZE& stored) {
    return {boundedLength(stored.cx), boundedLength(stored.cy)};
}

}  // namespace

// The cast isn't checked at run time. It holds because `addSummaryObject` and `fields` add only
// field objects, and `loadArchive` reports an error for others.
RDFieldObject* RDGridCell::getObjectAt(WORD index) const {
    return static_cast<RDFieldObject*>(objects_.getAtIndex(index));
}

// One of the two is 0, so the sum is the index in the list: row 0 and column 2 give 2.
std::optional<WORD> RDGridCell::findObject(const RDReportObject& object) const {
    std::size_t row = 0;
    std::size_t column = 0;
    if (!objects_.findEntry(object, row, column)) return std::nullopt;
    return static_cast<WORD>(row + column);
}

// Subtracts in 64 bits, because the difference of two distant positions may not fit in a `LONG`.
POINT RDGridCell::getObjectOffset(const RDReportObject& object) const {
    const POINT position = object.getPosition();
    return {keptLength(GridLength{position.x} - position_.x),
            keptLength(GridLength{position.y} - position_.y)};
}

// Adds the object to the list as the last step, so a failure for lack of a font leaves the cell
// unchanged.
ErrorNumber RDGridCell::addSummaryObject(RDGridObject& grid, RDFieldDefinition& field,
                                         const RDFieldFormat* format) {
    const GridElementLook look = grid.style().getCellFormatFor(row().index(), column().index());
    LogicalFont* font = look.font ? look.font.get() : grid.getDefaultFont(object_font::summaryField);
    if (!font) return failWithoutFont();
    const NewObjectDefaults& defaults = getNewObjectDefaults();
    const ValueType type = field.valueType();
    FieldObjectFormats formats{defaults.getObjectFormat(type), defaults.getBorderFormat(type),
                               format ? format : getDefaultFieldFormats().getFormat(type)};
    // Passes on all formats or none: if the object or border format is missing, the field format
    // is dropped as well.
    if (!formats.object || !formats.border) formats = {};
    auto object = std::make_unique<RDFieldObjectInCrossTab>(grid.getSection(), &field, font, look.colour,
                                                            grid, formats);
    if (look.alignment) object->formatToChange().horAlignment = *look.alignment;
    SIZE size;
    if (object->getNaturalSize(size)) object->setSizeInCell(size);
    objects_.addEntry(std::move(object));
    return errors::none;
}

// Measuring also evens out the widths of objects in the same column. Objects that take 900 by 240,
// with margins of 100, make a cell of 1100 by 440.
void RDGridCell::recomputeSize() {
    const SIZE inner = objects_.getSize();
    size_ = {keptLength(inner.cx + 2 * GridLength{margins_.cx}),
             keptLength(inner.cy + 2 * GridLength{margins_.cy})};
}

// `position_` is the outer corner, and the objects begin one margin further in: an edge at 1000
// with a margin of 100 starts them at 1100.
void RDGridCell::setEdge(GridAxis axis, LONG edge) {
    if (axis == GridAxis::rows) {
        position_.y = edge;
        objects_.setTop(edge + margins_.cy);
    } else {
        position_.x = edge;
        objects_.setLeft(edge + margins_.cx);
    }
}

// `index` is the number of a summary. Below one another, each summary has its own row but all
// share column 0, so a width set for one applies to all.
void RDGridCell::setThickness(GridAxis axis, WORD index, LONG thickness) {
    const bool sideBySide = getSummaryOrientation() == FieldArrangement::sideBySide;
    if (axis == GridAxis::rows) {
        objects_.setRowHeight(sideBySide ? 0 : index, thickness);
    } else {
        objects_.setColumnWidth(sideBySide ? index : 0, thickness);
    }
}

void RDGridCell::placeRecord(RecordFields& record, PerAxis<WORD>& place) {
    record.record({.tag = 214, .width = LengthWidth::one}, [&](RecordFields& inner) {
        inner.int32(margins_.cx);
        inner.int32(margins_.cy);
        inner.packedPair(position_.x, position_.y);
        inner.packedPair(size_.cx, size_.cy);
        inner.int16(place.rows);
        inner.int16(place.columns);
    });
    // Limits the margins after they have been read, before any layout adds them to other lengths.
    margins_ = boundedSize(margins_);
}

// The order is fixed: the cell's record, its objects, then the end mark. `place` only passes
// through here, and the definition's `assemble` turns it into pointers to the groups.
void RDGridCell::fields(RecordFields& record, RDGridObject& grid, PerAxis<WORD>& place) {
    constexpr RecordKind crossTabCellRecord{.tag = 215, .width = LengthWidth::one};
    constexpr WORD endOfCrossTabCell = 216;

    record.record(crossTabCellRecord, [&](RecordFields& inner) { placeRecord(inner, place); });
    const auto readEntry = [&](TslvStream& stream, RDFieldGrid::Entry& entry) {
        // `create` needs a pointer of the derived type, which can't refer to `entry` directly, so
        // the object is moved over afterwards.
        std::unique_ptr<RDFieldObjectInCrossTab> object;
        const ErrorNumber error = RDFieldObjectInCrossTab::create(stream, grid, object);
        entry = std::move(object);
        return error;
    };
    record.custom([&](TslvStream& stream) { return objects_.load(stream, readEntry); },
                  [&](TslvStream& stream) { return objects_.save(stream); });
    record.mark(endOfCrossTabCell);
}

RDGridObject* RDGridCell::archiveFields(ArchiveFields& fields) {
    RDGridObject* grid = nullptr;
    fields.version();
    fields.pair(margins_.cx, margins_.cy);
    margins_ = boundedSize(margins_);
    fields.skip16();
    fields.pair(position_.x, position_.y);
    fields.pair(size_.cx, size_.cy);
    fields.reference(grid);
    return grid;
}

ErrorNumber RDGridCell::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive);
    const RDGridObject* grid = archiveFields(fields);
    fields.part(objects_);
    // Each object must be a field object, as `getObjectAt` assumes, and must belong to the same
    // grid as the cell.
    for (std::size_t i = 0; i < objects_.entryCount(); ++i) {
        const RDReportObject* entry = objects_.getAtIndex(i);
        if (!entry->isFieldObject() || entry->getOwningGrid() != grid) fields.fail(errors::invalidRecord);
    }
    return fields.error();
}

}  // namespace varnock
