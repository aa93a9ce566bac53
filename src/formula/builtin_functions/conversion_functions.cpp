// Functions that convert values to texts and words, and texts to numbers.
#include <algorithm>
#include <cmath>
#include <optional>

#include "fields/formats/default_formats.h"
#include "fields/values/display_numbers.h"
#include "fields/values/engine_number.h"
#include "formula/builtin_functions/function_table.h"
#include "formula/builtin_functions/text_conversion.h"
#include "formula/builtin_functions/value_pictures.h"
#include "formula/errors/evaluation_errors.h"
#include "formula/function_libraries/manager_module.h"
#include "foundation/text/number_text.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

constexpr LONG maxDecimals = RDNumericFieldFormatInstance::maxDecimalPlaces;

// Kinds other than currency, integers among them, use the format of numbers. The result refers to
// the shared defaults, so a caller that changes it needs its own copy.
const RDNumericFieldFormatInstance& numberFormat(FLValueKind kind) {
    const RDDefaultFieldFormats& defaults = getDefaultFieldFormats();
    return kind == FLValueKind::currency ? defaults.getFormat(ValueType::currency)->currency()
                                         : defaults.getFormat(ValueType::number)->number();
}

bool hasText(const FLFunctionCall& call, LONG index) {
    return call.has(index) && call.argument(index).kind() == FLValueKind::string;
}

// ToText (number, [picture,] decimals, thousands separator, decimal separator)
bool numberToText(FLFunctionCall& call) {
    const FLValue& number = call.argument(0);
    RDNumericFieldFormatInstance format(numberFormat(number.kind()));
    CString thousands = format.thousandSymbol;
    CString decimals = format.decimalSymbol;
    // Position of the next argument to read: the decimals are argument 1, or argument 2 after a
    // picture.
    LONG next = 1;
    CString picture;
    const bool hasPicture = hasText(call, 1);
    if (hasPicture) {
        // Sets the plain format that `applyNumberPicture` expects: no thousands separators, and a point
        // before the decimals.
        picture = call.text(next++);
        format.thousandSymbol.clear();
        format.decimalSymbol = u".";
        format.zeroValueString = RDNumericFieldFormatInstance::zeroLikeAnyNumber;
    }
    // Without a picture this is only a start value. toText calls this function with at least two
    // arguments, and an argument 1 that isn't text must then be the number of decimals.
    LONG places = hasPicture ? std::min(decimalsOfPicture(picture), maxDecimals) : maxDecimals;
    if (call.has(next)) {
        LONG given = 0;
        if (!call.argument(next).isNumeric() || !call.whole(next, given) || given < 0 || given > maxDecimals)
            return call.fail(evaluationErrors::decimalPlaces);
        // The smaller number wins: a picture with 2 decimals gives 2 places for an argument of 3,
        // and 1 place for an argument of 1.
        places = std::min(places, given);
        ++next;
    }
    format.setRoundingType(RoundingType::toTenBillionth);
    format.setDecimalPlaces(static_cast<WORD>(places));
    // Reads the thousands separator first, then the decimal one. A missing argument ends the loop
    // and leaves the defaults in place.
    for (CString* separator : {&thousands, &decimals}) {
        if (!call.has(next)) break;
        if (!hasText(call, next)) return call.fail(evaluationErrors::badCode);
        *separator = call.text(next++);
    }
    if (call.has(next)) return call.fail(evaluationErrors::badCode);
    // With a picture the separators go to applyNumberPicture instead, and the format has to keep
    // its plain ones.
    if (!hasPicture) {
        format.thousandSymbol = thousands;
        format.decimalSymbol = decimals;
    }
    FormattedParts parts;
    // Centres the number, because `writeNumber` then keeps signs and symbols out of `parts.text`: the picture
    // applies only to the digits.
    const NumberPlacement placement{.alignment = QVAlignment::centred, .showCurrencySymbol = true};
    if (ErrorNumber error = writeNumber(parts, number.engineNumber(), format, placement))
        return call.fail(error);
    if (hasPicture && !applyNumberPicture(picture, thousands, decimals, parts.text)) {
        return call.fail(evaluationErrors::numberFormat);
    }
    return call.textResult(parts.joined());
}

bool dateToText(FLFunctionCall& call) {
    CString text;
    // toText handles a single argument itself, so the picture is required here and must be the
    // last argument.
    if (call.count() > 2 || !hasText(call, 1)) return call.fail(evaluationErrors::badCode);
    if (call.text(1).empty() || !formatDatePicture(call.argument(0).day(), call.text(1), text)) {
        return call.fail(evaluationErrors::dateFormat);
    }
    return call.textResult(std::move(text));
}

// ToText (time, picture, AM text, PM text), also for date-times
bool timeToText(FLFunctionCall& call) {
    const FLValue& moment = call.argument(0);
    const bool hasDate = moment.kind() == FLValueKind::dateTime;
    if (call.count() > 4) return call.fail(evaluationErrors::badCode);
    // Checks the texts up front, because the lines below read them without a test. Argument 1
    // exists, as toText sends only calls with more than one argument.
    for (LONG index = 1; index < call.count(); ++index) {
        if (!hasText(call, index)) return call.fail(evaluationErrors::badCode);
    }
    const RDTimeFieldFormatInstance& format =
        getDefaultFieldFormats().getFormat(hasDate ? ValueType::dateTime : ValueType::time)->time();
    const CString& picture = call.text(1);
    // Missing AM and PM texts come from the default format of the same kind, time or date-time.
    const CString& am = call.has(2) ? call.text(2) : format.amString;
    const CString& pm = call.has(3) ? call.text(3) : format.pmString;
    CString text;
    const bool isWritten =
        !picture.empty() &&
        (hasDate ? formatDateTimePicture(moment.day(), moment.seconds(), picture, am, pm, text)
                 : formatTimePicture(moment.seconds(), picture, am, pm, text));
    if (!isWritten)
        return call.fail(hasDate ? evaluationErrors::dateTimeFormat : evaluationErrors::timeFormat);
    return call.textResult(std::move(text));
}

bool toText(FLFunctionCall& call) {
    // A single argument is written in its display form, whatever its kind. Further arguments
    // describe a format, which isn't supported for booleans and strings, so they fail below.
    if (call.count() == 1) {
        CString text;
        if (ErrorNumber error = valueToDisplayText(call.argument(0), text)) return call.fail(error);
        return call.textResult(std::move(text));
    }
    switch (call.argument(0).kind()) {
        case FLValueKind::number:
        case FLValueKind::currency:
        case FLValueKind::integer:
            return numberToText(call);
        case FLValueKind::date:
            return dateToText(call);
        case FLValueKind::time:
        case FLValueKind::dateTime:
            return timeToText(call);
        default:
            return call.fail(evaluationErrors::badCode);
    }
}

bool toWords(FLFunctionCall& call) {
    constexpr LONG maxForms = 2;
    // Asks for the state of the library first, so that a missing or damaged module is reported as
    // such and not as a failed translation. Other states are passed on as error numbers.
    switch (const LONG status = callFXManagerGetQVToWordsDLLLoadStatus(); status) {
        case 0:
            break;
        case libraryErrors::numberWordsMissing.value():
            return call.fail(evaluationErrors::numberWordsMissing);
        case libraryErrors::moduleDamaged.value():
            return call.fail(evaluationErrors::numberWordsDamaged);
        default:
            return call.fail(status);
    }
    const FLValue& number = call.argument(0);
    LONG decimals = numberFormat(number.kind()).decimalPlaces();
    if (call.has(1) && (!call.whole(1, decimals) || decimals < 0 || decimals > maxDecimals)) {
        return call.fail(evaluationErrors::decimalPlaces);
    }
    LONG form = 0;
    if (call.has(2) && (!call.whole(2, form) || form < 0 || form > maxForms)) {
        return call.fail(evaluationErrors::formType);
    }
    if (!number.isNumeric()) return call.fail(evaluationErrors::badCode);
    CString words;
    // Passes the plain quantity, not the engine number, which is a hundred times larger.
    if (!callFXManagerTranslateNumberToWordsUnicode(call.quantity(0), decimals, form, words)) {
        return call.fail(evaluationErrors::badCode);
    }
    return call.textResult(std::move(words));
}

// Collects the digits of a number.
class DigitCollector {
public:
    void add(char16_t digit) { text_ += digit; }
    // Stores a plain point, whatever separator the source text has. Callers test hasPoint first,
    // so that there is at most one.
    void startDecimals() {
        text_ += u'.';
        hasPoint_ = true;
    }
    bool hasPoint() const noexcept { return hasPoint_; }
    // A lone point counts as empty, because engineNumber needs at least one digit.
    bool empty() const noexcept { return text_.size() == (hasPoint_ ? 1 : 0); }
    double engineNumber() const {
        bool isValid = false;
        return parseEngineNumber(text_, isValid);
    }
    // Returns the number with an exponent. Accepts only the form in which ToText writes large numbers, such
    // as "1.25e+017", because texts such as "12E5" may be product codes.
    std::optional<double> withExponent(TextView exponent) const {
        constexpr LONG minExponent = 17;
        constexpr std::size_t length = 5;
        // A length of 2 is refused: it would be two whole digits, or a digit and a point without
        // decimals.
        const bool hasOneWholeDigit = text_.size() == 1 || (text_.size() > 2 && text_[1] == u'.');
        if (!hasOneWholeDigit || text_.size() > std::size_t{maxDecimals} + 2) return std::nullopt;
        // `exponent` begins with the letter e and runs to the end of the text, so "e+17" with its
        // length of 4 is refused, and so is "e+017" with anything after it.
        if (exponent.size() != length || !exponent.starts_with(u"e+")) return std::nullopt;
        const TextView places = exponent.substr(2);
        if (!std::ranges::all_of(places, isAsciiDigit) || parseInteger(places) < minExponent)
            return std::nullopt;
        std::u16string whole = text_;
        whole.erase(1, 1);
        // Writes the number out in full: "1.25" with "e+017" becomes "125" and is filled with
        // zeros to 18 digits. If there is a single digit and no point, the erase above removes
        // nothing.
        whole.resize(static_cast<std::size_t>(parseInteger(places)) + 1, u'0');
        bool isValid = false;
        const double number = parseEngineNumber(whole, isValid);
        // Exponents up to 999 pass the checks above, so a result may not fit a double. It is then
        // treated as no number.
        return std::isfinite(number) ? std::optional(number) : std::nullopt;
    }

private:
    std::u16string text_;
    bool hasPoint_ = false;
};

bool takePrefix(TextView& text, TextView prefix) {
    // Every text starts with an empty prefix, so without the first test an empty currency symbol
    // would count as found. The text changes only on success.
    if (prefix.empty() || !text.starts_with(prefix)) return false;
    text = trimmed(text.substr(prefix.size()));
    return true;
}
bool takeSuffix(TextView& text, TextView suffix) {
    if (suffix.empty() || !text.ends_with(suffix)) return false;
    text = trimmed(text.substr(0, text.size() - suffix.size()));
    return true;
}
bool takeCurrencySymbol(TextView& text, TextView symbol) {
    // Takes at most one symbol, the one of the locale before the dollar sign, which is accepted in
    // every locale.
    return takePrefix(text, symbol) || takeSuffix(text, symbol) || takePrefix(text, u"$") ||
           takeSuffix(text, u"$");
}
bool takeSign(TextView& text) {
    // Accepts "-5", "5-" and "(5)". Takes a single sign, so a second one stays in the text for
    // readDigits to judge.
    if (takePrefix(text, u"-") || takeSuffix(text, u"-")) return true;
    if (text.size() < 2 || text.front() != u'(' || text.back() != u')') return false;
    text = trimmed(text.substr(1, text.size() - 2));
    return true;
}

// Reads a number with the separators of `kind`, number or currency. None if the text isn't such a number.
std::optional<double> readDigits(TextView text, FLValueKind kind) {
    const TextView thousands = numberFormat(kind).thousandSymbol;
    const TextView point = numberFormat(kind).decimalSymbol;
    DigitCollector digits;
    // The order of the tests matters. The exponent comes before the test for a point, because it
    // may follow decimals; after a point nothing but digits or an exponent is accepted. With
    // separators "," and ".", the text "1,234.5" is collected as 1234.5.
    while (!text.empty()) {
        std::size_t length = 1;
        if (isAsciiDigit(text[0])) {
            digits.add(text[0]);
        } else if (text[0] == u'e' && !digits.empty()) {
            return digits.withExponent(text);
        } else if (digits.hasPoint()) {
            return std::nullopt;
        } else if (!point.empty() && text.starts_with(point)) {
            digits.startDecimals();
            length = point.size();
        } else if (!thousands.empty() && text.starts_with(thousands)) {
            // Thousands separators are skipped without a check of the groups, so "1,2,3" reads as
            // 123.
            length = thousands.size();
        } else if (thousands.size() != 1 || !isTypedFor(text[0], thousands[0])) {
            // Before giving up, accepts a character that isTypedFor allows in place of a separator
            // of one character. An empty or longer separator has no such replacement.
            return std::nullopt;
        }
        text.remove_prefix(length);
    }
    if (digits.empty()) return std::nullopt;
    return digits.engineNumber();
}

// Reads a number that may have a currency symbol. In some locales, such as Switzerland, amounts of money have
// other separators than numbers. Without a symbol, first tries the separators of the `wanted` kind.
std::optional<double> readAmount(TextView text, FLValueKind wanted) {
    const TextView symbol = trimmed(numberFormat(FLValueKind::currency).currencySymbol);
    text = trimmed(text);
    // The symbol may stand outside or inside the sign, so it is looked for twice: "$-5" loses it
    // here, but "($5)" only after takeSign has removed the parentheses.
    bool hasSymbol = takeCurrencySymbol(text, symbol);
    const bool isNegative = takeSign(text);
    if (!hasSymbol) hasSymbol = takeCurrencySymbol(text, symbol);
    const bool isAmount = hasSymbol || wanted == FLValueKind::currency;
    // A symbol makes the text an amount even if a number is wanted. The order of the two attempts
    // matters for a text that both sets of separators accept with different results.
    std::optional<double> read = readDigits(text, isAmount ? FLValueKind::currency : FLValueKind::number);
    if (!read) read = readDigits(text, isAmount ? FLValueKind::number : FLValueKind::currency);
    return read && isNegative ? -*read : read;
}

template <FLValueKind kind>
bool toNumber(FLFunctionCall& call) {
    const FLValue& value = call.argument(0);
    double number = 0;
    if (value.isNumeric()) {
        number = value.engineNumber();
    } else if (value.kind() == FLValueKind::boolean) {
        // On the scale of engine numbers, 100 stands for 1.
        number = value.truth() ? 100 : 0;
    } else if (value.kind() == FLValueKind::string) {
        const std::optional<double> read = readAmount(value.text(), kind);
        if (!read) return call.fail(evaluationErrors::notNumeric);
        number = *read;
    } else {
        return call.fail(evaluationErrors::badCode);
    }
    if (!std::isfinite(number)) return call.fail(evaluationErrors::numericOverflow);
    return call.result(kind == FLValueKind::currency ? FLValue::currency(number) : FLValue::number(number));
}

bool toBoolean(FLFunctionCall& call) {
    const FLValue& value = call.argument(0);
    if (value.kind() == FLValueKind::boolean) return call.result(FLValue::boolean(value.truth()));
    if (!value.isNumeric()) return call.fail(evaluationErrors::badCode);
    // Any number other than exactly 0 is true, including negative numbers and fractions.
    return call.result(FLValue::boolean(value.engineNumber() != 0));
}

bool isNumericText(FLFunctionCall& call) {
    // Uses the same reader as toNumber, so texts with a currency symbol or in parentheses count as
    // numeric too.
    return call.result(FLValue::boolean(readAmount(call.text(0), FLValueKind::number).has_value()));
}

// Returns the number at the beginning of a text, which is read in the same way for every locale.
bool leadingNumber(FLFunctionCall& call) {
    DigitCollector digits;
    bool isNegative = false;
    // Stops at the first character that doesn't fit, but skips spaces: "12 34abc" gives 1234. A
    // second point ends the number, so "1.5.2" gives 1.5.
    for (const char16_t character : trimmed(call.text(0))) {
        if (isAsciiDigit(character)) {
            digits.add(character);
        } else if (character == u'.' && !digits.hasPoint()) {
            digits.startDecimals();
        } else if (character == u'-' && !isNegative) {
            isNegative = true;
        } else if (character != u' ') {
            break;
        }
    }
    // A text without leading digits gives 0 and no error, unlike in toNumber.
    if (digits.empty()) return call.amountResult(0);
    return call.amountResult(isNegative ? -digits.engineNumber() : digits.engineNumber());
}

constexpr FunctionEntry conversionTable[] = {
#define FUNCTION_FAMILY CONVERSION_FUNCTIONS
#include "formula/builtin_functions/family_bodies.inc"
};

}  // namespace

std::span<const FunctionEntry> conversionFunctions() {
    return conversionTable;
}

}  // namespace varnock
