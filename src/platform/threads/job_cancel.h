// Cancellation of jobs. Code that runs for longer than a moment checks here whether the job of its thread was
// cancelled, and then stops. A job stays cancelled until it ends, so no check can miss it.
#pragma once

#include <mutex>
#include <stop_token>

namespace varnock {

// Whether the calling thread works for a job.
bool isInJob() noexcept;
// Whether the job of the calling thread was cancelled. False without a job.
bool isJobCancelled() noexcept;
// Returns the stop token of the calling thread's job, for operations that a cancellation must interrupt and
// for threads that help with the job.
std::stop_token jobStopToken() noexcept;

// Cancels the jobs of one owner, which run one after the other.
class JobCancel {
public:
    // Cancels the current job, if there is one. Can be called on any thread.
    void request() noexcept;
    // Undoes a cancellation, so that the job continues. Must be called on the job's own thread.
    void withdraw();

private:
    friend class JobScope;

    std::mutex lock_;
    std::stop_source source_;
    // Used only by the job's thread, which can check it without a lock.
    std::stop_token token_;
    int depth_ = 0;
};

// A scope in which the calling thread works for a job. A scope inside another one of the same owner is part
// of that job.
class JobScope {
public:
    explicit JobScope(JobCancel& cancel);
    // Lets a thread help with a job. `token` is the stop token of the job's thread.
    explicit JobScope(std::stop_token token) noexcept;
    ~JobScope();
    JobScope(const JobScope&) = delete;
    JobScope& operator=(const JobScope&) = delete;

private:
    JobCancel* const cancel_ = nullptr;
    const std::stop_token token_;
    const std::stop_token* const outer_;
};

}  // namespace varnock
