// The status sinks that show the progress of exporting and printing in dialogs.
#pragma once

#include "platform/memory/handle_table.h"
#include "rows/progress/status_sinks.h"

namespace varnock {

// Return the sink that updates the dialog, or null if dialogs can't be shown. The dialog remains until the
// sink is deleted, even after the user has cancelled.
CountedPtr<DSStatusSink> showExportProgressDialog(Handle hostWindow, std::function<void()> cancel);
CountedPtr<DSStatusSink> showPrintProgressDialog(Handle hostWindow, std::function<void()> cancel);

}  // namespace varnock
