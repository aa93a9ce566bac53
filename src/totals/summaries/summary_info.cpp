#include "totals/summaries/summary_info.h"

#include "fields/definitions/summary_field.h"

namespace varnock {

namespace {

ValueType typeOfOperand(const RDFieldDefinition* field) {
    return field ? field->recordValueType() : ValueType::none;
}

bool fitsOperation(QVSummaryType operation, ValueType values, ValueType result) {
    if (summaryFunction(operation).empty()) return false;
    const bool isEngineNumber = result == ValueType::number || result == ValueType::currency;
    if (isCount(operation))
        return isEngineNumber || result == ValueType::int32s || result == ValueType::int32u;
    if (isNumericType(values)) return isEngineNumber;
    return picksValue(operation) && !needsNumbers(operation) && result == values &&
           !isBlobOrGraphicType(values);
}

}  // namespace

DSSummaryInfo::DSSummaryInfo(RDSummaryFieldDefinitionBase& field, TextOrder texts)
    : summaryField_(&field, FieldClaim::observe),
      summarizedField_(field.getSummarizedField(), FieldClaim::observe),
      secondField_(takesSecondField(field.operation()) ? field.getSecondaryField() : nullptr,
                   FieldClaim::observe),
      operation_(field.operation()),
      valueType_(typeOfOperand(summarizedField())),
      secondType_(typeOfOperand(secondField())),
      resultType_(field.valueType()),
      option_(takesParameter(operation_) ? field.operationParameter() : 0),
      texts_(texts),
      isPercentage_(field.isPercentage() && resultType_ == ValueType::number),
      isRunningTotal_(field.getKind() == FieldKind::runningTotal),
      restarts_(summarizedField_ && (summarizedField_->getKind() == FieldKind::runningTotal ||
                                     summarizedField_->usesRunningTotals())),
      tellsValuesApart_(operation_ == QVSummaryType::distinctCount || operation_ == QVSummaryType::mode ||
                        operation_ == QVSummaryType::nthMostFrequent) {
    // Makes a summary ignore all values if its second field is missing, or if its types don't fit its
    // operation, which may happen in a damaged file.
    const bool lacksSecondField = takesSecondField(operation_) && !secondField_;
    if (lacksSecondField || !fitsOperation(operation_, valueType_, resultType_))
        summarizedField_.set(nullptr);
}

RDSummaryFieldDefinitionBase* DSSummaryInfo::summaryField() const noexcept {
    return static_cast<RDSummaryFieldDefinitionBase*>(summaryField_.get());
}

bool DSSummaryInfo::countsAllValues() const noexcept {
    using enum QVSummaryType;
    return operation_ == distinctCount || operation_ == median || operation_ == percentile ||
           operation_ == mode || operation_ == nthMostFrequent;
}

bool DSSummaryInfo::canShareValuesWith(const DSSummaryInfo& other) const noexcept {
    const auto canShare = [](const DSSummaryInfo& info) {
        return info.countsAllValues() && !info.isRunningTotal_ && !info.onRequestOnly &&
               (info.sourceKind == SummarySource::records || info.sourceKind == SummarySource::deeperLevel) &&
               info.summaryField_ && info.summaryField()->hierarchicalSummaryType() == 0;
    };
    return canShare(*this) && canShare(other) && summarizedField() == other.summarizedField();
}

WORD DSSummaryInfoList::add(const DSSummaryInfo& info) {
    const WORD index = size();
    WORD keeper = 0;
    while (keeper < index && !infos_[keeper].canShareValuesWith(info)) ++keeper;
    infos_.emplace_back(info).keeperIndex_ = keeper;
    infos_[keeper].tellsValuesApart_ |= info.tellsValuesApart_;
    return index;
}

std::optional<WORD> DSSummaryInfoList::findSummaryIndex(const RDFieldDefinition& field) const noexcept {
    for (WORD i = 0; i < size(); ++i) {
        if (infos_[i].summaryField_.get() == &field) return i;
    }
    return std::nullopt;
}

}  // namespace varnock
