// Finds what can run in one step: calculations with numbers together with the fetching of their operands and
// the use of their result, arrays of constants, and the ends of loops.
#include <algorithm>
#include <optional>

#include "fields/definitions/field_definition.h"
#include "formula/evaluator/program.h"
#include "formula/variables/variable.h"

namespace varnock {

namespace {

using Operand = FLInstruction::Operand;
using Result = FLInstruction::Result;

struct Operator {
    FLOpcode code;
    FLStep step;
    FLValueKind result;
};
constexpr Operator operators[] = {
    {FLOpcode::AddNumbers, FLStep::add, FLValueKind::number},
    {FLOpcode::AddCurrency, FLStep::add, FLValueKind::currency},
    {FLOpcode::SubtractNumbers, FLStep::subtract, FLValueKind::number},
    {FLOpcode::SubtractCurrency, FLStep::subtract, FLValueKind::currency},
    {FLOpcode::MultiplyNumbers, FLStep::multiply, FLValueKind::number},
    {FLOpcode::MultiplyCurrency, FLStep::multiply, FLValueKind::currency},
    {FLOpcode::DivideNumbers, FLStep::divide, FLValueKind::number},
    {FLOpcode::DivideCurrencies, FLStep::divide, FLValueKind::number},
    {FLOpcode::DivideCurrencyByNumber, FLStep::divide, FLValueKind::currency},
    {FLOpcode::EqualNumbers, FLStep::equal, FLValueKind::boolean},
    {FLOpcode::EqualCurrencies, FLStep::equal, FLValueKind::boolean},
    {FLOpcode::LessNumbers, FLStep::less, FLValueKind::boolean},
    {FLOpcode::LessCurrencies, FLStep::less, FLValueKind::boolean},
    {FLOpcode::GreaterNumbers, FLStep::greater, FLValueKind::boolean},
    {FLOpcode::GreaterCurrencies, FLStep::greater, FLValueKind::boolean},
};

// What a shortcut fetches for itself.
struct Source {
    Operand operand;
    FLValueKind kind;
    DWORD reference = 0;
    double number = 0;
};

// A shortcut whose targets are places among the decoded instructions still.
struct Shortcut {
    FLInstruction instruction;
    std::size_t end = 0;  // of what it stands for
    std::size_t target = 0;
    std::size_t otherwise = 0;
};

class ShortcutFinder {
public:
    ShortcutFinder(const FLCode& code, const std::vector<FLInstruction>& decoded,
                   const std::vector<FLConstantArray>& arrays)
        : code_(code), decoded_(decoded), arrays_(arrays) {}

    std::optional<Shortcut> findAt(std::size_t first) const {
        const auto array = std::ranges::lower_bound(arrays_, first, {}, &FLConstantArray::first);
        if (array != arrays_.end() && array->first == first) return pushArray(*array);
        if (at(first).code == FLOpcode::ForStep) return findNextPass(first);
        const std::optional<Source> one = findSource(first);
        const std::optional<Source> other = one ? findSource(first + 1) : std::nullopt;
        const std::size_t place = first + (other ? 2 : one ? 1 : 0);
        const auto* known = std::ranges::find(operators, at(place).code, &Operator::code);

        Shortcut found;
        FLInstruction& made = found.instruction;
        if (known != std::end(operators)) {
            made.step = known->step;
            made.kind = known->result;
        } else if (one && !other && at(place).code == FLOpcode::StoreVariable) {
            made.step = FLStep::assign;
            made.kind = one->kind;
        } else {
            return {};
        }
        if (one) setOperand(other ? *other : *one, made, made.right, made.rightReference);
        if (other) setOperand(*one, made, made.left, made.leftReference);
        // There is room for one constant; calculations with two were done by the compiler.
        if (made.left == Operand::constant && made.right == Operand::constant) return {};
        made.start = at(place).start;
        made.end = at(place).end;
        if (made.step != FLStep::assign) {
            useResult(place + 1, found);
        } else if (!storeResult(place, found)) {
            return {};
        }
        found.end = std::max(found.end, place + 1);
        return found;
    }

    // An instruction that stays alone.
    FLInstruction stepAt(std::size_t place) const {
        FLInstruction one = at(place);
        switch (one.code) {
            case FLOpcode::Jump:
            case FLOpcode::LoopJump:
                one.step = FLStep::jump;
                break;
            case FLOpcode::JumpIfFalse:
                one.step = FLStep::jumpIfFalse;
                break;
            case FLOpcode::PushBoolean:
                one.step = FLStep::pushTruth;
                break;
            default:
                if (const std::optional<Source> source = findSource(place)) {
                    one.step =
                        source->operand == Operand::constant ? FLStep::pushConstant : FLStep::pushKnown;
                    one.kind = source->kind;
                    setOperand(*source, one, one.right, one.rightReference);
                }
                break;
        }
        return one;
    }

private:
    // Enough for any sensible formula; what is longer runs step by step.
    static constexpr int mostJumps = 64;

    // `PushString` pushes constants of any kind.
    Shortcut pushArray(const FLConstantArray& array) const {
        Shortcut found;
        found.instruction = at(array.end - 1);
        found.instruction.code = FLOpcode::PushString;
        found.instruction.operand = array.constant;
        found.end = array.end;
        return found;
    }

    const FLInstruction& at(std::size_t place) const {
        return place < decoded_.size() ? decoded_[place] : decoded_.back();
    }

    std::optional<Source> findSource(std::size_t place) const {
        const FLInstruction& one = at(place);
        switch (one.code) {
            case FLOpcode::PushNumber:
                return Source{Operand::constant, FLValueKind::number, 0, one.number};
            case FLOpcode::PushCurrency:
                return Source{Operand::constant, FLValueKind::currency, 0, one.number};
            case FLOpcode::PushVariable: {
                const auto& variable = static_cast<const FLFormulaVariable&>(*code_.reference(one.operand));
                if (variable.type() != FLType::number && variable.type() != FLType::currency) return {};
                return Source{Operand::variable, kindOfType(variable.type()), one.operand};
            }
            case FLOpcode::PushFieldValue: {
                // What a column of the database holds stays the same for as long as a formula runs.
                const auto& field = static_cast<const RDFieldDefinition&>(*code_.reference(one.operand));
                const ValueType type = field.recordValueType();
                if (field.getKind() != FieldKind::database) return {};
                if (type != ValueType::number && type != ValueType::currency) return {};
                return Source{Operand::field,
                              type == ValueType::number ? FLValueKind::number : FLValueKind::currency,
                              one.operand};
            }
            default:
                return {};
        }
    }

    static void setOperand(const Source& source, FLInstruction& made, Operand& operand, DWORD& reference) {
        operand = source.operand;
        reference = source.reference;
        if (operand == Operand::constant) made.number = source.number;
    }

    void useResult(std::size_t place, Shortcut& found) const {
        if (found.instruction.kind == FLValueKind::boolean) {
            findBranch(place, found);
        } else {
            storeResult(place, found);
        }
    }

    // Most assignments are statements whose value nobody wants.
    bool storeResult(std::size_t place, Shortcut& found) const {
        if (at(place).code != FLOpcode::StoreVariable || at(place + 1).code != FLOpcode::Pop) return false;
        found.instruction.result = Result::variable;
        found.instruction.operand = at(place).operand;
        found.end = place + 2;
        return true;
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

    void findBranch(std::size_t place, Shortcut& found) const {
        bool isNegated = false;
        const FLInstruction& jump = at(place = findDecision(place, isNegated));
        if (jump.code != FLOpcode::JumpIfFalse && jump.code != FLOpcode::LoopJumpIfFalse) return;
        found.instruction.result = Result::branch;
        found.instruction.countsPass = jump.code == FLOpcode::LoopJumpIfFalse;
        found.target = follow(place + 1);
        found.otherwise = follow(jump.operand);
        if (isNegated) std::swap(found.target, found.otherwise);
    }

    // The step of a For loop with the test that follows it.
    std::optional<Shortcut> findNextPass(std::size_t first) const {
        const FLInstruction& jump = at(first + 1);
        if (jump.code != FLOpcode::LoopJump || at(jump.operand).code != FLOpcode::ForTest) return {};
        Shortcut found;
        found.instruction.step = FLStep::nextPass;
        found.instruction.operand = at(first).operand;
        found.instruction.result = Result::branch;
        found.end = first + 1;
        found.target = follow(std::size_t{jump.operand} + 1);
        found.otherwise = follow(at(jump.operand).operand);
        return found;
    }

    const FLCode& code_;
    const std::vector<FLInstruction>& decoded_;
    const std::vector<FLConstantArray>& arrays_;
};

}  // namespace

std::vector<FLInstruction> linkInstructions(const FLCode& code, const std::vector<FLInstruction>& decoded,
                                            const std::vector<FLConstantArray>& arrays) {
    struct Placed {
        Shortcut shortcut;
        std::size_t first;
        std::size_t place;
        std::size_t plain;
    };
    const ShortcutFinder finder(code, decoded, arrays);
    std::vector<FLInstruction> linked;
    std::vector<Placed> shortcuts;
    std::vector<std::size_t> places(decoded.size());
    for (std::size_t i = 0; i < decoded.size();) {
        places[i] = linked.size();
        if (const std::optional<Shortcut> found = finder.findAt(i)) {
            shortcuts.push_back({*found, i, linked.size(), 0});
            linked.push_back(found->instruction);
            i = found->end;
        } else {
            linked.push_back(finder.stepAt(i++));
        }
    }
    for (Placed& one : shortcuts) {
        one.plain = linked.size();
        for (std::size_t i = one.first; i < one.shortcut.end; ++i) {
            if (i > one.first) places[i] = linked.size();
            linked.push_back(finder.stepAt(i));
        }
        FLInstruction& back = linked.emplace_back();
        back.code = FLOpcode::Jump;
        back.step = FLStep::jump;
        back.operand = static_cast<DWORD>(one.shortcut.end);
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
