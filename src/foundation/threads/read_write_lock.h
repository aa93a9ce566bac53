// A lock for many readers or one writer.
#pragma once

#include <algorithm>
#include <condition_variable>
#include <vector>

#include "platform/threads/sync.h"

namespace varnock {

// A waiting writer blocks new readers. Locks belong to threads and can't be nested: if the thread already has
// the lock, for reading or writing, the second attempt fails at once.
class CZReadWriteLock {
public:
    enum class Hold { none = 0, shared = 1, exclusive = 2 };

    // Reserves room for the usual number of threads, because destructors must be able to lock without free
    // memory.
    CZReadWriteLock() { holders_.reserve(16); }

    bool lockShared(TimeLimit limit = {});
    bool lockExclusive(TimeLimit limit = {});
    // False if the calling thread doesn't have the lock.
    bool release();
    Hold currentHold() const;

private:
    struct Holder {
        DWORD thread;
        Hold hold;
    };

    auto holderOf(DWORD thread) const { return std::ranges::find(holders_, thread, &Holder::thread); }
    bool wait(std::unique_lock<std::mutex>& hold, TimeLimit limit, bool (CZReadWriteLock::*isFree)() const);
    bool isFreeForReader() const { return !written_ && waitingWriters_ == 0; }
    bool isFreeForWriter() const { return holders_.empty(); }

    mutable std::mutex guard_;
    std::condition_variable changed_;
    std::vector<Holder> holders_;
    int waitingWriters_ = 0;
    bool written_ = false;
};

// Locks for a scope, but only in the per-thread mode (`setPerThreadMode`).
class CZConditionalRWLock {
public:
    CZConditionalRWLock(CZReadWriteLock& lock, CZReadWriteLock::Hold kind);
    ~CZConditionalRWLock();
    CZConditionalRWLock(const CZConditionalRWLock&) = delete;
    CZConditionalRWLock& operator=(const CZConditionalRWLock&) = delete;

    // False if the lock was refused: the protected data must then not be used.
    explicit operator bool() const noexcept { return held_ || !enabled_; }

private:
    CZReadWriteLock& lock_;
    bool enabled_;
    bool held_ = false;
};

// A set that keeps the order of insertion, and is locked only in the per-thread mode (`setPerThreadMode`).
template <class T>
class CZLockedSet {
public:
    // Adds the value. `found` tells whether the set already had it. False if the set can't be locked.
    bool add(T value, bool& found) {
        const CZConditionalRWLock hold(lock_, CZReadWriteLock::Hold::exclusive);
        found = hold && has(value);
        if (hold && !found) values_.push_back(value);
        return static_cast<bool>(hold);
    }
    bool remove(T value) {
        const CZConditionalRWLock hold(lock_, CZReadWriteLock::Hold::exclusive);
        return hold && std::erase(values_, value) != 0;
    }
    bool contains(T value) const {
        const CZConditionalRWLock hold(lock_, CZReadWriteLock::Hold::shared);
        return hold && has(value);
    }
    void clear() {
        const CZConditionalRWLock hold(lock_, CZReadWriteLock::Hold::exclusive);
        if (hold) values_.clear();
    }
    // Calls `action` with each value, while other threads can only read the set.
    template <class Action>
    void forEach(Action&& action) const {
        const CZConditionalRWLock hold(lock_, CZReadWriteLock::Hold::shared);
        if (!hold) return;
        for (const T& value : values_) action(value);
    }

private:
    bool has(const T& value) const {
        return std::find(values_.begin(), values_.end(), value) != values_.end();
    }

    mutable CZReadWriteLock lock_;
    std::vector<T> values_;
};

}  // namespace varnock
