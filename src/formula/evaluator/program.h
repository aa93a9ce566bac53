// The form of compiled code that runs: decoded once, with its constants ready.
#pragma once

#include "formula/code/byte_code.h"
#include "formula/value.h"

namespace varnock {

struct FLInstruction {
    FLOpcode code = FLOpcode::End;
    BYTE small = 0;          // range flags, counts of values
    WORD count = 0;          // arguments, parameters, elements
    WORD optionalCount = 0;  // of the parameters, those that may be left out
    LONG start = 0;          // the place in the formula text
    LONG end = 0;
    // A reference, a function, a constant, the type of an array, or the instruction that a jump goes to.
    DWORD operand = 0;
    DWORD function = 0;  // in a call, the custom function or that of a library
};

// Of those that push a constant, the operand is its number among the program's. They stand in a row.
constexpr bool isConstant(FLOpcode code) noexcept {
    return code >= FLOpcode::PushNumber && code <= FLOpcode::PushStringRange;
}

struct FLCode::Program {
    std::vector<FLInstruction> instructions;
    std::vector<FLValue> constants;  // in the order of their instructions
    // The parameters of custom functions, in the order of EnterFunction.
    std::vector<DWORD> parameters;
    bool isSound = true;
};

FLCode::Program decodeInstructions(const FLCode& code);
// Decodes on first use, and makes arrays of constants. Code that makes no sense is marked as not sound.
const FLCode::Program& programOf(const FLCode& code);

}  // namespace varnock
