#include "fields/definitions/running_total_condition.h"

#include "fields/definitions/field_records.h"
#include "fields/definitions/formula_field.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDRunningTotalCondition, CZObjectWithDependencies)

using Kind = QVRunningTotalCondition;

bool RDRunningTotalCondition::setKind(Kind kind) {
    if (kind == kind_ || kind > Kind::formula) return false;
    if (kind != Kind::changeOfField) field_.set(nullptr);
    if (kind != Kind::changeOfGroup) setGroup(nullptr);
    if (kind != Kind::formula) formula_.set(nullptr);
    kind_ = kind;
    return true;
}

bool RDRunningTotalCondition::setField(RDFieldDefinition* field) {
    if (field == field_.get()) return false;
    field_.set(field);
    return true;
}

RDFormulaFieldDefinition* RDRunningTotalCondition::formula() const noexcept {
    return static_cast<RDFormulaFieldDefinition*>(formula_.get());
}

void RDRunningTotalCondition::setFormula(RDFormulaFieldDefinition* formula) {
    formula_.set(formula);
}

void RDRunningTotalCondition::setGroup(ReportAreaPair* group) {
    if (group != group_) {
        if (group_) group_->removeDependant(this);
        group_ = group;
        if (group) group->addDependant(this);
    }
    groupLevel_ = group ? static_cast<WORD>(group->groupLevel()) : 0;
}

bool RDRunningTotalCondition::isSameCondition(const RDRunningTotalCondition& other) const {
    if (kind_ != other.kind_) return false;
    if (kind_ != Kind::formula) return field_.get() == other.field_.get() && group_ == other.group_;
    const RDFormulaFieldDefinition* own = formula();
    const RDFormulaFieldDefinition* others = other.formula();
    return own == others ||
           (own && others && own->text() == others->text() && own->syntax() == others->syntax());
}

void RDRunningTotalCondition::update(CZObject* sender, DWORD hint1, WordParam) {
    if (!sender) return;
    if (sender == group_ && hint1 == hint::groupNumberChanged)
        groupLevel_ = static_cast<WORD>(group_->groupLevel());
    if (hint1 != hint::deleted) return;
    if (sender == field_.get()) field_.set(nullptr);
    if (sender == group_ || sender == formula_.get()) setKind(Kind::none);
}

void RDRunningTotalCondition::fields(RecordFields& record, PendingFieldReferences& references) {
    Kind kind = kind_;
    record.packed15(kind);
    if (record.loading()) {
        record.check(kind <= Kind::formula);
        if (record.error()) return;
        kind_ = kind;
    }
    if (kind == Kind::changeOfField) fieldReference(record, field_.get(), references);
    if (kind == Kind::changeOfGroup) record.int16(groupLevel_);
    if (kind == Kind::formula) fieldReference(record, formula_.get(), references);
}

bool RDRunningTotalCondition::hasStoredReference() const noexcept {
    return kind_ == Kind::changeOfField || kind_ == Kind::formula;
}

ErrorNumber RDRunningTotalCondition::takeReference(RDFieldDefinition* field) {
    if (kind_ == Kind::changeOfField) {
        field_.set(field);
    } else if (auto* formula = objectCast<RDFormulaFieldDefinition>(field); formula || !field) {
        formula_.set(formula);
    } else {
        return errors::wrongVersion;
    }
    return errors::none;
}

void RDRunningTotalCondition::bindGroup(const ReportInterface& report) {
    if (kind_ != Kind::changeOfGroup || groupLevel_ == 0 || groupLevel_ > report.getGroupCount()) return;
    setGroup(report.getGroupAreaPair(groupLevel_ - 1));
}

}  // namespace varnock
