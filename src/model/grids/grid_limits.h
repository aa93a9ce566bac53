// The largest number of rows and columns in computed grids: files and formulas count them in 16 bits.
#pragma once

#include "foundation/errors/error_chain.h"
#include "foundation/text/message_texts.h"

namespace varnock {

inline constexpr DWORD maxGridLines = 0xFFFF;
inline constexpr ErrorNumber tooManyLines{31570};

// Records and returns an error that names the limit.
inline ErrorNumber tooManyGridLines(DWORD most = maxGridLines) {
    constexpr LONG limitMessage = 31689;
    CString detail;
    loadFormattedMessage(detail, limitMessage, most);
    return setError(tooManyLines, errors::none, detail);
}

}  // namespace varnock
