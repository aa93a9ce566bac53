#include "saved/saved_records/batch_thread.h"

#include <system_error>

#include "platform/threads/thread_memory.h"

namespace varnock {

namespace {

// The limits of the queue. The thread that reads records waits only while both are exceeded.
constexpr std::size_t maxWaitingBatches = 3;
constexpr std::size_t maxWaitingBytes = 1 << 20;

}  // namespace

bool BatchThread::startBatchThread() {
    if (thread_.joinable()) return true;
    try {
        thread_ = std::thread(&BatchThread::serve, this);
        return true;
    } catch (const std::system_error&) {
        return false;
    }
}

void BatchThread::stopBatchThread() noexcept {
    if (!thread_.joinable()) return;
    {
        const std::lock_guard lock(mutex_);
        stopping_ = true;
    }
    changed_.notify_all();
    thread_.join();
}

void BatchThread::serve() {
    reserveThreadMemory();
    std::unique_lock lock(mutex_);
    while (true) {
        changed_.wait(lock, [this] { return stopping_ || doneCount_ < jobs_.size(); });
        if (stopping_) return;
        Job& job = *jobs_[doneCount_];
        lock.unlock();
        job.run();
        lock.lock();
        waitingBytes_ -= job.size();
        ++doneCount_;
        changed_.notify_all();
    }
}

void BatchThread::queueBatch(std::unique_ptr<Job> job) {
    // Runs the job here if no thread can be started. This is only slower.
    if (!startBatchThread()) {
        job->run();
        return job->complete();
    }
    std::unique_lock lock(mutex_);
    jobs_.push_back(std::move(job));
    waitingBytes_ += jobs_.back()->size();
    changed_.notify_all();
    changed_.wait(lock, [this] {
        return jobs_.size() - doneCount_ <= maxWaitingBatches || waitingBytes_ <= maxWaitingBytes;
    });
    processDoneBatches(lock);
}

void BatchThread::waitForBatches() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return doneCount_ == jobs_.size(); });
    processDoneBatches(lock);
}

void BatchThread::processDoneBatches(std::unique_lock<std::mutex>& lock) {
    while (doneCount_ > 0) {
        const std::unique_ptr<Job> job = std::move(jobs_.front());
        jobs_.pop_front();
        --doneCount_;
        lock.unlock();
        job->complete();
        lock.lock();
    }
}

}  // namespace varnock
