// The names of the built-in functions and constants.
#pragma once

#include "formula/lexer/word_table.h"

namespace varnock {

// Calls that the lexer resolves through the report, not through the table.
inline constexpr LONG libraryFunctionCall = 344;
inline constexpr LONG customFunctionCall = 345;

const WordTable& functionNames();
// The first name of the number, as messages show it; empty for none.
TextView functionName(LONG id);
// Colours, alignments and other constants have short names in the first syntax: "qvRed" is also "Red".
const WordTable& shortConstantNames();

}  // namespace varnock
