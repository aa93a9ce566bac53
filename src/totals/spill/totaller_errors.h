// Errors that name the failed step of totalling. They have no messages: the error that caused them tells what
// happened.
#pragma once

#include "foundation/errors/error_chain.h"

namespace varnock::totallerErrors {

inline constexpr ErrorNumber storeFailed{30339};
inline constexpr ErrorNumber loadFailed{30340};
inline constexpr ErrorNumber noDrillDown{30344};
inline constexpr ErrorNumber levelOutOfRange{30347};
inline constexpr ErrorNumber unknownVersion{30348};
inline constexpr ErrorNumber groupNotFound{30349};
inline constexpr ErrorNumber noSpillStream{30351};
inline constexpr ErrorNumber headerUnreadable{30352};
inline constexpr ErrorNumber compressionFailed{30356};
inline constexpr ErrorNumber expansionFailed{30357};
inline constexpr ErrorNumber gridFailed{30358};
inline constexpr ErrorNumber groupNotWritten{30363};
inline constexpr ErrorNumber valuesUnreadable{30365};
inline constexpr ErrorNumber othersNotMarked{30367};
inline constexpr ErrorNumber valuesNotLoaded{30368};
inline constexpr ErrorNumber levelIndexUnreadable{30370};
inline constexpr ErrorNumber levelHeaderUnreadable{30372};
inline constexpr ErrorNumber gridStoreNotWritten{30380};
inline constexpr ErrorNumber gridStoreUnreadable{30381};
inline constexpr ErrorNumber gridNotWritten{30382};
inline constexpr ErrorNumber gridUnreadable{30383};
inline constexpr ErrorNumber gridLookupFailed{30390};
inline constexpr ErrorNumber recordOutOfRange{30392};

// Returns `step` as the error if there is a cause, otherwise none.
inline ErrorNumber because(ErrorNumber step, ErrorNumber cause) {
    return cause ? setError(step, cause) : errors::none;
}

}  // namespace varnock::totallerErrors
