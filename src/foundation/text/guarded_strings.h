// String operations that return false or null if memory is short, instead of throwing, and copies into fixed
// buffers.
#pragma once

#include "foundation/text/message_texts.h"
#include "platform/com/bstr.h"

namespace varnock {

// Returns the character at the position, or 0 behind the end.
constexpr char16_t getCharAt(TextView text, LONG index) noexcept {
    return index >= 0 && static_cast<std::size_t>(index) < text.size() ? text[static_cast<std::size_t>(index)]
                                                                       : u'\0';
}

// Copies as much as fits into `size` UTF-16 units, with a zero at the end. Never splits a character of two
// units.
void copyStringN(char16_t* destination, TextView source, std::size_t size) noexcept;

// Returns a writable buffer of exactly this length, or null.
char16_t* getBufferSafe(CString& text, LONG length) noexcept;
bool safeAssignString(CString& text, TextView source) noexcept;
// Loads a text from the message table. False, and an empty text, if there is none with this number.
bool safeLoadString(CString& text, LONG id) noexcept;
// The caller frees the result.
bool safeAllocSysString(TextView text, BSTR& result) noexcept;

}  // namespace varnock
