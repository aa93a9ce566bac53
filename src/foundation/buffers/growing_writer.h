// Appends to a file, which is enlarged ahead of the data in a few large steps.
#pragma once

#include "foundation/buffers/file_buffer.h"

namespace varnock {

class CZGrowingFileWriter {
public:
    struct Growth {
        std::uint32_t initialReserve = 0;
        std::uint32_t step = 0;  // 0: the file grows by the writes alone
        bool growByHalf = true;  // each step is 1.5 times as large as the previous one
        std::uint32_t largestStep = 10485760;
    };

    // Starts at the destination's current position. With a buffer size of 0, writes to it directly.
    CZGrowingFileWriter(CZFileBase& destination, std::uint32_t bufferSize, const Growth& growth);
    ~CZGrowingFileWriter();

    ErrorNumber write(const void* data, std::uint32_t count);
    // Writes the buffered bytes, and cuts off the reserved rest of the file.
    ErrorNumber finish();

private:
    void reserve(std::uint64_t end);

    CZFileBase& destination_;
    CZFileBuffer buffer_;
    Growth growth_;
    std::uint32_t reservedEnd_ = 0;  // 0 while nothing is reserved
};

}  // namespace varnock
