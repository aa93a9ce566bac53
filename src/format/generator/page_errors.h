// The error numbers for the steps of page generation. Only the first and the last have a message; the others
// just wrap their cause.
#pragma once

#include "foundation/errors/error_chain.h"

namespace varnock::pageErrors {

inline constexpr ErrorNumber nothingFits{29762};
inline constexpr ErrorNumber pageRequest{29763};
inline constexpr ErrorNumber pageFormatting{29764};
inline constexpr ErrorNumber openingCursor{29765};
inline constexpr ErrorNumber pageHeader{29768};
inline constexpr ErrorNumber pageFooter{29769};
inline constexpr ErrorNumber headers{29771};
inline constexpr ErrorNumber footers{29772};
inline constexpr ErrorNumber details{29773};
inline constexpr ErrorNumber counting{29776};
inline constexpr ErrorNumber gridNotFormatted{31568};

// Records that the step failed because of `cause`. Returns `errors::none` if there is no cause.
inline ErrorNumber failedIn(ErrorNumber step, ErrorNumber cause) {
    return cause ? setError(step, cause) : errors::none;
}

}  // namespace varnock::pageErrors
