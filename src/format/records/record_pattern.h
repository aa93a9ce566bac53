// A record of page data without one of its texts. The values of a column have records that differ in nothing
// else, and filling one in is much faster than finding out again what the field looks like.
#pragma once

#include <span>
#include <vector>

#include "platform/text/string.h"

namespace varnock {

class RecordPattern {
public:
    // Fits no text.
    RecordPattern() = default;
    // Of a whole record, in which that text ends at `textEnd`.
    RecordPattern(std::span<const BYTE> record, std::size_t textEnd, TextView text);

    // The record with that text in its place; nothing where it must be written in the usual way.
    std::span<const BYTE> fill(TextView text);

private:
    // Up to the length of the text, and with room for what follows.
    std::vector<BYTE> record_;
    std::size_t textPlace_ = 0;
    std::vector<BYTE> behind_;
};

}  // namespace varnock
