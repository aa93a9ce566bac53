#include "charts/maps/map_dispatcher.h"

#include "charts/maps/map_host.h"
#include "foundation/errors/machine_failures.h"
#include "foundation/modules/server_thread.h"
#include "foundation/threads/conditional_lock.h"
#include "foundation/threads/thread_context.h"
#include "platform/threads/thread_memory.h"

namespace varnock {

DSMapJobDispatcher::DSMapJobDispatcher() = default;

// No job can be waiting, because callers hold the dispatcher.
DSMapJobDispatcher::~DSMapJobDispatcher() {
    if (!worker_.joinable()) return;
    {
        const std::lock_guard hold(queueLock_);
        isStopping_ = true;
    }
    queueChanged_.notify_one();
    worker_.join();
}

ErrorNumber DSMapJobDispatcher::initializeMapInterface() {
    if (!findMapControlModule()) return errors::notSupported;
    try {
        if (locksAreOn()) worker_ = std::thread(&DSMapJobDispatcher::workerMain, this);
    } catch (const std::system_error&) {
        return errors::memoryFull;
    }
    // Doesn't process messages while it waits, because the caller of this function holds a lock.
    const auto makeControl = [this] {
        control_ = std::make_unique<DSMapControl>();
        return control_->initializeControl();
    };
    return perform(makeControl, false);
}

ErrorNumber DSMapJobDispatcher::run(const Job& job) {
    return isInherited() ? setError(errors::notSupported) : perform([&] { return job(*control_); }, true);
}

ErrorNumber DSMapJobDispatcher::perform(std::function<ErrorNumber()> work, bool servesMessages) {
    return guarded([&] {
        if (!worker_.joinable()) {
            const std::lock_guard hold(controlLock_);
            return work();
        }
        const auto request = std::make_shared<Request>();
        request->work = std::move(work);
        {
            const std::lock_guard hold(queueLock_);
            queue_.push_back(request);
        }
        queueChanged_.notify_one();
        try {
            if (servesMessages) waitWithMessagePump(request->done);
        } catch (...) {
            // Waits for the work, because it uses variables on this stack.
            request->done.wait();
            throw;
        }
        request->done.wait();
        return request->result ? setError(request->result) : errors::none;
    });
}

std::shared_ptr<DSMapJobDispatcher::Request> DSMapJobDispatcher::popRequest() {
    std::unique_lock hold(queueLock_);
    queueChanged_.wait(hold, [this] { return isStopping_ || !queue_.empty(); });
    if (queue_.empty()) return nullptr;
    std::shared_ptr<Request> oldest = std::move(queue_.front());
    queue_.pop_front();
    return oldest;
}

void DSMapJobDispatcher::workerMain() {
    reserveThreadMemory();
    initPerThread();
    while (const std::shared_ptr<Request> request = popRequest()) {
        request->result = guarded(request->work);
        request->done.set();
    }
    control_.reset();
    uninitPerThread();
}

std::shared_ptr<DSMapJobDispatcher> getMapJobDispatcher() {
    struct Shared {
        std::mutex lock;
        std::weak_ptr<DSMapJobDispatcher> dispatcher;
    };
    // Never destroyed, because threads of a host may draw while the process exits.
    static Shared& shared = *new Shared;

    const std::lock_guard hold(shared.lock);
    std::shared_ptr<DSMapJobDispatcher> dispatcher = shared.dispatcher.lock();
    if (dispatcher && !dispatcher->isInherited()) return dispatcher;
    dispatcher = makeForThisProcess<DSMapJobDispatcher>();
    if (const ErrorNumber error = dispatcher->initializeMapInterface()) {
        // Throws errors such as too little memory. Otherwise the map would be missing from a page that counts
        // as complete.
        if (isFailureOfMachine(error)) throwErrorCode(error);
        return nullptr;
    }
    shared.dispatcher = dispatcher;
    return dispatcher;
}

}  // namespace varnock
