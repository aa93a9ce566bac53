#include "fields/values/value_reader.h"

#include <cmath>
#include <limits>
#include <optional>

#include "fields/definitions/field_definition.h"
#include "fields/formats/default_formats.h"
#include "fields/values/engine_number.h"
#include "foundation/dates/day_numbers.h"
#include "foundation/text/number_text.h"
#include "foundation/text/text_compare.h"
#include "platform/locale/calendars.h"
#include "platform/locale/date_parser.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

// Replaces non-breaking blanks and curly apostrophes, with which locales separate digits, by the characters
// that users type.
CString asTyped(TextView text) {
    CString result(text);
    result.replace(u"\u00A0", u" ");
    result.replace(u"\u2019", u"'");
    return result;
}

// Whether the separator before `following` separates thousands: three digits follow, or two digits and
// another separator, as in India's "12,34,567".
bool separatesThousands(TextView following, TextView separator) {
    const auto digits =
        static_cast<std::size_t>(std::ranges::find_if_not(following, isAsciiDigit) - following.begin());
    return digits == 3 || (digits == 2 && following.substr(digits).starts_with(separator));
}

// Removes the thousands separators before the decimal symbol, but no others: if "," separates decimals,
// "12.50" isn't 1250.
CString withoutThousands(const CString& text, TextView separator, TextView decimalSymbol) {
    CString result;
    TextView rest = text;
    while (!rest.empty()) {
        if (!decimalSymbol.empty() && rest.starts_with(decimalSymbol)) return result + rest;
        const bool separates = !separator.empty() && rest.starts_with(separator) &&
                               separatesThousands(rest.substr(separator.size()), separator);
        if (!separates) result += rest.front();
        rest.remove_prefix(separates ? separator.size() : 1);
    }
    return result;
}

bool isSameWord(TextView a, TextView b) {
    return compareStringsNoCase(a, b) == 0;
}

// Reads the digits at the beginning, after any blanks. Returns none if the text doesn't begin with a number.
std::optional<LONG> readWhole(TextView text) {
    text = trimmed(text);
    if (text.empty() || !isAsciiDigit(text[0])) return std::nullopt;
    return parseInteger(text);
}

struct Cut {
    TextView before;
    TextView after;
};
std::optional<Cut> cutAt(TextView text, TextView separator) {
    const std::size_t at = separator.empty() ? TextView::npos : text.find(separator);
    if (at == TextView::npos) return std::nullopt;
    return Cut{text.substr(0, at), text.substr(at + separator.size())};
}
// Cuts the text at the user's separator or, if it isn't found, at the usual one.
std::optional<Cut> cutAt(TextView text, TextView separator, TextView usual) {
    const std::optional<Cut> cut = cutAt(text, separator);
    return cut ? cut : cutAt(text, usual);
}

const RDDateFieldFormatInstance& shortDateFormat() {
    return getDefaultFieldFormats().systemFormat().date();
}

// Reads three numbers, in the order of the user's short date or, for a literal, as year, month and day.
// Returns noDay for 0, 0, 0, and none if the text isn't a date.
std::optional<LONG> readDate(TextView text, bool isLiteral) {
    const RDDateFieldFormatInstance& format = shortDateFormat();
    const TextView usual = isLiteral ? u"," : u"/";
    const std::optional<Cut> first = cutAt(text, isLiteral ? usual : format.firstSeparator.view(), usual);
    if (!first) return std::nullopt;
    const std::optional<Cut> second =
        cutAt(first->after, isLiteral ? usual : format.secondSeparator.view(), usual);
    if (!second) return std::nullopt;
    const std::optional<LONG> numbers[] = {readWhole(first->before), readWhole(second->before),
                                           readWhole(second->after)};
    if (!numbers[0] || !numbers[1] || !numbers[2]) return std::nullopt;

    struct Places {
        int year, month, day;
    };
    const DateOrder order = isLiteral ? DateOrder::yearMonthDay : format.dateOrder;
    const Places places = order == DateOrder::yearMonthDay   ? Places{0, 1, 2}
                          : order == DateOrder::dayMonthYear ? Places{2, 1, 0}
                                                             : Places{2, 0, 1};
    DateFields date{
        .year = *numbers[places.year], .month = *numbers[places.month], .day = *numbers[places.day]};
    if (date.year == 0 && date.month == 0 && date.day == 0) return noDay;
    if (date.year < 100 || date.year > 9999) return std::nullopt;
    if (!isLiteral) date = dateAsWritten(static_cast<DWORD>(format.calendarType), date);
    const LONG result = makeDayNumber(date.year, date.month, date.day);
    return result == noDay ? std::nullopt : std::optional(result);
}

// Removes the word from the text. Returns false if the text doesn't contain it.
bool takeWord(CString& text, TextView word) {
    CString wanted{trimmed(word)};
    wanted.makeUpper();
    const LONG at = wanted.empty() ? -1 : text.find(wanted);
    if (at < 0) return false;
    text.erase(at, wanted.length());
    return true;
}

std::optional<LONG> readTime(TextView source, bool isLiteral, ValueType type) {
    const RDTimeFieldFormatInstance& format = getDefaultFieldFormats().getFormat(type)->time();
    CString text(source);
    text.makeUpper();
    const bool isAfternoon = takeWord(text, format.pmString);
    const bool isMorning = !isAfternoon && takeWord(text, format.amString);

    const TextView usual = isLiteral ? u"," : u":";
    const std::optional<Cut> first =
        cutAt(text, isLiteral ? usual : format.hourMinuteSeparator.view(), usual);
    if (!first) return std::nullopt;
    const std::optional<Cut> second =
        cutAt(first->after, isLiteral ? usual : format.minuteSecondSeparator.view(), usual);
    std::optional<LONG> hour = readWhole(first->before);
    const std::optional<LONG> minute = readWhole(second ? second->before : first->after);
    const std::optional<LONG> seconds = second ? readWhole(second->after) : 0;
    if (!hour || !minute || !seconds) return std::nullopt;
    if (isAfternoon && *hour < 12) *hour += 12;
    if (isMorning && *hour >= 12) *hour -= 12;
    const LONG result = makeTimeSeconds(*hour, *minute, *seconds);
    return result == noTime ? std::nullopt : std::optional(result);
}

struct Moment {
    LONG day = noDay;
    LONG seconds = noTime;
};

// Reads dates in other forms, such as "7 March 2005". Returns none for a time without a date.
std::optional<Moment> readFreeForm(TextView text) {
    if (std::ranges::none_of(text, isAlphaChar)) return std::nullopt;
    const std::optional<DateFields> fields = parseDateText(text);
    if (!fields) return std::nullopt;
    const bool isTimeOnly = fields->year == 1899 && fields->month == 12 && fields->day == 30;
    if (isTimeOnly && text.find(u"1899") == TextView::npos) return std::nullopt;
    return Moment{makeDayNumber(fields->year, fields->month, fields->day),
                  makeTimeSeconds(fields->hour, fields->minute, fields->second)};
}

// The two parts of a text with a date and a time. The date ends with its last number and the format's
// `suffixSeparator`; the next blank separates the parts.
struct DateAndTime {
    TextView date;
    TextView time;
};
std::optional<DateAndTime> splitDateAndTime(TextView text) {
    const RDDateFieldFormatInstance& format = shortDateFormat();
    const std::optional<Cut> first = cutAt(text, format.firstSeparator, u"/");
    const std::optional<Cut> second =
        first ? cutAt(first->after, format.secondSeparator, u"/") : std::nullopt;
    if (!second) return std::nullopt;
    const std::size_t lastNumber = text.size() - second->after.size() + countLeadingSpaces(second->after);
    std::size_t end = std::min(text.find_first_not_of(u"0123456789", lastNumber), text.size());
    if (text.substr(end).starts_with(format.suffixSeparator)) end += format.suffixSeparator.view().size();
    const std::size_t blank = text.find(u' ', end);
    if (blank == TextView::npos) return DateAndTime{text, {}};
    return DateAndTime{text.substr(0, blank), trimmed(text.substr(blank + 1))};
}

std::optional<Moment> readMoment(TextView text) {
    const std::optional<DateAndTime> parts = splitDateAndTime(text);
    const std::optional<LONG> day = parts ? readDate(parts->date, false) : std::nullopt;
    if (!day) return readFreeForm(text);
    if (parts->time.empty()) return Moment{*day, noTime};
    const std::optional<LONG> seconds = readTime(parts->time, false, ValueType::dateTime);
    return seconds ? std::optional(Moment{*day, *seconds}) : std::nullopt;
}

std::optional<Moment> readDisplayed(ValueType type, TextView text) {
    if (type == ValueType::dateTime) return readMoment(text);
    if (type == ValueType::date) {
        const std::optional<LONG> day = readDate(text, false);
        return day ? std::optional(Moment{*day, noTime}) : readFreeForm(text);
    }
    const std::optional<DateAndTime> parts = splitDateAndTime(text);
    const bool hasDate = parts && !parts->time.empty() && readDate(parts->date, false);
    const std::optional<LONG> seconds = readTime(hasDate ? parts->time : text, false, type);
    return seconds ? std::optional(Moment{noDay, *seconds}) : std::nullopt;
}

bool beginsAsLiteral(ValueType type, TextView text) {
    const TextView name = type == ValueType::date ? u"date" : type == ValueType::time ? u"time" : u"datetime";
    const std::size_t skipped = !text.empty() && toLowerChar(text[0]) == u'c' ? 1 : 0;
    return isSameWord(text.substr(skipped, name.size()), name);
}

std::optional<Moment> readLiteral(ValueType type, TextView text) {
    const std::size_t open = text.find(u'(');
    const std::size_t close = type == ValueType::dateTime ? text.rfind(u')') : text.find(u')');
    if (open == TextView::npos || close == TextView::npos || close < open) return std::nullopt;
    const TextView inner = text.substr(open + 1, close - open - 1);
    Moment moment;
    if (type == ValueType::time) {
        const std::optional<LONG> seconds = readTime(inner, true, type);
        if (!seconds) return std::nullopt;
        moment.seconds = *seconds;
        return moment;
    }
    std::size_t end = inner.size();
    if (type == ValueType::dateTime) {
        end = inner.find(u',');
        for (int commas = 1; commas < 3 && end != TextView::npos; ++commas) end = inner.find(u',', end + 1);
        if (end == TextView::npos) return std::nullopt;
        const TextView time = trimmed(inner.substr(end + 1));
        if (!time.empty()) {
            const std::optional<LONG> seconds = readTime(time, true, type);
            if (!seconds) return std::nullopt;
            moment.seconds = *seconds;
        }
    }
    const std::optional<LONG> day = readDate(inner.substr(0, end), true);
    if (!day) return std::nullopt;
    moment.day = *day;
    return moment;
}

struct IntegerBounds {
    double least;
    double greatest;
};
template <class T>
constexpr IntegerBounds boundsOf() {
    return {static_cast<double>(std::numeric_limits<T>::min()),
            static_cast<double>(std::numeric_limits<T>::max())};
}
constexpr IntegerBounds integerBounds[] = {boundsOf<std::int8_t>(),  boundsOf<std::uint8_t>(),
                                           boundsOf<std::int16_t>(), boundsOf<std::uint16_t>(),
                                           boundsOf<std::int32_t>(), boundsOf<std::uint32_t>()};

ValueCopy readNumber(ValueType type, TextView source) {
    LONG badIndex = -1;
    const CString text = normalizeNumberText(source, type == ValueType::currency, &badIndex);
    bool isValid = false;
    const double engineNumber = parseEngineNumber(text, isValid);
    if (badIndex >= 0 || !isValid || !std::isfinite(engineNumber)) return {};
    if (type >= ValueType::number) return ValueCopy(type, &engineNumber);
    const IntegerBounds& bounds = integerBounds[static_cast<std::size_t>(type)];
    const double whole = std::trunc(engineNumber / 100);
    if (whole < bounds.least || whole > bounds.greatest) return {};
    // Copies only the first bytes of `integer` for narrower types.
    const auto integer = static_cast<std::int64_t>(whole);
    return ValueCopy(type, &integer);
}

ValueCopy readBoolean(TextView text) {
    CString trueWord;
    CString falseWord;
    getBooleanWords(trueWord, falseWord);
    const bool isTrue = isSameWord(text, u"TRUE");
    const bool isFalse = isSameWord(text, u"FALSE");
    if (!isTrue && !isFalse && !isSameWord(text, trueWord) && !isSameWord(text, falseWord)) return {};
    const WORD value = isTrue || (!isFalse && isSameWord(text, trueWord)) ? 1 : 0;
    return ValueCopy(ValueType::boolean, &value);
}

}  // namespace

ValueCopy parseValueFromText(ValueType type, DWORD length, TextView text, bool* ok) {
    ValueCopy value;
    switch (type) {
        case ValueType::boolean:
            value = readBoolean(text);
            break;
        case ValueType::date:
        case ValueType::time:
        case ValueType::dateTime:
            return parseFormulaLiteralValue(type, text, ok);
        case ValueType::string: {
            const CString copy = length > 0 ? text.substr(0, length) : text;
            value = ValueCopy(type, copy.c_str());
            break;
        }
        default:
            if (!isNumericType(type)) {
                if (ok) *ok = true;
                return {};
            }
            value = readNumber(type, text);
    }
    if (ok) *ok = static_cast<bool>(value);
    return value;
}

ValueCopy parseValueForField(const RDFieldDefinition* field, TextView text, bool* ok) {
    if (ok) *ok = true;
    if (!field) return {};
    // Converts the field's length, which is in bytes and includes the closing zero, to characters.
    const DWORD characters = field->valueLength() / sizeof(char16_t);
    return parseValueFromText(field->valueType(), characters > 0 ? characters - 1 : 0, text, ok);
}

ValueCopy parseFormulaLiteralValue(ValueType type, TextView text, bool* ok) {
    text = trimmed(text);
    const std::optional<Moment> moment =
        beginsAsLiteral(type, text) ? readLiteral(type, text) : readDisplayed(type, text);
    if (ok) *ok = moment.has_value();
    if (!moment) return {};
    const LONG words[] = {moment->day, moment->seconds};
    return ValueCopy(type, type == ValueType::time ? &words[1] : words);
}

CString normalizeNumberText(TextView source, bool isCurrency, LONG* badIndex) {
    if (badIndex) *badIndex = -1;
    const RDFieldFormat& defaults =
        *getDefaultFieldFormats().getFormat(isCurrency ? ValueType::currency : ValueType::number);
    const RDNumericFieldFormatInstance& format = isCurrency ? defaults.currency() : defaults.number();
    const CString decimalSymbol = asTyped(format.decimalSymbol);
    const CString thousandSymbol = asTyped(format.thousandSymbol);
    // Trims the symbol, because blanks next to it belong to its format.
    const CString currencySymbol{trimmed(asTyped(format.currencySymbol))};

    const CString typed = asTyped(source);
    CString text = typed;
    if (const LONG at = currencySymbol.empty() ? -1 : text.find(currencySymbol); at >= 0) {
        text.erase(at, currencySymbol.length());
    }
    text = withoutThousands(text, thousandSymbol, decimalSymbol);
    text.trim();

    bool isNegative = false;
    const auto isSign = [](char16_t c) { return c == u'+' || c == u'-'; };
    if (!text.empty()) {
        const LONG last = text.length() - 1;
        if (isSign(text[0])) {
            isNegative = text[0] == u'-';
            text.erase(0);
        } else if (isSign(text[last])) {
            isNegative = text[last] == u'-';
            text.erase(last);
        } else if (text[0] == u'(' && text[last] == u')' && last > 0) {
            isNegative = true;
            text = text.mid(1, last - 1);
        }
    }
    text.trim();
    if (isNegative) text = u"-" + text;

    if (badIndex) {
        for (const char16_t character : text) {
            if (isAsciiDigit(character) || character == u'-' || decimalSymbol.find(character) >= 0) continue;
            *badIndex = typed.find(character);
            return text;
        }
    }
    if (const LONG at = decimalSymbol.empty() ? -1 : text.find(decimalSymbol); at >= 0) {
        text.erase(at, decimalSymbol.length());
        text.insert(at, u".");
    }
    return text;
}

void getBooleanWords(CString& trueWord, CString& falseWord) {
    const RDBooleanFieldFormat& format = getDefaultFieldFormats().getFormat(ValueType::boolean)->boolean();
    if (!format.getWord(true, trueWord)) trueWord = u"TRUE";
    if (!format.getWord(false, falseWord)) falseWord = u"FALSE";
}

}  // namespace varnock
