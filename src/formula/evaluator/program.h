// The form of compiled code that runs: decoded once, with its constants ready.
#pragma once

#include "formula/code/byte_code.h"
#include "formula/value.h"

namespace varnock {

// What the evaluator can do at once, without looking at the code. Steps from `assign` on are shortcuts: one
// does the work of several instructions.
enum class FLStep : BYTE {
    plain,
    pushConstant,
    pushTruth,
    pushKnown,
    jump,
    jumpIfFalse,
    assign,
    add,
    subtract,
    multiply,
    divide,
    equal,
    less,
    greater,
    nextPass
};

// An instruction of the code, or a shortcut for several. A shortcut works as long as all its values are
// numbers; where one isn't, nothing has happened yet, and the instructions that it stands for run one by one.
struct FLInstruction {
    enum class Operand : BYTE { stack, constant, variable, field };
    enum class Result : BYTE { stack, variable, branch };

    FLOpcode code = FLOpcode::End;
    FLStep step = FLStep::plain;
    BYTE small = 0;  // range flags, counts of values
    // How a step gets its operands, and what becomes of the result.
    Operand left = Operand::stack;
    Operand right = Operand::stack;
    Result result = Result::stack;
    FLValueKind kind = FLValueKind::number;  // of the result
    bool countsPass = false;                 // the branch is that of a loop
    WORD count = 0;                          // arguments, parameters, elements
    WORD optionalCount = 0;                  // of the parameters, those that may be left out
    LONG start = 0;                          // the place in the formula text
    LONG end = 0;
    DWORD operand = 0;  // a reference, a function, a constant, the type of an array
    // Of a variable or field; in a call, the custom function or that of a library.
    DWORD leftReference = 0;
    DWORD rightReference = 0;
    double number = 0;                      // of a number constant
    const FLInstruction* target = nullptr;  // where a jump goes, and a shortcut whose condition holds
    const FLInstruction* otherwise = nullptr;
    const FLInstruction* plain = nullptr;  // what a shortcut stands for
};
static_assert(sizeof(FLInstruction) == 64, "a line of the processor's cache");

struct FLCode::Program {
    // The program itself ends with End; behind it are the instructions that shortcuts stand for.
    std::vector<FLInstruction> instructions;
    std::vector<FLValue> constants;
    // The parameters of custom functions, in the order of EnterFunction.
    std::vector<DWORD> parameters;
    bool isSound = true;
};

// The code's own instructions, without shortcuts; the operands of jumps count instructions.
FLCode::Program decodeInstructions(const FLCode& code);
const FLCode::Program& decodeProgram(const FLCode& code);
// Decodes on first use. Code that makes no sense is marked as not sound.
inline const FLCode::Program& programOf(const FLCode& code) {
    return code.program ? *code.program : decodeProgram(code);
}

// Instructions that make an array of constants; the program keeps it as constant number `constant`.
struct FLConstantArray {
    std::size_t first;
    std::size_t end;
    DWORD constant;
};

// Makes a program of decoded instructions, the operands of whose jumps count instructions. The arrays are in
// the order of their places.
std::vector<FLInstruction> linkInstructions(const FLCode& code, const std::vector<FLInstruction>& decoded,
                                            const std::vector<FLConstantArray>& arrays);

}  // namespace varnock
