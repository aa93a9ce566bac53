// Large memory blocks that one report after another reuses for its tables and buffers. The C library would
// return their memory to the kernel when a report's threads end, and the next report would wait for the
// kernel to clear new pages.
#pragma once

#include <cstddef>
#include <memory>
#include <vector>

namespace varnock {

// Work like operator new and delete, but the process keeps some released blocks of each size for later calls
// on any thread. `returnKeptBlock` needs the `size` with which the block was taken.
void* takeKeptBlock(std::size_t size);
void returnKeptBlock(void* block, std::size_t size) noexcept;

template <class T>
struct KeptBlocks {
    using value_type = T;

    KeptBlocks() = default;
    template <class Other>
    KeptBlocks(const KeptBlocks<Other>&) noexcept {}

    T* allocate(std::size_t count) { return static_cast<T*>(takeKeptBlock(count * sizeof(T))); }
    void deallocate(T* block, std::size_t count) noexcept { returnKeptBlock(block, count * sizeof(T)); }
    // Leaves new numbers and bytes uninitialized, because buffers are written before they are read.
    template <class Element>
    void construct(Element* place) {
        ::new (static_cast<void*>(place)) Element;
    }
    friend bool operator==(KeptBlocks, KeptBlocks) noexcept { return true; }
};

template <class T>
using KeptVector = std::vector<T, KeptBlocks<T>>;

// A buffer of fixed size. In builds without optimization it is faster than a vector, which would construct
// and destroy each byte.
class KeptBytes {
public:
    KeptBytes() = default;
    explicit KeptBytes(std::size_t size)
        : bytes_(static_cast<unsigned char*>(takeKeptBlock(size)), Return{size}) {}

    unsigned char* data() const noexcept { return bytes_.get(); }
    std::size_t size() const noexcept { return bytes_ ? bytes_.get_deleter().size : 0; }
    unsigned char* begin() const noexcept { return data(); }
    unsigned char* end() const noexcept { return data() + size(); }

private:
    struct Return {
        void operator()(unsigned char* block) const noexcept { returnKeptBlock(block, size); }
        std::size_t size;
    };
    std::unique_ptr<unsigned char[], Return> bytes_;
};

}  // namespace varnock
