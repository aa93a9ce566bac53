// Reads the default formats from the user's regional settings.
#include <algorithm>

#include "fields/formats/default_formats.h"
#include "platform/locale/locale_items.h"

namespace varnock {

namespace {

// The Windows notation for groups of three that repeat. The settings are compared with it exactly,
// so any other grouping, such as "3;2;0", turns the separators off.
constexpr TextView groupsOfThree = u"3;0";

// Returns the text of a setting or, if the user has emptied it, `otherwise`.
CString textOr(const CString& text, const char16_t* otherwise) {
    return text.empty() ? CString(otherwise) : text;
}

// Returns the number at the beginning of the text, or `otherwise` if there is none.
LONG numberOr(const CString& text, LONG otherwise) {
    // Keeps the number from overflowing: at most 1,000,000 gets another digit, which gives no more
    // than 10,000,009.
    constexpr LONG limit = 1'000'000;
    LONG number = -1;
    for (const char16_t character : text.view()) {
        if (character < u'0' || character > u'9' || number > limit) break;
        // The initial -1 means that no digit was found, so the first digit has to start from 0:
        // "12" gives 1, then 12. "2x" gives 2, while "-5" gives `otherwise`.
        number = std::max<LONG>(number, 0) * 10 + (character - u'0');
    }
    return number < 0 ? otherwise : number;
}

template <std::size_t count>
bool isOneOf(LONG number, const LONG (&numbers)[count]) {
    return std::ranges::find(numbers, number) != std::end(numbers);
}

// Applies one of the 16 patterns for negative amounts, numbered from 0:
// ($n), -$n, $-n, $n-, (n$), -n$, n-$, n$-, -n $, -$ n, n $-, $ n-, $ -n, n- $, ($ n), (n $)
void applyMoneyPattern(LONG pattern, RDNumericFieldFormat& format) {
    // Each list holds the pattern numbers with one property. Pattern 9, "-$ n", is in `leading`
    // and `minusInFront` but not in `insideNegative`: the symbol is in front, outside the minus.
    // Patterns in neither minus list, which are 0, 4, 14 and 15, become bracketed, as does any
    // number out of range.
    constexpr LONG leading[] = {0, 1, 2, 3, 9, 11, 12, 14};
    constexpr LONG insideNegative[] = {2, 6, 12, 13};
    constexpr LONG minusInFront[] = {1, 2, 5, 8, 9, 12};
    constexpr LONG minusBehind[] = {3, 6, 7, 10, 11, 13};
    constexpr LONG firstSpacedPattern = 8;
    format.setCurrencyPosition(isOneOf(pattern, leading), isOneOf(pattern, insideNegative));
    format.negativeType = isOneOf(pattern, minusInFront)  ? NegativeType::leadingMinus
                          : isOneOf(pattern, minusBehind) ? NegativeType::trailingMinus
                                                          : NegativeType::bracketed;
    // Patterns from 8 on have a blank between symbol and number, which the fixed symbol stands
    // for; the others get a floating symbol.
    format.currencySymbolType =
        pattern < firstSpacedPattern ? CurrencySymbolType::floatingSymbol : CurrencySymbolType::fixedSymbol;
}

// Whether the picture has an "H" that isn't part of a quoted word.
bool countsHoursTo24(TextView timePicture) {
    bool isQuoted = false;
    for (const char16_t character : timePicture) {
        // Two quotes in a row switch the state twice and so don't change it. "HH:mm" gives true,
        // "h 'H'" false.
        if (character == u'\'') isQuoted = !isQuoted;
        if (character == u'H' && !isQuoted) return true;
    }
    return false;
}

}  // namespace

void RDDefaultFieldFormats::readLocale() {
    const auto item = [this](DWORD number) -> const CString& { return localeItem(locale_, number); };
    const auto setDecimals = [](RDNumericFieldFormat& format, LONG decimals) {
        // Sets the finest rounding unit, 10 to the power of -10, so that rounding doesn't cut off
        // decimals that are shown. The number of decimals is limited before the cast, as a setting
        // may exceed a WORD.
        format.setRoundingType(RoundingType::toTenBillionth);
        format.setDecimalPlaces(static_cast<WORD>(std::min<LONG>(decimals, format.maxDecimalPlaces)));
    };

    RDNumericFieldFormat& number = system_.number();
    setDecimals(number, numberOr(item(locale_item::decimals), 2));
    number.useLeadingZero = numberOr(item(locale_item::leadingZero), 1) == 1;
    const CString& negative = item(locale_item::negativeNumberPattern);
    // Patterns 1 and 2 differ only in a blank after the minus, and 3 and 4 in one before it, so
    // each pair gives the same type. An empty setting ends up bracketed, like pattern 0.
    number.negativeType = negative == u"1" || negative == u"2"   ? NegativeType::leadingMinus
                          : negative == u"3" || negative == u"4" ? NegativeType::trailingMinus
                                                                 : NegativeType::bracketed;
    number.decimalSymbol = textOr(item(locale_item::decimalSymbol), u".");
    // Has no fallback, unlike the decimal symbol: an empty setting stays empty.
    number.thousandSymbol = item(locale_item::thousandSymbol);
    number.thousandsSeparators = item(locale_item::grouping) == groupsOfThree;
    number.currencySymbol.clear();
    number.currencySymbolType = CurrencySymbolType::noSymbol;

    RDNumericFieldFormat& currency = system_.currency();
    setDecimals(currency, numberOr(item(locale_item::moneyDecimals), 2));
    currency.useLeadingZero = number.useLeadingZero;
    // Has to run before the position of `number` is set below, which copies the place of the minus
    // from `currency`.
    applyMoneyPattern(numberOr(item(locale_item::negativeMoneyPattern), 0), currency);
    // Plain numbers have no currency symbol, but a host may add one. Puts it before the number in all
    // locales.
    number.setCurrencyPosition(true, currency.isCurrencyInsideNegative());
    // The positive patterns are $n, n$, $ n and n $, numbered from 0, so 2 and 3 have a blank. The
    // blank becomes part of the symbol's text: "$" turns into "$ " in front of the number and " $"
    // behind it.
    constexpr LONG firstSpacedPositivePattern = 2;
    const bool hasBlank = numberOr(item(locale_item::positiveMoneyPattern), 0) >= firstSpacedPositivePattern;
    leadingSymbol_ = trailingSymbol_ = item(locale_item::currencySymbol);
    if (hasBlank) {
        leadingSymbol_ += u" ";
        trailingSymbol_ = u" " + trailingSymbol_;
    }
    currency.currencySymbol = currencySymbolFor(currency);
    currency.thousandSymbol = item(locale_item::moneyThousandSymbol);
    currency.thousandsSeparators = item(locale_item::moneyGrouping) == groupsOfThree;
    currency.decimalSymbol = textOr(item(locale_item::moneyDecimalSymbol), u".");

    // The fallback serves both an empty picture and one that the format can't apply.
    const auto applyDate = [](RDDateFieldFormat& date, const CString& picture, TextView otherwise) {
        if (picture.empty() || !date.applyWindowsDatePicture(picture))
            date.applyWindowsDatePicture(otherwise);
    };
    applyDate(system_.date(), item(locale_item::shortDatePicture), u"yy-MM-dd");
    system_.date().windowsDefaultType = DateWindowsDefaultType::shortDate;
    applyDate(systemLongDate_.date(), item(locale_item::longDatePicture), u"dddd, MMMM d, yyyy");
    systemLongDate_.date().windowsDefaultType = DateWindowsDefaultType::longDate;

    const CString& timePicture = item(locale_item::timePicture);
    RDTimeFieldFormat& time = system_.time();
    if (timePicture.empty() || !time.applyWindowsTimePicture(timePicture)) {
        // Even a picture that couldn't be applied still tells whether hours run to 24. An empty
        // one has no "H" and gives the 12-hour fallback.
        time.applyWindowsTimePicture(countsHoursTo24(timePicture) ? u"HH:mm:ss" : u"hh:mm:ss");
    }
    time.amString = item(locale_item::morning);
    time.pmString = item(locale_item::afternoon);

    thousandSymbol_ = item(locale_item::thousandSymbol);
    // Taken from `number`, where an empty setting has already been replaced by a point.
    decimalSymbol_ = number.decimalSymbol;
    listSeparator_ = textOr(item(locale_item::listSeparator), u";");
    constexpr LONG inches = 2;
    constexpr LONG metric = 3;
    // In Windows, 0 stands for metric and 1 for US units. A setting without a number also counts
    // as metric.
    measurementSystem_ = numberOr(item(locale_item::measurement), 0) == 0 ? metric : inches;

    // The long date is in a set of its own, so both sets need the mark.
    system_.common().useSystemDefaults = true;
    systemLongDate_.common().useSystemDefaults = true;
}

}  // namespace varnock
