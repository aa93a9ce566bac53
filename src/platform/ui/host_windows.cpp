#include "platform/ui/host_windows.h"

#include "platform/ui/dialog_view.h"

namespace varnock {

bool isHostWindow(Handle window) {
    const std::shared_ptr<DialogView> view = dialogView();
    return view && view->isHostWindow(window);
}

}  // namespace varnock
