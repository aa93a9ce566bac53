// Text in a font of fixed width, as terminals and editors show it.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// The wide characters of East Asia take two cells; accents and other marks that join a letter take none.
std::size_t countTextCells(TextView text) noexcept;

}  // namespace varnock
