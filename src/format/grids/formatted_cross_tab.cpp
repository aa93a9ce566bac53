#include "format/grids/formatted_cross_tab.h"

#include "fields/values/stored_parts.h"
#include "foundation/dates/day_numbers.h"
#include "model/grids/cross_tab_object.h"
#include "model/grids/grid_cell.h"
#include "model/objects/field_object.h"
#include "records/cursor/record_cursor.h"
#include "totals/tree/totaller_info.h"

namespace varnock {

namespace {

bool isZeroOrEmpty(ValueType type, const void* value) {
    if (isIntegerType(type)) return readStoredInteger(type, value).value == 0;
    switch (plainType(type)) {
        case ValueType::number:
        case ValueType::currency:
            return readStored<double>(value) == 0;
        case ValueType::boolean:
            return readStored<WORD>(value) == 0;
        case ValueType::string:
            return readStored<char16_t>(value) == 0;
        case ValueType::date:
        case ValueType::time:
            return readStored<LONG>(value) == 0;
        case ValueType::dateTime:
            return readStored<LONG>(value) == 0 && readStored<LONG>(value, 1) == noTime;
        default:
            return false;
    }
}

}  // namespace

PFFormattedCrossTabObject::PFFormattedCrossTabObject(RDCrossTabObject& crossTab) noexcept
    : PFFormattedGridObject(crossTab) {}

RDCrossTabObject& PFFormattedCrossTabObject::crossTab() const noexcept {
    return static_cast<RDCrossTabObject&>(gridObject());
}

bool PFFormattedCrossTabObject::hasValues(const RecordCursor& cursor) const {
    const bool hasRecords =
        crossTab().testDefinitionFields() ? cursor.selectsRecords() : !cursor.hasNoRecords();
    return hasRecords && DSCrossTabTotallerInfo::hasValues(crossTab());
}

ErrorNumber PFFormattedCrossTabObject::fetchValueGrid(const FormatArguments& arguments,
                                                      CountedPtr<DSValueGrid>& values) const {
    return arguments.cursor.getCrossTabGrid(crossTab(), values);
}

std::unique_ptr<PFFormattedGridObject> PFFormattedCrossTabObject::createPiece() const {
    return std::make_unique<PFFormattedCrossTabObject>(crossTab());
}

bool PFFormattedCrossTabObject::isHidden(const DSValueGrid& values, const DSGridHeaderNode& header) const {
    const GridAxis axis = header.axis;
    const RDGridStyle& style = crossTab().style();
    const RDGridGroup& group = *header.getGroup(crossTab());
    if (header.level == 0 ? style.suppressesGrandTotalLine(axis)
                          : group.hasTotal() && group.isSubtotalSuppressed())
        return true;
    if (!style.suppressEmpty[axis]) return false;
    for (WORD index = 0; index < values.getCount(otherAxis(axis)); ++index) {
        const DSGridHeaderNode* const crossing = &values.getHeader(otherAxis(axis), index, false);
        if (!isEmpty(axis == GridAxis::rows ? DSGridCell{&values, &header, crossing}
                                            : DSGridCell{&values, crossing, &header})) {
            return false;
        }
    }
    return true;
}

bool PFFormattedCrossTabObject::isEmpty(const DSGridCell& cell) const {
    const RDGridCell* const design =
        cell.isEmpty() ? nullptr : crossTab().getCell(cell.row->level, cell.column->level);
    for (WORD index = 0; design && index < design->getObjectCount(); ++index) {
        const RDFieldDefinition* const field = design->getObjectAt(index)->getFieldDefinition();
        const void* const value = field ? cell.getValueSlot(*field) : nullptr;
        if (value && !isZeroOrEmpty(field->recordValueType(), value)) return false;
    }
    return true;
}

}  // namespace varnock
