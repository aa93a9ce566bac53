#include "platform/pdf/pdf_pictures.h"

#include <cassert>
#include <cstdio>

#include "platform/drawing/jpeg_files.h"

namespace varnock::pdf {

namespace {

constexpr DWORD opaque = 0xFF000000;

std::span<const DWORD> rowOf(const Bitmap& bitmap, const RECT& part, LONG y) {
    return {bitmap.row(y) + part.left, static_cast<std::size_t>(part.width())};
}

Syntax imageEntries(SIZE size, std::string_view colourSpace, bool smooth, int bits = 8) {
    Syntax entries;
    entries << "/Type/XObject/Subtype/Image/Width " << size.cx << "/Height " << size.cy << "/ColorSpace"
            << colourSpace << "/BitsPerComponent " << bits << (smooth ? "/Interpolate true" : "");
    return entries;
}

}  // namespace

Reference Pictures::objectFor(const Bitmap& bitmap, const RECT& part, SIZE shown, bool smooth) {
    assert(part.width() > 0 && part.height() > 0);
    const Key key{bitmap.hashOfPixels(part),
                  {part.width(), part.height(), shown.cx, shown.cy},
                  bitmap.isTransparent(),
                  smooth};
    Reference& object = written_[key];
    if (object == Reference::none) {
        object =
            shown == SIZE() ? writePixels(bitmap, part, smooth) : writeForPrint(bitmap, part, shown, key);
    }
    return object;
}

Reference Pictures::writeForPrint(const Bitmap& bitmap, const RECT& part, SIZE shown, Key key) {
    const JpegSource* const jpeg = bitmap.jpeg();
    if (jpeg && !jpeg->file.empty() && shown == SIZE{bitmap.width(), bitmap.height()})
        return writeJpeg(jpeg->file, shown, jpeg->isGrey);
    if (!bitmap.isTransparent()) {
        if (const auto colours = bitmap.twoColours(part)) {
            // Uses one object for all printed sizes, because pictures of two colours aren't shrunk.
            key.sizes = {part.width(), part.height(), part.width(), part.height()};
            Reference& object = written_[key];
            if (object == Reference::none) object = writeTwoColours(bitmap, part, *colours);
            return object;
        }
    }
    if (!jpeg && shown == SIZE{part.width(), part.height()}) return writePixels(bitmap, part, true);
    const BitmapPtr shrunk = bitmap.shrunk(part, shown);
    return jpeg ? writeJpeg(encodeJpeg(*shrunk), shown, false)
                : writePixels(*shrunk, {0, 0, shown.cx, shown.cy}, true);
}

Reference Pictures::writeJpeg(std::span<const BYTE> file, SIZE size, bool isGrey) {
    const Reference object = file_.reserve();
    Syntax data;
    data << std::string_view(reinterpret_cast<const char*>(file.data()), file.size());
    file_.putStream(object, imageEntries(size, isGrey ? "/DeviceGray" : "/DeviceRGB", true), std::move(data),
                    File::Packing::jpeg);
    return object;
}

Reference Pictures::writeTwoColours(const Bitmap& bitmap, const RECT& part,
                                    const std::array<DWORD, 2>& colours) {
    Syntax space;
    space << "[/Indexed/DeviceRGB 1<";
    for (const DWORD colour : colours) {
        char digits[7];
        std::snprintf(digits, sizeof digits, "%06X", colour & 0xFFFFFF);
        space << digits;
    }
    space << ">]";
    Syntax bits;
    // Each row begins with a new byte, whose highest bit is the first pixel.
    for (LONG y = part.top; y < part.bottom; ++y) {
        const std::span<const DWORD> row = rowOf(bitmap, part, y);
        for (std::size_t x = 0; x < row.size(); x += 8) {
            int byte = 0;
            for (std::size_t i = x; i < std::min(x + 8, row.size()); ++i) {
                if ((row[i] | opaque) != colours[0]) byte |= 0x80 >> (i - x);
            }
            const char packed = static_cast<char>(byte);
            bits << std::string_view(&packed, 1);
        }
    }
    const Reference object = file_.reserve();
    const SIZE size{part.width(), part.height()};
    file_.putStream(object, imageEntries(size, space.view(), false, 1), std::move(bits),
                    File::Packing::tight);
    return object;
}

Reference Pictures::writePixels(const Bitmap& bitmap, const RECT& part, bool smooth) {
    Syntax colours;
    Syntax mask;
    for (LONG y = part.top; y < part.bottom; ++y) {
        for (const DWORD pixel : rowOf(bitmap, part, y)) {
            const DWORD cover = bitmap.isTransparent() ? pixel >> 24 : 255;
            // Divides colours by their opacity: a bitmap's colours are already multiplied by it, those in a
            // PDF file aren't.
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
    const SIZE size{part.width(), part.height()};
    Syntax entries = imageEntries(size, "/DeviceRGB", smooth);
    if (bitmap.isTransparent()) {
        const Reference maskObject = file_.reserve();
        file_.putStream(maskObject, imageEntries(size, "/DeviceGray", smooth), std::move(mask),
                        File::Packing::tight);
        entries << "/SMask " << maskObject;
    }
    const Reference object = file_.reserve();
    file_.putStream(object, std::move(entries), std::move(colours), File::Packing::tight);
    return object;
}

}  // namespace varnock::pdf
