#include "fields/values/formula_literals.h"

#include "fields/formats/default_formats.h"
#include "fields/values/display_numbers.h"
#include "fields/values/stored_parts.h"
#include "foundation/dates/day_numbers.h"
#include "foundation/text/number_text.h"

namespace varnock {

namespace {

constexpr std::size_t maxTextLength = 65534;

CString number(LONG value, int width = 0) {
    CString text;
    formatLong(text, value, true, width);
    return text;
}

// Returns arguments such as "2005, 03, 07", or zeros for a missing date.
CString dateArguments(LONG day) {
    if (day == noDay) return u"0, 0, 0";
    const auto [year, month, dayOfMonth] = splitDayNumber(day);
    return number(year) + u", " + number(month, 2) + u", " + number(dayOfMonth, 2);
}

CString timeArguments(LONG seconds, int hourWidth) {
    if (seconds == noTime) return u"0, 0, 0";
    const auto [hour, minute, second] = splitTimeSeconds(seconds);
    return number(hour, hourWidth) + u", " + number(minute, 2) + u", " + number(second, 2);
}

// Writes the number as formulas require it, whatever the user's settings are.
bool formatNumberAsLiteral(ValueType type, const void* value, LiteralForm form, CString& text) {
    const RDFieldFormatInstance& defaults = *getDefaultFieldFormats().getFormat(type);
    const bool isCurrency = type == ValueType::currency;
    RDNumericFieldFormatInstance format(isCurrency ? *defaults.currency() : *defaults.number());
    format.negativeType = NegativeType::leadingMinus;
    format.displayReverseSign = false;
    format.thousandsSeparators = false;
    format.decimalSymbol = u".";
    format.zeroValueString = RDNumericFieldFormatInstance::zeroLikeAnyNumber;
    format.currencySymbol = u"$";
    format.useOneSymbolPerPage = false;
    format.currencyPosition = CurrencyPosition::leadingInsideNegative;
    if (!isCurrency || form == LiteralForm::basic) format.currencySymbolType = CurrencySymbolType::noSymbol;

    FormattedParts parts;
    if (isIntegerType(type)) {
        const StoredInteger whole = readStoredInteger(type, value);
        format.setDecimalPlaces(0);
        format.setRoundingType(RoundingType::toUnit);
        writeInteger(parts, whole.value, whole.isSigned, format);
    } else {
        fitDecimalsToValue(format, readStored<double>(value));
        if (writeNumber(parts, readStored<double>(value), format)) return false;
    }
    text = parts.joined();
    if (isCurrency && form == LiteralForm::basic) text = u"CCur (" + text + u")";
    return true;
}

}  // namespace

bool formatValueAsFormulaLiteral(ValueType type, const void* value, LiteralForm form, CString& text) {
    if (!value) {
        text.clear();
        return true;
    }
    const CString conversion = form == LiteralForm::plain ? u"" : u"C";
    switch (type) {
        case ValueType::string:
            text = TextView(static_cast<const char16_t*>(value)).substr(0, maxTextLength);
            return true;
        case ValueType::boolean:
            text = readStored<WORD>(value) ? u"True" : u"False";
            return true;
        case ValueType::date:
            text = conversion + u"Date (" + dateArguments(readStored<LONG>(value)) + u")";
            return true;
        case ValueType::time:
            text = conversion + u"Time (" + timeArguments(readStored<LONG>(value), 0) + u")";
            return true;
        case ValueType::dateTime:
            text = conversion + u"DateTime (" + dateArguments(readStored<LONG>(value)) + u", " +
                   timeArguments(readStored<LONG>(value, 1), 2) + u")";
            return true;
        default:
            return isNumericType(type) && formatNumberAsLiteral(type, value, form, text);
    }
}

}  // namespace varnock
