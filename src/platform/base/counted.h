// A base class with the reference count that CountedPtr uses: class Tree : public Counted<Tree> { ... };
#pragma once

#include <atomic>

#include "platform/base/counted_ptr.h"

namespace varnock {

template <class Self>
class Counted {
public:
    void addRef() const noexcept { uses_.fetch_add(1, std::memory_order_relaxed); }
    void release() const noexcept {
        if (uses_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete static_cast<const Self*>(this);
    }
    bool isShared() const noexcept { return uses_.load(std::memory_order_acquire) > 1; }

protected:
    Counted() = default;
    // Copying an object doesn't copy its count.
    Counted(const Counted&) noexcept {}
    Counted& operator=(const Counted&) noexcept { return *this; }
    ~Counted() = default;

private:
    mutable std::atomic<int> uses_ = 0;
};

}  // namespace varnock
