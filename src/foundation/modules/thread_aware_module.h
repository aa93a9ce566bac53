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
    // Runs an operation on the present thread; false when the module has no such operation. Kinds of modules
    // add their entry points here and call them through `call`.
    virtual bool execute(DllRequest& request);

    // True when the module's "InitPerThread" has succeeded on the calling thread.
    bool ensureThreadInitialised();
    void uninitCurrentThread();

protected:
    // Loads the module and runs the operation where the module can stand it: on the calling thread, or on the
    // server thread.
    ErrorNumber call(DllRequest& request);

private:
    using InitPerThread = int();
    using UninitPerThread = int();

    ErrorNumber runOnServer(DWORD operation);
    ErrorNumber unloadHere();
    void bindPerThreadEntryPoints();
    void endPerThreadUse();

    // The module can be called on any thread that it has prepared; these are in `threads_`.
    std::atomic<bool> isPerThread_{false};
    CZLockedSet<DWORD> threads_;
    InitPerThread* initPerThread_ = nullptr;
    UninitPerThread* uninitPerThread_ = nullptr;
};

// Ends the calling thread's use of every module; called when its last application object goes.
void uninitModulesForCurrentThread();

}  // namespace varnock
