// Formatting and parsing of dates and times as short texts of one locale.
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

    // Returns the short date, the time of day or both. Omits the time at midnight, and the date on day zero
    // (30 December 1899). Returns none for years outside 100 to 9999.
    std::optional<CString> text(DATE date) const;
    std::optional<DATE> parse(TextView text) const;
    std::optional<DateFields> parseFields(TextView text, WantedMoment wanted = WantedMoment::any) const;

private:
    friend class DateParser;
    enum class WordKind : BYTE { month, day, morning, afternoon, filler };
    struct Word {
        CString text;  // in lower case
        WordKind kind;
        int number;
    };
    enum class Order : BYTE { yearMonthDay, monthDayYear, dayMonthYear };

    void addWord(TextView text, WordKind kind, int number = 0);
    void addFillers(TextView picture);
    void learnMonthSign();

    const ItemTable& items_;
    std::vector<Word> words_;
    // The text after the number in month names such as the Japanese ones. Empty in most locales.
    CString monthSign_;
    Order order_ = Order::monthDayYear;
    DWORD calendar_;
    // The separator of hours and minutes. The parser always accepts ":" as well.
    char16_t timeSeparator_ = u':';
    CString timePicture_;
};

}  // namespace varnock
