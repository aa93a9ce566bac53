// The windows of the host, which own the dialogs that the library shows.
#pragma once

#include "platform/memory/handle_table.h"

namespace varnock {

// Whether an X11 window with the number `window` exists. Asks the view, and returns false if there is none.
bool isHostWindow(Handle window);

}  // namespace varnock
