// Functions that find out what has been drawn on a bitmap.
#pragma once

#include <algorithm>

#include "platform/drawing/bitmap.h"
#include "support/text.h"

namespace varnock {

inline BitmapPtr whitePaper(LONG width, LONG height) {
    BitmapPtr bitmap = Bitmap::create(width, height);
    for (LONG y = 0; y < height; ++y) std::fill_n(bitmap->row(y), width, 0xFFFFFFFF);
    return bitmap;
}

// Returns the smallest box around all pixels that are darker than half grey. Empty if there are none.
inline RECT inkBox(const Bitmap& bitmap) {
    RECT box{bitmap.width(), bitmap.height(), 0, 0};
    for (LONG y = 0; y < bitmap.height(); ++y) {
        for (LONG x = 0; x < bitmap.width(); ++x) {
            if (greenOf(bitmap.pixel(x, y)) >= 128) continue;
            box = {std::min(box.left, x), std::min(box.top, y), std::max(box.right, x + 1),
                   std::max(box.bottom, y + 1)};
        }
    }
    return box.left < box.right ? box : RECT{};
}

inline bool isNear(const RECT& a, const RECT& b, LONG distance) {
    return std::abs(a.left - b.left) <= distance && std::abs(a.top - b.top) <= distance &&
           std::abs(a.right - b.right) <= distance && std::abs(a.bottom - b.bottom) <= distance;
}

}  // namespace varnock
