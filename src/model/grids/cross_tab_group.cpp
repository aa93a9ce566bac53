// The row and column groups of cross-tabs. Their conditions are group options, like those of a report's
// groups.
#include "foundation/archives/archive_fields.h"
#include "model/grids/grid_object.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDCrossTabGroup, RDGridGroup)

namespace {

// Creates a group from the oldest files, which have separate classes for rows and columns.
template <GridAxis axis>
CObject* makeArchivedGroup() {
    return new RDCrossTabGroup(axis);
}
const CRuntimeClass archivedRowClass{"RDCrossTabRow", sizeof(RDCrossTabGroup), 0,
                                     makeArchivedGroup<GridAxis::rows>, &RDCrossTabGroup::runtimeClass};
const CRuntimeClass archivedColumnClass{"RDCrossTabColumn", sizeof(RDCrossTabGroup), 0,
                                        makeArchivedGroup<GridAxis::columns>, &RDCrossTabGroup::runtimeClass};
const StoredClassRegistration archivedRows{archivedRowClass};
const StoredClassRegistration archivedColumns{archivedColumnClass};

}  // namespace

RDCrossTabGroup::RDCrossTabGroup(GridAxis axis, RDGridObject* grid, RDFieldDefinition* field)
    : RDGridGroup(axis, grid), options_(field, 0, QVSortDirection::ascending) {}

bool RDCrossTabGroup::hasTotal() const {
    return index() == 0 || getNextGroup();
}

void RDCrossTabGroup::attach() {
    RDFieldDefinition* field = getConditionField();
    // Removes and adds the group as a dependant of the field, so that it is the newest one. The newest is
    // notified first, and the group must learn of the field's deletion before its options do.
    watchedField_.set(nullptr);
    watchedField_.set(field);
    if (!field || index() == 0) return;
    if (fieldName_.empty()) fieldName_ = field->getName();
    const auto number = static_cast<WORD>(grid().gridId() << 8 | (index() - 1));
    options_.attach(grid().getReportDefinition(), number,
                    isRow() ? GroupKind::gridRow : GroupKind::gridColumn, true);
}

void RDCrossTabGroup::setGroupOptions(const RDGroupOptions& options) {
    if (options.conditionField() != getConditionField()) {
        // Notifies the header of the new field, which the assignment below doesn't do.
        options_.setConditionField(options.conditionField());
        fieldName_.clear();
    }
    options_ = options;
    attach();
    grid().validateHighlightingGroupRefs();
}

void RDCrossTabGroup::update(CZObject*, DWORD hint1, WordParam) {
    RDReportDefinition* report = hint1 == hint::deleted ? grid().getReportDefinition() : nullptr;
    if (report) report->deleteObject(grid(), true);
}

void RDCrossTabGroup::fields(RecordFields& record) {
    constexpr WORD beforeOptions = 223;
    constexpr WORD afterOptions = 224;
    const WORD tag = isRow() ? 210 : 206;

    bool hasHeader = false;
    bool hasTotalHeader = false;
    auto labelCount = static_cast<WORD>(summaryLabels().size());
    record.record({.tag = tag, .width = LengthWidth::one}, [&](RecordFields& inner) {
        groupFields(inner, hasHeader, hasTotalHeader);
        inner.whileBytesRemain();
        inner.int16(labelCount);
    });
    record.mark(beforeOptions);
    record.custom([&](TslvStream& stream) { return options_.load(stream, *grid().getReportDefinition()); },
                  [&](TslvStream& stream) { return options_.saveRecord(stream); });
    record.mark(afterOptions);
    objectFields(record, hasHeader, hasTotalHeader, labelCount);
    record.mark(tag + 1);
}

ErrorNumber RDCrossTabGroup::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive);
    archiveFields(fields, options_);
    return fields.error();
}

}  // namespace varnock
