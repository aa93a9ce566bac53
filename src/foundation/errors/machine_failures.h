// Errors that say nothing about a file, because the machine failed to read it.
#pragma once

#include "foundation/errors/error_number.h"

namespace varnock {

namespace errors {
inline constexpr ErrorNumber hardwareError{14539};
}  // namespace errors

// Whether the machine failed, so that another attempt may succeed.
constexpr bool isFailureOfMachine(ErrorNumber error) noexcept {
    return error == errors::hardwareError || error == errors::tooManyOpenFiles || error == errors::memoryFull;
}

}  // namespace varnock
