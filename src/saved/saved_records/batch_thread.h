// The thread that packs full batches while more records are read.
#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <thread>

namespace varnock {

// Only the thread that owns this object may call its functions.
class BatchThread {
public:
    class Job {
    public:
        virtual ~Job() = default;
        // Returns how many bytes of memory the job uses until it has run.
        virtual std::size_t size() const noexcept = 0;
        // Does the job's work on the batch thread. Jobs run in the order in which they were queued.
        virtual void run() noexcept = 0;
        // Finishes the job on the owner's thread after `run`.
        virtual void complete() = 0;
    };

    BatchThread() = default;
    // Drops jobs that haven't run, and doesn't complete any job.
    ~BatchThread() { stopBatchThread(); }
    BatchThread(const BatchThread&) = delete;
    BatchThread& operator=(const BatchThread&) = delete;

    // Queues a job, and starts the thread if necessary. Waits while the queue is too long, and completes the
    // jobs that have run.
    void queueBatch(std::unique_ptr<Job> job);
    // Waits until all jobs have run, and completes them.
    void waitForBatches();

private:
    bool startBatchThread();
    void stopBatchThread() noexcept;
    void serve();
    void processDoneBatches(std::unique_lock<std::mutex>& lock);

    std::mutex mutex_;
    std::condition_variable changed_;
    // The first `doneCount_` jobs have run. The next one may be running.
    std::deque<std::unique_ptr<Job>> jobs_;
    std::size_t doneCount_ = 0;
    std::size_t waitingBytes_ = 0;
    bool stopping_ = false;
    std::thread thread_;
};

}  // namespace varnock
