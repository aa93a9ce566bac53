#include "platform/locale/item_table.h"

#include <unicode/calendar.h>
#include <unicode/dcfmtsym.h>
#include <unicode/decimfmt.h>
#include <unicode/dtfmtsym.h>
#include <unicode/smpdtfmt.h>
#include <unicode/ulocdata.h>

#include <algorithm>
#include <memory>
#include <string>

#include "platform/locale/calendars.h"
#include "platform/locale/picture_pattern.h"
#include "platform/text/characters.h"
#include "platform/text/needed_memory.h"

namespace varnock {

namespace {

using Symbols = icu::DecimalFormatSymbols;

CString numeral(int value) {
    const std::string digits = std::to_string(value);
    return CString(std::u16string(digits.begin(), digits.end()));
}

// Returns the three letters for the language, such as "ENU", in the file names of translated modules.
// Languages that aren't in the list have their ISO 639 code.
CString abbreviationOf(const icu::Locale& locale) {
    struct Known {
        std::string_view language, country;
        const char16_t* abbreviation;
    };
    constexpr Known known[] = {
        {"en", "US", u"ENU"}, {"en", "GB", u"ENG"}, {"zh", "CN", u"CHS"}, {"zh", "SG", u"CHS"},
        {"zh", "", u"CHT"},   {"pt", "BR", u"PTB"}, {"pt", "", u"PTG"},   {"es", "", u"ESN"},
        {"sv", "", u"SVE"},   {"pl", "", u"PLK"},   {"cs", "", u"CSY"},   {"sk", "", u"SKY"},
        {"tr", "", u"TRK"},   {"ro", "", u"ROM"},   {"nb", "", u"NOR"},
    };
    for (const Known& k : known) {
        if (k.language == locale.getLanguage() && (k.country.empty() || k.country == locale.getCountry())) {
            return k.abbreviation;
        }
    }
    const std::string_view letters = locale.getISO3Language();
    CString result(std::u16string(letters.begin(), letters.end()));
    result.makeUpper();
    return result;
}

CString groupingOf(const icu::DecimalFormat& format) {
    if (!format.isGroupingUsed()) return u"0";
    const int next = format.getSecondaryGroupingSize();
    CString result = numeral(format.getGroupingSize());
    if (next > 0 && next != format.getGroupingSize()) result += u";" + numeral(next);
    return result + u";0";
}

// Returns a number pattern with "n" for the digits and "$" for the currency. If there is none for negative
// numbers, adds "-" to the one for positive numbers.
CString shapeOf(const icu::DecimalFormat& format, bool negative) {
    icu::UnicodeString pattern;
    format.toPattern(pattern);
    const CString text = plainText(pattern);
    const LONG second = text.find(u';');
    CString shape =
        negative && second >= 0 ? text.mid(second + 1) : text.left(second >= 0 ? second : text.length());
    const LONG first = shape.findOneOf(u"#0");
    LONG last = shape.length();
    while (last > first && TextView(u"#0").find(shape[last - 1]) == TextView::npos) --last;
    shape.erase(first, last - first);
    shape.insert(first, u"n");
    shape.replace(u"\u00A4", u"$");
    shape.replace(u"\u00A0", u" ");
    if (negative && second < 0) shape.insert(0, u"-");
    return shape;
}

// Returns the index of `shape` in `shapes`, or else `otherwise`, as text: locale items contain the index of a
// pattern instead of the pattern itself.
template <std::size_t count>
CString numberOf(const CString& shape, const TextView (&shapes)[count], int otherwise) {
    const auto* found = std::ranges::find(shapes, shape.view());
    return numeral(found == std::end(shapes) ? otherwise : static_cast<int>(found - shapes));
}

std::unique_ptr<icu::DecimalFormat> openFormat(const icu::Locale& locale, UNumberFormatStyle style) {
    UErrorCode status = U_ZERO_ERROR;
    std::unique_ptr<icu::NumberFormat> format(icu::NumberFormat::createInstance(locale, style, status));
    requireMemory(status);
    if (!dynamic_cast<icu::DecimalFormat*>(format.get())) return nullptr;
    return std::unique_ptr<icu::DecimalFormat>(static_cast<icu::DecimalFormat*>(format.release()));
}

}  // namespace

ItemTable::ItemTable(const LocaleParts& parts) {
    set(locale_item::languageAbbreviation, abbreviationOf(parts.language));
    readNumbers(parts.numbers);
    readMoney(parts.money);
    readNames(parts.dates);
    readPictures(parts.dates);
    readCalendar(parts.dates);
}

ItemTable::ItemTable(const ItemTable& items, const std::vector<std::pair<DWORD, CString>>& changes)
    : ItemTable(items) {
    for (const auto& [item, text] : changes) set(item, text);
}

std::size_t ItemTable::place(DWORD item) noexcept {
    if (item < lowItems) return item;
    if (item >= 0x1000 && item < 0x1000 + highItems) return lowItems + item - 0x1000;
    return lowItems + highItems;
}

const CString& ItemTable::text(DWORD item) const noexcept {
    return texts_[place(item)];
}

void ItemTable::set(DWORD item, TextView text) {
    if (place(item) + 1 < texts_.size()) texts_[place(item)] = text;
}

void ItemTable::readNumbers(const icu::Locale& locale) {
    UErrorCode status = U_ZERO_ERROR;
    const Symbols symbols(locale, status);
    requireMemory(status);
    const CString decimal = plainText(symbols.getConstSymbol(Symbols::kDecimalSeparatorSymbol));
    set(locale_item::decimalSymbol, decimal);
    set(locale_item::thousandSymbol, plainText(symbols.getConstSymbol(Symbols::kGroupingSeparatorSymbol)));
    set(locale_item::listSeparator, decimal == u"," ? u";" : u",");
    set(locale_item::decimals, u"2");
    set(locale_item::leadingZero, u"1");
    const bool isUS = ulocdata_getMeasurementSystem(locale.getName(), &status) == UMS_US;
    set(locale_item::measurement, isUS ? u"1" : u"0");
    if (const auto format = openFormat(locale, UNUM_DECIMAL)) {
        constexpr TextView shapes[] = {u"(n)", u"-n", u"- n", u"n-", u"n -"};
        set(locale_item::grouping, groupingOf(*format));
        set(locale_item::negativeNumberPattern, numberOf(shapeOf(*format, true), shapes, 1));
    }
}

void ItemTable::readMoney(const icu::Locale& locale) {
    UErrorCode status = U_ZERO_ERROR;
    const Symbols symbols(locale, status);
    requireMemory(status);
    set(locale_item::currencySymbol, plainText(symbols.getConstSymbol(Symbols::kCurrencySymbol)));
    set(locale_item::moneyDecimalSymbol,
        plainText(symbols.getConstSymbol(Symbols::kMonetarySeparatorSymbol)));
    set(locale_item::moneyThousandSymbol,
        plainText(symbols.getConstSymbol(Symbols::kMonetaryGroupingSeparatorSymbol)));
    // Uses the accounting format in the United States, the only country where brackets for negative amounts
    // are usual outside of accounts.
    const bool brackets = std::string_view(locale.getCountry()) == "US";
    if (const auto format = openFormat(locale, brackets ? UNUM_CURRENCY_ACCOUNTING : UNUM_CURRENCY)) {
        constexpr TextView positive[] = {u"$n", u"n$", u"$ n", u"n $"};
        constexpr TextView negative[] = {u"($n)", u"-$n",  u"$-n",   u"$n-",  u"(n$)", u"-n$",
                                         u"n-$",  u"n$-",  u"-n $",  u"-$ n", u"n $-", u"$ n-",
                                         u"$ -n", u"n- $", u"($ n)", u"(n $)"};
        set(locale_item::moneyGrouping, groupingOf(*format));
        set(locale_item::moneyDecimals, numeral(format->getMinimumFractionDigits()));
        set(locale_item::positiveMoneyPattern, numberOf(shapeOf(*format, false), positive, 0));
        set(locale_item::negativeMoneyPattern, numberOf(shapeOf(*format, true), negative, 1));
    }
}

void ItemTable::readNames(const icu::Locale& locale) {
    UErrorCode status = U_ZERO_ERROR;
    const icu::DateFormatSymbols symbols(locale, status);
    requireMemory(status);
    if (U_FAILURE(status)) return;
    int32_t count = 0;
    const auto read = [this, &count](DWORD first, const icu::UnicodeString* names) {
        for (int32_t i = 0; i < count; ++i) set(first + static_cast<DWORD>(i), plainText(names[i]));
    };
    using icu::DateFormatSymbols;
    constexpr auto alone = DateFormatSymbols::STANDALONE;
    read(locale_item::morning, symbols.getAmPmStrings(count));
    for (const auto& [first, context, width] :
         {std::tuple(locale_item::monthNames, alone, DateFormatSymbols::WIDE),
          {locale_item::shortMonthNames, alone, DateFormatSymbols::ABBREVIATED},
          {locale_item::monthNamesInDates, DateFormatSymbols::FORMAT, DateFormatSymbols::WIDE},
          {locale_item::shortMonthNamesInDates, DateFormatSymbols::FORMAT, DateFormatSymbols::ABBREVIATED}}) {
        const icu::UnicodeString* months = symbols.getMonths(count, context, width);
        read(first, months);
    }
    // ICU's list begins with an unused name, followed by Sunday; the items begin with Monday.
    for (const auto& [first, width] :
         {std::pair(locale_item::dayNames, DateFormatSymbols::WIDE),
          std::pair(locale_item::shortDayNames, DateFormatSymbols::ABBREVIATED)}) {
        const icu::UnicodeString* days = symbols.getWeekdays(count, alone, width);
        for (DWORD day = 0; day < 7; ++day) set(first + day, plainText(days[day == 6 ? 1 : day + 2]));
    }
}

void ItemTable::readPictures(const icu::Locale& locale) {
    const auto picture = [](std::unique_ptr<icu::DateFormat> format) -> CString {
        const auto* simple = dynamic_cast<const icu::SimpleDateFormat*>(format.get());
        if (!simple) return {};
        icu::UnicodeString pattern;
        return pictureFromPattern(simple->toPattern(pattern));
    };
    using icu::DateFormat;
    const auto date = [&](DateFormat::EStyle style) {
        return picture(std::unique_ptr<DateFormat>(DateFormat::createDateInstance(style, locale)));
    };
    set(locale_item::shortDatePicture, date(DateFormat::kShort));
    set(locale_item::longDatePicture, date(DateFormat::kFull));
    set(locale_item::timePicture,
        picture(std::unique_ptr<DateFormat>(DateFormat::createTimeInstance(DateFormat::kMedium, locale))));
}

void ItemTable::readCalendar(const icu::Locale& locale) {
    set(locale_item::calendar,
        numeral(static_cast<int>(calendarsOfLanguage(locale.getLanguage(), locale.getCountry())[0])));
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<icu::Calendar> calendar(icu::Calendar::createInstance(locale, status));
    requireMemory(status);
    if (U_FAILURE(status)) return;
    const int sunday = UCAL_SUNDAY;
    set(locale_item::firstDayOfWeek, numeral((calendar->getFirstDayOfWeek(status) - sunday + 6) % 7));
    const int days = calendar->getMinimalDaysInFirstWeek();
    set(locale_item::firstWeekOfYear, days >= 7 ? u"1" : days >= 4 ? u"2" : u"0");
}

}  // namespace varnock
