// Runs all jobs for the map control, which the reports and threads of the process share.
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

// A queue of jobs for the map control. In thread-safe mode (`locksAreOn`), a worker thread creates, calls and
// deletes the control, otherwise the callers' threads do. The mode is determined when the dispatcher is
// created.
class DSMapJobDispatcher {
public:
    using Job = std::function<ErrorNumber(DSMapControl& control)>;

    DSMapJobDispatcher();
    ~DSMapJobDispatcher();

    // Fails with notSupported if there is no control, and with memoryFull if the worker thread can't be
    // started.
    ErrorNumber initializeMapInterface();
    // Runs a job and waits for it. Meanwhile, the caller's messages are processed. Other jobs may load
    // another map into the control, so do everything with one map in a single job.
    ErrorNumber run(const Job& job);
    // Whether the process is a forked child, in which the inherited dispatcher doesn't work.
    bool isInherited() const noexcept { return process_.isInherited(); }

private:
    struct Request {
        std::function<ErrorNumber()> work;
        ErrorNumber result;
        CEvent done{CEvent::Reset::manual};
    };

    ErrorNumber perform(std::function<ErrorNumber()> work, bool servesMessages);
    void workerMain();
    // Waits for a request. Returns null if the worker must stop.
    std::shared_ptr<Request> popRequest();

    const ProcessMark process_;
    std::unique_ptr<DSMapControl> control_;
    // Lets only one caller use the control if there is no worker thread.
    CCriticalSection controlLock_;

    std::thread worker_;
    std::mutex queueLock_;
    std::condition_variable queueChanged_;
    std::deque<std::shared_ptr<Request>> queue_;
    bool isStopping_ = false;
};

// Returns the dispatcher of the process, and creates it if nobody uses one. Returns null without a map
// control. Throws errors such as too little memory.
std::shared_ptr<DSMapJobDispatcher> getMapJobDispatcher();

}  // namespace varnock
