// The windows of the host, which own the dialogs that the library shows.
#pragma once

#include "platform/memory/handle_table.h"

namespace varnock {

// `window` is the number of an X11 window, which the view looks for. False without a view.
bool isHostWindow(Handle window);

}  // namespace varnock
