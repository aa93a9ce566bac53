#include <algorithm>

#include "fields/definitions/field_records.h"
#include "fields/definitions/summary_field.h"
#include "foundation/text/number_text.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDSummaryFieldDefinitionBase, RDFieldDefinition)

namespace {

// Whether the operation works with values of the type. Memos and blobs can only be counted; texts and dates
// also have a maximum, for example.
bool suits(QVSummaryType operation, ValueType type) {
    if (isMemoType(type)) return isCount(operation);
    if (isBlobOrGraphicType(type)) return operation == QVSummaryType::count;
    return isNumericType(type) || !needsNumbers(operation);
}

}  // namespace

RDSummaryFieldDefinitionBase::RDSummaryFieldDefinitionBase(RDFieldManagerBase* owner,
                                                           const SummarySettings& settings)
    : RDFieldDefinition(owner) {
    take(settings);
    computeValueType();
}

SummarySettings RDSummaryFieldDefinitionBase::settings() const {
    return {.field = summarizedField_.get(),
            .operation = operation_,
            .secondField = secondaryField_.get(),
            .operationParameter = operationParameter_,
            .hierarchicalType = hierarchicalType_,
            .percentageOfLevel = percentageOfLevel(),
            .gridPercentageKind = crossTabPercentageKind_,
            .isPercentage = isPercentage_};
}

void RDSummaryFieldDefinitionBase::take(const SummarySettings& settings) {
    interrupted_.reset();
    operation_ = settings.operation;
    operationParameter_ = settings.operationParameter;
    percentageOfLevel_ = settings.percentageOfLevel;
    crossTabPercentageKind_ = settings.gridPercentageKind;
    hierarchicalType_ = settings.hierarchicalType;
    isPercentage_ = settings.isPercentage;
    secondaryField_.set(settings.secondField);
    summarizedField_.set(settings.field);
}

void RDSummaryFieldDefinitionBase::change(const SummarySettings& settings) {
    const ValueType oldType = valueType();
    const DWORD oldLength = valueLength();
    take(settings);
    if (summarizedField_) suitOperationTo(summarizedField_->valueType());
    computeValueType();
    announceChange(oldType, oldLength);
}

// Replaces an operation that doesn't suit the type by a count. Returns whether the operation has changed.
bool RDSummaryFieldDefinitionBase::suitOperationTo(ValueType type) {
    if (suits(operation_, type)) return false;
    operationParameter_ = 0;
    secondaryField_.set(nullptr);
    return std::exchange(operation_, QVSummaryType::count) != QVSummaryType::count;
}

void RDSummaryFieldDefinitionBase::announceChange(ValueType oldType, DWORD oldLength) {
    clearCachedName();
    notifyDependants(hint::fieldNameOrTypeChanged);
    if (valueType() != oldType) {
        notifyDependants(hint::valueTypeChanged, static_cast<WordParam>(oldType));
    } else {
        notifyDependants(hint::stateChanged, oldLength);
    }
}

void RDSummaryFieldDefinitionBase::computeValueType() {
    ValueShape shape{ValueType::string, maxStringLength};
    if (summarizedField_) {
        const bool wasUnsigned = valueType() == ValueType::int32u;
        shape = summaryResult(operation_, {summarizedField_->valueType(), summarizedField_->valueLength()},
                              isPercentage_);
        if (isCount(operation_) && wasUnsigned && shape.type == ValueType::int32s)
            shape.type = ValueType::int32u;
    }
    storeValueType(shape.type);
    storeValueLength(shape.length);
}

bool RDSummaryFieldDefinitionBase::isTemplateField() const {
    return summarizedField_ && summarizedField_->isTemplateField();
}

bool RDSummaryFieldDefinitionBase::dependsOnStringComparison() const {
    return summarizedField_ && summarizedField_->valueType() == ValueType::string && picksValue(operation_);
}

std::vector<RDFieldDefinition*> RDSummaryFieldDefinitionBase::usedFields() const {
    std::vector<RDFieldDefinition*> fields;
    if (summarizedField_) fields.push_back(summarizedField_.get());
    if (secondaryField_) fields.push_back(secondaryField_.get());
    return fields;
}

void RDSummaryFieldDefinitionBase::collectFields(FieldCollector& collector) {
    if (!collector.add(*this)) return;
    if (getKind() == FieldKind::summary && !collector.includeOperands()) return;
    collector.follow(usedFields());
}

namespace {

// Limits the recursion when summaries notify each other, because a file may have a chain of thousands of
// running totals. Ignoring the rest of the chain does no harm: a running total of another running total never
// has a value.
class ChangeInRow {
public:
    static bool isTooLong() noexcept { return length_ == 200; }
    ChangeInRow() noexcept { ++length_; }
    ~ChangeInRow() { --length_; }

private:
    static inline thread_local int length_ = 0;
};

}  // namespace

void RDSummaryFieldDefinitionBase::update(CZObject* sender, DWORD hint1, WordParam hint2) {
    if (ChangeInRow::isTooLong()) return;
    const ChangeInRow change;
    const RDFieldDefinition* changed = nullptr;
    for (const RDFieldDefinition* operand : {summarizedField_.get(), secondaryField_.get()}) {
        if (operand && operand == sender) changed = operand;
    }
    if (!changed) return;
    if (hint1 == hint::deleted) {
        summarizedField_.set(nullptr);
        secondaryField_.set(nullptr);
        computeValueType();
        // Notifies last, because a dependant may release the summary and so delete it.
        notifyDependants(hint::deleted);
    } else if (hint1 == hint::valueTypeChanged || hint1 == hint::stateChanged) {
        const ValueType oldType = valueType();
        const DWORD oldLength = valueLength();
        const Operation former{operation_, operationParameter_};
        const bool hadSecondField = static_cast<bool>(secondaryField_);
        bool isOther = suitOperationTo(changed->valueType());
        if (isOther) {
            if (!hadSecondField) interrupted_ = former;
        } else if (interrupted_ && suits(interrupted_->type, changed->valueType())) {
            operation_ = interrupted_->type;
            operationParameter_ = interrupted_->parameter;
            interrupted_.reset();
            isOther = true;
        }
        computeValueType();
        if (isOther || valueType() != oldType || valueLength() != oldLength)
            announceChange(oldType, oldLength);
    } else if (hint1 == hint::evaluationTimeChanged) {
        // Notifies the formulas that name this total, so that they are checked again: formulas may only name
        // totals of fields that have a value for each record.
        notifyDependants(hint1, hint2);
    }
}

CString RDSummaryFieldDefinitionBase::operationCall() const {
    const TextView function = summaryFunction(operation_);
    const CString summarized = summarizedField_ ? summarizedField_->getFormulaForm() : CString();
    if (function.empty() || summarized.empty()) return {};
    CString text = function;
    if (takesParameter(operation_)) {
        CString parameter;
        formatUShort(parameter, operationParameter_);
        text += parameter + u", ";
    }
    text += summarized;
    if (takesSecondField(operation_)) {
        text += u", ";
        if (secondaryField_) text += secondaryField_->getFormulaForm();
    }
    return text;
}

void RDSummaryFieldDefinitionBase::summaryRecord(RecordFields& record, PendingFieldReferences& references,
                                                 bool withPercentage) {
    record.record({.tag = 126, .width = LengthWidth::four}, [&](RecordFields& inner) {
        rootRecord(inner, *this);
        inner.packed15(operation_);
        WORD unused = 0;
        inner.packed15(unused);
        inner.int16(operationParameter_);
        fieldReference(inner, summarizedField_.get(), references);
        fieldReference(inner, secondaryField_.get(), references);
        inner.whileBytesRemain();
        bool isPercentage = !inner.loading() && withPercentage && isPercentage_;
        inner.int16(isPercentage);
        WORD level = percentageOfLevel();
        if (isPercentage) inner.int16(level);
        if (inner.loading()) isPercentage_ = isPercentage;
        inner.packed15(hierarchicalType_);
        inner.packed15(crossTabPercentageKind_);
        if (crossTabPercentageKind_ != 0) inner.int16(level);
        if (inner.loading()) percentageOfLevel_ = level;
        // Ends the record with the operation that a count replaces. Other programs read only the count.
        if (inner.loading() ? !inner.more() : !interrupted_) return;
        Operation operation = interrupted_.value_or(Operation{});
        inner.int16(operation.type);
        inner.int16(operation.parameter);
        interrupted_ = operation;
    });
}

ErrorNumber RDSummaryFieldDefinitionBase::resolveFieldReferences(const PendingFieldReferences& references) {
    RDFieldDefinition* operands[2]{};
    for (std::size_t i = 0; i < std::min(references.size(), std::size(operands)); ++i) {
        if (ErrorNumber error = resolveOperand(references[i], *this, operands[i])) return error;
    }
    summarizedField_.set(operands[0]);
    secondaryField_.set(operands[1]);
    return errors::none;
}

}  // namespace varnock
