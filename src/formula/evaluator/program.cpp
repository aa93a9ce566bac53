#include "formula/evaluator/program.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <string>

#include "formula/evaluator/collections.h"

namespace varnock {

namespace {

class Decoder {
public:
    Decoder(const FLCode& code, FLCode::Program& program)
        : bytes_(code.bytes()), code_(code), program_(program) {}

    bool run() {
        std::vector<DWORD> offsets;
        while (position_ < bytes_.size()) {
            offsets.push_back(static_cast<DWORD>(position_));
            if (!decodeOne()) return false;
        }
        const bool hasEnd =
            !program_.instructions.empty() && program_.instructions.back().code == FLOpcode::End;
        return hasEnd && resolveTargets(offsets);
    }

private:
    template <class T>
    T read() {
        T value{};
        if (bytes_.size() - position_ < sizeof(T)) {
            failed_ = true;
            position_ = bytes_.size();
        } else {
            std::memcpy(&value, bytes_.data() + position_, sizeof(T));
            position_ += sizeof(T);
        }
        return value;
    }
    FLValue readString() {
        std::u16string text;
        for (char16_t unit = read<char16_t>(); unit != 0; unit = read<char16_t>()) text += unit;
        return FLValue::string(TextView(text));
    }
    template <class Make>
    FLValue readRange(Make make) {
        FLValue lower = make();
        FLValue upper = make();
        const BYTE flags = read<BYTE>();
        return FLValue::range(std::move(lower), std::move(upper), flags);
    }
    DWORD addConstant(FLValue value) {
        program_.constants.push_back(std::move(value));
        return static_cast<DWORD>(program_.constants.size() - 1);
    }
    DWORD readReference() {
        const DWORD index = read<DWORD>();
        if (index >= code_.references().size()) failed_ = true;
        return index;
    }

    bool decodeOne() {
        FLInstruction one{};
        one.code = static_cast<FLOpcode>(read<BYTE>());
        one.start = read<LONG>();
        one.end = read<LONG>();
        readOperands(one);
        program_.instructions.push_back(one);
        return !failed_;
    }

    void readOperands(FLInstruction& one) {
        const auto number = [this] { return FLValue::number(read<double>()); };
        const auto currency = [this] { return FLValue::currency(read<double>()); };
        const auto integer = [this] { return FLValue::integer(read<LONG>()); };
        const auto date = [this] { return FLValue::date(read<LONG>()); };
        const auto time = [this] { return FLValue::time(read<LONG>()); };
        const auto dateTime = [this] {
            const LONG day = read<LONG>();
            return FLValue::dateTime(day, read<LONG>());
        };
        const auto string = [this] { return readString(); };
        switch (one.code) {
            case FLOpcode::PushNumber:
                one.operand = addConstant(number());
                break;
            case FLOpcode::PushCurrency:
                one.operand = addConstant(currency());
                break;
            case FLOpcode::PushBoolean:
                one.operand = addConstant(FLValue::boolean(read<BYTE>() != 0));
                break;
            case FLOpcode::MakeRange:
            case FLOpcode::PopValues:
                one.small = read<BYTE>();
                break;
            case FLOpcode::PushInteger:
                one.operand = addConstant(integer());
                break;
            case FLOpcode::PushDate:
                one.operand = addConstant(date());
                break;
            case FLOpcode::PushTime:
                one.operand = addConstant(time());
                break;
            case FLOpcode::PushDateTime:
                one.operand = addConstant(dateTime());
                break;
            case FLOpcode::PushString:
                one.operand = addConstant(string());
                break;
            case FLOpcode::PushNumberRange:
                one.operand = addConstant(readRange(number));
                break;
            case FLOpcode::PushCurrencyRange:
                one.operand = addConstant(readRange(currency));
                break;
            case FLOpcode::PushIntegerRange:
                one.operand = addConstant(readRange(integer));
                break;
            case FLOpcode::PushDateRange:
                one.operand = addConstant(readRange(date));
                break;
            case FLOpcode::PushTimeRange:
                one.operand = addConstant(readRange(time));
                break;
            case FLOpcode::PushDateTimeRange:
                one.operand = addConstant(readRange(dateTime));
                break;
            case FLOpcode::PushStringRange:
                one.operand = addConstant(readRange(string));
                break;
            case FLOpcode::CallFunction:
                one.operand = read<WORD>();
                one.count = read<WORD>();
                one.small = read<BYTE>();
                one.function = read<DWORD>();
                break;
            case FLOpcode::EnterFunction: {
                one.count = read<WORD>();
                one.optionalCount = read<WORD>();
                one.operand = static_cast<DWORD>(program_.parameters.size());
                for (WORD i = 0; i < one.count; ++i) program_.parameters.push_back(readReference());
                break;
            }
            case FLOpcode::MakeArray:
                one.operand = read<WORD>();
                one.count = read<WORD>();
                break;
            case FLOpcode::JumpIfFalse:
            case FLOpcode::Jump:
            case FLOpcode::LoopJumpIfFalse:
            case FLOpcode::ForTest:
            case FLOpcode::LoopJump:
            case FLOpcode::SetLoopLimit:
            case FLOpcode::SetNullTarget:
                one.operand = read<DWORD>();
                break;
            case FLOpcode::PushVariable:
            case FLOpcode::PushPreviousValue:
            case FLOpcode::PushFieldValue:
            case FLOpcode::PushNextValue:
            case FLOpcode::StoreVariable:
            case FLOpcode::StoreArrayElement:
            case FLOpcode::PreviousIsNull:
            case FLOpcode::IsNull:
            case FLOpcode::NextIsNull:
            case FLOpcode::IsAlertEnabled:
            case FLOpcode::IsAlertTriggered:
            case FLOpcode::AlertMessage:
            case FLOpcode::SubscriptStringVar:
            case FLOpcode::SubscriptStringRangeVar:
            case FLOpcode::SubscriptArrayVar:
            case FLOpcode::SubscriptArrayRangeVar:
            case FLOpcode::ForStep:
            case FLOpcode::Redim:
            case FLOpcode::RedimPreserve:
                one.operand = readReference();
                break;
            case FLOpcode::EvaluateAfter:
                one.operand = read<DWORD>();
                break;
            default:
                if (one.code > FLOpcode::SetNullTarget) failed_ = true;
                break;
        }
    }

    // Jumps name a place in the bytes; the program counts instructions.
    bool resolveTargets(const std::vector<DWORD>& offsets) {
        for (FLInstruction& one : program_.instructions) {
            if (!isJump(one.code)) continue;
            const auto found = std::ranges::lower_bound(offsets, one.operand);
            if (found == offsets.end() || *found != one.operand) return false;
            one.operand = static_cast<DWORD>(found - offsets.begin());
        }
        return true;
    }

    const std::vector<BYTE>& bytes_;
    const FLCode& code_;
    FLCode::Program& program_;
    std::size_t position_ = 0;
    bool failed_ = false;
};

// The first instruction of an array of constants pushes it whole, and the second one goes on behind it.
void makeConstantArrays(FLCode::Program& program) {
    std::vector<bool> isTarget(program.instructions.size());
    for (const FLInstruction& one : program.instructions) {
        if (isJump(one.code)) isTarget[one.operand] = true;
    }
    std::size_t pushed = 0;  // constants right before `place`
    for (std::size_t place = 0; place < program.instructions.size(); ++place) {
        FLInstruction& one = program.instructions[place];
        // Whoever jumps here has pushed something else, as in `[if a then b else 1, 2]`.
        if (isTarget[place]) pushed = 0;
        if (isConstant(one.code)) {
            ++pushed;
            continue;
        }
        if (one.code == FLOpcode::MakeArray && one.count > 0 && one.count <= pushed) {
            FLInstruction* const first = &one - one.count;
            FLValue* const constants = &program.constants[first->operand];
            if (!makeArray(static_cast<FLType::Code>(one.operand), constants, one.count, *constants)) {
                first->start = one.start;
                first->end = one.end;
                first[1].code = FLOpcode::Jump;
                first[1].operand = static_cast<DWORD>(place + 1);
            }
        }
        pushed = 0;
    }
}

}  // namespace

FLCode::Program decodeInstructions(const FLCode& code) {
    FLCode::Program program;
    program.isSound = Decoder(code, program).run();
    return program;
}

const FLCode::Program& programOf(const FLCode& code) {
    if (!code.program) {
        auto program = std::make_shared<FLCode::Program>(decodeInstructions(code));
        if (program->isSound) makeConstantArrays(*program);
        code.program = std::move(program);
    }
    return *code.program;
}

}  // namespace varnock
