// What shows a value as the report does, as far as a spreadsheet can.
#pragma once

#include <array>
#include <map>
#include <unordered_map>

#include "kit/plain_values.h"
#include "kit/services.h"

namespace varnock::kit {

// Whether a spreadsheet shows the number times 100, as it does with every "%".
bool isPercentage(const ExportNumberFormatRecord& format);
// All digits, but for a field that rounds to tens or more: a spreadsheet's format can't do that.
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
// What pages show of a field's dates and their format record doesn't tell.
struct DateForm {
    bool hasOtherYears = false;  // of a calendar that a spreadsheet doesn't have
    bool endsWithWeekday = false;
    std::u16string end;  // behind the last number, such as a point
};
class DateForms {
public:
    const DateForm& of(const Services& services, const ExportFieldValueRecord& field, std::uint16_t type,
                       const ExportRecordBlock& formats);

private:
    // By the field and the types of the parts that it shows, which formulas may change.
    std::map<std::pair<const ExportFieldValueRecord*, std::array<std::uint16_t, 7>>, DateForm> known_;
};
// For values of `type` with the parts of `moment`. Empty where the value has to be a text.
std::u16string momentFormatOf(std::uint16_t type, const Moment& moment, const ExportRecordBlock& formats,
                              const DateForm& form);

}  // namespace varnock::kit
