#include "fields/values/plain_dates.h"

#include <algorithm>
#include <ranges>

#include "fields/formats/date_format.h"
#include "foundation/dates/day_numbers.h"

namespace varnock {

namespace {

constexpr std::size_t maxDigits = 8;
constexpr LONG maxYear = 9999;

}  // namespace

std::optional<PlainDates> PlainDates::make(const RDDateFieldFormatInstance& format, CZDrawContext& context,
                                           LONG boxWidth) {
    const bool isGregorian =
        format.calendarType < DateCalendarType::japanese || format.calendarType > DateCalendarType::hebrew;
    if (!isGregorian || format.yearType >= YearType::noYear || format.monthType >= MonthType::shortMonth ||
        format.dayType >= DayType::noDay || format.leadingDayType != LeadingDayType::noDay) {
        return std::nullopt;
    }
    PlainDates dates;
    dates.hasShortYear_ = format.yearType == YearType::shortYear;
    const Element parts[] = {{year, dates.hasShortYear_ ? 2 : 1, {}},
                             {month, format.monthType == MonthType::leadingZeroNumeric ? 2 : 1, {}},
                             {day, format.dayType == DayType::leadingZeroNumeric ? 2 : 1, {}}};
    constexpr Part orders[][count] = {{year, month, day}, {day, month, year}, {month, day, year}};
    const auto order = static_cast<std::size_t>(format.dateOrder);
    if (order >= std::size(orders)) return std::nullopt;
    const TextView separators[] = {format.prefixSeparator, format.firstSeparator, format.secondSeparator};
    dates.behind_ = format.suffixSeparator.view();
    std::u16string characters = u"0123456789" + dates.behind_;
    for (std::size_t index = 0; index < count; ++index) {
        dates.elements_[index] = parts[orders[order][index]];
        dates.elements_[index].before = separators[index];
        characters += separators[index];
    }
    if (characters.size() - 10 + maxDigits > PlainText::maxCharacters) return std::nullopt;
    dates.maxCharacters_ = countFitting(context, characters, boxWidth);
    return dates;
}

bool PlainDates::write(LONG dayNumber, PlainText& text) const noexcept {
    const DateParts date = splitDayNumber(dayNumber);
    LONG values[count] = {date.year, date.month, date.day};
    if (values[year] < 1 || values[year] > maxYear) return false;
    if (hasShortYear_) values[year] %= 100;
    text.prepend(behind_);
    for (const Element& element : elements_ | std::views::reverse) {
        LONG rest = values[element.part];
        for (int written = 0; written < element.leastDigits || rest > 0; ++written, rest /= 10)
            text.prepend(static_cast<char16_t>(u'0' + rest % 10));
        text.prepend(element.before);
    }
    return text.view().size() <= maxCharacters_;
}

}  // namespace varnock
