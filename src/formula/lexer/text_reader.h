// A reader for the characters of a formula text.
#pragma once

#include "platform/text/string.h"

namespace varnock {

class FLTextReader {
public:
    explicit FLTextReader(const CString& text) : text_(text) {}

    // Returns the next character, or 0 at the end, and sets `position` to the position after it. Returns a
    // line feed for every line end, but 0 for a single CR or LF that ends the text.
    char16_t getChar(LONG& position) noexcept;
    // Continues reading from an earlier position.
    void seek(LONG position) noexcept { position_ = position; }
    LONG getLength() const noexcept { return text_.length(); }
    TextView part(LONG start, LONG end) const noexcept {
        return text_.view().substr(static_cast<std::size_t>(start), static_cast<std::size_t>(end - start));
    }

private:
    CString text_;
    LONG position_ = 0;
};

}  // namespace varnock
