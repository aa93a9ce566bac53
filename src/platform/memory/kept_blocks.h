// Memory of the large tables and buffers that every report needs anew. The C library gives it back to the
// kernel when a report's threads end, and then the next report waits for the kernel to clear other pages.
#pragma once

#include <cstddef>
#include <memory>
#include <vector>

namespace varnock {

// As operator new and delete, but a process keeps some blocks of each size for the next who asks, on
// whichever thread. `size` is that of the call which took the block.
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
    // Buffers are written before they are read, so numbers and bytes aren't cleared first.
    template <class Element>
    void construct(Element* place) {
        ::new (static_cast<void*>(place)) Element;
    }
    friend bool operator==(KeptBlocks, KeptBlocks) noexcept { return true; }
};

template <class T>
using KeptVector = std::vector<T, KeptBlocks<T>>;

// A buffer of fixed size. A vector would make and end it byte by byte where nothing is optimized.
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
