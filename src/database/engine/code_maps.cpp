#include "database/engine/code_maps.h"

#include "rows/selection/field_range_set.h"

namespace varnock {

namespace {

constexpr LONG firstHostJoinType = 4;
constexpr std::pair<QELinkOperator, QEJoinType> hostJoinTypes[] = {
    {QELinkOperator::equal, QEJoinType::inner},          {QELinkOperator::equal, QEJoinType::leftOuter},
    {QELinkOperator::equal, QEJoinType::rightOuter},     {QELinkOperator::equal, QEJoinType::fullOuter},
    {QELinkOperator::greater, QEJoinType::inner},        {QELinkOperator::less, QEJoinType::inner},
    {QELinkOperator::greaterOrEqual, QEJoinType::inner}, {QELinkOperator::lessOrEqual, QEJoinType::inner},
    {QELinkOperator::notEqual, QEJoinType::inner},
};

}  // namespace

QESummary summaryOperationToQueryEngine(QVSummaryType operation) noexcept {
    using enum QESummary;
    constexpr QESummary summaries[] = {
        sum,     average, sampleVariance,     sampleStandardDeviation,     maximum,
        minimum, count,   populationVariance, populationStandardDeviation, distinctCount};
    const auto index = static_cast<std::size_t>(operation);
    return index < std::size(summaries) ? summaries[index] : none;
}

void joinTypeToLinkOperator(LONG hostJoinType, QELinkOperator& comparison, QEJoinType& joinType) noexcept {
    const bool isKnown = hostJoinType >= firstHostJoinType && hostJoinType < advancedJoinType;
    std::tie(comparison, joinType) = hostJoinTypes[isKnown ? hostJoinType - firstHostJoinType : 0];
}

LONG linkOperatorToJoinType(QELinkOperator comparison, QEJoinType joinType) noexcept {
    static_assert(firstHostJoinType + std::size(hostJoinTypes) == advancedJoinType);
    return firstHostJoinType +
           static_cast<LONG>(std::ranges::find(hostJoinTypes, std::pair(comparison, joinType)) -
                             hostJoinTypes);
}

QEOperator conditionOperatorToQueryEngine(ConditionKind kind) noexcept {
    switch (kind) {
        case ConditionKind::notEqual:
        case ConditionKind::notInRange:
        case ConditionKind::notInValues:
        case ConditionKind::notInRanges:
            return QEOperator::notIn;
        case ConditionKind::less:
            return QEOperator::less;
        case ConditionKind::greater:
            return QEOperator::greater;
        case ConditionKind::lessOrEqual:
            return QEOperator::lessOrEqual;
        case ConditionKind::greaterOrEqual:
            return QEOperator::greaterOrEqual;
        case ConditionKind::like:
        case ConditionKind::likeAny:
            return QEOperator::like;
        case ConditionKind::notLike:
        case ConditionKind::likeNone:
            return QEOperator::notLike;
        case ConditionKind::startsWith:
        case ConditionKind::startsWithAny:
            return QEOperator::startsWith;
        case ConditionKind::notStartsWith:
        case ConditionKind::startsWithNone:
            return QEOperator::notStartsWith;
        case ConditionKind::isNull:
            return QEOperator::isNull;
        case ConditionKind::isNotNull:
            return QEOperator::isNotNull;
        default:
            return QEOperator::in;
    }
}

}  // namespace varnock
