// The analysis of which levels of a report can use records that the database has grouped and totalled,
// instead of the details.
#pragma once

#include <vector>

#include "platform/base/types.h"

namespace varnock {

class RDReportDefinition;
enum class QVSummaryType : LONG;

// The report levels that share one set of records: those after the `last` of the previous range, up to this
// `last`. `first` is always 0.
struct LevelRange {
    WORD first = 0;
    WORD last = 0;

    friend bool operator==(const LevelRange&, const LevelRange&) = default;
};

// Ordered from the outermost range. The last one ends with the details.
using LevelRanges = std::vector<LevelRange>;

enum class GroupByPurpose {
    grouping,   // finds the levels that the server may group
    keeping,    // checks, with fewer rules, whether a file's grouped records can still be used
    formatting  // finds the levels that can be formatted without their details
};

// The report's formulas must be compiled. `groupingRefused` means that the database can't group after all.
LevelRanges analyzeGroupBy(const RDReportDefinition& report, GroupByPurpose purpose,
                           bool groupingRefused = false);

// Returns the first level that uses the records of `range`; 0 if it isn't in `ranges`.
WORD findRangeStart(const LevelRanges& ranges, LevelRange range) noexcept;
// Returns the level of the innermost group that isn't hidden; 0 if there is none.
WORD getFirstVisibleLevel(const RDReportDefinition& report);
// May connect to the database.
bool canGroupOnServer(const RDReportDefinition& report);
bool isServerSummaryOperation(QVSummaryType operation) noexcept;

}  // namespace varnock
