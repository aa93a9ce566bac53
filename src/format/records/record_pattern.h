// A record of page data without one of its texts. The values of a column have records that differ in nothing
// else, and filling one in is much faster than finding out again what the field looks like.
#pragma once

#include <span>
#include <vector>

#include "platform/text/string.h"

namespace varnock {

// With the length that stands before it in some streams.
struct TextPlace {
    DWORD start = 0;
    DWORD end = 0;
};

class RecordPattern {
public:
    // Fits no text.
    RecordPattern() = default;
    // Of a whole record, as it stands in the stream.
    RecordPattern(std::span<const BYTE> record, const TextPlace& text);

    // How long the record can become with that text; 0 where it must be written in the usual way.
    DWORD mostBytes(TextView text) const noexcept;
    // Writes the record as it will stand in the stream, and answers its length.
    DWORD write(TextView text, BYTE* target) const noexcept;

private:
    // What stands before the text, then what stands behind it.
    std::vector<BYTE> bytes_;
    std::size_t textPlace_ = 0;
    bool countsText_ = false;
};

}  // namespace varnock
