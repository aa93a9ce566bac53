// Numbers that stand for objects where they cross to hosts and modules; inside, objects pass as objects.
#pragma once

#include <atomic>

#include "platform/base/counted_ptr.h"
#include "platform/base/types.h"

namespace varnock {

// Non-zero and positive, so that it travels in automation values and module words. 0 stands for none.
using Handle = LONG;

enum class HandleKind : BYTE { memoryBlock = 1, deviceContext, window, font, bitmap, icon, metafile, module };

// The base of what can get a handle: a counted object that knows its kind.
class HandleObject {
public:
    HandleObject(const HandleObject&) = delete;
    HandleObject& operator=(const HandleObject&) = delete;

    HandleKind handleKind() const noexcept { return kind_; }
    void addRef() const noexcept { count_.fetch_add(1, std::memory_order_relaxed); }
    void release() const noexcept {
        if (count_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
    }

protected:
    explicit HandleObject(HandleKind kind) noexcept : kind_(kind) {}
    virtual ~HandleObject() = default;

private:
    mutable std::atomic<std::uint32_t> count_{0};
    const HandleKind kind_;
};

// One table for the process. A handle that was given back is not answered again for a long time, so a stale
// one finds nothing instead of a stranger. Safe for all threads.
class HandleTable {
public:
    static HandleTable& instance();

    // The table keeps a reference until the handle is closed. 0 for no object or a full table.
    Handle open(CountedPtr<HandleObject> object);
    // False for a number that is no open handle.
    bool close(Handle handle);
    // The object when the handle is open and of the wanted kind, else none.
    CountedPtr<HandleObject> find(Handle handle, HandleKind kind) const;

    // T names its kind as T::kind.
    template <class T>
    CountedPtr<T> find(Handle handle) const {
        return CountedPtr<T>(static_cast<T*>(find(handle, T::kind).get()));
    }
    // Closes the handle and hands over its object.
    template <class T>
    CountedPtr<T> take(Handle handle) {
        CountedPtr<T> object = find<T>(handle);
        return object && close(handle) ? object : CountedPtr<T>();
    }

private:
    HandleTable();
    ~HandleTable();
    struct State;
    State& state_;
};

// A handle for the length of a call.
class ScopedHandle {
public:
    explicit ScopedHandle(CountedPtr<HandleObject> object)
        : handle_(HandleTable::instance().open(std::move(object))) {}
    ~ScopedHandle() {
        if (handle_) HandleTable::instance().close(handle_);
    }
    ScopedHandle(const ScopedHandle&) = delete;
    ScopedHandle& operator=(const ScopedHandle&) = delete;

    Handle get() const noexcept { return handle_; }

private:
    Handle handle_;
};

}  // namespace varnock
