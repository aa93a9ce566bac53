// Installs the dialogs in the hooks through which lower folders ask the user.
#pragma once

namespace varnock {

// Installs the dialogs for the rest of the process. Whether they can be shown is checked each time.
void installDialogs();

}  // namespace varnock
