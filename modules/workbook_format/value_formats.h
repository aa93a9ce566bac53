// What shows a value as the report does, as far as a spreadsheet can.
#pragma once

#include "kit/plain_values.h"

namespace varnock::kit {

std::u16string numberFormatOf(const ExportNumberFormatRecord& format);
// For values of `type` with the parts of `moment`. Whole dates without a form of their own are written as ISO
// does. Empty where the value has to be a text.
std::u16string momentFormatOf(std::uint16_t type, const Moment& moment, const ExportRecordBlock& formats);

}  // namespace varnock::kit
