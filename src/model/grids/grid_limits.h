// Files and formulas count the rows and columns of a computed grid in 16 bits.
#pragma once

#include "foundation/errors/error_chain.h"
#include "foundation/text/message_texts.h"

namespace varnock {

inline constexpr DWORD mostGridLines = 0xFFFF;

// Records the error.
inline ErrorNumber tooManyGridLines() {
    constexpr ErrorNumber tooManyLines{31570};
    constexpr LONG limitMessage = 31689;
    CString detail;
    loadFormattedMessage(detail, limitMessage, mostGridLines);
    return setError(tooManyLines, errors::none, detail);
}

}  // namespace varnock
