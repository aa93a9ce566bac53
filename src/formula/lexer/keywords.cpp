/*
 * Supplies the word tables with which the lexer turns names into tokens. Every function builds its
 * table from a constant array on the first call and then returns the same object; C++ makes this
 * initialization safe between threads. The keyword tables carry token kinds, the function tables
 * carry function ids, and the boolean table carries plain values, so a caller must know which sort
 * of number it gets back.
 */
#include "formula/lexer/keywords.h"

#include "formula/builtin_functions/function_ids.h"
#include "formula/tree/parse_node.h"

namespace varnock {

namespace {

using enum FLNodeKind;

// Stores the kind as a LONG because all tables share one entry type. FLLexer::setKeyword casts it
// back.
constexpr WordEntry word(TextView text, FLNodeKind kind) {
    return {text, static_cast<LONG>(kind)};
}

}  // namespace

// FLLexer::lookupKeyword searches this table before declarationWords, so a word that stood in both
// would get its kind from here.
const WordTable& commonKeywords() {
    // An underscore marks the side on which a range is open: "_to" the lower end, "to_" the upper
    // end and "_to_" both. FLLexer::nextToken accepts a leading underscore as the start of a name,
    // which lets "_to" be read as a word.
    static constexpr WordEntry words[] = {word(u"shared", sharedScope),
                                          word(u"global", globalScope),
                                          word(u"local", localScope),
                                          word(u"range", range),
                                          word(u"not", logicalNot),
                                          word(u"to", rangeTo),
                                          word(u"_to", rangeToOpenLow),
                                          word(u"to_", rangeToOpenHigh),
                                          word(u"_to_", rangeToOpen),
                                          word(u"upTo", upTo),
                                          word(u"upTo_", upToOpen),
                                          word(u"upFrom", upFrom),
                                          word(u"upFrom_", upFromOpen),
                                          word(u"is", is),
                                          word(u"in", in),
                                          word(u"and", logicalAnd),
                                          word(u"or", logicalOr),
                                          word(u"xor", logicalXor),
                                          word(u"eqv", logicalEqv),
                                          word(u"imp", logicalImp),
                                          word(u"mod", modulo),
                                          word(u"if", ifThen),
                                          word(u"then", then),
                                          word(u"else", otherwise),
                                          word(u"do", doLoop),
                                          word(u"for", forLoop),
                                          word(u"while", whileLoop),
                                          word(u"exit", exit),
                                          word(u"step", step),
                                          word(u"select", select),
                                          word(u"case", caseLabel),
                                          word(u"startsWith", startsWith),
                                          word(u"like", like),
                                          word(u"redim", redim),
                                          word(u"preserve", redimPreserve),
                                          word(u"function", customFunction),
                                          word(u"optional", optionalParameter),
                                          word(u"option", option),
                                          word(u"loop", loop)};
    // The array is static as well, so it lives as long as the table, whether or not the table
    // copies the entries.
    static const WordTable table(words);
    return table;
}

// The type words yield the same kinds as their counterparts in basicKeywords: "numberVar" here and
// "number" there both give numberType. Code that works with kinds therefore need not tell the two
// spellings apart.
const WordTable& declarationWords() {
    static constexpr WordEntry words[] = {
        word(u"numberVar", numberType),   word(u"currencyVar", currencyType),
        word(u"booleanVar", booleanType), word(u"dateVar", dateType),
        word(u"timeVar", timeType),       word(u"dateTimeVar", dateTimeType),
        word(u"stringVar", stringType),   word(u"array", array),
        word(u"default", defaultLabel)};
    static const WordTable table(words);
    return table;
}

// FLLexer::lookupKeyword does not search this table, so words such as "date", "next" or "end" are
// not found as keywords there. Two words may share a kind, as "number" and "double" do.
const WordTable& basicKeywords() {
    static constexpr WordEntry words[] = {word(u"dim", dim),
                                          word(u"as", as),
                                          word(u"number", numberType),
                                          word(u"double", numberType),
                                          word(u"currency", currencyType),
                                          word(u"boolean", booleanType),
                                          word(u"date", dateType),
                                          word(u"time", timeType),
                                          word(u"dateTime", dateTimeType),
                                          word(u"string", stringType),
                                          word(u"elseIf", elseIf),
                                          word(u"end", end),
                                          word(u"until", until),
                                          word(u"wend", wend),
                                          word(u"next", loopNext),
                                          word(u"rem", remark),
                                          word(u"let", let),
                                          word(u"call", callWord)};
    static const WordTable table(words);
    return table;
}

// These numbers are values and not token kinds. Looking a word up here through FLLexer::setKeyword
// would wrongly cast 1 or 0 to a kind.
const WordTable& booleanWords() {
    static constexpr WordEntry words[] = {{u"True", 1}, {u"False", 0}, {u"Yes", 1}, {u"No", 0}};
    static const WordTable table(words);
    return table;
}

// The list of built-in functions is included with the other macros defined as nothing, so just the
// FIRST_SYNTAX_ALIAS lines leave entries. A line FIRST_SYNTAX_ALIAS(A, B) becomes {u"B",
// functionIds::A}: the alias is the word, and the number is the id of the function that it stands
// for. At least one such line must exist, because C++ has no arrays without elements.
const WordTable& firstSyntaxFunctions() {
    static constexpr WordEntry words[] = {
#define FUNCTION(number, name, ...)
#define ALIAS(name, other)
#define CONSTANT(number, name, ...)
#define FIRST_SYNTAX_ALIAS(name, other) {u"" #other, functionIds::name},
#include "formula/builtin_functions/functions.inc"
    };
    static const WordTable table(words);
    return table;
}

// Works like firstSyntaxFunctions, but takes the BASIC_ALIAS lines. FLLexer::lookupFunctionName
// does not search this table, so an alias meant for both syntaxes does not belong here.
const WordTable& basicFunctions() {
    static constexpr WordEntry words[] = {
#define FUNCTION(number, name, ...)
#define ALIAS(name, other)
#define CONSTANT(number, name, ...)
#define BASIC_ALIAS(name, other) {u"" #other, functionIds::name},
#include "formula/builtin_functions/functions.inc"
    };
    static const WordTable table(words);
    return table;
}

}  // namespace varnock
