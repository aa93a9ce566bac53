// The dialogs that show how far an export or a print-out has come, as the sinks that feed them.
#pragma once

#include "platform/memory/handle_table.h"
#include "rows/progress/status_sinks.h"

namespace varnock {

// The dialog is there for as long as the sink is, also after the user has asked for `cancel`. None without a
// view.
CountedPtr<DSStatusSink> showExportProgressDialog(Handle hostWindow, std::function<void()> cancel);
CountedPtr<DSStatusSink> showPrintProgressDialog(Handle hostWindow, std::function<void()> cancel);

}  // namespace varnock
