/*
 * Searches texts with or without regard to case, and sets runs of bits.
 */
#include "foundation/containers/value_arrays.h"

#include "platform/text/characters.h"

namespace varnock {

LONG CZStringArray::find(TextView text, bool exact) const {
    if (exact) return ValueList::find(CString(text));
    const auto found = std::ranges::find_if(*this, [&](const CString& each) {
        return std::ranges::equal(each.view(), text, {}, toUpperChar, toUpperChar);
    });
    return found == end() ? -1 : static_cast<LONG>(found - begin());
}

void setBitRange(BYTE* bytes, DWORD first, DWORD last) {
    // For bits 3 to 12, the masks are 0xF8 for byte 0 and 0x1F for byte 1.
    const auto firstMask = static_cast<BYTE>(0xFF << first % 8);
    const auto lastMask = static_cast<BYTE>(0xFF >> (7 - last % 8));
    const DWORD firstByte = first / 8;
    const DWORD lastByte = last / 8;
    // Bits 2 to 4 need 0xFC & 0x1F = 0x1C; applying the masks one after the other would fill the
    // whole byte.
    if (firstByte == lastByte) {
        bytes[firstByte] |= firstMask & lastMask;
        return;
    }
    bytes[firstByte] |= firstMask;
    std::fill(bytes + firstByte + 1, bytes + lastByte, BYTE{0xFF});
    bytes[lastByte] |= lastMask;
}

}  // namespace varnock
