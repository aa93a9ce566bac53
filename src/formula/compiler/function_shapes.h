// The arguments and the result of the functions that follow a simple pattern.
#pragma once

#include "platform/base/types.h"

namespace varnock {

// One letter an argument; those behind "|" may be left out:
//   N number, I number (a whole constant becomes an integer), C number or currency, B boolean, S string,
//   D date or date-time, X the same as date-time, A string array, M number or currency array, F number array,
//   E date or date-time array as date-time array
// The result:
//   n number, b boolean, d date, t time, x date-time, s string, A string array, a date array, r date range,
//   T the type of the first argument
struct FunctionShape {
    WORD first;
    const char* arguments;
    char result;
    WORD last = first;  // of several functions with one shape
};

// None for functions with rules of their own.
const FunctionShape* functionShape(LONG id) noexcept;

// The value of a named constant as an engine number; false for anything else.
bool constantOfFunction(LONG id, double& engineNumber) noexcept;

}  // namespace varnock
