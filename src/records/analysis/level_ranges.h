// How far a report's levels can be served by records that come grouped and summed up, in place of its
// details.
#pragma once

#include <vector>

#include "platform/base/types.h"

namespace varnock {

class RDReportDefinition;
enum class QVSummaryType : LONG;

// Records of level `last` serve the levels up to it that the range before doesn't serve. All ranges are read
// from level 0 on.
struct LevelRange {
    WORD first = 0;
    WORD last = 0;

    friend bool operator==(const LevelRange&, const LevelRange&) = default;
};

// From the outermost one on; the last one ends with the details.
using LevelRanges = std::vector<LevelRange>;

enum class GroupByPurpose {
    grouping,   // what the server may group
    keeping,    // what it may have grouped for the records of older files, which pages need not agree with
    formatting  // which levels can be formatted without their details
};

// The report's formulas are compiled. `groupingRefused`: grouping on the server had to be given up.
LevelRanges analyzeGroupBy(const RDReportDefinition& report, GroupByPurpose purpose,
                           bool groupingRefused = false);

// The first level that the range serves; 0 when it isn't one of them.
WORD findRangeStart(const LevelRanges& ranges, LevelRange range) noexcept;
// That of the innermost group that isn't hidden; 0 when there is none.
WORD getFirstVisibleLevel(const RDReportDefinition& report);
// It may connect to the database.
bool canGroupOnServer(const RDReportDefinition& report);
bool isServerSummaryOperation(QVSummaryType operation) noexcept;

}  // namespace varnock
