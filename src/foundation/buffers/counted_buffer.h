// Blocks of up to 64 KiB that carry their own size, as chunk files hand them out.
#pragma once

#include <cstdlib>
#include <memory>

#include "platform/text/string.h"

namespace varnock {

// Points at the data; the 16-bit size stands before it.
class CountedBuffer {
public:
    static constexpr DWORD maxSize = 65532;

    BYTE* data() const noexcept { return block_ ? block_.get() + sizeof(WORD) : nullptr; }
    // Only for a buffer that holds a block.
    WORD size() const noexcept {
        WORD size;
        std::memcpy(&size, block_.get(), sizeof size);
        return size;
    }
    explicit operator bool() const noexcept { return block_ != nullptr; }

private:
    friend bool allocCountedBuffer(CountedBuffer& buffer, DWORD size);
    friend void freeCountedBuffer(CountedBuffer& buffer) noexcept;

    struct Free {
        void operator()(BYTE* block) const noexcept { std::free(block); }
    };
    std::unique_ptr<BYTE[], Free> block_;
};

// Filled with zeros, in place of what the buffer held. False, with an empty buffer, when the size is too
// large or memory is exhausted.
bool allocCountedBuffer(CountedBuffer& buffer, DWORD size);
// The text with its closing zero. A text that is too long leaves the buffer as it was.
bool setCountedBufferText(CountedBuffer& buffer, TextView text);
void freeCountedBuffer(CountedBuffer& buffer) noexcept;
inline WORD countedBufferSize(const CountedBuffer& buffer) noexcept {
    return buffer.size();
}

}  // namespace varnock
