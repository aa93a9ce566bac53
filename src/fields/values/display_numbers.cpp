/*
 * Splits a number into digits, sign and currency symbols by the rules of a numeric format.
 * `writeNumber` takes engine numbers, which are the value times 100, and `writeInteger` takes
 * plain whole numbers. Both clear the old symbols, try the format's own text for zero, and cut the
 * digits into pieces. Then the symbols are added and the pieces are joined. This order matters,
 * because the join moves some of the floating symbols into the text.
 */
#include "fields/values/display_numbers.h"

#include <charconv>
#include <cmath>

#include "fields/formats/number_format.h"
#include "formula/evaluator/arithmetic.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/number_text.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

using Format = RDNumericFieldFormatInstance;

// The rounding types run from fine to coarse, so the distance from this one is a number of decimal
// places: 0 for `toUnit`, 2 for the type two steps before it, and negative for tens and above.
constexpr LONG unitRounding = static_cast<LONG>(RoundingType::toUnit);
// Numbers from here on are written with an exponent. The limit applies to the real value, so
// engine numbers are divided by 100 before the comparison.
constexpr double maxPlainNumber = 1e17;
constexpr char16_t blanks[] = u"          ";
constexpr char16_t zeros[] = u"0000000000";
// The sizes include the terminating null, so each filling has exactly as many characters as the
// largest number of decimals.
static_assert(std::size(zeros) == Format::maxDecimalPlaces + 1 && std::size(blanks) == std::size(zeros));

// The pieces of a number's text, from left to right.
struct NumberPieces {
    // All pieces only refer to text. Their buffers must exist until `compose` has copied them.
    TextView whole;
    TextView point;
    TextView fraction;
    // Fills the fraction up to the decimals of the format; blanks instead of zeros after the
    // format's own text for zero.
    TextView furtherZeros;
    TextView exponent;
};

// A larger count is cut to the length of the filling, so that the view can't reach past its end.
TextView decimalsOf(const char16_t* filling, std::size_t count) {
    return {filling, std::min<std::size_t>(count, Format::maxDecimalPlaces)};
}

void addCurrencySymbol(FormattedParts& parts, const Format& format, const NumberPlacement& placement) {
    // The symbol is handed over even if it is hidden, together with this flag.
    const bool isShown = placement.showCurrencySymbol || !format.useOneSymbolPerPage;
    // Depends on the order of the enumeration, where the leading positions come first.
    const bool isLeading = format.currencyPosition <= CurrencyPosition::leadingOutsideNegative;
    if (format.currencySymbolType == CurrencySymbolType::floatingSymbol) {
        (isLeading ? parts.leadingFloating : parts.trailingFloating).append(format.currencySymbol, isShown);
    } else if (format.currencySymbolType == CurrencySymbolType::fixedSymbol) {
        (isLeading ? parts.leadingFixed : parts.trailingFixed).append(format.currencySymbol, isShown);
        (isLeading ? parts.leadingFixedSignInside : parts.trailingFixedSignInside) =
            format.currencyPosition == CurrencyPosition::leadingInsideNegative ||
            format.currencyPosition == CurrencyPosition::trailingInsideNegative;
    }
}

// Needs the currency symbol in the parts already, because the sign is put before or after it. A
// number that isn't negative also hands over its sign, marked as not shown.
void addSign(FormattedParts& parts, const Format& format, bool isNegative) {
    const bool isFixed = format.currencySymbolType == CurrencySymbolType::fixedSymbol;
    const auto before = [&](char16_t sign) {
        if (format.currencyPosition == CurrencyPosition::leadingOutsideNegative) {
            (isFixed ? parts.leadingFixed : parts.leadingFloating).prepend(sign, isNegative);
        } else {
            parts.leadingFloating.append(TextView(&sign, 1), isNegative);
        }
    };
    const auto after = [&](char16_t sign) {
        if (format.currencyPosition == CurrencyPosition::trailingOutsideNegative) {
            (isFixed ? parts.trailingFixed : parts.trailingFloating).append(TextView(&sign, 1), isNegative);
        } else {
            parts.trailingFloating.prepend(sign, isNegative);
        }
    };
    switch (format.negativeType) {
        case NegativeType::leadingMinus:
            return before(u'-');
        case NegativeType::trailingMinus:
            return after(u'-');
        case NegativeType::bracketed:
            before(u'(');
            return after(u')');
        case NegativeType::notNegative:
            // A negative number gets no mark at all.
            return;
    }
}

// Returns the position after the copied text, where the next piece goes. The caller must have made
// enough room.
char16_t* copyTo(char16_t* next, TextView text) {
    return std::copy(text.begin(), text.end(), next);
}

// Joins the pieces into the text of the number. Includes the symbols before a right-aligned number, or after
// a left-aligned one. All other symbols stay separate: they get the same room beside each number, so that the
// digits of several numbers are aligned.
void compose(FormattedParts& parts, const Format& format, const NumberPlacement& placement,
             const NumberPieces& pieces) {
    const TextView whole = pieces.whole;
    const TextView separator = format.thousandSymbol;
    const bool isGrouped =
        format.thousandsSeparators && !separator.empty() && pieces.exponent.empty() && whole.size() > 3;
    // The number of separators: 4 to 6 digits need one, and 7 digits need (7 - 1) / 3 = 2.
    const std::size_t groups = isGrouped ? (whole.size() - 1) / 3 : 0;
    const bool takesLeading =
        placement.alignment == QVAlignment::right && !parts.leadingFloating.shown.empty();
    const bool takesTrailing =
        placement.alignment == QVAlignment::left && !parts.trailingFloating.shown.empty();
    const TextView leading = takesLeading ? TextView(parts.leadingFloating.shown) : TextView();
    const TextView trailing = takesTrailing ? TextView(parts.trailingFloating.shown) : TextView();

    // Must count exactly what is copied below, because `copyTo` doesn't check the end of the
    // buffer.
    const std::size_t length = leading.size() + whole.size() + groups * separator.size() +
                               pieces.point.size() + pieces.fraction.size() + pieces.furtherZeros.size() +
                               pieces.exponent.size() + trailing.size();
    char16_t* next = parts.text.writable(static_cast<LONG>(length));
    next = copyTo(next, leading);
    if (isGrouped) {
        // The first group has one to three digits. For "1234567" it has 7 - 6 = 1, which gives
        // "1", "234" and "567".
        const std::size_t first = whole.size() - groups * 3;
        next = copyTo(next, whole.substr(0, first));
        for (std::size_t at = first; at < whole.size(); at += 3) {
            next = copyTo(next, separator);
            next = copyTo(next, whole.substr(at, 3));
        }
    } else {
        next = copyTo(next, whole);
    }
    next = copyTo(next, pieces.point);
    next = copyTo(next, pieces.fraction);
    next = copyTo(next, pieces.furtherZeros);
    next = copyTo(next, pieces.exponent);
    copyTo(next, trailing);
    // The symbols are in the text now and would otherwise appear twice. Clearing must wait until
    // here, because `leading` and `trailing` refer to the same strings.
    if (takesLeading) parts.leadingFloating.clear();
    if (takesTrailing) parts.trailingFloating.clear();
}

void finish(FormattedParts& parts, const Format& format, const NumberPlacement& placement, bool isNegative,
            const NumberPieces& pieces) {
    addSymbols(parts, format, placement, true, isNegative);
    compose(parts, format, placement, pieces);
}

// Writes the format's own text for zero. Returns false if the format has none.
bool writeZero(FormattedParts& parts, const Format& format, const NumberPlacement& placement) {
    if (format.zeroValueString == Format::zeroLikeAnyNumber) return false;
    // Adds blanks instead of decimals, so that the text is aligned with the whole parts of other numbers.
    NumberPieces pieces;
    // Passed as the fraction, because `compose` groups the whole part: a text of four letters,
    // such as "None", would get a thousands separator after the "N".
    pieces.fraction = format.zeroValueString;
    pieces.furtherZeros = decimalsOf(blanks, format.decimalPlaces());
    finish(parts, format, placement, false, pieces);
    return true;
}

}  // namespace

// If `isSigned` is false, the sign is left out entirely rather than marked as hidden.
void addSymbols(FormattedParts& parts, const Format& format, const NumberPlacement& placement, bool isSigned,
                bool isNegative) {
    addCurrencySymbol(parts, format, placement);
    if (isSigned) addSign(parts, format, isNegative);
}

double roundEngineNumber(double engineNumber, RoundingType type) noexcept {
    // An unknown type leaves the number as it is.
    const bool isKnown = type >= RoundingType::toTenBillionth && type <= RoundingType::toMillion;
    return isKnown ? roundEngineNumber(engineNumber, unitRounding - static_cast<LONG>(type)) : engineNumber;
}

ErrorNumber writeNumber(FormattedParts& parts, double engineNumber, const Format& format,
                        const NumberPlacement& placement) {
    constexpr ErrorNumber notWritten{30021};
    parts.clearSymbols();
    const RoundingType rounding = format.roundingType();
    double value = roundEngineNumber(engineNumber, rounding);
    // Tested after rounding, so that a small number such as 0.004, rounded to hundredths, also
    // gets the text for zero.
    if (value == 0 && writeZero(parts, format, placement)) return errors::none;

    const int decimals = std::min(format.decimalPlaces(), Format::maxDecimalPlaces);
    int written = decimals;
    if (rounding >= RoundingType::toTenBillionth && rounding < RoundingType::toUnit) {
        const int roundedTo = unitRounding - static_cast<LONG>(rounding);
        if (decimals < roundedTo) {
            // The number has already been rounded. Truncating avoids a second rounding: 1.996 in
            // thousandths, shown with two decimals, is 1.99 and not 2.00.
            value = truncateEngineNumber(value, decimals);
        } else {
            // Digits beyond the rounding are filled with zeros instead of being converted: with
            // rounding to hundredths and five decimals, 1.25 gets three further zeros.
            written = roundedTo;
        }
    }

    NumberText plain;
    CString scientific;
    bool isNegative = false;
    // Is false for a value that isn't a number, too, since each comparison with it fails.
    const bool isPlain = std::fabs(value / 100) < maxPlainNumber;
    if (isPlain ? !doubleToDigits(plain, value, isNegative, written, false)
                : !doubleToExponent(scientific, value, isNegative, written, false)) {
        return setError(notWritten);
    }
    TextView text = isPlain ? plain.view() : scientific.view();
    const bool hasDigits = !text.empty() && isAsciiDigit(text[0]);
    NumberPieces pieces;
    if (!isPlain && hasDigits) {
        // Without an exponent, `find` returns `npos`. The minimum turns that into the end of the
        // text, and the exponent becomes empty.
        const std::size_t exponent = std::min(text.find(u'e'), text.size());
        pieces.exponent = text.substr(exponent);
        text = text.substr(0, exponent);
    }
    const std::size_t point = std::min(text.find(u'.'), text.size());
    pieces.whole = text.substr(0, point);
    if (hasDigits && decimals > 0) {
        pieces.point = format.decimalSymbol;
        // Without a point, `point` is already the size, and `substr` would throw for a start after
        // the end.
        pieces.fraction = text.substr(std::min(point + 1, text.size()));
        pieces.furtherZeros = decimalsOf(zeros, static_cast<std::size_t>(decimals) - pieces.fraction.size());
    }
    // Turns "0.5" into ".5". A zero without decimals keeps its digit, because nothing would be
    // left of it.
    if (!format.useLeadingZero && !(decimals == 0 && value == 0)) {
        pieces.whole.remove_prefix(std::min(pieces.whole.find_first_not_of(u'0'), pieces.whole.size()));
    }
    // The sign is taken from the rounded value, so that a negative number that became zero has
    // none. With a reversed sign, the positive numbers are marked.
    finish(parts, format, placement, format.displayReverseSign ? value > 0 : value < 0, pieces);
    return errors::none;
}

void writeInteger(FormattedParts& parts, std::int64_t value, bool isSigned, const Format& format,
                  const NumberPlacement& placement) {
    parts.clearSymbols();
    if (value == 0 && writeZero(parts, format, placement)) return;
    // Unsigned values skip the rounding and keep their digits. The others are multiplied by 100,
    // since the rounding expects engine numbers; rounded to thousands, 1234 becomes 1000.
    if (isSigned) {
        value = static_cast<std::int64_t>(
            roundEngineNumber(static_cast<double>(value) * 100, format.roundingType()) / 100);
    }
    // Enough for 64 bits, which have at most 19 digits here.
    char digits[24];
    const char* const end = std::to_chars(digits, std::end(digits), value < 0 ? -value : value).ptr;
    char16_t wide[24];
    const char16_t* const wideEnd = std::copy<const char*>(digits, end, wide);

    NumberPieces pieces;
    pieces.whole = {wide, static_cast<std::size_t>(wideEnd - wide)};
    // A whole number has no fraction, so its decimals consist of filling only: 5 with two decimals
    // gives "5", the point and "00".
    if (format.decimalPlaces() > 0) {
        pieces.point = format.decimalSymbol;
        pieces.furtherZeros = decimalsOf(zeros, format.decimalPlaces());
    }
    addSymbols(parts, format, placement, isSigned, format.displayReverseSign ? value > 0 : value < 0);
    compose(parts, format, placement, pieces);
}

// Raises the number of decimals until all digits of the value are visible, up to the maximum. It
// doesn't lower the number. The format stays unchanged if the value is too large or can't be
// converted.
void fitDecimalsToValue(Format& format, double engineNumber) {
    NumberText digits;
    bool isNegative;
    if (!(std::fabs(engineNumber / 100) < maxPlainNumber) ||
        !doubleToDigits(digits, engineNumber, isNegative, Format::maxDecimalPlaces, false)) {
        return;
    }
    const TextView text = digits.view();
    const std::size_t point = text.find(u'.');
    if (point == TextView::npos) return;
    // Zeros at the end don't count: in "1.2500" the last other digit is at 3 and the point at 1,
    // so 2 decimals are needed. For "1.00" the search stops at the point, which gives 0.
    const auto needed = static_cast<WORD>(text.find_last_not_of(u'0') - point);
    if (needed > format.decimalPlaces()) format.setDecimalPlaces(needed);
    // The rounding must follow the decimals, or `writeNumber` could round away the digits that
    // were just made visible.
    format.setRoundingFromIndex(format.decimalPlaces());
}

}  // namespace varnock
