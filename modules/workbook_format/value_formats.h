// What shows a value as the report does, as far as a spreadsheet can.
#pragma once

#include "kit/plain_values.h"
#include "kit/services.h"

namespace varnock::kit {

// Whether a spreadsheet shows the number times 100, as it does with every "%".
bool isPercentage(const ExportNumberFormatRecord& format);
std::u16string numberFormatOf(const ExportNumberFormatRecord& format);
// Shows 1 and 0 as the words that the field has at the present record for true and false.
std::u16string truthFormatOf(const Services& services, const ExportFieldValueRecord& field);
// For values of `type` with the parts of `moment`. Whole dates without a form of their own are written as ISO
// does. Empty where the value has to be a text.
std::u16string momentFormatOf(std::uint16_t type, const Moment& moment, const ExportRecordBlock& formats);

}  // namespace varnock::kit
