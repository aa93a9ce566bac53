#include "platform/ui/host_windows.h"

namespace varnock {

Hook<bool(Handle)>& hostWindowHook() {
    static auto* hook = new Hook<bool(Handle)>;
    return *hook;
}

bool isHostWindow(Handle window) {
    const auto test = hostWindowHook().get();
    return test && (*test)(window);
}

}  // namespace varnock
