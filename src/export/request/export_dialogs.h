// The dialogs in which a request asks the user and shows the progress of a job.
#pragma once

#include "export/modules/module_registry.h"
#include "export/printing/print_job.h"

namespace varnock {

class ExportDialogs {
public:
    // Return false if the user cancels.
    virtual bool chooseModules(PagedDocument& document, Handle parentWindow,
                               const ExportModuleLists& installed, ExportModulePair& choice) = 0;
    virtual bool choosePrintOptions(PagedDocument& document, Handle parentWindow, PrintOptions& options) = 0;

    // Show the progress as long as the returned sink exists. The user cancels through the job. Return null if
    // there is nothing to show.
    virtual CountedPtr<DSStatusSink> showExportProgress(ExportJobContext& job, Handle parentWindow) = 0;
    virtual CountedPtr<DSStatusSink> showPrintProgress(ExportJobContext& job, Handle parentWindow) = 0;

protected:
    ~ExportDialogs() = default;
};

// Returns the previous dialogs. Without dialogs, every question counts as cancelled, and no progress is
// shown. Dialogs must exist as long as they are in use.
ExportDialogs* setExportDialogs(ExportDialogs* dialogs) noexcept;
ExportDialogs* exportDialogs() noexcept;

}  // namespace varnock
