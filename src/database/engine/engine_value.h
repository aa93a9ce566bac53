// One value on its way from or to a database. Numbers are the database's own, not yet times 100.
#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <vector>

#include "platform/text/string.h"

namespace varnock {

// As the calendar writes it; a date has no seconds, and a time stands on 30 December 1899.
struct QEMoment {
    int year = 1899;
    int month = 12;
    int day = 30;
    int seconds = 0;  // after midnight
    int milliseconds = 0;

    friend auto operator<=>(const QEMoment&, const QEMoment&) = default;
};

// Only the member of its kind counts. A rowset fills the same values row after row, so that their memory
// serves again.
struct QEValue {
    enum class Kind : BYTE { null, integer, real, boolean, date, time, dateTime, text, bytes };

    Kind kind = Kind::null;
    std::int64_t integer = 0;  // booleans too: 0 or 1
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
    // That of a number or a boolean.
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
