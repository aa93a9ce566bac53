#include "platform/locale/date_texts.h"

#include <algorithm>

#include "platform/locale/calendars.h"
#include "platform/locale/date_pictures.h"
#include "platform/locale/item_table.h"
#include "platform/text/characters.h"

namespace varnock {

DateTexts::DateTexts(const ItemTable& items)
    : items_(items), calendar_(calendarNumber(items.text(locale_item::calendar))) {
    // Adds the words between the numbers, such as "de", before the names of months and days. `addWord`
    // ignores words that are already in the list, and in Japanese dates, "day" is written like the short name
    // of Sunday.
    addFillers(items.text(locale_item::shortDatePicture));
    addFillers(items.text(locale_item::longDatePicture));
    const auto addNames = [&](DWORD first, int count, WordKind kind) {
        for (int i = 0; i < count; ++i) addWord(items.text(first + static_cast<DWORD>(i)), kind, i + 1);
    };
    learnMonthSign();
    addNames(locale_item::monthNames, 12, WordKind::month);
    addNames(locale_item::shortMonthNames, 12, WordKind::month);
    addNames(locale_item::dayNames, 7, WordKind::day);
    addNames(locale_item::shortDayNames, 7, WordKind::day);
    addNames(locale_item::morning, 1, WordKind::morning);
    addNames(locale_item::afternoon, 1, WordKind::afternoon);
    addNames(locale_item::monthNamesInDates, 12, WordKind::month);
    addNames(locale_item::shortMonthNamesInDates, 12, WordKind::month);

    const TextView date = items.text(locale_item::shortDatePicture);
    const std::size_t year = date.find(u'y'), month = date.find(u'M'), day = date.find(u'd');
    if (year < month) {
        order_ = Order::yearMonthDay;
    } else if (day < month) {
        order_ = Order::dayMonthYear;
    }
    const TextView time = items.text(locale_item::timePicture);
    const std::size_t minute = time.find(u'm');
    if (minute != TextView::npos && minute > 0) timeSeparator_ = time[minute - 1];
    // Replaces points by colons, because a time with points would be read back as a date.
    timePicture_ = time;
    timePicture_.replace(u".", u":");
}

void DateTexts::addWord(TextView text, WordKind kind, int number) {
    text = trimmed(text);
    // Skips months that begin with a digit, as in Japanese: the parser reads them as a number and
    // `monthSign_`.
    if (text.empty() || isAsciiDigit(text[0])) return;
    CString small(text);
    small.makeLower();
    if (std::ranges::find(words_, small, &Word::text) != words_.end()) return;
    if (kind != WordKind::filler && text.ends_with(u'.')) {
        addWord(text.substr(0, text.size() - 1), kind, number);
    }
    words_.push_back({std::move(small), kind, number});
}

void DateTexts::learnMonthSign() {
    TextView name = items_.text(locale_item::shortMonthNames);
    if (name.empty() || !isAsciiDigit(name[0])) return;
    while (!name.empty() && isAsciiDigit(name[0])) name.remove_prefix(1);
    monthSign_ = name;
}

// Adds the words that a picture writes between the numbers, such as "de". The parser skips them.
void DateTexts::addFillers(TextView picture) {
    for (std::size_t at = 0; at < picture.size();) {
        const bool isQuoted = picture[at] == u'\'';
        std::size_t end = at + 1;
        if (isQuoted) {
            end = std::min(picture.find(u'\'', at + 1), picture.size());
            addWord(picture.substr(at + 1, end - at - 1), WordKind::filler);
            ++end;
        } else if (isAlphaChar(picture[at]) && !isAsciiLetter(picture[at])) {
            while (end < picture.size() && isAlphaChar(picture[end]) && !isAsciiLetter(picture[end])) ++end;
            addWord(picture.substr(at, end - at), WordKind::filler);
        }
        at = end;
    }
}

std::optional<CString> DateTexts::text(DATE date) const {
    const auto moment = fieldsFromDate(date);
    if (!moment) return std::nullopt;
    const bool isDayZero =
        moment->year == dayZero.year && moment->month == dayZero.month && moment->day == dayZero.day;
    const bool isMidnight = moment->hour == 0 && moment->minute == 0 && moment->second == 0;
    CString result;
    if (!isDayZero) writeDatePicture(result, items_, *moment, items_.text(locale_item::shortDatePicture));
    if (isMidnight && !isDayZero) return result;
    CString time;
    writeDatePicture(time, items_, *moment, timePicture_);
    return isDayZero ? time : result + u' ' + time;
}

std::optional<DATE> DateTexts::parse(TextView text) const {
    const auto fields = parseFields(text);
    return fields ? dateFromFields(*fields) : std::nullopt;
}

}  // namespace varnock
