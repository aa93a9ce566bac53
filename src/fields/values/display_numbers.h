// Converts numbers and amounts of money to text in their formats. Columns of simple numbers on pages are
// written by the faster `PlainNumbers` instead, with the same result.
#pragma once

#include "fields/formats/format_types.h"
#include "fields/values/formatted_parts.h"
#include "foundation/errors/error_number.h"

namespace varnock {

class RDNumericFieldFormatInstance;

// The properties of a value's position that its text depends on.
struct NumberPlacement {
    QVAlignment alignment = QVAlignment::right;
    // Whether a format that shows one currency symbol per page may show it for this value.
    bool showCurrencySymbol = true;
};

// Converts a number. `engineNumber` is its value times 100.
ErrorNumber writeNumber(FormattedParts& parts, double engineNumber,
                        const RDNumericFieldFormatInstance& format, const NumberPlacement& placement = {});
// Converts a whole number. Unsigned numbers are never rounded.
void writeInteger(FormattedParts& parts, std::int64_t value, bool isSigned,
                  const RDNumericFieldFormatInstance& format, const NumberPlacement& placement = {});

// Adds the currency symbol and, if `isSigned`, the sign, each floating or fixed as the format says.
void addSymbols(FormattedParts& parts, const RDNumericFieldFormatInstance& format,
                const NumberPlacement& placement, bool isSigned, bool isNegative);

// Rounds an engine number, which is a value times 100. Halves are rounded away from 0.
double roundEngineNumber(double engineNumber, RoundingType type) noexcept;

// Raises the number of decimals until the whole value is shown, and rounds to that number.
void fitDecimalsToValue(RDNumericFieldFormatInstance& format, double engineNumber);

}  // namespace varnock
