/*
 * Resolves, compares and stores the rule that fixes one dimension of a cube. The dimension and the
 * fields are held as references that can become null, so they are checked again at each use, while
 * a parameter is kept by name and looked up in the field manager that owns the dimension. `fields`
 * reads and writes the record form with the same code, and `loadArchive` reads the archived form.
 * Both fail without a dimension, because the name by which `findQualifyDimCondition` finds a
 * condition comes from it.
 */
#include "model/olap/qualify_condition.h"

#include "fields/definitions/olap_fields.h"
#include "fields/definitions/parameter_field.h"
#include "fields/manager/field_manager_interface.h"
#include "fields/manager/stored_references.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/records/record_fields.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDOlapGridQualifyDimCondition, CZObject)

RDOlapGridQualifyDimCondition::RDOlapGridQualifyDimCondition(RDOlapDimensionFieldDefinition& dimension,
                                                             const CString& member)
    : memberName(member), dimension_(&dimension) {}

RDOlapDimensionFieldDefinition* RDOlapGridQualifyDimCondition::dimensionField() const noexcept {
    return objectCast<RDOlapDimensionFieldDefinition>(dimension_.get());
}

CString RDOlapGridQualifyDimCondition::dimensionName() const {
    return dimensionField() ? dimensionField()->dimensionName() : CString();
}

std::vector<RDFieldDefinition*> RDOlapGridQualifyDimCondition::getFields() const {
    std::vector<RDFieldDefinition*> living;
    for (const FieldReference& field : fields_) {
        if (field) living.push_back(field.get());
    }
    return living;
}

void RDOlapGridQualifyDimCondition::addField(RDFieldDefinition& field) {
    // Fields now select the member, so a fixed name no longer applies. `fields` also stores the
    // name only if the list of fields is empty.
    memberName.clear();
    fields_.emplace_back(&field);
}

void RDOlapGridQualifyDimCondition::setParameterName(const CString& name) {
    // `std::exchange` returns the former name, so the caption survives if the same name is set
    // again.
    if (std::exchange(parameterName_, name) != name) memberCaption.clear();
    // An empty name drops the marked parameter. A name that isn't found leaves the former mark as
    // it is.
    if (RDFieldDefinition* parameter = findParameter(); parameter || name.empty())
        usedParameter_.set(parameter);
}

RDFieldDefinition* RDOlapGridQualifyDimCondition::findParameter() const {
    // The manager is reached through the dimension, so a condition that has lost its dimension
    // finds no parameter either.
    const auto* manager = dimension_ ? objectCast<RDFieldManagerInterface>(dimension_->owner()) : nullptr;
    return manager && !parameterName_.empty() ? manager->findParameterFieldByName(parameterName_) : nullptr;
}

void RDOlapGridQualifyDimCondition::collectFields(FieldCollector& collector) const {
    if (dimension_) dimension_->collectFields(collector);
    for (RDFieldDefinition* field : getFields()) field->collectFields(collector);
    if (RDFieldDefinition* parameter = findParameter()) parameter->collectFields(collector);
}

const RDOlapGridQualifyDimCondition* findQualifyDimCondition(const QualifyDimConditions& conditions,
                                                             const CString& dimension) {
    // The first match counts. The result points into the list, so don't keep it while the list
    // changes.
    const auto found =
        std::ranges::find(conditions, dimension, &RDOlapGridQualifyDimCondition::dimensionName);
    return found == conditions.end() ? nullptr : &*found;
}

bool qualifyDimConditionsEqual(const QualifyDimConditions& a, const QualifyDimConditions& b) {
    // With equal sizes, a match for each condition of `a` is enough, provided that no dimension
    // occurs twice in a list. Fields and parameters aren't compared.
    return a.size() == b.size() && std::ranges::all_of(a, [&](const RDOlapGridQualifyDimCondition& one) {
               const RDOlapGridQualifyDimCondition* other = findQualifyDimCondition(b, one.dimensionName());
               return other && other->memberName == one.memberName;
           });
}

// --- Records

void olapFieldReference(RecordFields& record, FieldReference& field, const RDFieldManagerBase& manager) {
    StoredFieldReference stored(field.get());
    stored.fields(record);
    if (!record.loading() || record.error()) return;
    RDFieldDefinition* read = nullptr;
    record.fail(stored.resolve(manager, read));
    field.set(read);
}

bool olapFieldList(RecordFields& record, std::vector<FieldReference>& fields,
                   const RDFieldManagerBase& manager) {
    const auto isEmpty = [](const FieldReference& field) { return !field; };
    std::erase_if(fields, isEmpty);
    record.list16(fields, [&](FieldReference& field) { olapFieldReference(record, field, manager); });
    // Must be taken before the null references go: a stored list with a single null reference
    // gives true and an empty list, and `fields` then knows that no member name follows.
    const bool hasAny = !fields.empty();
    std::erase_if(fields, isEmpty);
    return hasAny;
}

void RDOlapGridQualifyDimCondition::fields(RecordFields& record, const RDFieldManagerBase& manager) {
    bool hasSelection = selection != nullptr;
    record.record({.tag = 228}, [&](RecordFields& inner) {
        olapFieldReference(inner, dimension_, manager);
        inner.check(dimensionField());
        bool hasFields = olapFieldList(inner, fields_, manager);
        if (!hasFields) {
            inner.string(memberName);
            inner.packed15(kind_);
        }
        inner.whileBytesRemain();
        inner.int16(hasSelection);
        // Repeats what the list has already shown. The value read here isn't used.
        inner.packed15(hasFields);
        inner.string(parameterName_);
        inner.string(memberCaption);
    });
    // Loading fills `parameterName_` without `setParameterName`, so the parameter is marked here.
    if (record.loading()) usedParameter_.set(findParameter());
    if (hasSelection) olapSelectionFields(record, selection);
}

ErrorNumber RDOlapGridQualifyDimCondition::loadArchive(CArchive& archive) {
    constexpr WORD withKind = 0x0501;
    ArchiveFields fields(archive);
    const WORD version = fields.version(withKind);
    RDOlapDimensionFieldDefinition* dimension = nullptr;
    fields.reference(dimension);
    if (!dimension) fields.fail(errors::invalidRecord);
    dimension_.set(dimension);
    bool hasFields = false;
    fields.int16(hasFields);
    if (hasFields) {
        CZTypedPtrArray<RDFieldDefinition> listed;
        fields.references(listed);
        // May add null references, which `getFields` leaves out.
        for (RDFieldDefinition* field : listed) fields_.emplace_back(field);
    } else {
        fields.optionalString(memberName);
        // Archives of another version hold no kind, so it stays 0.
        if (version == withKind) fields.int16(kind_);
    }
    return fields.error();
}

void RDOlapGridQualifyDimCondition::readArchivedList(ArchiveFields& fields,
                                                     QualifyDimConditions& conditions) {
    CZTypedPtrArray<RDOlapGridQualifyDimCondition> listed;
    fields.references(listed);
    for (const RDOlapGridQualifyDimCondition* condition : listed) {
        if (condition) conditions.push_back(*condition);
    }
}

}  // namespace varnock
