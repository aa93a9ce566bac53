/*
 * Decodes the stored format of an item into alignment, text wrapping and the formats for numbers,
 * dates, times and other values. The constructor accepts records of two sizes and converts the
 * shorter layout to the longer one, so the methods need only one set of offsets. `fill` writes the
 * decoded values into an `RDFieldFormat` and uses `fillNumbers` for both numbers and amounts of
 * money. The value type passed in matters, because the currency symbol and word wrapping depend on
 * it.
 */
#include "document/legacy_reader/legacy_item_format.h"

#include <algorithm>

#include "fields/formats/default_formats.h"
#include "fields/formats/field_format.h"
#include "platform/text/code_page.h"

namespace varnock::legacy {

namespace {

constexpr std::size_t earlierItemSize = 64;
constexpr std::size_t laterItemSize = 80;
// A flag in the type of the currency symbol: only amounts of money have the symbol.
constexpr WORD symbolOnlyForCurrency = 0x8000;

// Converts a record of the earlier layout, in which the currency symbol and the date separators are single
// characters.
Record lengthenItemFormat(const Record& earlier) {
    struct Part {
        std::size_t from, to, size;
    };
    // Moves the fields after byte 35 to make room for longer texts. The date separator at 46 goes
    // to 50 and the one at 47 to 56, and the zeros left behind them end each text. Bytes 76 to 79
    // also stay zero, so the text mode and the maximum number of lines are 0.
    static constexpr Part parts[] = {{0, 0, 36}, {36, 40, 10}, {46, 50, 1}, {47, 56, 1}, {48, 64, 12}};
    Record later{earlier.tag, std::vector<BYTE>(laterItemSize)};
    for (const Part& part : parts)
        std::ranges::copy(earlier.span(part.from, part.size), &later.bytes[part.to]);
    // Sets the high byte of the word at 23, so that `fillNumbers` drops the symbol for values that
    // aren't amounts of money.
    later.bytes[24] |= symbolOnlyForCurrency >> 8;
    return later;
}

// Converts a rounding type. Files number the types from tenths up to millions, then from hundredths down.
RoundingType roundingTypeOf(WORD stored) {
    // Maps 1 to 8 onto 10 to 17, and 9 to 16 onto 9 down to 2. The remaining numbers, including 0,
    // give `toTenBillionth`.
    if (stored >= 1 && stored <= 8) return RoundingType{stored + 9};
    return stored >= 9 && stored <= 16 ? RoundingType{18 - stored} : RoundingType::toTenBillionth;
}

// Returns a number in the file's order, for `roundingTypeOf` to convert. Three places give 10,
// which becomes type 8. Ten places give 17, which is past the list and so becomes
// `toTenBillionth`. No places, or more than ten, give 2, as for whole numbers.
WORD roundingOfDecimals(BYTE places) {
    if (places == 1) return 1;
    return places >= 2 && places <= 10 ? static_cast<WORD>(places + 7) : 2;
}

// A zero byte means no character and must give an empty text, not one that contains a null
// character.
CString characterText(BYTE character) {
    return character ? toWideString(std::string(1, static_cast<char>(character))) : CString();
}

}  // namespace

// Notes whether rounding may have to be derived while the original size is still known, because a
// lengthened record looks like a later one.
ItemFormat::ItemFormat(Record record, bool mayLackRounding)
    : derivesRounding_(mayLackRounding || record.size() == earlierItemSize) {
    require(record.size() == earlierItemSize || record.size() == laterItemSize);
    record_ = record.size() == earlierItemSize ? lengthenItemFormat(record) : std::move(record);
}

QVAlignment ItemFormat::alignment() const {
    // Ignores alignment at the decimal point: the library doesn't support it, and aligns numbers to the right
    // by default.
    constexpr WORD atDecimalPoint = 4;
    QVAlignment alignment = QVAlignment::standard;
    if (const WORD stored = record_.word(8); stored != atDecimalPoint)
        setKnown(alignment, QVAlignment::right, stored);
    return alignment;
}

ItemFormat::TextMode ItemFormat::textMode() const {
    const TextMode mode{record_.word(76)};
    return mode <= TextMode::wrapped ? mode : TextMode::standard;
}

// Uses the number of lines only if the mode beside it is a known one, and otherwise returns 0.
WORD ItemFormat::maximumLines() const {
    return TextMode{record_.word(76)} <= TextMode::wrapped ? record_.word(78) : 0;
}

// The standard mode differs by type: a memo wraps unless it is set to one line, but a string wraps
// only if that is requested.
bool ItemFormat::wrapsWords(ValueType type) const {
    if (isMemoType(type)) return textMode() != TextMode::oneLine;
    return type == ValueType::string && textMode() == TextMode::wrapped;
}

void ItemFormat::fillNumbers(RDNumericFieldFormat& format, ValueType type) const {
    format.suppressIfZero = record_.flag(12);
    setKnown(format.negativeType, NegativeType::bracketed, record_.word(14));
    format.thousandsSeparators = record_.flag(16);
    format.useLeadingZero = record_.flag(18);

    const BYTE places = record_.byte(20);
    const WORD rounding = record_.word(21);
    // A rounding of 0 is replaced only if the record may lack it. With two places it then becomes
    // 9, for hundredths.
    format.setRoundingType(
        roundingTypeOf(rounding == 0 && derivesRounding_ ? roundingOfDecimals(places) : rounding));
    format.setDecimalPlaces(places);

    WORD symbol = record_.word(23);
    // For example, 0x8002 gives symbol type 2 for an amount of money and 0 for other values.
    if (symbol & symbolOnlyForCurrency)
        symbol = type == ValueType::currency ? symbol & ~symbolOnlyForCurrency : 0;
    setKnown(format.currencySymbolType, CurrencySymbolType::floatingSymbol, symbol);
    format.useOneSymbolPerPage = record_.flag(27);
    format.setCurrencyPosition(record_.flag(29), record_.flag(31));
    format.thousandSymbol = characterText(record_.byte(33));
    format.decimalSymbol = characterText(record_.byte(34));
    format.currencySymbol = record_.text(35, 5);
}

void ItemFormat::fill(RDFieldFormat& format, ValueType type) const {
    format.common().suppressIfDuplicated = suppressesDuplicates();
    format.common().useSystemDefaults = record_.flag(10);
    setKnown(format.boolean().outputType, BooleanOutputType::oneOrZero, record_.word(40));
    fillNumbers(format.number(), type);
    fillNumbers(format.currency(), type);

    RDDateFieldFormat& date = format.date();
    date.windowsDefaultType = DateWindowsDefaultType::shortDate;
    setKnown(date.dateOrder, DateOrder::monthDayYear, record_.word(42));
    setKnown(date.dayType, DayType::noDay, record_.word(44));
    setKnown(date.monthType, MonthType::noMonth, record_.word(46));
    setKnown(date.yearType, YearType::noYear, record_.word(48));
    date.firstSeparator = record_.text(50, 6);
    date.secondSeparator = record_.text(56, 8);

    // Chooses only between a leading zero and a blank. Whether the hour is shown at all is a
    // separate flag, at 68.
    const auto withZero = [this](std::size_t offset) {
        return record_.flag(offset) ? TimeElementType::twoDigits : TimeElementType::blankForZero;
    };
    RDTimeFieldFormat& time = format.time();
    time.timeBase = record_.flag(66) ? TimeBase::twentyFourHours : TimeBase::twelveHours;
    time.hourType = record_.flag(68) ? withZero(70) : TimeElementType::none;
    time.minuteType = withZero(72);
    // This flag works the other way round from the hour's: if it is set, the seconds are hidden.
    time.secondType = record_.flag(74) ? TimeElementType::none : TimeElementType::twoDigits;

    if (plainType(type) == ValueType::string) format.string().wordWrap = wrapsWords(type);
    format.string().maximumLines = maximumLines();
    // Must come last, because the assignments above would otherwise overwrite the system defaults.
    if (format.common().useSystemDefaults) getDefaultFieldFormats().applySystemDefaults(format, type);
}

}  // namespace varnock::legacy
