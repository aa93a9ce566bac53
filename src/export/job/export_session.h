// A format module and a destination module, started for one report.
#pragma once

#include "export/modules/module_jobs.h"
#include "export/records/record_builder.h"

namespace varnock {

// Modules with their options, ready to be started.
struct BoundModules : ExportModulePair {
    ExportOptionBlock formatOptions;
    ExportOptionBlock destinationOptions;
    // The file name that a destination suggests if it asks the user for a file.
    CString suggestedFile;
};

// Runs the format module and the destination module of an export. Without an `ExportJob`, a session only asks
// them for options and opens no file.
class ExportSession {
public:
    ExportSession(const BoundModules& modules, WORD drillDownLevel);

    // Returns userCancelled if a module cancels.
    ErrorNumber start(RDReportDefinition& report, ExportHandle parentWindow);
    // Marks the export as successful. Otherwise, the modules are told of a failure when they end.
    void markSucceeded() noexcept { format_.hasSucceeded = destination_.hasSucceeded = true; }

    ExportRecordBuilder& records() noexcept { return records_; }
    FormatModuleJob& format() noexcept { return format_; }
    DestinationModuleJob& destination() noexcept { return destination_; }

private:
    // Each member must outlive those below it.
    const BoundModules modules_;
    ExportRecordBuilder records_;
    FormatModuleJob format_;
    DestinationModuleJob destination_;
};

}  // namespace varnock
