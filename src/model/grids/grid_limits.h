// How many rows and columns computed grids may have: files and formulas count them in 16 bits.
#pragma once

#include "foundation/errors/error_chain.h"
#include "foundation/text/message_texts.h"

namespace varnock {

inline constexpr DWORD mostGridLines = 0xFFFF;
inline constexpr ErrorNumber tooManyLines{31570};

// Records the error.
inline ErrorNumber tooManyGridLines(DWORD most = mostGridLines) {
    constexpr LONG limitMessage = 31689;
    CString detail;
    loadFormattedMessage(detail, limitMessage, most);
    return setError(tooManyLines, errors::none, detail);
}

}  // namespace varnock
