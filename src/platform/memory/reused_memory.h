// For objects that come and go by the hundred, as those of a page do: the memory of the last ones serves the
// next ones of the same class.
#pragma once

#include <cstddef>
#include <new>
#include <utility>

namespace varnock {

// A base class of `Object`. Each thread keeps the memory of `most` objects at most.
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
    // Some objects end after their thread's variables, so these two have no destructor.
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
#ifndef VARNOCK_SANITIZED  // the sanitizers must see who uses an object that has ended
        thread_local const Thread thread;
        static_cast<void>(thread);
#endif
        return ::operator new(size);
    }
};

// The same for what stands alone in a container of its owner, or is shared.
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
