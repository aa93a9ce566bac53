#include "fields/values/plain_numbers.h"

#include <algorithm>
#include <cmath>

#include "fields/formats/number_format.h"
#include "fields/values/display_numbers.h"
#include "fields/values/stored_parts.h"
#include "foundation/drawing/draw_context.h"

namespace varnock {

namespace {

constexpr std::uint64_t powersOfTen[] = {1, 10, 100, 1000, 10000, 100000, 1000000, 10000000, 100000000};
constexpr int maxDecimals = 8;
constexpr int decimalsOfEngineNumbers = 2;
// With more decimals, a 32-bit integer, counted in units of the last decimal, could exceed `maxUnits`.
constexpr int maxDecimalsOfIntegers = 3;
constexpr double maxUnits = 1e13;
// Below this limit, rounding here gives the same result as `roundEngineNumber`, except very close to a half.
constexpr double maxUnitsWithRest = 1e10;
constexpr double besideHalf = 1e-3;

constexpr std::size_t maxSymbolsLength = 8;

bool isOneCharacter(TextView text) noexcept {
    return text.size() == 1;
}

}  // namespace

std::optional<PlainNumbers> PlainNumbers::make(ValueType type, const RDNumericFieldFormatInstance& format,
                                               CZDrawContext& context, LONG boxWidth) {
    const int decimals = format.decimalPlaces();
    const bool isWhole = isIntegerType(type);
    const bool isGrouped = format.thousandsSeparators && !format.thousandSymbol.empty();
    if (format.roundingType() > RoundingType::toUnit || format.decimalsOfRounding() != decimals ||
        decimals > (isWhole ? maxDecimalsOfIntegers : maxDecimals) || !format.useLeadingZero ||
        (decimals > 0 && !isOneCharacter(format.decimalSymbol)) ||
        (isGrouped && !isOneCharacter(format.thousandSymbol)) ||
        format.currencySymbolType == CurrencySymbolType::fixedSymbol ||
        (format.currencySymbolType != CurrencySymbolType::noSymbol && format.useOneSymbolPerPage)) {
        return std::nullopt;
    }
    PlainNumbers numbers;
    numbers.type_ = type;
    numbers.decimals_ = decimals;
    if (decimals > 0) numbers.point_ = format.decimalSymbol[0];
    if (isGrouped) numbers.separator_ = format.thousandSymbol[0];
    numbers.reversesSign_ = format.displayReverseSign;
    numbers.writesZero_ = format.zeroValueString == RDNumericFieldFormatInstance::zeroLikeAnyNumber;
    LONG room = boxWidth;
    std::u16string characters = u"0123456789";
    if (numbers.point_) characters += numbers.point_;
    if (numbers.separator_) characters += numbers.separator_;
    for (const bool isNegative : {false, true}) {
        if (!numbers.placeSymbols(format, isNegative, context, boxWidth, room)) return std::nullopt;
        characters += numbers.symbols_[isNegative].before;
    }
    numbers.maxCharacters_ = countFitting(context, characters, room);
    return numbers;
}

bool PlainNumbers::placeSymbols(const RDNumericFieldFormatInstance& format, bool isNegative,
                                CZDrawContext& context, LONG boxWidth, LONG& room) {
    FormattedParts parts;
    const LONG none = 0;
    const bool isSigned = !isIntegerType(type_) || readStoredInteger(type_, &none).isSigned;
    addSymbols(parts, format, {}, isSigned, isNegative);
    const SymbolPart& leading = parts.leadingFloating;
    const SymbolPart& trailing = parts.trailingFloating;
    if (leading.shown.size() + trailing.shown.size() > maxSymbolsLength ||
        (!trailing.shown.empty() && trailing.shown != trailing.full)) {
        return false;
    }
    // Leaves room for symbols that this number doesn't show, so that the digits of all numbers are aligned.
    const LONG before = leading.shown.empty() ? context.getTextExtent(leading.full).cx : 0;
    const LONG behind = context.getTextExtent(trailing.full).cx;
    room = std::min(room, boxWidth - before - behind);
    symbols_[isNegative] = {leading.shown, trailing.shown, boxWidth - (trailing.shown.empty() ? behind : 0)};
    return true;
}

bool PlainNumbers::countUnits(const void* value, std::uint64_t& units, bool& isNegative) const noexcept {
    if (isIntegerType(type_)) {
        const std::int64_t whole = readStoredInteger(type_, value).value;
        isNegative = whole < 0;
        units = static_cast<std::uint64_t>(std::abs(whole)) * powersOfTen[decimals_];
        return true;
    }
    const auto number = readStored<double>(value);
    isNegative = number < 0;
    const double magnitude = std::fabs(number);
    const double scaled =
        decimals_ >= decimalsOfEngineNumbers
            ? magnitude * static_cast<double>(powersOfTen[decimals_ - decimalsOfEngineNumbers])
            : magnitude / static_cast<double>(powersOfTen[decimalsOfEngineNumbers - decimals_]);
    if (!(scaled < maxUnits)) return false;
    units = static_cast<std::uint64_t>(scaled);
    const double rest = scaled - static_cast<double>(units);
    if (rest == 0) return true;
    if (rest > 0.5) ++units;
    return scaled < maxUnitsWithRest && std::fabs(rest - 0.5) > besideHalf;
}

bool PlainNumbers::write(const void* value, PlainText& text, LONG& end) const noexcept {
    std::uint64_t units = 0;
    bool isNegative = false;
    if (!countUnits(value, units, isNegative) || (units == 0 && !writesZero_)) return false;
    const Symbols& symbols = symbols_[units != 0 && isNegative != reversesSign_];
    const auto prependDigit = [&] {
        text.prepend(static_cast<char16_t>(u'0' + units % 10));
        units /= 10;
    };
    text.prepend(symbols.behind);
    for (int digit = 0; digit < decimals_; ++digit) prependDigit();
    if (decimals_ > 0) text.prepend(point_);
    for (int digit = 0; digit == 0 || units > 0; ++digit) {
        if (separator_ && digit > 0 && digit % 3 == 0) text.prepend(separator_);
        prependDigit();
    }
    text.prepend(symbols.before);
    end = symbols.end;
    return text.view().size() <= maxCharacters_;
}

}  // namespace varnock
