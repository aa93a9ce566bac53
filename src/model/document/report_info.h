// The stream "ReportInfo": what a report needs in order to run, for tools that don't read the report itself.
#pragma once

#include "formula/function_libraries/function_usage.h"
#include "platform/storage/storage.h"

namespace varnock {

class RDReportDocument;

struct ReportInfoSummary {
    std::vector<UFUsedFunctionsInUFL> libraries;
    bool hasCharts = false;
    bool hasMaps = false;
    bool hasCrossTabs = false;
    bool hasOlapGrids = false;

    // Adds what the document and its subreports have.
    ErrorNumber gatherReportInfo(const RDReportDocument& document);
    ErrorNumber write(IStorage& storage) const;
    // To name a library that is missing. None when the stream isn't there or can't be read.
    static std::vector<UFUsedFunctionsInUFL> readLibraries(IStorage& storage);
};

}  // namespace varnock
