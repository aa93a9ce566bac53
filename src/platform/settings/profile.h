// The user's settings: texts by section and entry, both ignoring case.
#pragma once

#include <optional>
#include <vector>

#include "platform/text/string.h"

namespace varnock::profile {

std::optional<CString> text(TextView section, TextView entry);
std::vector<CString> entries(TextView section);
// Without an entry the section is removed, without a text the entry. False when the settings can't be saved.
bool write(TextView section, std::optional<TextView> entry, std::optional<TextView> text);

// The file that holds the settings; empty brings the user's own back.
void setFile(TextView path);

}  // namespace varnock::profile
