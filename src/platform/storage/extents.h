// The parts of a file that contain the bytes of a stream.
#pragma once

#include <algorithm>
#include <cassert>
#include <vector>

#include "platform/base/results.h"

namespace varnock {

struct Extent {
    std::uint64_t start;   // in the stream
    std::uint64_t offset;  // in the file
    std::uint64_t length;
};

class Extents {
public:
    std::uint64_t length() const noexcept { return length_; }
    const std::vector<Extent>& parts() const noexcept { return parts_; }

    void append(std::uint64_t offset, std::uint64_t length) {
        if (length == 0) return;
        if (!parts_.empty() && parts_.back().offset + parts_.back().length == offset) {
            parts_.back().length += length;
        } else {
            parts_.push_back({length_, offset, length});
        }
        length_ += length;
    }

    // Shortens the stream and returns the parts that were cut off.
    std::vector<Extent> truncate(std::uint64_t length) {
        std::vector<Extent> cut;
        while (length_ > length) {
            Extent& last = parts_.back();
            const std::uint64_t drop = std::min(last.length, length_ - length);
            last.length -= drop;
            length_ -= drop;
            cut.push_back({length_, last.offset + last.length, drop});
            if (last.length == 0) parts_.pop_back();
        }
        return cut;
    }

    // Calls action(offset in the file, number of bytes) for each part of a range, in order, until a call
    // fails.
    template <class Action>
    HRESULT forRange(std::uint64_t start, std::uint64_t count, Action action) const {
        assert(start <= length_ && count <= length_ - start);
        if (count == 0) return S_OK;
        const auto after = [](std::uint64_t position, const Extent& part) { return position < part.start; };
        auto part = std::upper_bound(parts_.begin(), parts_.end(), start, after) - 1;
        for (; count > 0; ++part) {
            const std::uint64_t skipped = start - part->start;
            const std::uint64_t piece = std::min(count, part->length - skipped);
            if (const HRESULT result = action(part->offset + skipped, piece); failed(result)) return result;
            start += piece;
            count -= piece;
        }
        return S_OK;
    }

private:
    std::vector<Extent> parts_;
    std::uint64_t length_ = 0;
};

}  // namespace varnock
