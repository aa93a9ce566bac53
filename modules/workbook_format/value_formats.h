// What shows a value as the report does, as far as a spreadsheet can.
#pragma once

#include <array>
#include <unordered_map>

#include "kit/plain_values.h"
#include "kit/services.h"

namespace varnock::kit {

// Whether a spreadsheet shows the number times 100, as it does with every "%".
bool isPercentage(const ExportNumberFormatRecord& format);
// A spreadsheet's format can't round more coarsely than the decimals that it shows.
double roundedForSheet(double number, const ExportNumberFormatRecord& format);
std::u16string numberFormatOf(const ExportNumberFormatRecord& format);
// Makes a field's format anew only where it differs from that of the record before: formulas and hosts may
// change it.
class NumberFormats {
public:
    TextView of(const ExportFieldValueRecord& field, const ExportNumberFormatRecord& format);

private:
    struct Known {
        std::array<std::int32_t, 6> options;
        std::u16string currencySymbol;
        std::u16string zero;
        std::u16string text;
    };
    std::unordered_map<const ExportFieldValueRecord*, Known> known_;
};
// Shows 1 and 0 as the words that the field has at the present record for true and false.
std::u16string truthFormatOf(const Services& services, const ExportFieldValueRecord& field);
// For values of `type` with the parts of `moment`. Empty where the value has to be a text.
std::u16string momentFormatOf(std::uint16_t type, const Moment& moment, const ExportRecordBlock& formats);

}  // namespace varnock::kit
