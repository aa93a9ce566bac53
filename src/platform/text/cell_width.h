// The width of text in a fixed-width font, as terminals and editors show it.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// Returns the number of cells that a text takes. Wide East Asian characters take two; accents and other
// combining marks take none.
std::size_t countTextCells(TextView text) noexcept;

}  // namespace varnock
