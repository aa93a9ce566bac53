// Buffers of up to 64 KiB that store their own size, for the chunks of old report files (`CZChunkFile`).
#pragma once

#include <cassert>
#include <cstdlib>
#include <memory>

#include "platform/text/string.h"

namespace varnock {

// Owns a block that begins with its 16-bit size, followed by the data.
class CountedBuffer {
public:
    static constexpr DWORD maxSize = 65532;

    BYTE* data() const noexcept { return block_ ? block_.get() + sizeof(WORD) : nullptr; }
    WORD size() const noexcept {
        assert(block_);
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

// Replaces the buffer's block by a new one, filled with zeros. Returns false and leaves the buffer empty if
// the size is too large or memory is exhausted.
bool allocCountedBuffer(CountedBuffer& buffer, DWORD size);
// Stores the text with its terminating zero. Returns false if the text is too long, which changes nothing, or
// if memory is exhausted, which leaves the buffer empty.
bool setCountedBufferText(CountedBuffer& buffer, TextView text);
void freeCountedBuffer(CountedBuffer& buffer) noexcept;
inline WORD countedBufferSize(const CountedBuffer& buffer) noexcept {
    return buffer.size();
}

}  // namespace varnock
