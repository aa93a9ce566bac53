// Memory reuse for classes with many short-lived objects, such as the objects on a page: new objects get the
// memory of deleted objects of the same class.
#pragma once

#include <cstddef>
#include <new>
#include <utility>

namespace varnock {

// A base class of `Object`. Each thread keeps the memory of at most `most` deleted objects.
template <class Object, std::size_t most>
class ReusedMemory {
public:
    static void* operator new(std::size_t size) {
        if (!first_ || size != sizeof(Object)) return allocate(size);
        ++room_;
        return std::exchange(first_, first_->next);
    }
    static void operator delete(void* memory, std::size_t size) noexcept {
        if (room_ == 0 || size != sizeof(Object)) return ::operator delete(memory, size);
        --room_;
        first_ = new (memory) Free{first_};
    }

protected:
    ReusedMemory() = default;
    ~ReusedMemory() = default;

private:
    struct Free {
        Free* next;
    };
    // These two variables have no destructor, because some objects are deleted after their thread's
    // variables.
    inline static constinit thread_local Free* first_ = nullptr;
    inline static constinit thread_local std::size_t room_ = 0;

    struct Thread {
        Thread() noexcept { room_ = most; }
        ~Thread() {
            room_ = 0;
            while (first_) ::operator delete(std::exchange(first_, first_->next), sizeof(Object));
        }
    };
    static void* allocate(std::size_t size) {
#ifndef VARNOCK_SANITIZED  // lets the sanitizers detect the use of deleted objects
        thread_local const Thread thread;
        static_cast<void>(thread);
#endif
        return ::operator new(size);
    }
};

// An allocator that reuses memory like `ReusedMemory`, for single objects in containers and for shared
// objects.
template <class Object, std::size_t most>
class ReusedAllocator {
public:
    using value_type = Object;
    template <class Other>
    struct rebind {
        using other = ReusedAllocator<Other, most>;
    };

    ReusedAllocator() = default;
    template <class Other>
    ReusedAllocator(const ReusedAllocator<Other, most>&) noexcept {}

    Object* allocate(std::size_t count) {
        return static_cast<Object*>(ReusedMemory<Object, most>::operator new(count * sizeof(Object)));
    }
    void deallocate(Object* memory, std::size_t count) noexcept {
        ReusedMemory<Object, most>::operator delete(memory, count * sizeof(Object));
    }
    friend bool operator==(const ReusedAllocator&, const ReusedAllocator&) { return true; }
};

}  // namespace varnock
