// The pictures of a PDF file; each is written once, however often it is drawn.
#pragma once

#include <array>
#include <map>

#include "platform/drawing/bitmap.h"
#include "platform/pdf/pdf_file.h"

namespace varnock::pdf {

class Pictures {
public:
    explicit Pictures(File& file) : file_(file) {}

    // Returns the object for a part of a bitmap, which must lie inside the bitmap and not be empty. PDF
    // viewers blur a smooth picture when they enlarge it.
    Reference objectFor(const Bitmap& bitmap, const RECT& part, bool smooth) {
        return objectFor(bitmap, part, {}, smooth);
    }
    // Returns an object in the smallest form that looks the same in print, where the picture has only `shown`
    // pixels. Pictures of two colours keep all their pixels and stay sharp.
    Reference printedObjectFor(const Bitmap& bitmap, const RECT& part, SIZE shown) {
        return objectFor(bitmap, part, shown, true);
    }

private:
    struct Key {
        std::size_t pixelHash;
        std::array<LONG, 4> sizes;  // width and height of the part, then of the printed picture
        bool transparent;
        bool smooth;

        friend auto operator<=>(const Key&, const Key&) = default;
    };

    Reference objectFor(const Bitmap& bitmap, const RECT& part, SIZE shown, bool smooth);
    Reference writeForPrint(const Bitmap& bitmap, const RECT& part, SIZE shown, Key key);
    Reference writePixels(const Bitmap& bitmap, const RECT& part, bool smooth);
    Reference writeTwoColours(const Bitmap& bitmap, const RECT& part, const std::array<DWORD, 2>& colours);
    Reference writeJpeg(std::span<const BYTE> file, SIZE size, bool isGrey);

    File& file_;
    std::map<Key, Reference> written_;
};

}  // namespace varnock::pdf
