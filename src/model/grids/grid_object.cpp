#include "model/grids/grid_object.h"

#include <limits>

#include "foundation/text/text_compare.h"
#include "model/grids/grid_field_object.h"
#include "model/grids/grid_layout.h"
#include "model/objects/field_object.h"
#include "model/report/report_definition.h"
#include "model/settings/new_object_defaults.h"
#include "model/text/text_object.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDGridObject, RDReportObject)

RDGridObject::RDGridObject() = default;

RDGridObject::RDGridObject(RDSection* section) : RDReportObject(section) {
    ownFormat().canGrow = true;
    ownFormat().keepTogether = false;
}

RDGridObject::~RDGridObject() {
    leaveReport();
}

ErrorNumber RDGridObject::registerWithReport(bool withNewId) {
    RDReportDefinition* report = getReportDefinition();
    if (!report) return setError(errors::notSupported);
    GridRegistry& grids = report->grids();
    if (withNewId) {
        if (ErrorNumber error = grids.assignId(*this)) return error;
    } else if (isOlapGrid() ? grids.findOlapGrid(gridId()) : grids.findCrossTab(gridId())) {
        return setError(errors::invalidRecord);
    }
    registry_ = &grids;
    registry_->add(*this);
    return errors::none;
}

ErrorNumber RDGridObject::loadFormats(TslvStream& stream, RDSection& section) {
    if (ErrorNumber error = RDReportObject::loadFormats(stream, section)) return error;
    ownFormat().keepTogether = false;
    ownFormat().setConditionFormula(nullptr, ConditionId::keepObjectTogether);
    return errors::none;
}

void RDGridObject::leaveReport() noexcept {
    if (GridRegistry* registry = std::exchange(registry_, nullptr)) {
        notifyDependants(hint::deleted);
        registry->remove(*this);
    }
}

LogicalFont* RDGridObject::getDefaultFont(LONG objectKind) const {
    const RDReportDefinition* report = getReportDefinition();
    FontCache* fonts = report ? report->getFontCache() : nullptr;
    return fonts ? getDefaultObjectFont(*fonts, objectKind) : nullptr;
}

// --- Groups

RDGridGroup* RDGridObject::getEntry(GridAxis axis, std::size_t index) const noexcept {
    return index < getEntryCount(axis) ? definition_.groups(axis)[index].get() : nullptr;
}

WORD RDGridObject::getGroupCount(GridAxis axis) const {
    const WORD entries = getEntryCount(axis);
    return entries > 0 && hasGrandTotalEntries() ? entries - 1 : entries;
}

RDGridGroup* RDGridObject::getGroup(GridAxis axis, WORD index) const {
    return getEntry(axis, index + (hasGrandTotalEntries() ? 1u : 0u));
}

ErrorNumber RDGridObject::removeEntry(GridAxis axis, WORD index) {
    if (index >= getEntryCount(axis) || (index == 0 && hasGrandTotalEntries())) {
        return setError(errors::notSupported);
    }
    definition_.removeGroup(axis, index);
    // Resets the size of the grand total's header if no groups are left, because it depended on the groups'
    // headers.
    if (getEntryCount(axis) == 1) {
        const SizingElements sizing(*this);
        getEntry(axis, 0)->resetHeaderSizes();
    }
    validateHighlightingGroupRefs();
    computeLayout();
    return errors::none;
}

RDGridGroup* RDGridObject::findGroupByName(TextView name) const {
    for (const GridAxis axis : gridAxes) {
        for (const auto& group : definition_.groups(axis)) {
            if (group->getConditionField() && compareStringsNoCase(group->fieldName(), name) == 0) {
                return group.get();
            }
        }
    }
    return nullptr;
}

bool RDGridObject::findGroupValueType(TextView name, ValueType& type) const {
    const RDGridGroup* group = findGroupByName(name);
    if (group) type = group->isSpecifiedOrder() ? ValueType::string : group->getConditionField()->valueType();
    return group != nullptr;
}

bool RDGridObject::demandsGroupOrder() const {
    return std::ranges::any_of(gridAxes, [this](GridAxis axis) {
        return std::ranges::any_of(definition_.groups(axis), &RDGridGroup::isSpecifiedOrder);
    });
}

ErrorNumber RDGridObject::initGroups() {
    definition_.attachGroups();
    return errors::none;
}

ErrorNumber RDGridObject::pivot() {
    const SizingElements sizing(*this);
    style_.pivot();
    definition_.pivot();
    computeLayout();
    return errors::none;
}

// --- Cells and summaries

RDGridCell* RDGridObject::getCell(WORD row, WORD column) const {
    const RDGridGroup* rowGroup = getEntry(GridAxis::rows, row);
    const RDGridGroup* columnGroup = getEntry(GridAxis::columns, column);
    return rowGroup && columnGroup ? rowGroup->findCellOf(*columnGroup) : nullptr;
}

WORD RDGridObject::getSummaryFieldCount() const noexcept {
    return definition_.cells().empty() ? 0 : definition_.cells().front()->getObjectCount();
}

RDFieldDefinition* RDGridObject::getSummaryField(WORD index) const {
    return index < getSummaryFieldCount()
               ? definition_.cells().front()->getObjectAt(index)->getFieldDefinition()
               : nullptr;
}

void RDGridObject::removeSummaryAt(WORD index) {
    if (index >= getSummaryFieldCount()) return;
    definition_.removeSummaryAt(index);
    for (RDGroupOptions* options : groupOptions()) options->summaryRemoved(index);
    computeLayout();
}

void RDGridObject::resetSummaryCellFormats(WORD index, bool asPercentage) {
    for (const auto& cell : definition_.cells()) {
        if (RDFieldObject* object = cell->getObjectAt(index))
            applyPercentageFormat(*object->getFieldFormat(), asPercentage);
    }
}

bool RDGridObject::getShowCellMargins() const {
    return definition_.cells().empty() ||
           definition_.cells().back()->margins().cy == RDGridCell::defaultMargin;
}

void RDGridObject::setShowCellMargins(bool show) {
    const LONG margin = show ? RDGridCell::defaultMargin : 0;
    setCellMargins({margin, margin});
}

void RDGridObject::setCellMargins(SIZE margins) {
    for (const auto& cell : definition_.cells()) cell->margins_ = margins;
    computeLayout();
}

// --- Measures and layout

WORD RDGridObject::getHeaderLineCount(GridAxis axis, bool withSummaryLabels) const {
    const bool hasIndentedTotal = axis == GridAxis::rows && hasGrandTotalEntries() &&
                                  style_.indentRowLabels && !style_.suppressesGrandTotalLine(axis);
    WORD count = getVisibleLabelCount(axis);
    if (withSummaryLabels && hasSummaryLabels(axis)) ++count;
    if (hasIndentedTotal) ++count;
    return count;
}

LONG RDGridObject::getInnerRowHeaderExtent() const {
    const WORD dimensions = getDimensionCount(GridAxis::rows);
    const RDGridGroup* row =
        dimensions ? getEntry(GridAxis::rows, getFirstEntryOfDimension(GridAxis::rows, dimensions - 1))
                   : nullptr;
    if (!row) return 0;
    if (row->summaryLabels().empty()) return row->getExtent();
    return row->getExtent() + getGridLineWidth(grid_line::betweenRowHeaderLevels) + row->getLabelExtent(0);
}

LONG RDGridObject::getGridLineWidth(WORD line) const {
    return style_.gridLinesTakeSpace ? style_.lines.getUsedWidth(line) : 0;
}

LONG RDGridObject::getMinRowHeight() const {
    LONG least = std::numeric_limits<LONG>::max();
    for (const auto& row : definition_.groups(GridAxis::rows)) {
        if (row->lineSize().cy != 0) least = std::min(least, row->lineSize().cy);
    }
    return least;
}

void RDGridObject::computeLayout() {
    const SizingElements sizing(*this);
    GridLayout(*this).layOut();
}

void RDGridObject::setRect(const RECT& rect) {
    // Moves the grid as a whole in a format event: its elements keep their designed places.
    if (isInFormatEvent()) return setPosition({rect.left, rect.top});
    RDReportObject::setRect(rect);
    computeLayout();
}

bool RDGridObject::resizeContainedObject(RDReportObject& element, const SIZE& size) {
    const SizingElements sizing(*this);
    return GridLayout(*this).resize(element, size);
}

RECT RDGridObject::resizeElement(RDReportObject& element, LONG width, LONG height) {
    resizeContainedObject(element, {keptLength(GridLength{element.getWidth()} + width),
                                    keptLength(GridLength{element.getHeight()} + height)});
    return getBorderRect();
}

LONG RDGridObject::getRequiredCellHeight(const RDReportObject& element) const {
    ObjectPosition place;
    if (!locateObject(element, place)) return 0;
    const auto [row, column, index, kind] = place.sub;
    if (kind != ObjectPosition::none) return std::numeric_limits<LONG>::max();
    LONG height = 0;
    for (const RDGridCell* cell : getEntry(GridAxis::rows, row)->cells()) {
        const bool sideBySide = cell->getSummaryOrientation() == FieldArrangement::sideBySide;
        height = cell->objects_.getMaxLineHeight(element, height, sideBySide ? 0 : index);
    }
    return height;
}

// --- Records

void RDGridObject::gridFields(RecordFields& record, StoredCounts& counts) {
    constexpr RecordKind gridRecord{.tag = 184};
    counts.entries = {getEntryCount(GridAxis::rows), getEntryCount(GridAxis::columns)};
    counts.cells = static_cast<WORD>(definition_.cells().size());
    if (counts.cells != definition_.cells().size()) return record.fail(errors::notSupported);
    record.record(gridRecord, [&](RecordFields& inner) {
        commonFields(inner);
        inner.int16(style_.gridLinesTakeSpace);
        inner.int16(style_.showGrid);
        inner.int32(style_.keptValue);
        inner.int32(headerExtents_.cy);
        inner.int32(headerExtents_.cx);
        inner.packedPair(placedOrigin_.x, placedOrigin_.y);
        inner.int8(gridId_);
        inner.int16(style_.keepColumnsTogether);
        inner.int16(style_.repeatRowLabels);
        inner.int16(style_.suppressEmpty.columns);
        inner.int16(style_.suppressEmpty.rows);
        inner.int16(counts.entries.columns);
        inner.int16(counts.entries.rows);
        inner.int16(counts.cells);
        inner.whileBytesRemain();
        inner.int16(style_.totalsFirst.rows);
        inner.int16(style_.totalsFirst.columns);
        inner.int16(style_.indentRowLabels);
        inner.int32(style_.rowLabelIndent);
    });
    if (record.loading()) style_.rowLabelIndent = boundedLength(style_.rowLabelIndent);
}

ErrorNumber RDGridObject::writeGeometry(TslvStream& stream) const {
    enum : BYTE { gridShown = 1, linesTakeSpace = 2, always = 4, olap = 8, summariesSideBySide = 16 };
    const bool sideBySide =
        !isOlapGrid() && !definition_.cells().empty() &&
        definition_.cells().front()->getSummaryOrientation() == FieldArrangement::sideBySide;
    BYTE flags = always | (style_.showGrid ? gridShown : 0) |
                 (style_.gridLinesTakeSpace ? linesTakeSpace : 0) | (isOlapGrid() ? olap : 0) |
                 (sideBySide ? summariesSideBySide : 0);
    const RecordKind pageRecord{.tag = kind().pageRecordTag, .version = formatPageVersion};
    return saveRecord(stream, pageRecord, [&](RecordFields& record) {
        LONG keptValue = style_.keptValue;
        // Gives the object a name if it has none, because hosts find it by its name.
        CString name = const_cast<RDGridObject*>(this)->getName();
        record.fail(RDReportObject::writeGeometry(stream));
        record.int8(flags);
        record.int32(keptValue);
        for (const GridAxis axis : gridAxes) {
            WORD lines = getHeaderLineCount(axis, true);
            record.packed15(lines);
        }
        record.spareString();
        record.string(name);
    });
}

}  // namespace varnock
