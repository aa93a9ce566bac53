// The reserved words of both syntaxes; their numbers are token kinds.
#pragma once

#include "formula/lexer/word_table.h"

namespace varnock {

const WordTable& commonKeywords();
const WordTable& declarationWords();  // only for the Varnock syntax
const WordTable& basicKeywords();
const WordTable& booleanWords();  // "True" and "Yes" have the number 1, "False" and "No" 0
// Names of functions that only one syntax has. The first syntax is the Varnock syntax.
const WordTable& firstSyntaxFunctions();
const WordTable& basicFunctions();

}  // namespace varnock
