// The thread that puts full batches away while more records are read.
#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <thread>

namespace varnock {

// All its operations are for the thread that owns it.
class BatchThread {
public:
    class Job {
    public:
        virtual ~Job() = default;
        // What it holds in memory until it has run.
        virtual std::size_t size() const noexcept = 0;
        // On the batch thread, in the order of queueing.
        virtual void run() noexcept = 0;
        // Afterwards, on the owner's thread.
        virtual void complete() = 0;
    };

    BatchThread() = default;
    // Jobs that haven't run are dropped, and none is completed.
    ~BatchThread() { stopBatchThread(); }
    BatchThread(const BatchThread&) = delete;
    BatchThread& operator=(const BatchThread&) = delete;

    // Starts the thread when none runs, and waits while it is too far behind. Completes the jobs that have
    // run.
    void queueBatch(std::unique_ptr<Job> job);
    // Until all jobs are completed.
    void waitForBatches();

private:
    bool startBatchThread();
    void stopBatchThread() noexcept;
    void serve();
    void processDoneBatches(std::unique_lock<std::mutex>& lock);

    std::mutex mutex_;
    std::condition_variable changed_;
    // The first `doneCount_` have run; the next one may be running.
    std::deque<std::unique_ptr<Job>> jobs_;
    std::size_t doneCount_ = 0;
    std::size_t waitingBytes_ = 0;
    bool stopping_ = false;
    std::thread thread_;
};

}  // namespace varnock
