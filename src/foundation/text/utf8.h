// The encoding of texts in record streams.
#pragma once

#include "platform/base/types.h"

namespace varnock {

enum class ConversionEnd : int { done = 0, sourceCutOff = 1, targetFull = 2 };

// Both convert whole characters as far as the buffers allow and move the two positions past them.
// Surrogates without a partner keep their value, so every text comes back as it was.
ConversionEnd convertUtf16ToUtf8(const char16_t*& source, const char16_t* sourceEnd, BYTE*& target,
                                 const BYTE* targetEnd) noexcept;
ConversionEnd convertUtf8ToUtf16(const BYTE*& source, const BYTE* sourceEnd, char16_t*& target,
                                 const char16_t* targetEnd) noexcept;

}  // namespace varnock
