/*
 * Allocates and frees texts whose pointer leads into the middle of a block: a 16-byte head, the
 * characters and a closing zero. The byte length sits just before the characters, where
 * `bstrByteLength` reads it back.
 */
#include "platform/com/bstr.h"

#include <cstdlib>
#include <new>

namespace varnock {

namespace {

// The bytes before a text: the last four contain its length, the others keep the text aligned for any use.
constexpr std::size_t headSize = 16;
constexpr std::size_t lengthOffset = sizeof(std::uint32_t);

}  // namespace

BSTR allocateBstrBytes(const void* bytes, std::uint32_t count) noexcept {
    auto* block = static_cast<char*>(std::malloc(headSize + std::size_t{count} + sizeof(char16_t)));
    if (!block) return nullptr;
    char* text = block + headSize;
    std::memcpy(text - lengthOffset, &count, sizeof count);
    if (bytes && count) {
        std::memcpy(text, bytes, count);
    } else {
        // Without source bytes, the caller gets a zeroed text of the full length to fill in.
        std::memset(text, 0, count);
    }
    std::memset(text + count, 0, sizeof(char16_t));
    return reinterpret_cast<BSTR>(text);
}

BSTR allocateBstr(TextView text) noexcept {
    // Keeps the byte length within 31 bits: at most 1,073,741,823 units, or 2,147,483,646 bytes.
    if (text.size() > 0x7FFFFFFF / sizeof(char16_t)) return nullptr;
    return allocateBstrBytes(text.data(), static_cast<std::uint32_t>(text.size() * sizeof(char16_t)));
}

void freeBstr(BSTR text) noexcept {
    // The block starts `headSize` bytes before the text, and only that address may be passed to
    // `free`.
    if (text) std::free(reinterpret_cast<char*>(text) - headSize);
}

std::uint32_t bstrByteLength(const char16_t* text) noexcept {
    if (!text) return 0;
    std::uint32_t length;
    std::memcpy(&length, reinterpret_cast<const char*>(text) - lengthOffset, sizeof length);
    return length;
}

Bstr::Bstr(TextView text) : text_(allocateBstr(text)) {
    if (!text_) throw std::bad_alloc();
}

}  // namespace varnock
