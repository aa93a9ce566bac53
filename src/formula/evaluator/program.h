// The form of compiled code that runs: decoded once, with its constants ready.
#pragma once

#include "formula/code/byte_code.h"
#include "formula/value.h"

namespace varnock {

struct FLInstruction {
    FLOpcode code;
    BYTE small;  // range flags, counts of values
    WORD count;  // arguments, elements, the type of an array
    LONG start;  // the place in the formula text
    LONG end;
    DWORD operand;  // a reference, a jump's target, a function, a constant
    double number;  // of a number constant
};

struct FLCode::Program {
    std::vector<FLInstruction> instructions;
    std::vector<FLValue> constants;
    // The parameters of custom functions, in the order of EnterFunction.
    std::vector<DWORD> parameters;
    bool isSound = true;
};

// Decodes on first use. Code that makes no sense is marked as not sound.
const FLCode::Program& programOf(const FLCode& code);

}  // namespace varnock
