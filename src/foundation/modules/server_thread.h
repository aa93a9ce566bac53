// The server thread, which runs all modules that can't be called from several threads.
#pragma once

#include <memory>
#include <stop_token>

#include "foundation/errors/error_number.h"
#include "platform/base/types.h"
#include "platform/threads/sync.h"

namespace varnock {

class CZThreadAwareDLL;
class CZThreadContext;

// A call of a module, on the caller's stack.
struct DllRequest {
    static constexpr DWORD load = 0;
    static constexpr DWORD unload = 1;
    // The operations that classes derived from `CZThreadAwareDLL` add are numbered from here on.
    static constexpr DWORD firstOwn = 2;

    CZThreadAwareDLL* module = nullptr;
    DWORD operation = load;
    // Written by the module's `execute`.
    LONG result = 0;
    // Set by `runOnDllServerThread`: the event that signals the end of the operation, and the caller's thread
    // context and job.
    std::shared_ptr<CEvent> done;
    CZThreadContext* context = nullptr;
    std::stop_token job;
    // The operation's own arguments.
    void* arguments = nullptr;
    // The error if the module has no such operation, or if the operation threw an exception.
    ErrorNumber failure;

    // Runs the operation on the calling thread.
    void perform();
};

// Starts the server thread, on which modules run from now on unless they say that they are thread-safe. False
// if it can't be started.
bool enableDllServerMode();
void disableDllServerMode();
bool isInDllServerMode() noexcept;
bool isOnDllServerThread() noexcept;
// Runs the request on the server thread, and handles the caller's messages meanwhile. False if it did not
// run, for instance because the caller has no thread context in which errors could be recorded.
bool runOnDllServerThread(DllRequest& request);

// Handles the calling thread's messages until the event is signalled.
void waitWithMessagePump(CEvent& event);

}  // namespace varnock
