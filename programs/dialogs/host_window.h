// Access to the X11 windows of the host program.
#pragma once

#include "platform/base/types.h"

class QWidget;

namespace varnock::dialogs {

// Whether this is the number of an existing X11 window. Returns false on other window systems.
bool isHostWindow(LONG window);
// Makes the host's window the owner of the dialog. Returns false and does nothing if the window no longer
// exists.
bool makeTransientFor(QWidget& dialog, LONG window);

}  // namespace varnock::dialogs
