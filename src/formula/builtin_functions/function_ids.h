// The numbers of the functions that formulas can call, by the functions' names.
#pragma once

#include "platform/base/types.h"

namespace varnock::functionIds {

// Related functions have consecutive numbers, so that `isFrom` can check for all of them at once.
enum Id : LONG {
#define FUNCTION(number, name, ...) name = number,
#define ALIAS(name, other) other = name,
#define CONSTANT(number, name, ...) name = number,
#include "formula/builtin_functions/functions.inc"
    // `Previous` and `Next` have other names in the Basic syntax: `PreviousValue` and `NextValue`.
    Previous = 4,
    Next = 5,
    // For functions that aren't in functions.inc: those of user libraries, and the report's custom functions.
    // These numbers are so high that functions.inc can grow.
    libraryFunctionCall = 0xFFFE,
    customFunctionCall = 0xFFFF
};

constexpr bool isFrom(LONG id, Id first, Id last) noexcept {
    return id >= first && id <= last;
}

}  // namespace varnock::functionIds
