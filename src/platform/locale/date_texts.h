// Dates and times as short texts of one locale, in both directions.
#pragma once

#include <optional>
#include <vector>

#include "platform/base/date_fields.h"
#include "platform/locale/date_parser.h"

namespace varnock {

class ItemTable;

class DateTexts {
public:
    explicit DateTexts(const ItemTable& items);

    // The short date, the time of day or both: midnight shows no time, day zero no date. None for a date
    // outside the years that automation dates cover.
    std::optional<CString> text(DATE date) const;
    std::optional<DATE> parse(TextView text) const;
    std::optional<DateFields> parseFields(TextView text, WantedMoment wanted = WantedMoment::any) const;

private:
    friend class DateParser;
    enum class WordKind : BYTE { month, day, morning, afternoon, filler };
    struct Word {
        CString text;  // in small letters
        WordKind kind;
        int number;
    };
    enum class Order : BYTE { yearMonthDay, monthDayYear, dayMonthYear };

    void addWord(TextView text, WordKind kind, int number = 0);
    void addFillers(TextView picture);
    void learnMonthSign();

    const ItemTable& items_;
    std::vector<Word> words_;
    // What stands behind the number in names of months such as the Japanese.
    CString monthSign_;
    Order order_ = Order::monthDayYear;
    DWORD calendar_;
    // Between hours and minutes, beside the ":" that is understood everywhere.
    char16_t timeSeparator_ = u':';
    CString timePicture_;
};

}  // namespace varnock
