// Formats with which a spreadsheet shows values as the report does, as far as it can.
#pragma once

#include <array>
#include <map>
#include <unordered_map>

#include "kit/plain_values.h"
#include "kit/services.h"

namespace varnock::kit {

// Whether a spreadsheet shows the number times 100, as it does if the format has a "%".
bool isPercentage(const ExportNumberFormatRecord& format);
// Returns the number with all digits, unless its field rounds to tens or more, which a spreadsheet's format
// can't do.
double roundedForSheet(double number, const ExportNumberFormatRecord& format);
std::u16string numberFormatOf(const ExportNumberFormatRecord& format);
// A cache of number formats. Makes a field's format again only if it differs from that of the previous
// record, because formulas and hosts may change it.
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
// Returns a format that shows 1 and 0 as the field's words for true and false at the current record.
std::u16string truthFormatOf(const Services& services, const ExportFieldValueRecord& field);
// Properties of a field's dates that pages show, but that its format record doesn't contain.
struct DateForm {
    bool hasOtherYears = false;  // years of a calendar that spreadsheets don't know
    bool endsWithWeekday = false;
    std::u16string end;  // the text after the last number, such as a point
};
class DateForms {
public:
    const DateForm& of(const Services& services, const ExportFieldValueRecord& field, std::uint16_t type,
                       const ExportRecordBlock& formats);

private:
    // By the field and the types of its date parts, which formulas may change.
    std::map<std::pair<const ExportFieldValueRecord*, std::array<std::uint16_t, 7>>, DateForm> known_;
};
// Returns the format for a date, a time or both, depending on what `moment` has. Empty if the value has to be
// written as text.
std::u16string momentFormatOf(std::uint16_t type, const Moment& moment, const ExportRecordBlock& formats,
                              const DateForm& form);

}  // namespace varnock::kit
