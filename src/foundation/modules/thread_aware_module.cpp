#include "foundation/modules/thread_aware_module.h"

#include "foundation/errors/error_chain.h"
#include "platform/threads/thread_exit.h"

namespace varnock {

VARNOCK_CLASS_RECORD(CZThreadAwareDLL, CZDLL)

namespace {

// The loaded modules that must be initialised and uninitialised on each thread that uses them.
CZLockedSet<CZThreadAwareDLL*>& perThreadModules() {
    static auto* modules = new CZLockedSet<CZThreadAwareDLL*>;
    return *modules;
}

bool mustChangeThread() {
    return isInDllServerMode() && !isOnDllServerThread();
}

}  // namespace

CZThreadAwareDLL::~CZThreadAwareDLL() {
    // Unloads the module on this thread if the server thread can't, which is better than never.
    if (CZThreadAwareDLL::unload()) unloadHere().ignore();
}

ErrorNumber CZThreadAwareDLL::load() {
    if (isLoaded()) return errors::none;
    if (!hasFailed() && mustChangeThread()) return runOnServer(DllRequest::load);
    if (ErrorNumber error = CZDLL::load()) return error;
    if (isInDllServerMode()) bindPerThreadEntryPoints();
    return errors::none;
}

ErrorNumber CZThreadAwareDLL::unload() {
    if (!isLoaded()) return errors::none;
    return mustChangeThread() ? runOnServer(DllRequest::unload) : unloadHere();
}

ErrorNumber CZThreadAwareDLL::unloadHere() {
    endPerThreadUse();
    return CZDLL::unload();
}

ErrorNumber CZThreadAwareDLL::runOnServer(DWORD operation) {
    DllRequest request;
    request.module = this;
    request.operation = operation;
    if (!runOnDllServerThread(request)) return setError(errors::resourcesExhausted);
    return request.failure ? request.failure : ErrorNumber(request.result);
}

bool CZThreadAwareDLL::execute(DllRequest& request) {
    if (request.operation == DllRequest::load) {
        request.result = load().value();
    } else if (request.operation == DllRequest::unload) {
        request.result = unload().value();
    } else {
        return false;
    }
    return true;
}

ErrorNumber CZThreadAwareDLL::call(DllRequest& request) {
    request.module = this;
    if (ErrorNumber error = load()) return error;
    if (!mustChangeThread()) {
        request.perform();
    } else if (isPerThread_) {
        // Calls the module even if its initialisation fails, so that it can report the error itself.
        ensureThreadInitialised();
        request.perform();
    } else if (!runOnDllServerThread(request)) {
        return setError(errors::resourcesExhausted);
    }
    return request.failure;
}

void CZThreadAwareDLL::bindPerThreadEntryPoints() {
    auto* isThreadSafe = module().entry<int()>("IsThreadSafe");
    if (!isThreadSafe || isThreadSafe() == 0) return;
    initPerThread_ = module().entry<InitPerThread>("InitPerThread");
    uninitPerThread_ = module().entry<UninitPerThread>("UninitPerThread");
    bool found;
    isPerThread_ = initPerThread_ && uninitPerThread_ && perThreadModules().add(this, found);
}

void CZThreadAwareDLL::endPerThreadUse() {
    if (!isPerThread_.exchange(false)) return;
    perThreadModules().remove(this);
    cancelAtThreadExit(this);
    threads_.clear();
}

bool CZThreadAwareDLL::ensureThreadInitialised() {
    const DWORD thread = currentThreadId();
    if (threads_.contains(thread)) return true;
    if (initPerThread_() == 0) return false;
    bool found;
    threads_.add(thread, found);
    // Uninitialises the module when the thread ends, because hosts don't announce that, and a new thread may
    // get the same id.
    atThreadExit([](void* self) { static_cast<CZThreadAwareDLL*>(self)->uninitCurrentThread(); }, this);
    return true;
}

void CZThreadAwareDLL::uninitCurrentThread() {
    if (threads_.remove(currentThreadId())) uninitPerThread_();
}

void uninitModulesForCurrentThread() {
    perThreadModules().forEach([](CZThreadAwareDLL* module) { module->uninitCurrentThread(); });
}

}  // namespace varnock
