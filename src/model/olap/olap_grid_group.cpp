/*
 * Ties one row or column of an OLAP grid to the field for a level of a dimension, and loads and
 * saves that tie. Tagged records go through fields(), archives through loadArchive(), where helper
 * classes turn the stored row, column and condition objects into the one group class. The group
 * asks its field for dimension and level on each call, so both are lost when the field is deleted.
 */
#include "model/olap/olap_grid_group.h"

#include "fields/definitions/olap_fields.h"
#include "foundation/archives/archive_fields.h"
#include "model/grids/grid_object.h"
#include "model/objects/field_object.h"
#include "model/olap/qualify_condition.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDOlapGridGroup, RDGridGroup)

namespace {

// Creates a group from the oldest files, which have separate classes for rows, columns and cells.
template <GridAxis axis>
CObject* makeArchivedOlapGroup() {
    // The factory takes no arguments, so the axis must be a template argument, with one instance
    // for each stored class name.
    return new RDOlapGridGroup(axis);
}
const CRuntimeClass olapRowClass{"RDOlapGridRow", sizeof(RDOlapGridGroup), 0,
                                 makeArchivedOlapGroup<GridAxis::rows>, &RDOlapGridGroup::runtimeClass};
const CRuntimeClass olapColumnClass{"RDOlapGridColumn", sizeof(RDOlapGridGroup), 0,
                                    makeArchivedOlapGroup<GridAxis::columns>, &RDOlapGridGroup::runtimeClass};
const StoredClassRegistration archivedOlapRows{olapRowClass};
const StoredClassRegistration archivedOlapColumns{olapColumnClass};

// Loads a cell with its optional content and hands the content to objects_. Content that belongs
// to another grid than the cell itself makes the record invalid.
class RDOlapGridCell : public RDGridCell {
    VARNOCK_RUNTIME_CLASS(RDOlapGridCell)

    ErrorNumber loadArchive(CArchive& archive) override {
        ArchiveFields fields(archive);
        const RDGridObject* grid = archiveFields(fields);
        bool hasContent = false;
        std::unique_ptr<RDFieldObject> content;
        fields.version();
        fields.int16(hasContent);
        if (hasContent) fields.object(content);
        if (content && content->getOwningGrid() != grid) fields.fail(errors::invalidRecord);
        if (content) objects_.addEntry(std::move(content));
        return fields.error();
    }
};

VARNOCK_STORED_CLASS_RECORD(RDOlapGridCell, RDGridCell)

struct ArchivedOlapCondition : CZObject {
    // The order of these reads is the archive's format and must not change.
    ErrorNumber loadArchive(CArchive& archive) override {
        ArchiveFields fields(archive);
        fields.version();
        fields.object(selection);
        fields.reference(field);
        return fields.error();
    }

    OlapSelectionPtr selection;
    RDOlapGenerationFieldDefinition* field = nullptr;
};

}  // namespace

RDOlapGridGroup::RDOlapGridGroup(GridAxis axis, RDGridObject& grid, RDOlapGenerationFieldDefinition& field,
                                 bool takesCells)
    : RDGridGroup(axis, &grid), field_(&field) {
    // The flag is a member of the base class, so it can't be set in the initializer list.
    takesCells_ = takesCells;
}

// Null if the field is gone or has another class; dimensionName() and level() test for this before
// they use it.
const RDOlapGenerationFieldDefinition* RDOlapGridGroup::generation() const {
    return objectCast<RDOlapGenerationFieldDefinition>(field_.get());
}

CString RDOlapGridGroup::dimensionName() const {
    return generation() && generation()->dimension() ? generation()->dimension()->dimensionName() : CString();
}

LONG RDOlapGridGroup::level() const {
    return generation() ? generation()->level() : 0;
}

bool RDOlapGridGroup::hasTotal() const {
    // The cast needs the next group to be of this class too. For Time 1, Time 2 and Product 1,
    // only the first group has a total. The grid also uses this result to find where a dimension
    // ends.
    const auto* next = static_cast<const RDOlapGridGroup*>(getNextGroup());
    return next && next->dimensionName() == dimensionName();
}

void RDOlapGridGroup::attach() {
    // A name that is already set is kept, even if the field now has another one.
    if (fieldName_.empty() && field_) fieldName_ = field_->getName();
}

void RDOlapGridGroup::fields(RecordFields& record) {
    constexpr WORD endOfCondition = 222;
    // The closing mark is this tag plus one: 213 for rows, 209 for columns. The first record must
    // come before objectFields(), because groupFields() gets the two header flags by reference and
    // objectFields() then uses them.
    const WORD tag = isRow() ? 212 : 208;
    bool hasHeader = false;
    bool hasTotalHeader = false;
    record.record({.tag = tag, .width = LengthWidth::one},
                  [&](RecordFields& inner) { groupFields(inner, hasHeader, hasTotalHeader); });
    record.record({.tag = 221, .width = LengthWidth::one}, [this](RecordFields& inner) {
        olapFieldReference(inner, field_, *grid().getReportDefinition()->getFieldManager());
        // A reference to a field of another class would leave the group without dimension and
        // level.
        inner.check(generation());
    });
    record.mark(endOfCondition);
    objectFields(record, hasHeader, hasTotalHeader, 0);
    record.mark(tag + 1);
}

ErrorNumber RDOlapGridGroup::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive);
    ArchivedOlapCondition condition;
    archiveFields(fields, condition, true);
    selection = condition.selection;
    field_.set(condition.field);
    // Dimension and level both come from the field, so a group without one is an invalid record.
    if (!field_) fields.fail(errors::invalidRecord);
    return fields.error();
}

}  // namespace varnock
