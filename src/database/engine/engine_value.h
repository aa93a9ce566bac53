// A value on its way from or to a database. Records store numbers times 100, but here they have their real
// value.
#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <vector>

#include "platform/text/string.h"

namespace varnock {

// A date, a time or both. A date has 0 seconds, and a time has the date 30 December 1899.
struct QEMoment {
    int year = 1899;
    int month = 12;
    int day = 30;
    int seconds = 0;  // after midnight
    int milliseconds = 0;

    friend auto operator<=>(const QEMoment&, const QEMoment&) = default;
};

// A value that is read from a database or passed to it. Only the member for `kind` is valid. Rowsets
// overwrite the same objects for each row, which avoids memory allocations.
struct QEValue {
    enum class Kind : BYTE { null, integer, real, boolean, date, time, dateTime, text, bytes };

    Kind kind = Kind::null;
    std::int64_t integer = 0;  // 0 or 1 for a boolean
    double real = 0;
    QEMoment moment;
    std::u16string text;
    std::vector<BYTE> bytes;

    static QEValue ofInteger(std::int64_t value) {
        QEValue made = of(Kind::integer);
        made.integer = value;
        return made;
    }
    static QEValue ofReal(double value) {
        QEValue made = of(Kind::real);
        made.real = value;
        return made;
    }
    static QEValue ofBoolean(bool value) {
        QEValue made = of(Kind::boolean);
        made.integer = value;
        return made;
    }
    static QEValue ofMoment(Kind kind, const QEMoment& value) {
        QEValue made = of(kind);
        made.moment = value;
        return made;
    }
    static QEValue ofText(TextView value) {
        QEValue made = of(Kind::text);
        made.text = value;
        return made;
    }

    bool isNull() const noexcept { return kind == Kind::null; }
    bool isNumber() const noexcept { return kind == Kind::integer || kind == Kind::real; }
    // Returns the number, or 0 or 1 for a boolean.
    double number() const noexcept { return kind == Kind::real ? real : static_cast<double>(integer); }
    bool isMoment() const noexcept { return kind >= Kind::date && kind <= Kind::dateTime; }
    friend bool operator==(const QEValue&, const QEValue&) = default;

private:
    static QEValue of(Kind kind) {
        QEValue made;
        made.kind = kind;
        return made;
    }
};

}  // namespace varnock
