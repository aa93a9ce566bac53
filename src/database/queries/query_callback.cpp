#include "database/queries/query_callback.h"

#include "foundation/modules/application.h"

namespace varnock {

bool DBQueryCallback::waitForCancel(const std::atomic<bool>& cancelRequested, const Wait& wait) {
    constexpr std::chrono::milliseconds betweenMessages(20);
    busy_ = true;
    bool isOver = false;
    while (!isOver && !cancelRequested) {
        isOver = wait(betweenMessages);
        CZWinApp* const application = isOver ? nullptr : CZWinApp::current();
        while (application && !cancelRequested && application->idleOrPump()) {
        }
    }
    busy_ = false;
    return !isOver;
}

}  // namespace varnock
