/*
 * Steps through formula text one character at a time, folding the different line ends into one
 * line feed.
 */
#include "formula/lexer/text_reader.h"

#include "platform/text/characters.h"

namespace varnock {

char16_t FLTextReader::getChar(LONG& position) noexcept {
    char16_t character = 0;
    if (position_ < text_.length()) {
        character = text_[position_++];
        if (isLineBreak(character)) {
            if (position_ == text_.length()) {
                character = 0;
            } else {
                const char16_t next = text_[position_];
                // CR LF counts as one line end, but LF LF as two, because the second character
                // must differ.
                if (isLineBreak(next) && next != character) ++position_;
                character = u'\n';
            }
        }
    }
    position = position_;
    return character;
}

}  // namespace varnock
