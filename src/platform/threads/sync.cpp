#include "platform/threads/sync.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <climits>

#include "platform/base/own_descriptor.h"
#include "platform/objects/exceptions.h"

namespace varnock {

CEvent::CEvent(Reset reset, bool signalled)
    : descriptor_(ownDescriptor(::eventfd(signalled ? 1 : 0, EFD_NONBLOCK | EFD_CLOEXEC))), reset_(reset) {
    if (descriptor_ < 0) throw CResourceException();
}

CEvent::~CEvent() {
    ::close(descriptor_);
}

void CEvent::set() noexcept {
    signals_.fetch_add(1, std::memory_order_release);
    // Ignores an error, because this fails only if the counter is full, and then the event is already
    // signalled.
    ::eventfd_write(descriptor_, 1);
}

void CEvent::reset() noexcept {
    eventfd_t count;
    ::eventfd_read(descriptor_, &count);
}

bool CEvent::take() noexcept {
    eventfd_t count;
    pollfd ready{descriptor_, POLLIN, 0};
    const bool isSignalled =
        reset_ == Reset::byWaiter ? ::eventfd_read(descriptor_, &count) == 0 : ::poll(&ready, 1, 0) == 1;
    if (isSignalled) signals_.load(std::memory_order_acquire);
    return isSignalled;
}

bool CEvent::wait(TimeLimit limit) noexcept {
    const Deadline deadline(limit);
    while (!take()) {
        if (deadline.passed()) return false;
        pollfd ready{descriptor_, POLLIN, 0};
        ::poll(&ready, 1, deadline.remaining());
    }
    return true;
}

void CEvent::renew(bool signalled) noexcept {
    const int own = ::eventfd(signalled ? 1 : 0, EFD_NONBLOCK | EFD_CLOEXEC);
    if (own < 0) return;
    ::dup3(own, descriptor_, O_CLOEXEC);
    ::close(own);
}

Deadline::Deadline(TimeLimit limit) noexcept {
    // Waits forever if the limit is so long that the clock may not be able to express its end.
    if (limit && *limit < std::chrono::hours(24 * 365)) end_ = std::chrono::steady_clock::now() + *limit;
}

bool Deadline::passed() const noexcept {
    return end_ && std::chrono::steady_clock::now() >= *end_;
}

int Deadline::remaining() const noexcept {
    if (!end_) return -1;
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(*end_ - std::chrono::steady_clock::now());
    return static_cast<int>(std::clamp<std::int64_t>(left.count(), 0, INT_MAX));
}

DWORD currentThreadId() noexcept {
    thread_local const auto id = static_cast<DWORD>(::gettid());
    return id;
}

}  // namespace varnock
