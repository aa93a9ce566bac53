// Modules that other vendors write: each says whether it can be called from several threads.
#pragma once

#include "foundation/modules/dll.h"
#include "foundation/modules/server_thread.h"
#include "foundation/threads/read_write_lock.h"

namespace varnock {

class CZThreadAwareDLL : public CZDLL {
    VARNOCK_RUNTIME_CLASS(CZThreadAwareDLL)

    using CZDLL::CZDLL;
    ~CZThreadAwareDLL() override;

    ErrorNumber load() override;
    ErrorNumber unload() override;
    // Runs an operation on the calling thread. False if the module has no such operation. Derived classes add
    // their entry points here and call them through `call`.
    virtual bool execute(DllRequest& request);

    // Calls the module's "InitPerThread", unless it has succeeded on this thread before. False if it fails.
    bool ensureThreadInitialised();
    void uninitCurrentThread();

protected:
    // Loads the module and runs the operation on the calling thread or, if the module doesn't allow that, on
    // the server thread.
    ErrorNumber call(DllRequest& request);

private:
    using InitPerThread = int();
    using UninitPerThread = int();

    ErrorNumber runOnServer(DWORD operation);
    ErrorNumber unloadHere();
    void bindPerThreadEntryPoints();
    void endPerThreadUse();

    // Whether the module can be called on every thread on which its "InitPerThread" has run. `threads_` has
    // the ids of these threads.
    std::atomic<bool> isPerThread_{false};
    CZLockedSet<DWORD> threads_;
    InitPerThread* initPerThread_ = nullptr;
    UninitPerThread* uninitPerThread_ = nullptr;
};

// Ends the calling thread's use of every module. Called when its last application object is deleted.
void uninitModulesForCurrentThread();

}  // namespace varnock
