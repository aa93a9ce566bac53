/*
 * Works out which cube members belong to a cursor's current record, and uses them to fetch a slice
 * of an OLAP grid or the text of a label. The grid's conditions drive both: a condition takes its
 * member from record fields, a fixed name or a parameter. `readSliceMembers` collects the members
 * in the order of the conditions, and `getOlapGrid` passes them to the grid manager of the
 * cursor's data source. The instance class stores just its key and one text, and a single function
 * describes its layout for saving and loading.
 */
#include "records/instances/olap_instance.h"

#include "cubes/facts/member_tree.h"
#include "database/engine/value_conversions.h"
#include "model/analysis/analysis_object.h"
#include "model/olap/member_names.h"
#include "records/cursor/record_cursor.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source_base.h"
#include "rows/values/field_values.h"
#include "totals/olap/olap_grid_manager.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(DSOlapGridInstance, DSGridInstance)

namespace {

// Whether the field has no value because there are no records. Parameters have values even then.
bool hasNoValue(const RecordCursor& cursor, const RDFieldDefinition& field) {
    return cursor.hasNoRecords() && field.getKind() == FieldKind::database;
}

// Returns the field's value in the form of a member's key. It is empty for null, and for values that name no
// member.
ErrorNumber readMemberName(RecordCursor& cursor, const RDFieldDefinition& field, CString& name) {
    name.clear();
    const void* value = nullptr;
    if (hasNoValue(cursor, field)) return errors::none;
    // A null `value` without an error means that the field is null, so the name stays empty.
    if (ErrorNumber error = cursor.getValue(RecordPlace::current, field, value); error || !value)
        return error;
    const ValueType type = field.recordValueType();
    // Numeric values are scaled by 100 here, so 1250 gives the key for 12.5. Other types go
    // through the cube's own text form, because the result must match a member's key.
    name = isNumericType(type) ? olapKeyOfNumber(fieldValueToDouble(type, value) / 100.0L)
                               : textOfCubeValue(toEngineValue(value, type));
    return errors::none;
}

ErrorNumber readFirstMemberName(RecordCursor& cursor, const std::vector<RDFieldDefinition*>& fields,
                                CString& name) {
    name.clear();
    for (const RDFieldDefinition* field : fields) {
        // Stops at the first field that names a member. If none does, the text is empty and there
        // is no error.
        if (ErrorNumber error = readMemberName(cursor, *field, name); error || !name.empty()) return error;
    }
    return errors::none;
}

ErrorNumber readMemberKeys(RecordCursor& cursor, const std::vector<RDFieldDefinition*>& fields,
                           CString& keys) {
    keys.clear();
    for (const RDFieldDefinition* field : fields) {
        CString key;
        if (ErrorNumber error = readMemberName(cursor, *field, key)) return error;
        // Distinguishes a missing record from a null: without records a database field gives
        // `noOlapKey`, but a null in an existing record keeps its empty key.
        if (hasNoValue(cursor, *field)) key = noOlapKey;
        // Empty keys get their separator too, so that positions are kept: "A", null and "B" give
        // A, two separators and B.
        if (field != fields.front()) keys += olapKeySeparator;
        keys += key;
    }
    return errors::none;
}

ErrorNumber readConditionMember(RecordCursor& cursor, const RDOlapGridQualifyDimCondition& condition,
                                CString& name) {
    if (condition.isFieldForm()) return readMemberKeys(cursor, condition.getFields(), name);
    // This is the final result for a fixed condition. For a parameter, `readMemberName` clears it
    // and reads the current value.
    name = condition.memberName;
    if (condition.isFixed()) return errors::none;
    const RDFieldDefinition* parameter = condition.findParameter();
    return parameter ? readMemberName(cursor, *parameter, name) : setError(errors::notSupported);
}

ErrorNumber readParameterCaption(RecordCursor& cursor, RDOlapGridObject& grid,
                                 const RDOlapGridQualifyDimCondition& condition, CString& text) {
    if (ErrorNumber error = readConditionMember(cursor, condition, text)) return error;
    // The parameter still has the member for which the caption was stored, so the cube isn't
    // needed.
    if (text == condition.memberName && !condition.memberCaption.empty()) {
        text = condition.memberCaption;
        return errors::none;
    }
    const CString dimension = condition.dimensionName();
    // Ignores errors of the cube, because saved data is shown even without it.
    if (grid.prepareView()) clearCurrentError();
    // Falls back to the member's key if the cube is unavailable or doesn't know the member.
    text = grid.findMemberText(dimension, text).value_or(text);
    return errors::none;
}

}  // namespace

void DSOlapGridInstance::fields(RecordFields& record) {
    constexpr WORD version = 0x0701;
    // Loading runs through this same function, so the order of the three records is the file
    // format: text, key, end mark.
    record.record({.tag = 120, .version = version, .width = LengthWidth::four},
                  [this](RecordFields& inner) { inner.string(viewText_); });
    keyRecord(record);
    record.mark({.tag = 121, .version = version, .width = LengthWidth::none});
}

ErrorNumber DSOlapGridInstance::save(TslvStream& stream) const {
    // The cast is needed because `fields` serves both directions and so can't be const.
    return saveFields(
        stream, [this](RecordFields& record) { const_cast<DSOlapGridInstance&>(*this).fields(record); });
}

ErrorNumber DSOlapGridInstance::load(TslvStream& stream) {
    return loadFields(stream, [this](RecordFields& record) { fields(record); });
}

RDOlapGridObject* findOlapGridOf(RDReportObject& object) {
    const auto* analysis = objectCast<RDAnalysisObject>(&object);
    const auto* values =
        analysis ? objectCast<RDOlapValueGridDefinition>(analysis->getValueGridDefinition()) : nullptr;
    return values ? values->gridObject() : asOlapGrid(&object);
}

ErrorNumber readSliceMembers(RecordCursor& cursor, const RDOlapGridObject& grid, OlapSliceMembers& members) {
    members.clear();
    for (const RDOlapGridQualifyDimCondition& condition : grid.qualifyDimConditions()) {
        // Adds the entry before reading it, so that member n belongs to condition n even if its
        // name is empty. After an error the list is incomplete.
        if (ErrorNumber error = readConditionMember(cursor, condition, members.emplace_back())) return error;
    }
    return errors::none;
}

ErrorNumber getOlapGrid(RecordCursor& cursor, RDOlapGridObject& object, CountedPtr<DSValueGrid>& grid,
                        DSStatusSink* sink) {
    // Cleared first, so that the caller gets null after an early return. Without a data source
    // that happens with no error, so callers must check the grid as well as the result.
    grid.reset();
    OlapSliceMembers members;
    if (ErrorNumber error = readSliceMembers(cursor, object, members); error || !cursor.dataSource())
        return error;
    return cursor.dataSource()->getDataSourceManager().getOlapGridManager().getGrid(object, members, grid,
                                                                                    sink);
}

ErrorNumber getOlapLabelText(RecordCursor& cursor, RDOlapGridObject& grid,
                             const RDOlapGridSectionHeadingObject::Element& label, CString& text) {
    const auto* condition = findQualifyDimCondition(grid.qualifyDimConditions(), label.dimensionName);
    if (!condition) return setError(errors::notSupported);
    ErrorNumber error;
    if (condition->isFieldForm()) {
        std::vector<RDFieldDefinition*> fields;
        for (const FieldReference& field : label.fields) {
            // Skips references whose field no longer exists.
            if (field) fields.push_back(field.get());
        }
        error = readFirstMemberName(cursor, fields, text);
    } else if (condition->isFixed()) {
        text = label.text->getText(true);
    } else {
        error = readParameterCaption(cursor, grid, *condition, text);
    }
    // For a dimension "Country" and the text "France", the label becomes "Country = France".
    if (grid.getSectionHeading().showDimensionNames) text = label.dimensionName + u" = " + text;
    return error;
}

}  // namespace varnock
