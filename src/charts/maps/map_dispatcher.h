// The one door to the map control, for all reports and threads of the process.
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <thread>

#include "foundation/errors/error_number.h"
#include "platform/threads/forking.h"
#include "platform/threads/sync.h"

namespace varnock {

class DSMapControl;

// In the thread-safe mode the control is made, called and ended on a worker thread, and otherwise on its
// callers'. The mode is that of the dispatcher's beginning.
class DSMapJobDispatcher {
public:
    using Job = std::function<ErrorNumber(DSMapControl& control)>;

    DSMapJobDispatcher();
    ~DSMapJobDispatcher();

    // notSupported without a control, and memoryFull when the worker can't be started.
    ErrorNumber initializeMapInterface();
    // Jobs are done one at a time, the oldest first, so all that needs one instance in the control belongs
    // into one job. The caller's messages are served while it waits.
    ErrorNumber run(const Job& job);
    // By a forked child, for which it can't work.
    bool isInherited() const noexcept { return process_.isInherited(); }

private:
    struct Request {
        std::function<ErrorNumber()> work;
        ErrorNumber result;
        CEvent done{CEvent::Reset::manual};
    };

    ErrorNumber perform(std::function<ErrorNumber()> work, bool servesMessages);
    void workerMain();
    // None when the worker shall stop.
    std::shared_ptr<Request> popRequest();

    const ProcessMark process_;
    std::unique_ptr<DSMapControl> control_;
    // Without a worker, it keeps the callers apart.
    CCriticalSection controlLock_;

    std::thread worker_;
    std::mutex queueLock_;
    std::condition_variable queueChanged_;
    std::deque<std::shared_ptr<Request>> queue_;
    bool isStopping_ = false;
};

// Made when nobody holds one. None without a map control; throws when only the machine failed to make it.
std::shared_ptr<DSMapJobDispatcher> getMapJobDispatcher();

}  // namespace varnock
