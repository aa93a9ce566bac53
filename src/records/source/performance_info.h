// Information on how a data source processes its records, as rows of text that a host can show.
#pragma once

#include <vector>

#include "platform/text/string.h"

namespace varnock {

class DSDataSourceBase;

struct PerformanceInfoEntry {
    CString label;
    CString value;
    CString unit;
    CString remark;
};

struct PerformanceInfoCategory {
    // Returns the size in the largest suitable unit, and the name of that unit in `unit`.
    static DWORD formatSize(DWORD bytes, CString& unit);

    CString title;
    std::vector<PerformanceInfoEntry> entries;
};

// Appends how the records are processed, and which report changes the last check found. Does nothing before
// the first check, or for a drill-down that shows a part of another source's records.
void addDiagnosticRecords(DSDataSourceBase& source, std::vector<PerformanceInfoCategory>& categories);

}  // namespace varnock
