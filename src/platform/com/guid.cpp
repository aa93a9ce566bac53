/*
 * Converts ids to and from their text form and creates random ones. Both conversions go through an
 * array of 16 bytes in written order, with the most significant byte of each number first, so the
 * result doesn't depend on the machine's byte order. They share one table of digit positions, to
 * which guidText adds 1 for the opening brace.
 */
#include "platform/com/guid.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <new>

#include "platform/text/characters.h"

namespace varnock {

namespace {

// The positions of each byte's hexadecimal digits in the text without braces.
constexpr int digitPlaces[16] = {0, 2, 4, 6, 9, 11, 14, 16, 19, 21, 24, 26, 28, 30, 32, 34};
constexpr std::size_t textLength = 36;

// Returns the bytes in the order in which the text has them.
std::array<BYTE, 16> writtenBytes(const GUID& id) {
    std::array<BYTE, 16> bytes;
    // Takes the highest byte first: 0x00020400 gives 00, 02, 04, 00.
    for (int i = 0; i < 4; ++i) bytes[i] = static_cast<BYTE>(id.Data1 >> (24 - 8 * i));
    for (int i = 0; i < 2; ++i) bytes[4 + i] = static_cast<BYTE>(id.Data2 >> (8 - 8 * i));
    for (int i = 0; i < 2; ++i) bytes[6 + i] = static_cast<BYTE>(id.Data3 >> (8 - 8 * i));
    std::copy(std::begin(id.Data4), std::end(id.Data4), bytes.begin() + 8);
    return bytes;
}

GUID fromWrittenBytes(const std::array<BYTE, 16>& bytes) {
    GUID id;
    for (int i = 0; i < 4; ++i) id.Data1 = id.Data1 << 8 | bytes[i];
    id.Data2 = static_cast<WORD>(bytes[4] << 8 | bytes[5]);
    id.Data3 = static_cast<WORD>(bytes[6] << 8 | bytes[7]);
    std::copy(bytes.begin() + 8, bytes.end(), id.Data4);
    return id;
}

}  // namespace

CString guidText(const GUID& id) {
    char16_t text[textLength + 2];
    // The digits below overwrite everything but the four dashes between the groups.
    std::fill(std::begin(text), std::end(text), u'-');
    text[0] = u'{';
    text[textLength + 1] = u'}';
    const auto bytes = writtenBytes(id);
    for (int i = 0; i < 16; ++i) {
        text[digitPlaces[i] + 1] = u"0123456789ABCDEF"[bytes[i] >> 4];
        text[digitPlaces[i] + 2] = u"0123456789ABCDEF"[bytes[i] & 15];
    }
    return TextView(text, std::size(text));
}

std::optional<GUID> parseGuid(TextView text) {
    // Braces are optional but must come in pairs: a text with only one has 37 characters and fails
    // the next check.
    if (text.size() == textLength + 2 && text.front() == u'{' && text.back() == u'}') {
        text = text.substr(1, textLength);
    }
    if (text.size() != textLength) return std::nullopt;
    // The digit positions skip these four places, so they have to be checked separately.
    for (const int dash : {8, 13, 18, 23}) {
        if (text[dash] != u'-') return std::nullopt;
    }
    std::array<BYTE, 16> bytes;
    for (int i = 0; i < 16; ++i) {
        const int high = hexDigitValue(text[digitPlaces[i]]);
        const int low = hexDigitValue(text[digitPlaces[i] + 1]);
        if (high < 0 || low < 0) return std::nullopt;
        // "C0" has the digit values 12 and 0, which give 0xC0.
        bytes[i] = static_cast<BYTE>(high << 4 | low);
    }
    return fromWrittenBytes(bytes);
}

GUID createGuid() {
    GUID id;
    // Without random bytes no unique id is possible, so callers get the same exception as for
    // exhausted memory.
    if (getentropy(&id, sizeof id) != 0) throw std::bad_alloc();
    // Sets the bits that mark a random id.
    id.Data3 = static_cast<WORD>((id.Data3 & 0x0FFF) | 0x4000);
    // Keeps the other random bits: 0xFF becomes 0xBF, as 0xABCD in Data3 becomes 0x4BCD.
    id.Data4[0] = static_cast<BYTE>((id.Data4[0] & 0x3F) | 0x80);
    return id;
}

}  // namespace varnock
