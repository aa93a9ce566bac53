#include "platform/locale/date_pictures.h"

#include <algorithm>
#include <chrono>

#include "platform/locale/calendars.h"
#include "platform/locale/item_table.h"
#include "platform/locale/locale_record.h"

namespace varnock {

namespace {

constexpr TextView pictureLetters = u"yMdghHmst";

class PictureWriter {
public:
    PictureWriter(CString& text, const ItemTable& items, const DateFields& moment)
        : text_(text), items_(items), moment_(moment) {}

    // Switches to `calendar`. Returns false if the date doesn't exist in that calendar.
    bool enterCalendar(DWORD calendar) {
        const auto found = dayInCalendar(calendar, moment_);
        if (!found) return false;
        day_ = *found;
        inHebrew_ = calendar == calendar::hebrew;
        countsInEras_ = calendar == calendar::japanese || calendar == calendar::taiwanese;
        return true;
    }

    void enterGregorianCalendar() {
        const auto month = static_cast<DWORD>(moment_.month - 1);
        day_ = {moment_.year,
                moment_.month,
                moment_.day,
                {},
                items_.text(locale_item::monthNames + month),
                items_.text(locale_item::shortMonthNames + month)};
    }

    void write(char16_t letter, std::size_t count) {
        switch (letter) {
            case u'y':
                if (count > 2 || inHebrew_) return number(day_.year, 1, inHebrew_);
                // Writes the whole year if it counts from the start of an era, because it has no century to
                // omit.
                return number(countsInEras_ ? day_.year : day_.year % 100, count);
            case u'M':
                if (count > 2) return append(count == 3 ? day_.shortMonthName : day_.monthName);
                return number(day_.month, count, inHebrew_);
            case u'd':
                if (count > 2) return append(dayName(count == 3));
                return number(day_.day, count, inHebrew_);
            case u'g':
                return append(day_.era);
            case u'h':
                return number((moment_.hour + 11) % 12 + 1, count);
            case u'H':
                return number(moment_.hour, count);
            case u'm':
                return number(moment_.minute, count);
            case u's':
                return number(moment_.second, count);
            default:
                const bool isMorning = moment_.hour < 12;
                const TextView mark = items_.text(isMorning ? locale_item::morning : locale_item::afternoon);
                return append(count == 1 ? mark.substr(0, 1) : mark);
        }
    }

    void append(TextView text) {
        if (text.size() > room_.size() - used_) finish();
        if (text.size() > room_.size()) {
            text_.append(text);
        } else {
            used_ += text.copy(room_.data() + used_, text.size());
        }
    }

    // Appends the buffered characters to the text.
    void finish() { text_.append({room_.data(), std::exchange(used_, 0)}); }

    void writeAll(TextView picture) {
        for (std::size_t at = 0; at < picture.size();) {
            const char16_t unit = picture[at];
            if (unit == u'\'') {
                // Copies the quoted text, in which two quotes stand for one.
                for (++at; at < picture.size(); ++at) {
                    if (picture[at] == u'\'' && picture.substr(at + 1, 1) != u"'") break;
                    if (picture[at] == u'\'') ++at;
                    append(picture.substr(at, 1));
                }
                ++at;
            } else if (pictureLetters.find(unit) != TextView::npos) {
                const std::size_t end = std::min(picture.find_first_not_of(unit, at), picture.size());
                write(unit, end - at);
                at = end;
            } else {
                append({&unit, 1});
                ++at;
            }
        }
        finish();
    }

private:
    TextView dayName(bool isShort) const {
        using namespace std::chrono;
        const weekday day(
            sys_days(year_month_day(year(moment_.year), month(static_cast<unsigned>(moment_.month)),
                                    std::chrono::day(static_cast<unsigned>(moment_.day)))));
        const DWORD first = isShort ? locale_item::shortDayNames : locale_item::dayNames;
        return items_.text(first + day.iso_encoding() - 1);
    }

    void number(int value, std::size_t width, bool inHebrew = false) {
        if (inHebrew) return append(hebrewNumeral(value));
        char16_t digits[12];
        char16_t* first = std::end(digits);
        for (; value > 0 || first == std::end(digits); value /= 10)
            *--first = static_cast<char16_t>(u'0' + value % 10);
        while (std::end(digits) - first < std::min<std::ptrdiff_t>(static_cast<std::ptrdiff_t>(width), 2))
            *--first = u'0';
        append({first, std::end(digits)});
    }

    CString& text_;
    const ItemTable& items_;
    const DateFields& moment_;
    // Buffers the text, so that most texts need only one allocation.
    std::array<char16_t, 128> room_;
    std::size_t used_ = 0;
    CalendarDay day_;
    bool inHebrew_ = false;
    bool countsInEras_ = false;
};

}  // namespace

bool formatDatePicture(CString& text, LCID locale, const DateFields& moment, TextView picture,
                       PictureCalendar calendar) {
    const LocaleRecord* record = findLocaleRecord(locale);
    if (!record || !isRealMoment(moment)) {
        text.clear();
        return false;
    }
    const ItemTable& items = record->changedItems();
    if (calendar == PictureCalendar::ofLocale) {
        const auto calendars = localeCalendars(locale);
        const auto own = std::ranges::find_if(
            calendars, [](DWORD id) { return id >= calendar::japanese && id <= calendar::hebrew; });
        if (own != calendars.end()) {
            text.clear();
            PictureWriter writer(text, items, moment);
            if (!writer.enterCalendar(*own)) return false;
            writer.writeAll(picture);
            return true;
        }
    }
    writeDatePicture(text, items, moment, picture);
    return true;
}

void writeDatePicture(CString& text, const ItemTable& items, const DateFields& moment, TextView picture) {
    text.clear();
    PictureWriter writer(text, items, moment);
    writer.enterGregorianCalendar();
    writer.writeAll(picture);
}

}  // namespace varnock
