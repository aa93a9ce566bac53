#include "fields/definitions/running_total_field.h"

#include <algorithm>

#include "fields/definitions/field_records.h"
#include "fields/definitions/formula_field.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDRunningTotalFieldDefinition, RDSummaryFieldDefinitionBase)

namespace {

constexpr RecordKind runningTotalRecord{.tag = 128, .width = LengthWidth::four};

SummarySettings summaryPart(const RunningTotalSettings& settings) {
    SummarySettings part;
    part.field = settings.field;
    part.operation = settings.operation;
    part.secondField = settings.secondField;
    part.operationParameter = settings.operationParameter;
    part.isPercentage = settings.isPercentage;
    return part;
}

}  // namespace

RDRunningTotalFieldDefinition::RDRunningTotalFieldDefinition(RDFieldManagerBase* owner,
                                                             const RunningTotalSettings& settings)
    : RDSummaryFieldDefinitionBase(owner, summaryPart(settings)),
      resetCondition_(settings.resetCondition),
      evaluateCondition_(settings.evaluateCondition) {
    setName(settings.name);
}

ValueType RDRunningTotalFieldDefinition::getNameAndValueType(CString& text) const {
    text.clear();
    const CString summarized = summarizedField_ ? summarizedField_->getName() : CString();
    if (summarized.empty()) return valueType();
    const CString second = secondaryField_ ? secondaryField_->getName() : CString();
    text = getName() + u": " +
           summaryDisplayText(operation_, summarized, second, operationParameter_, isPercentage_);
    return valueType();
}

std::vector<RDFieldDefinition*> RDRunningTotalFieldDefinition::conditionFields() const {
    std::vector<RDFieldDefinition*> fields;
    for (const RDRunningTotalCondition* condition : {resetCondition(), evaluateCondition()}) {
        if (!condition) continue;
        if (condition->field()) fields.push_back(condition->field());
        if (condition->formula()) fields.push_back(condition->formula());
    }
    return fields;
}

bool RDRunningTotalFieldDefinition::dependsOnStringComparison() const {
    return RDSummaryFieldDefinitionBase::dependsOnStringComparison() ||
           std::ranges::any_of(conditionFields(), [](const RDFieldDefinition* field) {
               return field->dependsOnStringComparison();
           });
}

std::vector<RDFieldDefinition*> RDRunningTotalFieldDefinition::usedFields() const {
    std::vector<RDFieldDefinition*> fields = RDSummaryFieldDefinitionBase::usedFields();
    for (RDFieldDefinition* field : conditionFields()) fields.push_back(field);
    return fields;
}

void RDRunningTotalFieldDefinition::update(CZObject* sender, DWORD hint1, WordParam hint2) {
    const bool losesOperand =
        hint1 == hint::deleted && sender && (sender == getSummarizedField() || sender == getSecondaryField());
    RDSummaryFieldDefinitionBase::update(sender, hint1, hint2);
    if (losesOperand && !isClaimed() && owner()) owner()->deleteField(*this);
}

void RDRunningTotalFieldDefinition::fields(RecordFields& record) {
    PendingFieldReferences references;
    summaryRecord(record, references, false);
    for (CountedPtr<RDRunningTotalCondition>* member : {&resetCondition_, &evaluateCondition_}) {
        CountedPtr<RDRunningTotalCondition> condition = *member;
        if (!condition || record.loading()) condition = new RDRunningTotalCondition;
        condition->fields(record, references);
        if (record.loading()) *member = std::move(condition);
    }
    record.whileBytesRemain();
    record.int16(isPercentage_);
    handOverReferences(record, *this, std::move(references));
}

RecordKind RDRunningTotalFieldDefinition::recordKind() const {
    return runningTotalRecord;
}

ErrorNumber RDRunningTotalFieldDefinition::resolveFieldReferences(const PendingFieldReferences& references) {
    if (ErrorNumber error = RDSummaryFieldDefinitionBase::resolveFieldReferences(references)) return error;
    // Skips the references of the two operands, which come before those of the conditions.
    std::size_t next = 2;
    for (RDRunningTotalCondition* condition : {resetCondition(), evaluateCondition()}) {
        if (!condition || !condition->hasStoredReference() || next >= references.size()) continue;
        RDFieldDefinition* field = nullptr;
        if (ErrorNumber error = resolveOperand(references[next++], *this, field)) return error;
        if (ErrorNumber error = condition->takeReference(field)) return error;
    }
    return errors::none;
}

void RDRunningTotalFieldDefinition::finishLoading() {
    const ReportInterface* report = owner() ? owner()->getReport() : nullptr;
    for (RDRunningTotalCondition* condition : {resetCondition(), evaluateCondition()}) {
        if (report && condition) condition->bindGroup(*report);
    }
}

ErrorNumber RDRunningTotalFieldDefinition::writeDescription(TslvStream& stream) const {
    return saveDescription(stream, 610, *this);
}

}  // namespace varnock
