// The X11 windows of the host.
#pragma once

#include "platform/base/types.h"

class QWidget;

namespace varnock::dialogs {

// On other window systems no number names a window.
bool isHostWindow(LONG window);
// False, and nothing happens, when the window has gone.
bool makeTransientFor(QWidget& dialog, LONG window);

}  // namespace varnock::dialogs
