// A record of page data without one of its texts. The values in a column have records that differ only in
// this text, and inserting it is much faster than determining the field's formats again.
#pragma once

#include <span>
#include <vector>

#include "platform/text/string.h"

namespace varnock {

// The position of the text, including the length that precedes it in some streams.
struct TextPlace {
    DWORD start = 0;
    DWORD end = 0;
};

class RecordPattern {
public:
    // Creates an empty pattern, which can't be used for any text.
    RecordPattern() = default;
    // Makes a pattern of a whole record, as it is in the stream.
    RecordPattern(std::span<const BYTE> record, const TextPlace& text);

    // Returns the maximum length of the record with that text; 0 if it must be written in the usual way.
    DWORD maxBytes(TextView text) const noexcept;
    // Writes the record as it must be in the stream, and returns its length.
    DWORD write(TextView text, BYTE* target) const noexcept;

private:
    // The bytes before the text, then those after it.
    std::vector<BYTE> bytes_;
    std::size_t textPlace_ = 0;
    bool countsText_ = false;
};

}  // namespace varnock
