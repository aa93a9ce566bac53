// Facts that the compiler finds out about a formula. Among other things, they decide when it can run.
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
    // Whether the formula depends on the previous record (`looksBack`) or the next one (`looksAhead`). This
    // includes calls of OnFirstRecord and OnLastRecord.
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
