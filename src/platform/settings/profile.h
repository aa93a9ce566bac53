// The user's settings: texts by section and entry. Both names ignore case.
#pragma once

#include <optional>
#include <vector>

#include "platform/text/string.h"

namespace varnock::profile {

std::optional<CString> text(TextView section, TextView entry);
std::vector<CString> entries(TextView section);
// Writes a text. Deletes the entry if `text` is none, and the section if `entry` is none. Returns false if
// the settings can't be saved.
bool write(TextView section, std::optional<TextView> entry, std::optional<TextView> text);

// Sets the file that stores the settings. An empty path restores the user's own file.
void setFile(TextView path);

}  // namespace varnock::profile
