// The numbers of the functions that formulas can call, by the functions' names.
#pragma once

#include "platform/base/types.h"

namespace varnock::functionIds {

// Functions that share something have numbers in a row, so that `isFrom` can ask for all of them at once.
enum Id : LONG {
#define FUNCTION(number, name, ...) name = number,
#define ALIAS(name, other) other = name,
#define CONSTANT(number, name, ...) name = number,
#include "formula/builtin_functions/functions.inc"
    // Each syntax has its own words for these two (lexer/keywords.cpp).
    Previous = 4,
    Next = 5,
    // Resolved through the report, not by a name of the language. They are the last that compiled code can
    // hold, so the numbers of the table can grow.
    libraryFunctionCall = 0xFFFE,
    customFunctionCall = 0xFFFF
};

constexpr bool isFrom(LONG id, Id first, Id last) noexcept {
    return id >= first && id <= last;
}

}  // namespace varnock::functionIds
