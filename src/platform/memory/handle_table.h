// Handles: the numbers that hosts and modules use for objects. Inside the library, functions take the objects
// themselves.
#pragma once

#include <atomic>

#include "platform/base/counted_ptr.h"
#include "platform/base/types.h"

namespace varnock {

// Positive, so that it fits into automation values and arguments of modules. 0 means none.
using Handle = LONG;

enum class HandleKind : BYTE { memoryBlock = 1, deviceContext, window, font, bitmap, icon, metafile, module };

// The base class of objects that can have a handle: reference-counted objects that know their kind.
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

// The table of all handles in the process. Closed handles aren't reused for a long time, so a stale handle
// finds no object instead of a wrong one. Thread-safe.
class HandleTable {
public:
    static HandleTable& instance();

    // Returns a new handle, or 0 if there is no object or the table is full. The table keeps a reference to
    // the object until the handle is closed.
    Handle open(CountedPtr<HandleObject> object);
    // Returns false if the number is not an open handle.
    bool close(Handle handle);
    // Returns the handle's object, or none if the handle isn't open or the object is of another kind.
    CountedPtr<HandleObject> find(Handle handle, HandleKind kind) const;

    // Returns the handle's object if its kind is `T::kind`, otherwise none.
    template <class T>
    CountedPtr<T> find(Handle handle) const {
        return CountedPtr<T>(static_cast<T*>(find(handle, T::kind).get()));
    }
    // Closes the handle and returns its object.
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

// A temporary handle, which the destructor closes.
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
