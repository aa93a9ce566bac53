// Errors that say nothing of a file, as the machine failed to read it.
#pragma once

#include "foundation/errors/error_number.h"

namespace varnock {

namespace errors {
inline constexpr ErrorNumber hardwareError{14539};
}  // namespace errors

// The next attempt may succeed.
constexpr bool isFailureOfMachine(ErrorNumber error) noexcept {
    return error == errors::hardwareError || error == errors::tooManyOpenFiles || error == errors::memoryFull;
}

}  // namespace varnock
