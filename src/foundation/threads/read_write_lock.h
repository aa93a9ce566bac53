// Many readers or one writer.
#pragma once

#include <algorithm>
#include <condition_variable>
#include <vector>

#include "platform/threads/sync.h"

namespace varnock {

// A waiting writer keeps new readers out. Holds belong to threads and don't nest: asking again while holding
// the lock in any kind is refused at once.
class CZReadWriteLock {
public:
    enum class Hold { none = 0, shared = 1, exclusive = 2 };

    // Destructors lock while memory is short, too, so there is room for the usual number of threads.
    CZReadWriteLock() { holders_.reserve(16); }

    bool lockShared(TimeLimit limit = {});
    bool lockExclusive(TimeLimit limit = {});
    // False when the calling thread holds nothing.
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

// A hold for a scope that locks only in the thread-safe mode.
class CZConditionalRWLock {
public:
    CZConditionalRWLock(CZReadWriteLock& lock, CZReadWriteLock::Hold kind);
    ~CZConditionalRWLock();
    CZConditionalRWLock(const CZConditionalRWLock&) = delete;
    CZConditionalRWLock& operator=(const CZConditionalRWLock&) = delete;

    // False when the lock was wanted and refused: the guarded data must then be left alone.
    explicit operator bool() const noexcept { return held_ || !enabled_; }

private:
    CZReadWriteLock& lock_;
    bool enabled_;
    bool held_ = false;
};

// A set in the order of adding, locked only in the thread-safe mode.
template <class T>
class CZLockedSet {
public:
    // True when the value is there afterwards; `found` tells whether it was before.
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
    // Calls `action` with each value while the set is held shared.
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
