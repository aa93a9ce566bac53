/*
 * Walks the text by whole characters, so that a surrogate pair counts once, and takes the width
 * from Unicode properties.
 */
#include "platform/text/cell_width.h"

#include <unicode/uchar.h>
#include <unicode/utf16.h>

namespace varnock {

std::size_t countTextCells(TextView text) noexcept {
    constexpr UChar32 firstMark = 0x300;
    std::size_t cells = 0;
    for (std::size_t at = 0; at < text.size();) {
        UChar32 character = 0;
        U16_NEXT(text.data(), at, text.size(), character);
        // Saves the lookups for characters below U+0300, none of which is wide. Control characters
        // count as one cell here.
        if (character < firstMark) {
            ++cells;
        } else if (!(U_GET_GC_MASK(character) & (U_GC_MN_MASK | U_GC_ME_MASK | U_GC_CF_MASK))) {
            const auto width = u_getIntPropertyValue(character, UCHAR_EAST_ASIAN_WIDTH);
            cells += width == U_EA_WIDE || width == U_EA_FULLWIDTH ? 2 : 1;
        }
    }
    return cells;
}

}  // namespace varnock
