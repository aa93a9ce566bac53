// The names of the built-in functions and constants.
#pragma once

#include "formula/builtin_functions/function_ids.h"
#include "formula/lexer/word_table.h"

namespace varnock {

const WordTable& functionNames();
// Returns the first name of a function or constant, or an empty text for an unknown number.
TextView functionName(LONG id);
// Returns the short names that colours, alignments and other constants have in the Varnock syntax, but not in
// Basic: "qvRed" is also "Red".
const WordTable& shortConstantNames();

}  // namespace varnock
