// Facts that the compiler finds out about a formula. They decide when it can run and who must be notified of
// it.
#pragma once

#include "fields/value_types.h"

namespace varnock {

struct FormulaFacts {
    bool usesRecordData = false;
    bool usesSummaries = false;
    bool usesRunningTotals = false;
    bool needsPrintTime = false;
    bool usesParameters = false;
    bool usesPreviousOrNext = false;
    // Also set if the formula only asks whether there is a previous or next record.
    bool looksBack = false;
    bool looksAhead = false;
    bool usesCurrentDateTime = false;
    bool usesStringComparison = false;
    bool usesDefaultAttribute = false;
    bool usesCurrentFieldValue = false;
    bool usesToWords = false;
    bool usesAlerts = false;
    bool usesTotalPageCount = false;
    bool usesMemoFields = false;
    bool usesPageTimeSpecials = false;
    // Not set for variables that the formula only reads.
    bool usesNonLocalVariables = false;
    bool usesSharedVariables = false;
};

// The purpose of a formula. It decides the default result and how the formula is compiled.
enum class FormulaKind : DWORD {
    ordinary = 0,
    recordSelection = 1,
    groupSelection = 2,
    recordSearch = 3,
    groupSearch = 4,
    groupOrder = 5,
    condition = 6,
    unnamed = 7,
    runningTotalCondition = 8,
    groupName = 9,
    additionalSelection = 10,
    customFunction = 11,
    alertCondition = 12,
    alertMessage = 13
};

}  // namespace varnock
