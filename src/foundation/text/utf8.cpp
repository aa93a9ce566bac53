#include "foundation/text/utf8.h"

#include "platform/text/characters.h"

namespace varnock {

namespace {

// Returns the number of bytes after the first one of a sequence. Old programs wrote up to five.
constexpr int trailingBytes(BYTE first) {
    return first < 0xC0 ? 0 : first < 0xE0 ? 1 : first < 0xF0 ? 2 : first < 0xF8 ? 3 : first < 0xFC ? 4 : 5;
}

// What the marker bits of a sequence add to the character's code, by the number of trailing bytes.
constexpr DWORD markerBits[]{0, 0x3080, 0xE2080, 0x3C82080, 0xFA082080, 0x82082080};

}  // namespace

ConversionEnd convertUtf16ToUtf8(const char16_t*& source, const char16_t* sourceEnd, BYTE*& target,
                                 const BYTE* targetEnd) noexcept {
    while (source != sourceEnd) {
        DWORD character = *source;
        if (character < 0x80) {
            if (target == targetEnd) return ConversionEnd::targetFull;
            *target++ = static_cast<BYTE>(character);
            ++source;
            continue;
        }
        int units = 1;
        if (isHighSurrogate(*source) && sourceEnd - source > 1 && isLowSurrogate(source[1])) {
            character = (character - 0xD800) * 0x400 + (source[1] - 0xDC00) + 0x10000;
            units = 2;
        }
        const int length = character < 0x800 ? 2 : character < 0x10000 ? 3 : 4;
        if (targetEnd - target < length) return ConversionEnd::targetFull;
        for (int index = length - 1; index > 0; --index) {
            target[index] = static_cast<BYTE>(0x80 | (character & 0x3F));
            character >>= 6;
        }
        target[0] = static_cast<BYTE>((0xF00 >> length & 0xFF) | character);
        target += length;
        source += units;
    }
    return ConversionEnd::done;
}

ConversionEnd convertUtf8ToUtf16(const BYTE*& source, const BYTE* sourceEnd, char16_t*& target,
                                 const char16_t* targetEnd) noexcept {
    while (source != sourceEnd) {
        const int trailing = trailingBytes(*source);
        if (sourceEnd - source <= trailing) return ConversionEnd::sourceCutOff;
        DWORD character = *source;
        for (int index = 1; index <= trailing; ++index) character = (character << 6) + source[index];
        character -= markerBits[trailing];
        if (character > 0x10FFFF) character = 0xFFFD;
        const int units = character < 0x10000 ? 1 : 2;
        if (targetEnd - target < units) return ConversionEnd::targetFull;
        if (units == 2) {
            *target++ = static_cast<char16_t>(0xD7C0 + (character >> 10));
            character = 0xDC00 + (character & 0x3FF);
        }
        *target++ = static_cast<char16_t>(character);
        source += trailing + 1;
    }
    return ConversionEnd::done;
}

}  // namespace varnock
