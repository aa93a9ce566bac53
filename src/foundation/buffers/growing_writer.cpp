/*
 * Passes writes through a file buffer and, before each one, makes sure that the destination is
 * already long enough for it. The length runs ahead of the data until `finish` flushes the buffer
 * and cuts the file at the real end.
 */
#include "foundation/buffers/growing_writer.h"

#include <algorithm>

namespace varnock {

CZGrowingFileWriter::CZGrowingFileWriter(CZFileBase& destination, std::uint32_t bufferSize,
                                         const Growth& growth)
    : destination_(destination), buffer_(&destination, bufferSize), growth_(growth) {
    // A step of 1 would never grow, because half of it rounds down to 0.
    if (growth_.step) growth_.step = std::max<std::uint32_t>(growth_.step, 4096);
    growth_.largestStep = std::max(growth_.largestStep, growth_.step);
}

CZGrowingFileWriter::~CZGrowingFileWriter() {
    finish().ignore();
}

void CZGrowingFileWriter::reserve(std::uint64_t end) {
    std::uint64_t reserved = reservedEnd_;
    if (!reserved) reserved = std::uint64_t{buffer_.getPosition()} + growth_.initialReserve;
    // From 0 with a step of 131072, an end of 300000 takes two rounds: 131072, then 196608 more,
    // which makes 327680.
    while (growth_.step && reserved < end) {
        reserved += growth_.step;
        if (growth_.growByHalf) {
            growth_.step = std::min(growth_.largestStep, growth_.step + growth_.step / 2);
        }
    }
    if (reserved == reservedEnd_) return;
    // Stops reserving if the file can't be enlarged ahead of the data, because reserving only saves time.
    if (reserved >= unknownPosition || destination_.setLength(static_cast<std::uint32_t>(reserved))) {
        // Makes `write` skip this method from now on. `reservedEnd_` is kept, so `finish` still
        // cuts off what was reserved before.
        growth_ = {};
    } else {
        reservedEnd_ = static_cast<std::uint32_t>(reserved);
    }
}

ErrorNumber CZGrowingFileWriter::write(const void* data, std::uint32_t count) {
    if (growth_.step || growth_.initialReserve) reserve(std::uint64_t{buffer_.getPosition()} + count);
    return buffer_.write(data, count);
}

ErrorNumber CZGrowingFileWriter::finish() {
    if (ErrorNumber error = buffer_.flush()) return error;
    // Resetting the mark keeps a second call, such as the destructor's, from cutting the file
    // again.
    if (!std::exchange(reservedEnd_, 0)) return errors::none;
    return destination_.setLength(buffer_.getPosition());
}

}  // namespace varnock
