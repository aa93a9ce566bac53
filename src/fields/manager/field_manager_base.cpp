// Default implementations, which find and create nothing.
#include "fields/manager/field_manager_base.h"

#include "fields/definitions/formula_field_base.h"
#include "fields/manager/stored_references.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDFieldManagerBase, CZObject)

ErrorNumber RDFieldManagerBase::findFieldByFormulaName(const CString&, RDFieldDefinition*& field) {
    field = nullptr;
    return errors::none;
}

ErrorNumber RDFieldManagerBase::getOrCreateSpecialVarField(QVSpecialVarType, RDFieldDefinition*& field) {
    field = nullptr;
    return errors::notImplemented;
}

ErrorNumber RDFieldManagerBase::getOrCreateSummaryField(const SummarySettings&, RDFieldDefinition*& field) {
    field = nullptr;
    return errors::notImplemented;
}

ErrorNumber RDFieldManagerBase::getOrCreateGroupNameField(GroupKind, WORD, RDFieldDefinition*& field) {
    field = nullptr;
    return errors::notImplemented;
}

bool RDFieldManagerBase::forEachDatabaseField(const FieldVisitor&) {
    return false;
}

bool RDFieldManagerBase::forEachFormulaField(const FieldVisitor&) {
    return false;
}

void RDFieldManagerBase::deleteFormulaField(RDFormulaFieldDefinitionBase& field) {
    deleteField(field);
}

ErrorNumber RDFieldManagerBase::resolveReferences(RDFieldDefinition& owner,
                                                  PendingFieldReferences references) {
    return owner.resolveFieldReferences(references);
}

}  // namespace varnock
