#include "foundation/threads/read_write_lock.h"

#include "foundation/threads/conditional_lock.h"

namespace varnock {

bool CZReadWriteLock::wait(std::unique_lock<std::mutex>& hold, TimeLimit limit,
                           bool (CZReadWriteLock::*isFree)() const) {
    const auto free = [this, isFree] { return (this->*isFree)(); };
    if (limit) return changed_.wait_for(hold, *limit, free);
    changed_.wait(hold, free);
    return true;
}

bool CZReadWriteLock::lockShared(TimeLimit limit) {
    std::unique_lock hold(guard_);
    const DWORD thread = currentThreadId();
    if (holderOf(thread) != holders_.end()) return false;
    if (!wait(hold, limit, &CZReadWriteLock::isFreeForReader)) return false;
    holders_.push_back({thread, Hold::shared});
    return true;
}

bool CZReadWriteLock::lockExclusive(TimeLimit limit) {
    std::unique_lock hold(guard_);
    const DWORD thread = currentThreadId();
    if (holderOf(thread) != holders_.end()) return false;
    ++waitingWriters_;
    const bool isOurs = wait(hold, limit, &CZReadWriteLock::isFreeForWriter);
    --waitingWriters_;
    if (!isOurs) {
        // Wakes the readers that waited because this writer was waiting: it has given up.
        changed_.notify_all();
        return false;
    }
    holders_.push_back({thread, Hold::exclusive});
    written_ = true;
    return true;
}

bool CZReadWriteLock::release() {
    const std::lock_guard hold(guard_);
    const auto own = holderOf(currentThreadId());
    if (own == holders_.end()) return false;
    holders_.erase(own);
    written_ = false;
    changed_.notify_all();
    return true;
}

CZReadWriteLock::Hold CZReadWriteLock::currentHold() const {
    const std::lock_guard hold(guard_);
    const auto found = holderOf(currentThreadId());
    return found == holders_.end() ? Hold::none : found->hold;
}

CZConditionalRWLock::CZConditionalRWLock(CZReadWriteLock& lock, CZReadWriteLock::Hold kind)
    : lock_(lock), enabled_(locksAreOn()) {
    if (enabled_) held_ = kind == CZReadWriteLock::Hold::shared ? lock.lockShared() : lock.lockExclusive();
}

CZConditionalRWLock::~CZConditionalRWLock() {
    if (held_) lock_.release();
}

}  // namespace varnock
