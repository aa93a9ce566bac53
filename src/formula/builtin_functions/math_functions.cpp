#include <algorithm>
#include <cmath>

#include "formula/builtin_functions/function_table.h"
#include "formula/errors/evaluation_errors.h"
#include "formula/evaluator/arithmetic.h"
#include "formula/evaluator/evaluator.h"

namespace varnock {

namespace {

// Returns a result of the same kind as the first argument: number or currency.
bool likeFirst(FLFunctionCall& call, double engineNumber) {
    const bool isCurrency = call.argument(0).kind() == FLValueKind::currency;
    if (!std::isfinite(engineNumber)) return call.fail(evaluationErrors::numericOverflow);
    return call.result(isCurrency ? FLValue::currency(engineNumber) : FLValue::number(engineNumber));
}

bool remainder(FLFunctionCall& call) {
    double result = 0;
    if (ErrorNumber error = computeBinary(FLArithmetic::remainder, call.amount(0), call.amount(1), result)) {
        return call.fail(error);
    }
    return likeFirst(call, result);
}

bool absolute(FLFunctionCall& call) {
    return likeFirst(call, std::abs(call.amount(0)));
}

bool integerPart(FLFunctionCall& call) {
    return likeFirst(call, call.wholeQuantity(0) * 100.0);
}

bool sign(FLFunctionCall& call) {
    const double value = call.amount(0);
    return call.quantityResult(value > 0 ? 1 : value < 0 ? -1 : 0);
}

template <double (*function)(double)>
bool elementary(FLFunctionCall& call) {
    return call.quantityResult(function(call.quantity(0)));
}

bool squareRoot(FLFunctionCall& call) {
    if (call.amount(0) < 0) return call.fail(evaluationErrors::squareRootArgument);
    return call.quantityResult(std::sqrt(call.quantity(0)));
}

bool logarithm(FLFunctionCall& call) {
    if (call.amount(0) <= 0) return call.fail(evaluationErrors::logArgument);
    return call.quantityResult(std::log(call.quantity(0)));
}

bool randomNumber(FLFunctionCall& call) {
    FLRandomGenerator& generator = call.evaluator().randomNumbers();
    const double argument = call.quantityOr(0, 1);
    if (argument < 0) return call.quantityResult(generator.seed(argument));
    return call.quantityResult(argument > 0 ? generator.next() : generator.current());
}

bool roman(FLFunctionCall& call) {
    struct Row {
        LONG value;
        LONG leastForm;  // `text` is used from this form on: higher forms give shorter Roman numerals
        const char16_t* text;
    };
    static constexpr Row rows[] = {
        {1000, 0, u"M"}, {999, 4, u"IM"}, {995, 3, u"VM"}, {990, 2, u"XM"}, {950, 1, u"LM"},
        {900, 0, u"CM"}, {500, 0, u"D"},  {499, 4, u"ID"}, {495, 3, u"VD"}, {490, 2, u"XD"},
        {450, 1, u"LD"}, {400, 0, u"CD"}, {100, 0, u"C"},  {99, 2, u"IC"},  {95, 1, u"VC"},
        {90, 0, u"XC"},  {50, 0, u"L"},   {49, 2, u"IL"},  {45, 1, u"VL"},  {40, 0, u"XL"},
        {10, 0, u"X"},   {9, 0, u"IX"},   {5, 0, u"V"},    {4, 0, u"IV"},   {1, 0, u"I"}};
    LONG number = toLongClamped(wholeIfNear(call.quantity(0)));
    const LONG form = toLongClamped(wholeIfNear(call.quantityOr(1, 0)));
    if (number < 0 || number > 3999) return call.argumentOutOfRange(0);
    if (form < 0 || form > 4) return call.argumentOutOfRange(1);
    CString text;
    for (const Row& row : rows) {
        for (; row.leastForm <= form && number >= row.value; number -= row.value) text += row.text;
    }
    return call.textResult(std::move(text));
}

// Returns the result of Choose or Switch if no choice applies: the default value of the first choice's type.
bool noChoice(FLFunctionCall& call, const FLValue& first) {
    FLValue standard = defaultValue(first.kind());
    if (first.kind() == FLValueKind::range) {
        const FLValueKind kind = first.asRange().elementKind;
        standard = FLValue::range(defaultValue(kind), defaultValue(kind), rangeFlag::closed);
    } else if (first.kind() == FLValueKind::array) {
        standard = FLValue::array(first.asArray().elementKind, {}, first.asArray().rangeElementKind);
    }
    return call.result(std::move(standard));
}

bool choose(FLFunctionCall& call) {
    const double place = call.wholeQuantity(0);
    if (place >= 1 && place < call.count())
        return call.result(std::move(call.argument(static_cast<LONG>(place))));
    return noChoice(call, call.argument(1));
}

bool immediateIf(FLFunctionCall& call) {
    return call.result(std::move(call.argument(call.truth(0) ? 1 : 2)));
}

bool switchValue(FLFunctionCall& call) {
    for (LONG i = 0; i + 1 < call.count(); i += 2) {
        if (call.truth(i)) return call.result(std::move(call.argument(i + 1)));
    }
    return noChoice(call, call.argument(1));
}

template <double (*move)(double, int)>
bool toPlaces(FLFunctionCall& call) {
    LONG places = 0;
    if (call.has(1) && (!call.whole(1, places) || places < -20 || places > 10)) {
        return call.fail(evaluationErrors::decimalPlaces);
    }
    return likeFirst(call, move(call.amount(0), places));
}

bool colour(FLFunctionCall& call) {
    LONG parts[3] = {};
    for (LONG i = 0; i < 3; ++i) {
        if (!call.whole(i, parts[i]) || parts[i] < 0 || parts[i] > 255) {
            return call.fail(evaluationErrors::byteOutOfRange);
        }
    }
    return call.quantityResult(parts[0] + 256.0 * parts[1] + 65536.0 * parts[2]);
}

constexpr FunctionEntry mathTable[] = {
#define FUNCTION_FAMILY MATH_FUNCTIONS
#include "formula/builtin_functions/family_bodies.inc"
};

}  // namespace

std::span<const FunctionEntry> mathFunctions() {
    return mathTable;
}

}  // namespace varnock
