#include "platform/threads/job_cancel.h"

#include <cassert>

namespace varnock {

namespace {

constinit thread_local const std::stop_token* currentJob = nullptr;

}  // namespace

bool isInJob() noexcept {
    return currentJob != nullptr;
}

bool isJobCancelled() noexcept {
    return currentJob && currentJob->stop_requested();
}

std::stop_token jobStopToken() noexcept {
    return currentJob ? *currentJob : std::stop_token();
}

void JobCancel::request() noexcept {
    std::stop_source running(std::nostopstate);
    {
        const std::lock_guard hold(lock_);
        if (depth_ > 0) running = source_;
    }
    // Runs the stop callbacks without the lock: they may take a while, and the job needs the lock whenever it
    // begins or ends a `JobScope`.
    running.request_stop();
}

void JobCancel::withdraw() {
    const std::lock_guard hold(lock_);
    assert(depth_ == 0 || currentJob == &token_);
    if (source_.stop_requested()) source_ = std::stop_source();
    token_ = source_.get_token();
}

JobScope::JobScope(JobCancel& cancel) : cancel_(&cancel), outer_(currentJob) {
    // Discards a cancellation that was meant for the previous job.
    if (cancel.depth_ == 0) cancel.withdraw();
    const std::lock_guard hold(cancel.lock_);
    ++cancel.depth_;
    currentJob = &cancel.token_;
}

JobScope::JobScope(std::stop_token token) noexcept : token_(std::move(token)), outer_(currentJob) {
    currentJob = &token_;
}

JobScope::~JobScope() {
    currentJob = outer_;
    if (!cancel_) return;
    const std::lock_guard hold(cancel_->lock_);
    --cancel_->depth_;
}

}  // namespace varnock
