// Translates codes for summaries, joins and conditions, which hosts, reports and the query engine number
// differently.
#pragma once

#include "database/engine/engine_query.h"
#include "fields/definitions/summary_operations.h"

namespace varnock {

enum class ConditionKind : LONG;

// Returns `none` for an operation that no database computes.
QESummary summaryOperationToQueryEngine(QVSummaryType operation) noexcept;

// The number that hosts see for links other than the join types 4 (equal) to 12 (not equal).
inline constexpr LONG advancedJoinType = 13;
// Sets an inner join on equal values for an unknown number.
void joinTypeToLinkOperator(LONG hostJoinType, QELinkOperator& comparison, QEJoinType& joinType) noexcept;
LONG linkOperatorToJoinType(QELinkOperator comparison, QEJoinType joinType) noexcept;

QEOperator conditionOperatorToQueryEngine(ConditionKind kind) noexcept;

}  // namespace varnock
