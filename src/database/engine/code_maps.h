// The small codes that hosts, reports and the query engine number differently.
#pragma once

#include "database/engine/engine_query.h"
#include "fields/definitions/summary_operations.h"

namespace varnock {

enum class ConditionKind : LONG;

// None for what no database computes.
QESummary summaryOperationToQueryEngine(QVSummaryType operation) noexcept;

// The hosts' join types run from 4 (equal) to 12 (not equal); this one stands for all other links.
inline constexpr LONG advancedJoinType = 13;
// An inner join on equal values for a number that names no other.
void joinTypeToLinkOperator(LONG hostJoinType, QELinkOperator& comparison, QEJoinType& joinType) noexcept;
LONG linkOperatorToJoinType(QELinkOperator comparison, QEJoinType joinType) noexcept;

QEOperator conditionOperatorToQueryEngine(ConditionKind kind) noexcept;

}  // namespace varnock
