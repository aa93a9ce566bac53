#include "query_engine/values.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <utility>

#include "database/engine/engine_properties.h"
#include "platform/base/exact_number.h"
#include "platform/markup/unseen_markup.h"
#include "platform/text/characters.h"
#include "platform/text/code_page.h"

namespace varnock::engine {

namespace {

using ValueKind = QEValue::Kind;

constexpr int secondsInDay = 86400;
constexpr std::int64_t millisecondsInDay = std::int64_t{secondsInDay} * 1000;

std::chrono::year_month_day calendarDayOf(const QEMoment& moment) {
    return {std::chrono::year(moment.year), std::chrono::month(static_cast<unsigned>(moment.month)),
            std::chrono::day(static_cast<unsigned>(moment.day))};
}

constexpr std::chrono::sys_days firstDay = std::chrono::year(1) / 1 / 1;
constexpr std::chrono::sys_days lastDay = std::chrono::year(9999) / 12 / 31;

std::optional<QEMoment> momentSince1970(std::int64_t milliseconds) {
    using namespace std::chrono;
    const sys_time<std::chrono::milliseconds> point{std::chrono::milliseconds(milliseconds)};
    const sys_days midnight = floor<days>(point);
    if (midnight < firstDay || midnight > lastDay) return {};
    const year_month_day date(midnight);
    const auto inDay = static_cast<int>((point - midnight).count());
    return QEMoment{static_cast<int>(date.year()), static_cast<int>(static_cast<unsigned>(date.month())),
                    static_cast<int>(static_cast<unsigned>(date.day())), inDay / 1000, inDay % 1000};
}

// Converts milliseconds since 1970 to the local time of the process. Before 1900 it uses today's standard
// time, as Java does.
std::int64_t inLocalTime(std::int64_t milliseconds) {
    constexpr std::time_t startOf1900 = -2208988800, halfYear = std::time_t{183} * secondsInDay;
    std::time_t moment = milliseconds / 1000;
    std::tm local{};
    if (moment < startOf1900) {
        moment = std::time(nullptr);
        if (::localtime_r(&moment, &local) && local.tm_isdst > 0) moment -= halfYear;
    }
    return ::localtime_r(&moment, &local) ? milliseconds + local.tm_gmtoff * 1000 : milliseconds;
}

// Guesses as SQLite does: a Julian day if the number can be one, otherwise seconds since 1970. Numbers that
// would mean a time after the year 2286 are taken for the milliseconds or microseconds of other programs,
// unless they lie on the calendar's first or last day, which mean "no beginning" and "no end".
std::optional<QEMoment> momentOfNumber(double number, ValueKind wanted) {
    constexpr double lastJulianDay = 5373484.5;
    constexpr double julianDayOf1970 = 2440587.5;
    constexpr double minMilliseconds = 1e10, minMicroseconds = 1e14, tooGreat = 1e18;
    const auto isOn = [number](std::chrono::sys_days day) {
        const double start = static_cast<double>(day.time_since_epoch().count()) * secondsInDay;
        return number >= start && number < start + secondsInDay;
    };
    const double size = std::abs(number);
    if (!(size < tooGreat)) return {};
    if (number >= 0 && number < lastJulianDay)
        number = (number - julianDayOf1970) * secondsInDay * 1000;
    else if (size < minMilliseconds || isOn(firstDay) || isOn(lastDay))
        number *= 1000;
    else if (size >= minMicroseconds)
        number /= 1000;
    else if (wanted != ValueKind::date || std::fmod(number, millisecondsInDay) != 0)
        number = static_cast<double>(inLocalTime(std::llround(number)));
    return momentSince1970(std::llround(number));
}

// Reads a day from a number such as 20240102, which is how SQLite stores the text '20240102' in a column of
// dates. No Julian day is that large. With `mayBeSeconds`, accepts only days from 1900 to 2099: as seconds
// since 1970, these numbers would all be in August 1970, which is unlikely.
std::optional<QEMoment> dayOfDigits(std::int64_t number, bool mayBeSeconds) {
    const auto [first, last] = mayBeSeconds ? std::pair(19000101, 20991231) : std::pair(10000101, 99991231);
    if (number < first || number > last) return {};
    const QEMoment day{static_cast<int>(number / 10000), static_cast<int>(number / 100 % 100),
                       static_cast<int>(number % 100)};
    return calendarDayOf(day).ok() ? std::optional(day) : std::nullopt;
}

// Reads a number such as 20240102030405. As milliseconds, such numbers would mean the years 2572 to 2635.
std::optional<QEMoment> momentOfDigits(std::int64_t number) {
    std::optional<QEMoment> moment = dayOfDigits(number / 1'000'000, true);
    const auto hour = static_cast<int>(number / 10'000 % 100), minute = static_cast<int>(number / 100 % 100),
               second = static_cast<int>(number % 100);
    if (!moment || hour > 23 || minute > 59 || second > 59) return {};
    moment->seconds = (hour * 60 + minute) * 60 + second;
    return moment;
}

// Reads numbers such as 20240102, and the milliseconds since 1970 of Java programs. Java stores a day as its
// beginning in the local time zone, and a time as that time on 1 January 1970. A small number may also be
// meant as seconds. So it is read as milliseconds only if this gives the beginning of a day, and reading it
// as seconds wouldn't.
std::optional<QEMoment> momentOfInteger(std::int64_t number, ValueKind wanted) {
    const auto isWithin = [number](std::int64_t days) {
        return number > -days * millisecondsInDay && number < days * millisecondsInDay;
    };
    if (wanted == ValueKind::time) return isWithin(2) ? momentSince1970(inLocalTime(number)) : std::nullopt;
    if (const auto day = dayOfDigits(number, wanted == ValueKind::dateTime)) return day;
    if (const auto moment = momentOfDigits(number)) return moment;
    if (wanted != ValueKind::date || !isWithin(115) || number % secondsInDay == 0) return {};
    const std::int64_t local = inLocalTime(number);
    return local % millisecondsInDay == 0 ? momentSince1970(local) : std::nullopt;
}

class IsoReader {
public:
    explicit IsoReader(TextView text) : text_(text) {}

    // Reads a date, a time or both. Ignores a time zone after them, because reports show the time as it is
    // written.
    std::optional<QEMoment> read(bool needsDate) {
        QEMoment moment;
        if (text_.size() > 4 && text_[4] == u'-') {
            if (!digits(4, moment.year) || !take(u'-') || !digits(2, moment.month) || !take(u'-') ||
                !digits(2, moment.day) || moment.year == 0 || !calendarDayOf(moment).ok()) {
                return {};
            }
            if (!take(u' ') && !take(u'T')) return endsWell() ? std::optional(moment) : std::nullopt;
        } else if (needsDate) {
            return {};
        }
        int hour = 0, minute = 0, second = 0;
        if (!digits(text_.find(u':') == 1 ? 1 : 2, hour) || !take(u':') || !digits(2, minute) ||
            (take(u':') && !digits(2, second)))
            return {};
        if (take(u'.')) {
            for (int digit = 0, weight = 100; digits(1, digit); weight /= 10)
                moment.milliseconds += digit * weight;
        }
        const TextView rest = trimmed(text_);
        const bool isAfternoon = isSameEngineName(rest, u"pm");
        if (hour <= 12 && (isAfternoon || isSameEngineName(rest, u"am"))) {
            hour = hour % 12 + (isAfternoon ? 12 : 0);
            text_ = {};
        }
        if (hour > 23 || minute > 59 || second > 59 || !endsWell()) return {};
        moment.seconds = (hour * 60 + minute) * 60 + second;
        return moment;
    }

private:
    bool take(char16_t wanted) {
        if (!text_.starts_with(wanted)) return false;
        text_.remove_prefix(1);
        return true;
    }
    bool digits(std::size_t count, int& number) {
        if (text_.size() < count) return false;
        int read = 0;
        for (std::size_t i = 0; i < count; ++i) {
            if (!isAsciiDigit(text_[i])) return false;
            read = read * 10 + (text_[i] - u'0');
        }
        number = read;
        text_.remove_prefix(count);
        return true;
    }
    bool endsWell() const { return text_.empty() || TextView(u"Z+- ").find(text_.front()) != TextView::npos; }

    TextView text_;
};

void convertToNumber(QEValue& value) {
    if (value.kind == ValueKind::text) {
        parseNumber(toUtf8(trimmed(value.text)), value);
    } else if (value.kind == ValueKind::boolean) {
        value.kind = ValueKind::integer;
    } else if (value.kind != ValueKind::integer && value.kind != ValueKind::real) {
        value.kind = ValueKind::null;
    }
}

void convertToBoolean(QEValue& value) {
    if (value.kind == ValueKind::text) {
        constexpr TextView words[] = {u"false", u"true", u"f", u"t", u"no", u"yes", u"n", u"y"};
        const TextView word = trimmed(value.text);
        const auto* found =
            std::ranges::find_if(words, [&](TextView one) { return isSameEngineName(one, word); });
        if (found != std::end(words)) {
            value.kind = ValueKind::integer;
            value.integer = (found - words) % 2;
        }
    }
    convertToNumber(value);
    if (value.isNull()) return;
    value.integer = value.kind == ValueKind::real ? value.real != 0 : value.integer != 0;
    value.kind = ValueKind::boolean;
}

void convertToMoment(QEValue& value, ValueKind wanted) {
    std::optional<QEMoment> moment;
    if (value.isMoment()) {
        moment = value.moment;
    } else if (value.kind == ValueKind::text) {
        moment = IsoReader(trimmed(value.text)).read(wanted != ValueKind::time);
    } else if (value.kind == ValueKind::integer || value.kind == ValueKind::real) {
        const bool isReal = value.kind == ValueKind::real;
        if (!isReal) moment = momentOfInteger(value.integer, wanted);
        if (!moment)
            moment = momentOfNumber(isReal ? value.real : static_cast<double>(value.integer), wanted);
    }
    value.kind = moment ? wanted : ValueKind::null;
    if (!moment) return;
    value.moment = wanted == ValueKind::date   ? QEMoment{moment->year, moment->month, moment->day}
                   : wanted == ValueKind::time ? QEMoment{.seconds = moment->seconds}
                                               : *moment;
}

template <class... Numbers>
CString printedText(const char* format, Numbers... numbers) {
    char text[64];
    const int length = std::snprintf(text, sizeof text, format, numbers...);
    return fromUtf8({text, static_cast<std::size_t>(length)});
}

void convertToText(QEValue& value, DWORD length) {
    const QEMoment& at = value.moment;
    if (value.kind == ValueKind::bytes) {
        assignUtf8(value.text, {reinterpret_cast<const char*>(value.bytes.data()), value.bytes.size()});
    } else if (value.isMoment()) {
        value.text =
            printedText("%04d/%02d/%02d %02d:%02d:%02d.%02d", at.year, at.month, at.day, at.seconds / 3600,
                        at.seconds / 60 % 60, at.seconds % 60, at.milliseconds / 10);
    } else if (value.kind != ValueKind::text) {
        value.text = value.kind == ValueKind::real ? realText(roundToExactDigits(value.real))
                                                   : integerText(value.integer);
    }
    value.kind = ValueKind::text;

    // Removes null characters from the end, where they are padding, and replaces all others: the report would
    // end the text there, and several keys could become one.
    if (value.text.find(u'\0') != TextView::npos) {
        value.text.erase(value.text.find_last_not_of(u'\0') + 1);
        std::ranges::replace(value.text, u'\0', u'\uFFFD');
    }
    const std::size_t room = std::max<DWORD>(length / 2, 1) - 1;
    // If a long text may be cut off, first removes invisible markup, such as the data of pictures in HTML, so
    // that more of its words remain.
    if (value.text.size() > std::min<std::size_t>(room, maxStringLength / 2 - 1))
        removeUnseenMarkup(value.text);
    const TextView text = value.text;
    std::size_t size = std::min(text.size(), room);
    if (size > 0 && size < text.size() && isHighSurrogate(text[size - 1])) --size;
    value.text.resize(withoutTrailingBlanks(text.substr(0, size)).size());
}

void convertToBytes(QEValue& value) {
    if (value.kind == ValueKind::text) {
        const std::string bytes = toUtf8(value.text);
        value.bytes.assign(bytes.begin(), bytes.end());
        value.kind = ValueKind::bytes;
    } else if (value.kind != ValueKind::bytes) {
        value.kind = ValueKind::null;
    }
}

}  // namespace

void convertValue(QEValue& value, ValueType type, DWORD length) {
    if (value.isNull()) return;
    if (isNumericType(type)) return convertToNumber(value);
    switch (type) {
        case ValueType::boolean:
            return convertToBoolean(value);
        case ValueType::date:
            return convertToMoment(value, ValueKind::date);
        case ValueType::time:
            return convertToMoment(value, ValueKind::time);
        case ValueType::dateTime:
            return convertToMoment(value, ValueKind::dateTime);
        case ValueType::string:
            return convertToText(value, length);
        case ValueType::transientMemo:
        case ValueType::persistentMemo:
            return convertToText(value, std::max(length, maxStringLength));
        default:
            return convertToBytes(value);
    }
}

void assignUtf8(std::u16string& text, std::string_view bytes) {
    text.resize(bytes.size());
    std::uint64_t seen = 0;
    // Works in steps of several bytes, which the processor can widen at once.
    constexpr std::size_t step = sizeof seen;
    const auto widen = [&](std::size_t at) {
        BYTE narrow[step];
        char16_t wide[step];
        std::memcpy(narrow, &bytes[at], sizeof narrow);
        std::copy_n(narrow, step, wide);
        std::memcpy(&text[at], wide, sizeof wide);
        std::uint64_t all;
        std::memcpy(&all, &bytes[at], sizeof all);
        seen |= all;
    };
    if (bytes.size() < step) {
        for (std::size_t at = 0; at < bytes.size(); ++at) seen |= text[at] = static_cast<BYTE>(bytes[at]);
    } else {
        for (std::size_t at = 0; at + step < bytes.size(); at += step) widen(at);
        widen(bytes.size() - step);
    }
    if (seen & 0x8080808080808080) text = fromUtf8(bytes).view();
}

void parseNumber(std::string_view text, QEValue& value) {
    if (text.starts_with('+')) text.remove_prefix(1);
    const char* const end = text.data() + text.size();
    const auto isWhole = [&](std::from_chars_result read) {
        return read.ec == std::errc() && read.ptr == end;
    };
    if (isWhole(std::from_chars(text.data(), end, value.integer))) {
        value.kind = ValueKind::integer;
    } else {
        // Rejects "inf" and "nan", which are words here.
        const bool isNumber =
            isWhole(std::from_chars(text.data(), end, value.real)) && std::isfinite(value.real);
        value.kind = isNumber ? ValueKind::real : ValueKind::null;
    }
}

bool isCode(TextView text) {
    if (text.starts_with(u'+')) return true;
    if (text.starts_with(u'-')) text.remove_prefix(1);
    return text.size() > 1 && text[0] == u'0' && text[1] != u'.';
}

CString integerText(std::int64_t value) {
    return fromUtf8(std::to_string(value));
}

CString realText(double value) {
    char text[48];
    const bool isOrdinary = value == 0 || (std::abs(value) >= 1e-6 && std::abs(value) < 1e15);
    const auto format = isOrdinary ? std::chars_format::fixed : std::chars_format::scientific;
    return fromUtf8({text, std::to_chars(text, std::end(text), value, format).ptr});
}

CString isoText(const QEValue& value, bool withFraction) {
    const QEMoment& at = value.moment;
    CString text;
    if (value.kind != ValueKind::time) text = printedText("%04d-%02d-%02d", at.year, at.month, at.day);
    if (value.kind == ValueKind::date) return text;
    if (!text.empty()) text += u' ';
    text += printedText("%02d:%02d:%02d", at.seconds / 3600, at.seconds / 60 % 60, at.seconds % 60);
    if (withFraction && at.milliseconds != 0) text += printedText(".%03d", at.milliseconds);
    return text;
}

std::optional<QEMoment> momentAfter(const QEMoment& moment, int seconds) {
    const std::int64_t days = std::chrono::sys_days(calendarDayOf(moment)).time_since_epoch().count();
    return momentSince1970((days * secondsInDay + moment.seconds + seconds) * 1000);
}

}  // namespace varnock::engine
