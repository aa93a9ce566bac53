// The windows of the host, which own the dialogs that the library shows.
#pragma once

#include "platform/base/hook.h"
#include "platform/memory/handle_table.h"

namespace varnock {

// Whoever shows the dialogs knows the windows; without anybody, there are none.
Hook<bool(Handle window)>& hostWindowHook();
bool isHostWindow(Handle window);

}  // namespace varnock
