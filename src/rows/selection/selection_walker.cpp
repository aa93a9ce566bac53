#include "rows/selection/selection_walker.h"

#include <algorithm>

#include "fields/definitions/formula_field_base.h"
#include "fields/definitions/parameter_field.h"
#include "formula/code/code.h"
#include "formula/evaluator/arithmetic.h"
#include "formula/evaluator/collections.h"
#include "formula/evaluator/comparison.h"
#include "formula/evaluator/stored_values.h"
#include "model/report/report_definition.h"
#include "platform/threads/stack_room.h"
#include "rows/parameters/prompting_value.h"
#include "rows/selection/condition_tree.h"
#include "rows/selection/symbolic_value.h"

namespace varnock {

namespace {

using Symbol = SymbolicValue;

// Limits the work, which formulas inside formulas can double with each level.
constexpr std::size_t maxWalkedValues = 500'000;
constexpr WORD deepestWalkedFormula = 32;
constexpr WORD deepestJunction = 128;

constexpr bool isBetween(FLOpcode code, FLOpcode first, FLOpcode last) {
    return code >= first && code <= last;
}

// Returns false if the value isn't a condition.
bool negateCondition(Symbol& value) {
    switch (value.kind) {
        case Symbol::Kind::undetermined:
        case Symbol::Kind::missing:
            return true;
        case Symbol::Kind::field:
        case Symbol::Kind::comparison:
        case Symbol::Kind::isNull:
            value.negated = !value.negated;
            return true;
        case Symbol::Kind::allOf:
        case Symbol::Kind::anyOf:
            value.kind = value.kind == Symbol::Kind::allOf ? Symbol::Kind::anyOf : Symbol::Kind::allOf;
            return std::ranges::all_of(value.operands, negateCondition);
        default:
            if (!value.isConstant(FLValueKind::boolean)) return false;
            value.constant = FLValue::boolean(!value.constant.truth());
            return true;
    }
}

// Joins two conditions by AND or OR. Chains of the same kind become one junction.
Symbol joinConditions(Symbol::Kind kind, Symbol first, Symbol second) {
    Symbol junction = Symbol::of(kind);
    for (Symbol* part : {&first, &second}) {
        const bool isSameKind = part->kind == kind;
        junction.depth = std::max<WORD>(junction.depth, part->depth + (isSameKind ? 0 : 1));
        if (!isSameKind) {
            junction.operands.push_back(std::move(*part));
        } else if (junction.operands.empty()) {
            junction.operands = std::move(part->operands);
        } else {
            std::ranges::move(part->operands, std::back_inserter(junction.operands));
        }
    }
    return junction.depth > deepestJunction ? Symbol() : junction;
}

Symbol compareSymbols(Symbol::Comparison comparison, Symbol left, Symbol right, bool isSymmetric) {
    using enum Symbol::Comparison;
    for (const Symbol* value : {&left, &right}) {
        if (value->kind == Symbol::Kind::missing) return *value;
    }
    // Compares only the day of a constant date-time with the date in a field: the date-time is before, on or
    // after that date if its day is.
    if (right.kind == Symbol::Kind::day) {
        if (!left.isConstant(FLValueKind::dateTime) || left.constant.seconds() < 0) return {};
        left.constant = FLValue::date(left.constant.day());
        right.kind = Symbol::Kind::field;
        isSymmetric = true;
    }
    if (isSymmetric && right.isOfField() && !left.isOfField()) {
        std::swap(left, right);
        if (comparison != equal) comparison = comparison == less ? greater : less;
    }
    const bool isPattern = comparison == like || comparison == startsWith;
    if (!left.isOfField() || left.negated || (isPattern && left.kind != Symbol::Kind::field)) return {};
    const bool isValue =
        right.kind == Symbol::Kind::constant && right.constant.kind() != FLValueKind::integer;
    if (!isValue && right.kind != Symbol::Kind::field && right.kind != Symbol::Kind::list) return {};
    Symbol result = Symbol::of(Symbol::Kind::comparison);
    result.comparison = comparison;
    result.operands.push_back(std::move(left));
    result.operands.push_back(std::move(right));
    return result;
}

Symbol rangeOfSymbols(const Symbol& lower, const Symbol& upper, BYTE flags) {
    const auto isBound = [flags](const Symbol& value, BYTE missing) {
        return (flags & missing) ||
               (value.kind == Symbol::Kind::constant && value.constant.kind() < FLValueKind::range);
    };
    if (!isBound(lower, rangeFlag::noLower) || !isBound(upper, rangeFlag::noUpper)) return {};
    FLValue range;
    return makeRange(lower.constant, upper.constant, flags, range) ? Symbol() : Symbol::of(std::move(range));
}

Symbol listOfSymbols(std::vector<Symbol> elements) {
    const auto isElement = [](const Symbol& value) {
        return value.kind == Symbol::Kind::constant || value.kind == Symbol::Kind::field;
    };
    if (!std::ranges::all_of(elements, isElement)) return {};
    Symbol list = Symbol::of(Symbol::Kind::list);
    list.operands = std::move(elements);
    return list;
}

// Converts dates as the instruction `code` does, to make them comparable with date-times. Returns false if
// the result is unknown.
bool convertDates(FLOpcode code, Symbol& value) {
    using enum FLOpcode;
    const auto convertElement = [code](Symbol& element) {
        return element.kind == Symbol::Kind::constant && convertDates(code, element);
    };
    if (value.kind == Symbol::Kind::missing) return true;
    if (value.kind == Symbol::Kind::list) return std::ranges::all_of(value.operands, convertElement);
    const bool isColumn = value.kind == Symbol::Kind::field && value.field->valueType() == ValueType::date;
    FLValue& constant = value.constant;
    switch (code) {
        case ToRange:
        case ArrayToRangeArray:
            if (isColumn) {
                value.kind = Symbol::Kind::day;
            } else if (value.isConstant(FLValueKind::date)) {
                constant = toRangeValue(constant);
            } else {
                return false;
            }
            return true;
        case DateToDateTimeStart:
        case DateArrayToDateTimeArray:
            if (value.isConstant(FLValueKind::date)) constant = FLValue::dateTime(constant.day(), 0);
            return isColumn || value.isConstant(FLValueKind::dateTime);
        case DateRangeToDateTimeRange:
        case DateRangeArrayToDateTimeRangeArray:
            if (value.isConstant(FLValueKind::range)) constant = dateRangeToDateTimes(constant);
            return value.kind == Symbol::Kind::day || value.isConstant(FLValueKind::range);
        default:
            return false;
    }
}

Symbol leadingCharactersOf(const Symbol& text, const Symbol& index) {
    if (text.kind != Symbol::Kind::field || index.kind != Symbol::Kind::constant) return {};
    const auto isPositive = [](const FLValue& number) {
        return number.isNumeric() && number.engineNumber() >= 100;
    };
    const FLValue* first = &index.constant;
    if (first->kind() == FLValueKind::range) {
        const FLRange& indexes = first->asRange();
        if (indexes.flags != rangeFlag::closed || !isPositive(indexes.upper)) return {};
        first = &indexes.lower;
    }
    return isPositive(*first) && first->engineNumber() == 100
               ? Symbol::of(Symbol::Kind::leadingCharacters, text.field)
               : Symbol();
}

Symbol symbolOfStored(ValueType type, const void* stored) {
    FLValue value;
    return !stored || readStoredValue(type, stored, value) ? Symbol() : Symbol::of(std::move(value));
}

// The state that a selection's walker shares with the walkers of the formulas that the selection uses.
struct Walk {
    const ParameterLookup& parameters;
    bool formulasAsFields;
    bool convertsNullsOfFormulas;
    bool convertsNulls;
    std::size_t valuesLeft = maxWalkedValues;
    // Whether the formula has steps without a condition, such as assignments. A null in such a step may end
    // the formula, so the conditions aren't equivalent to it.
    bool leavesOutSteps = false;
};

class SelectionWalker {
public:
    SelectionWalker(Walk& walk, const FLCode& code, WORD depth) : walk_(walk), code_(code), depth_(depth) {}

    // Runs the code. Returns an undetermined value if the code has more than conditions, such as loops.
    Symbol run() {
        for (DWORD position = 0; position < code_.instructions.size(); ++position) {
            for (; !jumps_.empty() && jumps_.back() == position; jumps_.pop_back()) combineBranches();
            const FLInstruction& instruction = code_.instructions[position];
            if (failed_ || !spend(1)) break;
            if (instruction.code == FLOpcode::End)
                return stack_.size() == 1 && jumps_.empty() ? pop() : Symbol();
            step(instruction);
        }
        return {};
    }

private:
    bool spend(std::size_t values) {
        const bool isAffordable = values <= walk_.valuesLeft;
        walk_.valuesLeft = isAffordable ? walk_.valuesLeft - values : 0;
        return isAffordable;
    }
    void push(Symbol value) { stack_.push_back(std::move(value)); }
    Symbol pop() {
        if (stack_.empty()) {
            failed_ = true;
            return {};
        }
        Symbol top = std::move(stack_.back());
        stack_.pop_back();
        return top;
    }
    void replaceByUndetermined(std::size_t operands) {
        for (; operands > 0; --operands) pop();
        push({});
    }
    RDFieldDefinition& fieldOf(const FLInstruction& instruction) const {
        return static_cast<RDFieldDefinition&>(*code_.references[instruction.operand]);
    }

    // "A and B" is compiled as "if A then B else false", "A or B" as "if A then true else B". The values of
    // both branches lie above the condition on the stack.
    void combineBranches() {
        Symbol otherwise = pop();
        Symbol then = pop();
        Symbol condition = pop();
        if (otherwise.isTruth(false))
            return push(joinConditions(Symbol::Kind::allOf, std::move(condition), std::move(then)));
        if (then.isTruth(true))
            return push(joinConditions(Symbol::Kind::anyOf, std::move(condition), std::move(otherwise)));
        // A constant condition, such as a parameter's value, chooses the branch.
        push(condition.isTruth(true)    ? std::move(then)
             : condition.isTruth(false) ? std::move(otherwise)
                                        : Symbol());
    }

    void step(const FLInstruction& instruction) {
        using enum FLOpcode;
        const FLOpcode code = instruction.code;
        switch (code) {
            case PushConstant:
                return pushConstant(code_.constants[instruction.operand]);
            case PushFieldValue:
                return push(valueOfField(fieldOf(instruction)));
            case IsNull:
                return push(testForNull(fieldOf(instruction)));
            case Pop:
                walk_.leavesOutSteps |= pop().kind != Symbol::Kind::constant;
                return;
            case ConcatenateArrays:
                return concatenateLists();
            case MakeRange:
                return makeRange(static_cast<BYTE>(instruction.operand));
            case MakeArray:
                return makeList(instruction.count);
            case Not:
                failed_ = stack_.empty() || !negateCondition(stack_.back());
                return;
            case SubscriptString:
            case SubscriptStringRange: {
                const Symbol index = pop();
                return push(leadingCharactersOf(pop(), index));
            }
            case CallFunction:
                return replaceByUndetermined(instruction.count);
            case JumpIfFalse:
                return;
            case Jump:
                return jumps_.push_back(instruction.operand);
            default:
                break;
        }
        if (isBetween(code, NumberToCurrency, NumberRangeArrayToCurrencyRangeArray)) return;
        if (isBetween(code, ToRange, DateRangeArrayToDateTimeRangeArray)) {
            Symbol value = pop();
            return push(convertDates(code, value) ? std::move(value) : Symbol());
        }
        if (isBetween(code, EqualNumbers, InStringRangeArray) && code != StringContains) return compare(code);
        if (const std::optional<std::size_t> operands = operandsOfOther(code))
            return replaceByUndetermined(*operands);
        failed_ = true;
    }

    // Returns how many operands the instruction replaces by one unknown value; empty if the instruction isn't
    // supported.
    static std::optional<std::size_t> operandsOfOther(FLOpcode code) {
        using enum FLOpcode;
        if (code == PushVariable || code == PushPreviousValue || code == PushNextValue) return 0;
        if (isBetween(code, EvaluateAfter, AlertMessage)) return 0;
        if (code == StoreVariable || code == Redim || code == RedimPreserve) return 1;
        if (isBetween(code, NegateNumber, NegateCurrency) ||
            isBetween(code, SubscriptStringVar, SubscriptArrayRangeVar))
            return 1;
        if (code == StoreArrayElement || code == StringContains || code == SubscriptArray ||
            code == SubscriptArrayRange)
            return 2;
        if (isBetween(code, AddNumbers, PercentCurrencies)) return 2;
        return std::nullopt;
    }

    void compare(FLOpcode code) {
        using enum FLOpcode;
        using enum Symbol::Comparison;
        const Symbol::Comparison comparison = isBetween(code, LikeString, LikeStringArray) ? like
                                              : isBetween(code, StartsWithString, StartsWithStringArray)
                                                  ? startsWith
                                              : isBetween(code, LessNumbers, LessStringRange)       ? less
                                              : isBetween(code, GreaterNumbers, GreaterStringRange) ? greater
                                                                                                    : equal;
        const bool isSymmetric = code < InNumberRange && comparison != like && comparison != startsWith;
        Symbol right = pop();
        Symbol left = pop();
        push(compareSymbols(comparison, std::move(left), std::move(right), isSymmetric));
    }

    void pushConstant(const FLValue& value) {
        if (value.kind() == FLValueKind::currency)
            return push(Symbol::of(FLValue::number(value.engineNumber())));
        if (value.kind() != FLValueKind::array) return push(Symbol::of(value));
        const std::vector<FLValue>& elements = value.asArray().elements;
        if (!spend(elements.size())) return push({});
        for (const FLValue& element : elements) pushConstant(element);
        makeList(elements.size());
    }
    void makeRange(BYTE flags) {
        const Symbol upper = flags & rangeFlag::noUpper ? Symbol() : pop();
        const Symbol lower = flags & rangeFlag::noLower ? Symbol() : pop();
        push(rangeOfSymbols(lower, upper, flags));
    }

    void makeList(std::size_t count) {
        std::vector<Symbol> elements;
        for (; count > 0 && !failed_; --count) elements.push_back(pop());
        push(listOfSymbols(std::move(elements)));
    }

    void concatenateLists() {
        Symbol second = pop();
        Symbol first = pop();
        if (first.kind != Symbol::Kind::list || second.kind != Symbol::Kind::list) return push({});
        std::ranges::move(second.operands, std::back_inserter(first.operands));
        push(std::move(first));
    }

    static bool isColumn(const RDFieldDefinition& field) {
        return field.getKind() == FieldKind::database || field.getKind() == FieldKind::sqlExpression;
    }
    static bool isComparable(const RDFieldDefinition& field) {
        return field.valueType() <= ValueType::string || field.valueType() == ValueType::dateTime;
    }

    static Symbol testForNull(RDFieldDefinition& field) {
        return isComparable(field) && isColumn(field) ? Symbol::of(Symbol::Kind::isNull, &field) : Symbol();
    }

    Symbol valueOfField(RDFieldDefinition& field) {
        if (!isComparable(field)) return {};
        if (isColumn(field)) return Symbol::of(Symbol::Kind::field, &field);
        if (field.getKind() == FieldKind::parameter)
            return valueOfParameter(static_cast<RDPromptingVarFieldDefinition&>(field));
        if (field.getKind() != FieldKind::formula || field.isEvaluatedWhilePrinting()) return {};
        const bool isRecurring = field.isEvaluatedWhileReading();
        if (isRecurring && walk_.formulasAsFields) return Symbol::of(Symbol::Kind::field, &field);
        // Doesn't analyse a formula whose null result becomes a default value: the selection would continue
        // with the default, but a condition would reject the record.
        if (isRecurring && walk_.convertsNullsOfFormulas) return {};
        const FLCode* code = static_cast<RDFormulaFieldDefinitionBase&>(field).code().get();
        if (!code || depth_ >= deepestWalkedFormula || !hasStackRoom() || walk_.valuesLeft == 0) return {};
        return SelectionWalker(walk_, *code, depth_ + 1).run();
    }

    Symbol valueOfParameter(RDPromptingVarFieldDefinition& field) {
        if (walk_.parameters) {
            const DSPromptingVarValue* given = walk_.parameters(field);
            return given && given->valueType() == field.valueType() ? givenValues(field, *given) : Symbol();
        }
        // Uses the parameter's default value or zero, because any value shows whether the selection can be
        // converted. A boolean stays unknown, because it may decide which conditions apply.
        if (field.valueType() == ValueType::boolean) return {};
        alignas(double) static constexpr BYTE zero[8] = {};
        const auto& defaults = field.defaultValues();
        return givenValues(
            field, DSPromptingVarValue(&field, defaults.empty() ? zero : defaults.front().value.get()));
    }

    Symbol givenValues(const RDPromptingVarFieldDefinition& field, const DSPromptingVarValue& given) {
        if (given.getValueCount() == 0) {
            const bool isNull = given.isGiven() && !field.allowsMultipleValues() && !walk_.convertsNulls;
            return isNull ? Symbol::of(Symbol::Kind::missing) : Symbol();
        }
        if (!spend(given.getValueCount())) return {};
        const ValueType type = given.valueType();
        std::vector<Symbol> values;
        for (std::size_t i = 0; i < given.getRangeCount(); ++i) {
            const DSPromptingVarValue::Range range = given.getRangeAt(i);
            values.push_back(rangeOfSymbols(symbolOfStored(type, range.lower),
                                            symbolOfStored(type, range.upper), range.flags));
        }
        for (std::size_t i = 0; !given.holdsRanges() && i < given.getValueCount(); ++i) {
            values.push_back(symbolOfStored(type, given.getValueDataAt(i)));
        }
        return field.allowsMultipleValues() ? listOfSymbols(std::move(values)) : std::move(values.front());
    }

    Walk& walk_;
    const FLCode& code_;
    const WORD depth_;
    std::vector<Symbol> stack_;
    // The places where the current branches end.
    std::vector<DWORD> jumps_;
    bool failed_ = false;
};

// Shortens lists of values for a field that must also equal a single value, because no other value of the
// list can match. For example, each customer's subreport may be linked to the customer's number and to a
// parameter with thousands of numbers, which would otherwise become conditions for each subreport.
void shortenLists(std::vector<Symbol>& conditions, bool matchCase) {
    const auto names = [](const Symbol& condition, Symbol::Kind kind) {
        return condition.kind == Symbol::Kind::comparison && !condition.negated &&
               condition.comparison == Symbol::Comparison::equal &&
               condition.operands[0].kind == Symbol::Kind::field && condition.operands[1].kind == kind;
    };
    for (const Symbol& one : conditions) {
        if (!names(one, Symbol::Kind::constant)) continue;
        const FLValue& wanted = one.operands[1].constant;
        if (wanted.kind() >= FLValueKind::range) continue;
        const auto isOther = [&](const Symbol& value) {
            bool isEqual = false;
            return value.isConstant(wanted.kind()) &&
                   compareValues(value.constant, FLComparison::equal, wanted, isEqual, matchCase) && !isEqual;
        };
        for (Symbol& list : conditions) {
            if (!names(list, Symbol::Kind::list) || list.operands[0].field != one.operands[0].field) continue;
            std::vector<Symbol>& values = list.operands[1].operands;
            if (values.empty()) continue;
            // Always keeps the last value, because an empty list would count as no condition and let all
            // records pass.
            std::erase_if(values, [&, last = &values.back()](const Symbol& value) {
                return &value != last && isOther(value);
            });
        }
    }
}

}  // namespace

bool analyzeSelectionFormula(const RDFormulaFieldDefinitionBase& formula, const ParameterLookup& parameters,
                             SelectionConditionTree& tree, bool formulasAsFields) {
    // A text that doesn't compile gives no conditions.
    if (!formula.code()) return formula.hasCode() || formula.text().empty();
    const auto* report =
        dynamic_cast<const RDReportDefinition*>(formula.owner() ? formula.owner()->getReport() : nullptr);
    const bool convertsOthers = report && report->databaseSettings.convertOtherNullsToDefault;
    Walk walk{parameters, formulasAsFields, convertsOthers,
              convertsOthers || (report && report->databaseSettings.convertNullFieldToDefault)};
    Symbol selection = SelectionWalker(walk, *formula.code(), 0).run();
    // Rejects all records if a null parameter ends the formula for every record, before it has a result. If
    // the parameter is inside an OR, an earlier part of the OR may still select records.
    const auto isMissing = [](const Symbol& value) { return value.kind == Symbol::Kind::missing; };
    if (isMissing(selection) ||
        (selection.kind == Symbol::Kind::allOf && std::ranges::any_of(selection.operands, isMissing))) {
        selection = Symbol::of(FLValue::boolean(false));
    }
    if (selection.kind == Symbol::Kind::allOf)
        shortenLists(selection.operands, !report || !TextOrder(*report).ignoresCase());
    bool exact = !walk.leavesOutSteps;
    tree.andCondition(conditionsOf(selection, exact));
    return exact;
}

}  // namespace varnock
