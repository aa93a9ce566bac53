// Whoever works for longer than a moment asks here whether the job of its thread was cancelled, and then
// gives up. A cancel lasts until its job has ended, so nobody can miss it.
#pragma once

#include <mutex>
#include <stop_token>

namespace varnock {

// Whether the calling thread works for a job.
bool isInJob() noexcept;
// False on a thread without a job.
bool isJobCancelled() noexcept;
// For waits that a callback can end, and for threads that help with the job.
std::stop_token jobStopToken() noexcept;

// Cancels the jobs of one owner, which come one after the other.
class JobCancel {
public:
    // From any thread. Without a job it does nothing.
    void request() noexcept;
    // On the job's own thread: the job goes on after all.
    void withdraw();

private:
    friend class JobScope;

    std::mutex lock_;
    std::stop_source source_;
    // For the job's thread alone, which needn't lock to ask it.
    std::stop_token token_;
    int depth_ = 0;
};

// While it lives, the calling thread works for a job. One inside another of the same owner is a part of that
// job.
class JobScope {
public:
    explicit JobScope(JobCancel& cancel);
    // For a helper, with the token of the thread that it helps.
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
