/*
 * Maps an operator's kind and operand types to one instruction and a result type. The constructor
 * fills the rows at compile time and notes in `first_` where each kind begins, and `find` scans
 * from there until the kind changes. `findOperator` is the way in from other code and takes the
 * types from a parse node, so the operands need their types before it is called. A combination
 * without a row gives null, so the rows also define which types an operator takes.
 */
#include "formula/code/operators.h"

#include <array>

namespace varnock {

namespace {

using Kind = FLNodeKind;
using enum FLOpcode;

// The table of operators. All rows of an operator are adjacent, so that a search can begin at the first of
// them.
class OperatorTable {
public:
    consteval OperatorTable() {
        using enum FLType::Code;
        add(Kind::percent, number, number, number, PercentNumbers);
        add(Kind::percent, currency, currency, number, PercentCurrencies);
        add(Kind::logicalNot, boolean, none, boolean, Not);

        // Only one order of mixed operands has a row. For a number times a currency, the first row
        // fails on the right type and the second on the left, and the next row is already
        // `divide`, so the result is null.
        add(Kind::multiply, number, number, number, MultiplyNumbers);
        add(Kind::multiply, currency, number, currency, MultiplyCurrency);
        add(Kind::divide, number, number, number, DivideNumbers);
        add(Kind::divide, currency, currency, number, DivideCurrencies);
        add(Kind::divide, currency, number, currency, DivideCurrencyByNumber);
        add(Kind::power, number, number, number, Power);
        add(Kind::integerDivide, number, number, number, IntegerDivideNumbers);
        add(Kind::integerDivide, currency, currency, number, IntegerDivideCurrencies);
        add(Kind::integerDivide, currency, number, currency, IntegerDivideCurrencyByNumber);
        add(Kind::modulo, number, number, number, ModNumbers);
        add(Kind::modulo, currency, currency, currency, ModCurrencies);
        add(Kind::modulo, currency, number, currency, ModCurrencyByNumber);
        // `none` on both sides fits any pair of operands, so this single row is found for every
        // `concatenate` node.
        add(Kind::concatenate, none, none, string, Concatenate);

        add(Kind::add, number, number, number, AddNumbers);
        add(Kind::add, currency, currency, currency, AddCurrency);
        add(Kind::add, date, number, date, AddDateNumber);
        add(Kind::add, date, time, dateTime, AddDateTime);
        add(Kind::add, time, number, time, AddTimeNumber);
        add(Kind::add, dateTime, number, dateTime, AddDateTimeNumber);
        add(Kind::add, string, string, string, ConcatenateStrings);
        // Gives each type code in this span one row with the same type on both sides, so two
        // arrays join only if their types are equal. The loop relies on the order of the codes in
        // `FLType`.
        for (int array = numberArray; array <= stringRangeArray; ++array) {
            const auto type = static_cast<FLType::Code>(array);
            add(Kind::add, type, type, type, ConcatenateArrays);
        }
        add(Kind::subtract, number, number, number, SubtractNumbers);
        add(Kind::subtract, currency, currency, currency, SubtractCurrency);
        add(Kind::subtract, date, date, number, SubtractDates);
        add(Kind::subtract, time, time, number, SubtractTimes);
        add(Kind::subtract, dateTime, dateTime, number, SubtractDateTimes);
        add(Kind::subtract, date, number, date, SubtractDateNumber);
        add(Kind::subtract, time, number, time, SubtractTimeNumber);
        add(Kind::subtract, dateTime, number, dateTime, SubtractDateTimeNumber);
        add(Kind::toCurrency, number, none, currency, NumberToCurrency);

        // These kinds must have consecutive values, because the loop steps through them by number.
        // The operand types don't matter, and the type rules set the result.
        for (Kind maker = Kind::rangeTo; maker <= Kind::upFromOpen; maker = after(maker)) {
            add(maker, none, none, none, MakeRange);
        }
        add(Kind::in, string, string, boolean, StringContains);
        for (int scalar = number; scalar <= string; ++scalar) {
            const auto type = static_cast<FLType::Code>(scalar);
            const FLType::Code array = FLType::toArrayType(type);
            // The instruction is found by distance: `numberArray` has distance 0 and gives
            // `InNumberArray`. The array instructions must therefore stand in the same order as
            // the array type codes.
            add(Kind::in, type, array, boolean, InNumberArray + (array - numberArray));
            if (type == boolean) continue;
            const FLType::Code range = FLType::toRangeType(type);
            // The distance is counted among the range types here, not among the scalars. The
            // instructions for ranges and those for arrays of ranges must both follow the order of
            // the range codes.
            add(Kind::in, type, range, boolean, InNumberRange + (range - numberRange));
            add(Kind::in, type, FLType::toArrayType(range), boolean,
                InNumberRangeArray + (range - numberRange));
        }

        // All rows of `less` come before the first of `greater`. Going through the types instead,
        // with both kinds for each, would split the rows of a kind, and `first_` would then point
        // to its last group only.
        addOrder(Kind::less, number, LessNumbers, LessNumberRange);
        addOrder(Kind::less, currency, LessCurrencies, LessCurrencyRange);
        addOrder(Kind::less, date, LessDates, LessDateRange);
        addOrder(Kind::less, time, LessTimes, LessTimeRange);
        addOrder(Kind::less, dateTime, LessDateTimes, LessDateRange);
        addOrder(Kind::less, string, LessStrings, LessStringRange);
        addOrder(Kind::greater, number, GreaterNumbers, GreaterNumberRange);
        addOrder(Kind::greater, currency, GreaterCurrencies, GreaterCurrencyRange);
        addOrder(Kind::greater, date, GreaterDates, GreaterDateRange);
        addOrder(Kind::greater, time, GreaterTimes, GreaterDateRange);
        addOrder(Kind::greater, dateTime, GreaterDateTimes, GreaterDateTimeRange);
        addOrder(Kind::greater, string, GreaterStrings, GreaterStringRange);
        for (int scalar = number; scalar < string; ++scalar) {
            const auto type = static_cast<FLType::Code>(scalar);
            // Currency is one after number, so it gets `EqualNumbers` + 1, and date-time gets
            // `EqualNumbers` + 5. A new scalar type needs its instruction at the matching place.
            // Strings have a row of their own below.
            add(Kind::equal, type, type, boolean, EqualNumbers + (scalar - number));
        }
        add(Kind::equal, string, string, boolean, EqualStrings);
        add(Kind::logicalEqv, boolean, boolean, boolean, EqualBooleans);
        add(Kind::like, string, string, boolean, LikeString);
        add(Kind::like, string, stringArray, boolean, LikeStringArray);
        add(Kind::startsWith, string, string, boolean, StartsWithString);
        add(Kind::startsWith, string, stringArray, boolean, StartsWithStringArray);
        add(Kind::unaryMinus, number, none, number, NegateNumber);
        add(Kind::unaryMinus, currency, none, currency, NegateCurrency);

        // In the rows from here on, the kind alone selects the instruction, as `none` fits
        // whatever operand the node has.
        add(Kind::scalarToRange, none, none, none, ToRange);
        add(Kind::arrayToRangeArray, none, none, none, ArrayToRangeArray);
        add(Kind::numberRangeToCurrency, none, none, none, NumberRangeToCurrencyRange);
        add(Kind::numberArrayToCurrency, none, none, none, NumberArrayToCurrencyArray);
        add(Kind::numberRangeArrayToCurrency, none, none, none, NumberRangeArrayToCurrencyRangeArray);
        add(Kind::dateToDateTimeStart, none, none, none, DateToDateTimeStart);
        add(Kind::dateToDateTimeEnd, none, none, none, DateToDateTimeEnd);
        add(Kind::dateRangeToDateTime, none, none, none, DateRangeToDateTimeRange);
        add(Kind::dateArrayToDateTime, none, none, none, DateArrayToDateTimeArray);
        add(Kind::dateRangeArrayToDateTime, none, none, none, DateRangeArrayToDateTimeRangeArray);
    }

    // The first fitting row wins. A kind without rows has 0 in `first_`, where the row of
    // `percent` stands, so the loop ends at once and the result is null.
    constexpr const FLOperator* find(Kind kind, FLType::Code left, FLType::Code right) const noexcept {
        const auto fits = [](FLType::Code wanted, FLType::Code type) {
            return wanted == FLType::none || wanted == type;
        };
        const auto index = static_cast<std::size_t>(kind);
        // Kinds after `dateRangeArrayToDateTime` have no entry in `first_`.
        if (index >= first_.size()) return nullptr;
        for (std::size_t row = first_[index]; row < count_ && rows_[row].kind == kind; ++row) {
            if (fits(rows_[row].left, left) && fits(rows_[row].right, right)) return &rows_[row];
        }
        return nullptr;
    }

private:
    static constexpr Kind after(Kind kind) { return static_cast<Kind>(static_cast<LONG>(kind) + 1); }

    constexpr void add(Kind kind, FLType::Code left, FLType::Code right, FLType::Code result, FLOpcode code) {
        BYTE& first = first_[static_cast<std::size_t>(kind)];
        // A change of kind marks the start of a new group. The very first row needs no entry,
        // because its index 0 is already the default.
        if (count_ > 0 && rows_[count_ - 1].kind != kind) first = static_cast<BYTE>(count_);
        rows_[count_++] = {kind, left, right, result, code};
    }
    // Adds two rows, for a scalar compared with a scalar and with a range. The range must be on
    // the right, since no row has it on the left.
    constexpr void addOrder(Kind kind, FLType::Code type, FLOpcode withScalar, FLOpcode withRange) {
        add(kind, type, type, FLType::boolean, withScalar);
        add(kind, type, FLType::toRangeType(type), FLType::boolean, withRange);
    }

    // One row too many would stop the compilation, because the constructor runs at compile time.
    // Indexes below 128 also fit into the bytes of `first_`.
    std::array<FLOperator, 128> rows_{};
    std::size_t count_ = 0;
    std::array<BYTE, static_cast<std::size_t>(Kind::dateRangeArrayToDateTime) + 1> first_{};
};

constexpr OperatorTable table;

}  // namespace

// A missing operand counts as `none`, which fits only rows that also have `none` there. The result
// points into the constant table, so it stays valid and must not be freed.
const FLOperator* findOperator(const FLParseNode& node) noexcept {
    return table.find(node.kind, node.left ? node.left->type : FLType::none,
                      node.right ? node.right->type : FLType::none);
}

}  // namespace varnock
