// Converts a locale's date pictures, such as "dddd, MMMM d, yyyy", to date formats.
#include <algorithm>
#include <vector>

#include "fields/formats/date_format.h"
#include "platform/locale/calendars.h"
#include "platform/locale/locale_items.h"

namespace varnock {

namespace {

struct Token {
    enum class Kind : BYTE { literal, day, month, year, dayOfWeek, era };

    Kind kind;
    LONG value = 0;  // how the element is written, such as YearType::longYear
    CString text;    // of a literal

    bool isLiteral() const { return kind == Kind::literal; }
    bool isDateElement() const { return kind == Kind::day || kind == Kind::month || kind == Kind::year; }
};

template <class Type>
Token element(Token::Kind kind, Type value) {
    return {kind, static_cast<LONG>(value), {}};
}

std::size_t runLength(TextView picture, std::size_t start) {
    const std::size_t end = picture.find_first_not_of(picture[start], start);
    return (end == TextView::npos ? picture.size() : end) - start;
}

// Reads the text before the next element. Letters in quotes don't begin an element.
CString readLiteral(TextView picture, std::size_t& position) {
    std::u16string text;
    while (position < picture.size() && TextView(u"Mdgy").find(picture[position]) == TextView::npos) {
        const char16_t character = picture[position++];
        if (character != u'\'' && character != u'"') {
            text += character;
            continue;
        }
        const std::size_t end = std::min(picture.find(character, position), picture.size());
        text += picture.substr(position, end - position);
        position = std::min(end + 1, picture.size());
    }
    return CString(text);
}

std::vector<Token> splitPicture(TextView picture, DateCalendarType calendar) {
    using Kind = Token::Kind;
    const bool countsEras = calendar == DateCalendarType::japanese || calendar == DateCalendarType::taiwanese;
    std::vector<Token> tokens;
    std::size_t position = 0;
    while (position < picture.size()) {
        const std::size_t length = runLength(picture, position);
        switch (picture[position]) {
            case u'M':
                tokens.push_back(element(Kind::month, std::min<std::size_t>(length, 4) - 1));
                break;
            case u'd':
                tokens.push_back(length <= 2
                                     ? element(Kind::day, length - 1)
                                     : element(Kind::dayOfWeek, length == 3 ? LeadingDayType::shortDay
                                                                            : LeadingDayType::longDay));
                break;
            case u'y':
                tokens.push_back(element(Kind::year, length > 2 || (length == 2 && countsEras)
                                                         ? YearType::longYear
                                                         : YearType::shortYear));
                break;
            case u'g':
                tokens.push_back(
                    element(Kind::era, length <= 2 ? DateEraType::shortEra : DateEraType::longEra));
                // Skips the blank between the era and its year.
                if (picture.substr(position + length).starts_with(u" y")) ++position;
                break;
            default: {
                CString text = readLiteral(picture, position);
                if (!text.empty()) tokens.push_back({Kind::literal, 0, std::move(text)});
                continue;
            }
        }
        position += length;
    }
    return tokens;
}

// Gets the user's calendar, or the Gregorian one if the locale doesn't offer the user's. Returns false if the
// locale has no calendar setting.
bool getUserCalendar(DateCalendarType& calendar) {
    const CString& text = localeItem(userDefaultLocale, locale_item::calendar);
    if (text.empty()) return false;
    const DWORD number = calendarNumber(text);
    const std::span<const DWORD> offered = localeCalendars(userDefaultLocale);
    const bool known = std::find(offered.begin(), offered.end(), number) != offered.end();
    calendar = known ? static_cast<DateCalendarType>(number) : DateCalendarType::gregorian;
    return true;
}

// Removes brackets directly around the day of the week from the adjacent texts and returns them as the
// enclosure.
LeadingDayEnclosure takeEnclosure(Token& before, Token& after) {
    if (!before.isLiteral() || !after.isLiteral()) return LeadingDayEnclosure::none;
    const TextView left = before.text;
    const TextView right = after.text;
    LeadingDayEnclosure enclosure = LeadingDayEnclosure::none;
    if (left.ends_with(u'(') && right.starts_with(u')')) enclosure = LeadingDayEnclosure::parentheses;
    if (left.ends_with(u'[') && right.starts_with(u']')) enclosure = LeadingDayEnclosure::brackets;
    if (enclosure != LeadingDayEnclosure::none) {
        before.text = CString(left.substr(0, left.size() - 1));
        after.text = CString(right.substr(1));
    }
    return enclosure;
}

void takeDayOfWeek(std::vector<Token>& tokens, RDDateFieldFormatInstance& format) {
    const auto day = std::find_if(tokens.begin(), tokens.end(),
                                  [](const Token& token) { return token.kind == Token::Kind::dayOfWeek; });
    if (day == tokens.end()) return;
    format.leadingDayType = static_cast<LeadingDayType>(day->value);
    if (day != tokens.begin() && day + 1 != tokens.end()) {
        format.leadingDayEnclosure = takeEnclosure(day[-1], day[1]);
    }
    // Uses the text between the day of the week and the date as their separator. Drops the text on the other
    // side of the day.
    if (std::any_of(tokens.begin(), day, [](const Token& token) { return token.isDateElement(); })) {
        format.leadingDayPosition = LeadingDayPosition::trailing;
        tokens.erase(day, tokens.end());
        if (!tokens.back().isLiteral()) return;
        format.leadingDaySeparator = tokens.back().text;
        tokens.pop_back();
    } else {
        tokens.erase(tokens.begin(), day + 1);
        if (tokens.empty() || !tokens.front().isLiteral()) return;
        format.leadingDaySeparator = tokens.front().text;
        tokens.erase(tokens.begin());
    }
}

void takeElement(const Token& token, RDDateFieldFormatInstance& format) {
    switch (token.kind) {
        case Token::Kind::day:
            format.dayType = static_cast<DayType>(token.value);
            break;
        case Token::Kind::month:
            format.monthType = static_cast<MonthType>(token.value);
            break;
        default:
            format.yearType = static_cast<YearType>(token.value);
    }
}

DateOrder orderBeginningWith(Token::Kind first) {
    return first == Token::Kind::day     ? DateOrder::dayMonthYear
           : first == Token::Kind::month ? DateOrder::monthDayYear
                                         : DateOrder::yearMonthDay;
}

}  // namespace

bool RDDateFieldFormatInstance::applyWindowsDatePicture(TextView picture) {
    if (!getUserCalendar(calendarType)) return false;
    std::vector<Token> tokens = splitPicture(picture, calendarType);

    dateOrder = DateOrder::yearMonthDay;
    yearType = YearType::noYear;
    monthType = MonthType::noMonth;
    dayType = DayType::noDay;
    leadingDayType = LeadingDayType::noDay;
    leadingDayPosition = LeadingDayPosition::leading;
    leadingDayEnclosure = LeadingDayEnclosure::none;
    eraType = DateEraType::noEra;
    for (CString* text :
         {&prefixSeparator, &firstSeparator, &secondSeparator, &suffixSeparator, &leadingDaySeparator}) {
        *text = CString();
    }

    takeDayOfWeek(tokens, *this);
    const auto era = std::find_if(tokens.begin(), tokens.end(),
                                  [](const Token& token) { return token.kind == Token::Kind::era; });
    if (era != tokens.end()) {
        eraType = static_cast<DateEraType>(era->value);
        tokens.erase(era);
    }

    // Reads up to three elements, with the texts before, between and after them.
    CString* const texts[] = {&prefixSeparator, &firstSeparator, &secondSeparator, &suffixSeparator};
    auto next = tokens.begin();
    for (std::size_t i = 0; i < std::size(texts); ++i) {
        if (next != tokens.end() && next->isLiteral()) *texts[i] = (next++)->text;
        if (i + 1 == std::size(texts) || next == tokens.end() || !next->isDateElement()) continue;
        if (i == 0) dateOrder = orderBeginningWith(next->kind);
        takeElement(*next++, *this);
    }
    return true;
}

}  // namespace varnock
