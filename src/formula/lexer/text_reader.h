// The characters of one formula text.
#pragma once

#include "platform/text/string.h"

namespace varnock {

class FLTextReader {
public:
    explicit FLTextReader(const CString& text) : text_(text) {}

    // The next character, 0 at the end, and the position after it. Every line end reads as one line feed, but
    // a single CR or LF that ends the text as 0.
    char16_t getChar(LONG& position) noexcept;
    // Reads on from an earlier position.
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
