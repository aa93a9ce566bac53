// Numbers and amounts of money as their format writes them.
#pragma once

#include "fields/formats/format_types.h"
#include "fields/values/formatted_parts.h"
#include "foundation/errors/error_number.h"

namespace varnock {

class RDNumericFieldFormatInstance;

// How a value is placed, as far as its text depends on it.
struct NumberPlacement {
    QVAlignment alignment = QVAlignment::right;
    // Formats with one symbol a page show it only where the caller allows it.
    bool showCurrencySymbol = true;
};

// `engineNumber` is the value times 100.
ErrorNumber writeNumber(FormattedParts& parts, double engineNumber,
                        const RDNumericFieldFormatInstance& format, const NumberPlacement& placement = {});
// Unsigned numbers are never rounded.
void writeInteger(FormattedParts& parts, std::int64_t value, bool isSigned,
                  const RDNumericFieldFormatInstance& format, const NumberPlacement& placement = {});

// Adds the symbols that stand beside a number, all of them floating or fixed as the format says.
void addSymbols(FormattedParts& parts, const RDNumericFieldFormatInstance& format,
                const NumberPlacement& placement, bool isSigned, bool isNegative);

// Rounds the magnitude of an engine number; halves go away from 0.
double roundEngineNumber(double engineNumber, RoundingType type) noexcept;

// Raises the decimal places, with the rounding, to what the value needs.
void fitDecimalsToValue(RDNumericFieldFormatInstance& format, double engineNumber);

}  // namespace varnock
