// Operations on strings that report a lack of memory in place of raising it, and copies into fixed room.
#pragma once

#include "foundation/text/message_texts.h"
#include "platform/com/bstr.h"

namespace varnock {

// The character at the position; 0 behind the end.
constexpr char16_t getCharAt(TextView text, LONG index) noexcept {
    return index >= 0 && static_cast<std::size_t>(index) < text.size() ? text[static_cast<std::size_t>(index)]
                                                                       : u'\0';
}

// Copies what fits into `size` characters with a zero at the end; a character of two units is never parted.
void copyStringN(char16_t* destination, TextView source, std::size_t size) noexcept;

// A writable text of exactly that length, or null.
char16_t* getBufferSafe(CString& text, LONG length) noexcept;
bool safeAssignString(CString& text, TextView source) noexcept;
// False, and an empty text, when the message table has none of that number.
bool safeLoadString(CString& text, LONG id) noexcept;
// The caller frees the result.
bool safeAllocSysString(TextView text, BSTR& result) noexcept;

}  // namespace varnock
