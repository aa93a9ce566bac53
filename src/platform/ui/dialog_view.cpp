#include "platform/ui/dialog_view.h"

#include <unistd.h>

#include <cstdlib>
#include <mutex>

#include "platform/files/native_path.h"
#include "platform/modules/loader.h"
#include "platform/ui/dialog_link.h"

namespace varnock {

namespace {

struct ViewOfProcess {
    std::mutex lock;
    std::shared_ptr<DialogView> replacement;
    std::shared_ptr<DialogLink> link;
    bool hasFailed = false;
};

ViewOfProcess& viewOfProcess() {
    static auto* one = new ViewOfProcess;
    return *one;
}

bool hasDisplay() {
    for (const char* name : {"DISPLAY", "WAYLAND_DISPLAY"}) {
        if (const char* display = secure_getenv(name); display && *display) return true;
    }
    return false;
}

}  // namespace

std::shared_ptr<DialogView> dialogView() {
    ViewOfProcess& own = viewOfProcess();
    const std::lock_guard hold(own.lock);
    if (own.replacement) return own.replacement;
    if (own.hasFailed || !hasDisplay()) return nullptr;
    if (own.link && own.link->isAlive()) return own.link;
    const std::string program = nativePath(currentInstanceFolder()) + "varnock-dialogs";
    if (::access(program.c_str(), X_OK) != 0) return nullptr;
    own.link = DialogLink::start(program);
    own.hasFailed = !own.link;
    return own.link;
}

void setDialogView(std::shared_ptr<DialogView> view) {
    ViewOfProcess& own = viewOfProcess();
    const std::lock_guard hold(own.lock);
    own.replacement = std::move(view);
    own.hasFailed = false;
}

}  // namespace varnock
