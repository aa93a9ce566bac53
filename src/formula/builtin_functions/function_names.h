// The names of the built-in functions and constants.
#pragma once

#include "formula/builtin_functions/function_ids.h"
#include "formula/lexer/word_table.h"

namespace varnock {

const WordTable& functionNames();
// The first name of the number; empty for none.
TextView functionName(LONG id);
// Colours, alignments and other constants have short names in the first syntax: "qvRed" is also "Red".
const WordTable& shortConstantNames();

}  // namespace varnock
