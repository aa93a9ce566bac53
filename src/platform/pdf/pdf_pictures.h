// The pictures of a PDF file; each is written once, however often it is drawn.
#pragma once

#include <map>

#include "platform/drawing/bitmap.h"
#include "platform/pdf/pdf_file.h"

namespace varnock::pdf {

class Pictures {
public:
    explicit Pictures(File& file) : file_(file) {}

    // The part lies inside the bitmap and isn't empty. Readers blur a smooth picture when they enlarge it.
    Reference objectFor(const Bitmap& bitmap, const RECT& part, bool smooth);

private:
    struct Key {
        std::size_t pixelHash;
        LONG width;
        LONG height;
        bool transparent;
        bool smooth;

        friend auto operator<=>(const Key&, const Key&) = default;
    };

    Reference write(const Bitmap& bitmap, const RECT& part, bool smooth);

    File& file_;
    std::map<Key, Reference> written_;
};

}  // namespace varnock::pdf
