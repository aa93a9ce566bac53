#include "foundation/modules/thread_aware_module.h"

#include "foundation/errors/error_chain.h"
#include "platform/threads/thread_exit.h"

namespace varnock {

VARNOCK_CLASS_RECORD(CZThreadAwareDLL, CZDLL)

namespace {

// The loaded modules that each thread has to begin and end its use of.
CZLockedSet<CZThreadAwareDLL*>& perThreadModules() {
    static auto* modules = new CZLockedSet<CZThreadAwareDLL*>;
    return *modules;
}

bool mustChangeThread() {
    return isInDllServerMode() && !isOnDllServerThread();
}

}  // namespace

CZThreadAwareDLL::~CZThreadAwareDLL() {
    // Without the server thread it is still better unloaded here than never.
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
        // A module that fails to prepare is called all the same and answers for itself.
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
    // Threads of hosts end without a word, and their numbers are given to others.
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
