// Which groups of a rich text (RTF) hold none of its words: pictures, notes for other programs and the like.
#pragma once

#include <string>

#include "platform/text/string.h"

namespace varnock {

constexpr bool isRichText(TextView text) noexcept {
    return text.starts_with(u"{\\rtf");
}
// The text begins with the group's brace.
bool isUnseenGroup(TextView text) noexcept;
// Pictures are written as digits, so a letter with a small one may have millions of characters.
void removeUnseenGroups(std::u16string& richText);

}  // namespace varnock
