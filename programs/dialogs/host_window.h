// The X11 windows of the host.
#pragma once

#include "platform/base/types.h"

class QWidget;

namespace varnock::dialogs {

// Whether this is the number of an existing X11 window. Returns false on other window systems.
bool isHostWindow(LONG window);
// False, and nothing happens, when the window has gone.
bool makeTransientFor(QWidget& dialog, LONG window);

}  // namespace varnock::dialogs
