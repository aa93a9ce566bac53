/*
 * Wraps string operations so that a lack of memory becomes a false or null result.
 */
#include "foundation/text/guarded_strings.h"

#include <algorithm>

#include "platform/text/characters.h"

namespace varnock {

namespace {

template <class Operation>
bool succeeds(Operation operation) noexcept {
    // Catches only a lack of memory. Any other exception ends the program, because the function is
    // `noexcept`.
    try {
        return operation();
    } catch (const std::bad_alloc&) {
        return false;
    }
}

}  // namespace

void copyStringN(char16_t* destination, TextView source, std::size_t size) noexcept {
    if (!destination || size == 0) return;
    std::size_t length = std::min(source.size(), size - 1);
    // Drops half a pair at the cut: with `size` 4, "ab" and a pair would keep three units, so only
    // "ab" is copied. A source that fits whole is left as it is.
    const bool partsPair = length > 0 && length < source.size() && isHighSurrogate(source[length - 1]);
    if (partsPair) --length;
    std::copy_n(source.data(), length, destination);
    destination[length] = u'\0';
}

char16_t* getBufferSafe(CString& text, LONG length) noexcept {
    char16_t* buffer = nullptr;
    // The result can be ignored: if `writable` throws, `buffer` is still null.
    succeeds([&] { return (buffer = text.writable(length)) != nullptr; });
    return buffer;
}

bool safeAssignString(CString& text, TextView source) noexcept {
    return succeeds([&] {
        text = source;
        return true;
    });
}

// False can mean a missing text or a lack of memory.
bool safeLoadString(CString& text, LONG id) noexcept {
    return succeeds([&] { return loadMessageText(id, text); });
}

bool safeAllocSysString(TextView text, BSTR& result) noexcept {
    result = allocateBstr(text);
    return result != nullptr;
}

}  // namespace varnock
