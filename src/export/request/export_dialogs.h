// Where a request asks its user, and shows how far a job has come.
#pragma once

#include "export/modules/module_registry.h"
#include "export/printing/print_job.h"

namespace varnock {

class ExportDialogs {
public:
    // Both answer false for a cancel.
    virtual bool chooseModules(PagedDocument& document, Handle parentWindow,
                               const ExportModuleLists& installed, ExportModulePair& choice) = 0;
    virtual bool choosePrintOptions(PagedDocument& document, Handle parentWindow, PrintOptions& options) = 0;

    // Shown for as long as the answered sink lives; the user cancels through the job. None for nothing to
    // show.
    virtual CountedPtr<DSStatusSink> showExportProgress(ExportJobContext& job, Handle parentWindow) = 0;
    virtual CountedPtr<DSStatusSink> showPrintProgress(ExportJobContext& job, Handle parentWindow) = 0;

protected:
    ~ExportDialogs() = default;
};

// Answers the former dialogs. While there are none, every question is answered with Cancel and progress is
// unseen. Dialogs must outlive their use.
ExportDialogs* setExportDialogs(ExportDialogs* dialogs) noexcept;
ExportDialogs* exportDialogs() noexcept;

}  // namespace varnock
