// The windows of the host, which own the dialogs that the library shows.
#pragma once

#include "platform/memory/handle_table.h"

namespace varnock {

// The number is that of an X11 window. Whoever shows the dialogs knows them; without a view there are none.
bool isHostWindow(Handle window);

}  // namespace varnock
