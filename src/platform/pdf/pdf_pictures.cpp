#include "platform/pdf/pdf_pictures.h"

namespace varnock::pdf {

namespace {

std::span<const DWORD> rowOf(const Bitmap& bitmap, const RECT& part, LONG y) {
    return {bitmap.row(y) + part.left, static_cast<std::size_t>(part.width())};
}

Syntax imageEntries(const RECT& part, std::string_view colourSpace, bool smooth) {
    Syntax entries;
    entries << "/Type/XObject/Subtype/Image/Width " << part.width() << "/Height " << part.height()
            << "/ColorSpace" << colourSpace << "/BitsPerComponent 8" << (smooth ? "/Interpolate true" : "");
    return entries;
}

}  // namespace

Reference Pictures::objectFor(const Bitmap& bitmap, const RECT& part, bool smooth) {
    const std::size_t hash = bitmap.hashOfPixels(part);
    Reference& object = written_[{hash, part.width(), part.height(), bitmap.isTransparent(), smooth}];
    if (object == Reference::none) object = write(bitmap, part, smooth);
    return object;
}

Reference Pictures::write(const Bitmap& bitmap, const RECT& part, bool smooth) {
    Syntax colours;
    Syntax mask;
    for (LONG y = part.top; y < part.bottom; ++y) {
        for (const DWORD pixel : rowOf(bitmap, part, y)) {
            const DWORD cover = bitmap.isTransparent() ? pixel >> 24 : 255;
            // A bitmap's colours are multiplied by what they cover; those in the file are not.
            const auto channel = [&](int shift) {
                const DWORD value = pixel >> shift & 0xFF;
                return static_cast<char>(
                    cover == 255 || cover == 0 ? value : std::min<DWORD>(value * 255 / cover, 255));
            };
            const char bytes[] = {channel(16), channel(8), channel(0), static_cast<char>(cover)};
            colours << std::string_view(bytes, 3);
            if (bitmap.isTransparent()) mask << std::string_view(bytes + 3, 1);
        }
    }
    Syntax entries = imageEntries(part, "/DeviceRGB", smooth);
    if (bitmap.isTransparent()) {
        const Reference maskObject = file_.reserve();
        file_.putStream(maskObject, imageEntries(part, "/DeviceGray", smooth), std::move(mask),
                        File::Packing::tight);
        entries << "/SMask " << maskObject;
    }
    const Reference object = file_.reserve();
    file_.putStream(object, std::move(entries), std::move(colours), File::Packing::tight);
    return object;
}

}  // namespace varnock::pdf
