// How a data source has worked, in rows that a host can show.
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
    // In the unit that reads best.
    static DWORD formatSize(DWORD bytes, CString& unit);

    CString title;
    std::vector<PerformanceInfoEntry> entries;
};

// Appends how the records are processed, and what the last check found changed. Nothing before the first
// check.
void addDiagnosticRecords(DSDataSourceBase& source, std::vector<PerformanceInfoCategory>& categories);

}  // namespace varnock
