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

    // Adds the libraries and kinds of objects that the document and its subreports use.
    ErrorNumber gatherReportInfo(const RDReportDocument& document);
    ErrorNumber write(IStorage& storage) const;
    // Reads the libraries, so that a missing one can be named. Returns none if the stream is missing or can't
    // be read.
    static std::vector<UFUsedFunctionsInUFL> readLibraries(IStorage& storage);
};

}  // namespace varnock
