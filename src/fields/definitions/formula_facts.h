// What the compiler finds out about a formula; it decides when the formula can run and who must hear of it.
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
    // Asking whether there is a previous or next record counts here, too.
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
    // Variables that the formula only reads don't count here.
    bool usesNonLocalVariables = false;
    bool usesSharedVariables = false;
};

// What a formula is for: decides its default result and how it is compiled.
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
