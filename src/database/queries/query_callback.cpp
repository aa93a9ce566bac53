#include "database/queries/query_callback.h"

#include "foundation/modules/application.h"
#include "platform/threads/job_cancel.h"

namespace varnock {

void DBQueryCallback::serveMessagesDuring(const Wait& wait) {
    constexpr std::chrono::milliseconds betweenMessages(20);
    while (!wait(betweenMessages)) {
        CZWinApp* const application = CZWinApp::current();
        while (application && !isJobCancelled() && application->idleOrPump()) {
        }
    }
}

}  // namespace varnock
