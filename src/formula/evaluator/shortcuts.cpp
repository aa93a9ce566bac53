// Finds what can run in one step: calculations with numbers together with the fetching of their operands and
// the use of their result, and the ends of loops.
#include <optional>

#include "formula/evaluator/program.h"
#include "formula/variables/variable.h"

namespace varnock {

namespace {

using Operand = FLInstruction::Operand;
using Result = FLInstruction::Result;

struct Operator {
    FLOpcode code;
    FLOpcode shortcut;
    FLValueKind result;
};
constexpr Operator operators[] = {
    {FLOpcode::AddNumbers, FLOpcode::AddQuickly, FLValueKind::number},
    {FLOpcode::AddCurrency, FLOpcode::AddQuickly, FLValueKind::currency},
    {FLOpcode::SubtractNumbers, FLOpcode::SubtractQuickly, FLValueKind::number},
    {FLOpcode::SubtractCurrency, FLOpcode::SubtractQuickly, FLValueKind::currency},
    {FLOpcode::MultiplyNumbers, FLOpcode::MultiplyQuickly, FLValueKind::number},
    {FLOpcode::MultiplyCurrency, FLOpcode::MultiplyQuickly, FLValueKind::currency},
    {FLOpcode::DivideNumbers, FLOpcode::DivideQuickly, FLValueKind::number},
    {FLOpcode::DivideCurrencies, FLOpcode::DivideQuickly, FLValueKind::number},
    {FLOpcode::DivideCurrencyByNumber, FLOpcode::DivideQuickly, FLValueKind::currency},
    {FLOpcode::EqualNumbers, FLOpcode::EqualQuickly, FLValueKind::boolean},
    {FLOpcode::EqualCurrencies, FLOpcode::EqualQuickly, FLValueKind::boolean},
    {FLOpcode::LessNumbers, FLOpcode::LessQuickly, FLValueKind::boolean},
    {FLOpcode::LessCurrencies, FLOpcode::LessQuickly, FLValueKind::boolean},
    {FLOpcode::GreaterNumbers, FLOpcode::GreaterQuickly, FLValueKind::boolean},
    {FLOpcode::GreaterCurrencies, FLOpcode::GreaterQuickly, FLValueKind::boolean},
};

const Operator* findOperator(FLOpcode code) {
    for (const Operator& one : operators) {
        if (one.code == code) return &one;
    }
    return nullptr;
}

// A shortcut whose targets are places among the decoded instructions still.
struct Shortcut {
    FLInstruction instruction;
    std::size_t length = 0;  // of what it stands for
    std::size_t target = 0;
    std::size_t otherwise = 0;
};

class ShortcutFinder {
public:
    ShortcutFinder(const FLCode& code, const std::vector<FLInstruction>& decoded)
        : code_(code), decoded_(decoded) {}

    std::optional<Shortcut> findAt(std::size_t first) const {
        if (at(first).code == FLOpcode::ForStep) return findStep(first);
        Shortcut found;
        FLInstruction& made = found.instruction;
        std::size_t place = first;
        // Two constants are one already.
        const bool hasFirst = readOperand(place, made.right, made.rightVariable, made.number);
        if (hasFirst) ++place;
        if (hasFirst && (made.right == Operand::variable || at(place).code == FLOpcode::PushVariable)) {
            const FLInstruction former = made;
            if (readOperand(place, made.right, made.rightVariable, made.number)) {
                made.left = former.right;
                made.leftVariable = former.rightVariable;
                ++place;
            }
        }
        if (const Operator* known = findOperator(at(place).code)) {
            made.code = known->shortcut;
            made.kind = known->result;
        } else if (place == first + 1 && at(place).code == FLOpcode::StoreVariable) {
            made.code = FLOpcode::AssignQuickly;
            made.kind = kindOf(at(first));
            --place;
        } else {
            return {};
        }
        made.start = at(place).start;
        made.end = at(place).end;
        useResult(place + 1, found);
        found.length = std::max(found.length, place + 1) - first;
        const bool isUseless = made.code == FLOpcode::AssignQuickly &&
                               (made.result != Result::variable ||
                                (made.kind != FLValueKind::number && made.kind != FLValueKind::currency));
        return isUseless ? std::nullopt : std::optional(found);
    }

    // Where the program really goes on from a place: past jumps, and past decisions about constants, which
    // "and" and "or" are made of.
    std::size_t follow(std::size_t place) const {
        for (int jumps = 0; jumps < mostJumps; ++jumps) {
            const FLInstruction& one = at(place);
            if (one.code == FLOpcode::Jump || one.code == FLOpcode::LoopJump) {
                place = one.operand;
            } else if (one.code == FLOpcode::PushBoolean) {
                bool isNegated = false;
                const std::size_t decision = findDecision(place + 1, isNegated);
                if (at(decision).code != FLOpcode::JumpIfFalse) break;
                const bool truth = (one.small != 0) != isNegated;
                place = truth ? decision + 1 : at(decision).operand;
            } else {
                break;
            }
        }
        return place;
    }

private:
    // Enough for any sensible formula; what is longer runs step by step.
    static constexpr int mostJumps = 64;

    const FLInstruction& at(std::size_t place) const {
        return place < decoded_.size() ? decoded_[place] : decoded_.back();
    }

    bool readOperand(std::size_t place, Operand& operand, DWORD& variable, double& number) const {
        const FLInstruction& one = at(place);
        if (one.code == FLOpcode::PushVariable) {
            operand = Operand::variable;
            variable = one.operand;
        } else if (one.code == FLOpcode::PushNumber || one.code == FLOpcode::PushCurrency) {
            operand = Operand::constant;
            number = one.number;
        } else {
            return false;
        }
        return true;
    }

    FLValueKind kindOf(const FLInstruction& one) const {
        if (one.code == FLOpcode::PushNumber) return FLValueKind::number;
        if (one.code == FLOpcode::PushCurrency) return FLValueKind::currency;
        const FLType::Code type = static_cast<const FLFormulaVariable*>(code_.reference(one.operand))->type();
        return FLType::isScalar(type) ? kindOfType(type) : FLValueKind::none;
    }

    void useResult(std::size_t place, Shortcut& found) const {
        FLInstruction& made = found.instruction;
        if (made.kind == FLValueKind::boolean) {
            findBranch(place, found);
        } else if (at(place).code == FLOpcode::StoreVariable && at(place + 1).code == FLOpcode::Pop) {
            made.result = Result::variable;
            made.operand = at(place).operand;
            found.length = place + 2;
        }
    }

    // Goes on with a truth value that lies on the stack, up to the jump that takes it away.
    std::size_t findDecision(std::size_t place, bool& isNegated) const {
        for (int jumps = 0; jumps < mostJumps; ++jumps) {
            if (at(place).code == FLOpcode::Not) {
                isNegated = !isNegated;
                ++place;
            } else if (at(place).code == FLOpcode::Jump) {
                place = at(place).operand;
            } else {
                break;
            }
        }
        return place;
    }

    void findBranch(std::size_t place, Shortcut& found) const {
        bool isNegated = false;
        place = findDecision(place, isNegated);
        const FLInstruction& jump = at(place);
        if (jump.code != FLOpcode::JumpIfFalse && jump.code != FLOpcode::LoopJumpIfFalse) return;
        found.instruction.result = Result::branch;
        found.instruction.countsPass = jump.code == FLOpcode::LoopJumpIfFalse;
        found.target = follow(place + 1);
        found.otherwise = follow(jump.operand);
        if (isNegated) std::swap(found.target, found.otherwise);
    }

    // The step of a For loop with the test that follows it.
    std::optional<Shortcut> findStep(std::size_t first) const {
        const FLInstruction& jump = at(first + 1);
        if (jump.code != FLOpcode::LoopJump || at(jump.operand).code != FLOpcode::ForTest) return {};
        Shortcut found;
        found.instruction.code = FLOpcode::StepQuickly;
        found.instruction.operand = at(first).operand;
        found.instruction.result = Result::branch;
        found.length = 1;
        found.target = follow(std::size_t{jump.operand} + 1);
        found.otherwise = follow(at(jump.operand).operand);
        return found;
    }

    const FLCode& code_;
    const std::vector<FLInstruction>& decoded_;
};

bool isJump(FLOpcode code) {
    return code == FLOpcode::JumpIfFalse || code == FLOpcode::Jump || code == FLOpcode::LoopJumpIfFalse ||
           code == FLOpcode::ForTest || code == FLOpcode::LoopJump;
}

}  // namespace

std::vector<FLInstruction> linkInstructions(const FLCode& code, const std::vector<FLInstruction>& decoded) {
    struct Placed {
        Shortcut shortcut;
        std::size_t first;
        std::size_t place;
        std::size_t plain;
    };
    const ShortcutFinder finder(code, decoded);
    std::vector<FLInstruction> linked;
    std::vector<Placed> shortcuts;
    std::vector<std::size_t> places(decoded.size());
    for (std::size_t i = 0; i < decoded.size();) {
        places[i] = linked.size();
        if (const std::optional<Shortcut> found = finder.findAt(i)) {
            shortcuts.push_back({*found, i, linked.size(), 0});
            linked.push_back(found->instruction);
            i += found->length;
        } else {
            linked.push_back(decoded[i++]);
        }
    }
    for (Placed& one : shortcuts) {
        one.plain = linked.size();
        const std::size_t behind = one.first + one.shortcut.length;
        for (std::size_t i = one.first; i < behind; ++i) {
            if (i > one.first) places[i] = linked.size();
            linked.push_back(decoded[i]);
        }
        FLInstruction back;
        back.code = FLOpcode::Jump;
        back.operand = static_cast<DWORD>(behind);
        linked.push_back(back);
    }
    for (FLInstruction& one : linked) {
        if (isJump(one.code)) one.target = &linked[places[one.operand]];
    }
    for (const Placed& one : shortcuts) {
        FLInstruction& made = linked[one.place];
        made.plain = &linked[one.plain];
        if (made.result != Result::branch) continue;
        made.target = &linked[places[one.shortcut.target]];
        made.otherwise = &linked[places[one.shortcut.otherwise]];
    }
    return linked;
}

}  // namespace varnock
