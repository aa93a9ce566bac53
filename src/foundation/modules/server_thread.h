// The one thread on which modules run that can't be called from several threads.
#pragma once

#include <memory>
#include <stop_token>

#include "foundation/errors/error_number.h"
#include "platform/base/types.h"
#include "platform/threads/sync.h"

namespace varnock {

class CZThreadAwareDLL;
class CZThreadContext;

// A call into a module, made on the caller's stack.
struct DllRequest {
    static constexpr DWORD load = 0;
    static constexpr DWORD unload = 1;
    // Each kind of module numbers its entry points from here.
    static constexpr DWORD firstOwn = 2;

    CZThreadAwareDLL* module = nullptr;
    DWORD operation = load;
    // Written by the module's `execute`.
    LONG result = 0;
    // Filled in on the way to the server thread.
    std::shared_ptr<CEvent> done;
    CZThreadContext* context = nullptr;
    std::stop_token job;
    // The operation's own arguments.
    void* arguments = nullptr;
    // Set when the operation was not carried out.
    ErrorNumber failure;

    // Carries the operation out on the present thread.
    void perform();
};

// From here on, modules of the thread-aware kind run on the server thread; false when it can't be started.
bool enableDllServerMode();
void disableDllServerMode();
bool isInDllServerMode() noexcept;
bool isOnDllServerThread() noexcept;
// Runs the request there while the caller's messages are served; false when it did not run, as for a caller
// without a thread context, which has no place for the errors.
bool runOnDllServerThread(DllRequest& request);

// Handles the calling thread's messages until the event is signalled.
void waitWithMessagePump(CEvent& event);

}  // namespace varnock
