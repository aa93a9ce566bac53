// Finds the page of a group, a text or a record. Formats pages only as far as necessary. Returns
// userCancelled after a cancel.
#pragma once

#include "format/jobs/job_context.h"
#include "format/pages/formatted_page.h"

namespace varnock {

// Where a search begins and, afterwards, where it has ended.
struct SearchPlace {
    DWORD page = 1;
    PagePosition position;
    bool isMatch = false;
};

// Limits for a host that must stay responsive: it searches this number of pages and then calls again.
struct SearchLimits {
    DWORD maxPages = 0;  // 0 means no limit
    const bool* stopFlag = nullptr;
};

// Gets the page on which the group begins, or 0 if there is no such group.
ErrorNumber findPageOfGroup(ExportPageJobContext& job, GroupPath path, DWORD& page);

ErrorNumber findTextOnPages(ExportPageJobContext& job, const TextSearch& search, bool backward,
                            SearchPlace& place, const SearchLimits& limits = {});

// Finds the next visible record that meets the condition.
ErrorNumber findRecordOnPages(ExportPageJobContext& job, RDFormulaFieldDefinition& condition, bool backward,
                              SearchPlace& place, const SearchLimits& limits = {});

}  // namespace varnock
