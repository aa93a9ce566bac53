// Finding the page of a group, a text or a record. Pages are made only as far as a search has to go, and a
// cancel is userCancelled.
#pragma once

#include "format/jobs/job_context.h"
#include "format/pages/formatted_page.h"

namespace varnock {

// Where a search begins, and afterwards where it has ended.
struct SearchPlace {
    DWORD page = 1;
    PagePosition position;
    bool isMatch = false;
};

// A host that must stay responsive searches so many pages at a time, and calls again.
struct SearchLimits {
    DWORD mostPages = 0;  // 0 for all
    const bool* stopFlag = nullptr;
};

// The page on which the group begins; 0 when there is no such group.
ErrorNumber findPageOfGroup(ExportPageJobContext& job, GroupPath path, DWORD& page);

ErrorNumber findTextOnPages(ExportPageJobContext& job, const TextSearch& search, bool backward,
                            SearchPlace& place, const SearchLimits& limits = {});

// The next record that is shown and meets the formula.
ErrorNumber findRecordOnPages(ExportPageJobContext& job, RDFormulaFieldDefinition& condition, bool backward,
                              SearchPlace& place, const SearchLimits& limits = {});

}  // namespace varnock
