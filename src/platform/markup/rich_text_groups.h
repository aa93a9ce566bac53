// The groups of a rich text (RTF) that contain none of its text, such as pictures and data for other
// programs.
#pragma once

#include <string>

#include "platform/text/string.h"

namespace varnock {

constexpr bool isRichText(TextView text) noexcept {
    return text.starts_with(u"{\\rtf");
}
// Whether the group at the start of `text` contains no visible text. `text` must begin with the group's
// brace.
bool isUnseenGroup(TextView text) noexcept;
// Removes groups without visible text. Pictures are written as digits, so even a short letter may have
// millions of characters.
void removeUnseenGroups(std::u16string& richText);

}  // namespace varnock
