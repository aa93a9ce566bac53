#include "platform/drawing/picture_decoder.h"

#include <csetjmp>
#include <cstring>
#include <new>

#include <png.h>

#include "platform/base/byte_order.h"
#include "platform/drawing/decoded_bitmap.h"
#include "platform/drawing/jpeg_files.h"
#include "platform/drawing/tiff_files.h"
#include "platform/files/file.h"

namespace varnock {

namespace {

BYTE onPaper(int colour, int cover) {
    return static_cast<BYTE>((colour * cover + 255 * (255 - cover) + 127) / 255);
}

// Returns the bitmap's header as a BITMAPINFOHEADER, followed by the colour table. Metafiles and stored
// pictures don't support the shorter and longer headers that files may have.
std::vector<BYTE> standardHeader(std::span<const BYTE> packed, const PackedBitmapLayout& layout) {
    BITMAPINFOHEADER header;
    if (layout.headerSize < sizeof header) {
        header.biWidth = layout.width;
        header.biHeight = layout.height;
        header.biBitCount = static_cast<WORD>(layout.bitCount);
    } else {
        std::memcpy(&header, packed.data(), sizeof header);
        header.biSize = sizeof header;
    }
    std::vector<BYTE> start(sizeof header);
    std::memcpy(start.data(), &header, sizeof header);
    if (layout.compression == BitmapCompression::bitFields) {
        start.resize(sizeof header + sizeof layout.masks);
        std::memcpy(start.data() + sizeof header, layout.masks.data(), sizeof layout.masks);
    }
    for (std::size_t at = layout.colourOffset; at < layout.bitsOffset; at += layout.colourSize) {
        const auto colour = packed.subspan(at, layout.colourSize);
        start.insert(start.end(), colour.begin(), colour.end());
        start.resize(start.size() + 4 - layout.colourSize);
    }
    return start;
}

// Blends 32-bit pixels with white paper, according to the opacity in their last byte. If that byte is 0
// everywhere, it is ignored, because some programs leave it so.
void putOnPaper(std::span<BYTE> pixels) {
    bool isCovered = false;
    for (std::size_t at = 3; at < pixels.size(); at += 4) isCovered |= pixels[at] != 0;
    if (!isCovered) return;
    for (std::size_t at = 0; at + 4 <= pixels.size(); at += 4) {
        for (std::size_t i = at; i < at + 3; ++i) pixels[i] = onPaper(pixels[i], pixels[at + 3]);
    }
}

DecodedPicture decodeBitmapFile(std::span<const BYTE> bytes) {
    constexpr std::size_t fileHeader = 14;
    if (bytes.size() < fileHeader) return failedPicture(PictureFailure::damaged);
    const std::size_t bits = loadLittle<DWORD>(bytes.data() + 10);
    const std::span<const BYTE> packed = bytes.subspan(fileHeader);
    const std::optional<PackedBitmapLayout> layout = readPackedBitmap(packed);
    if (!layout) return failedPicture(PictureFailure::damaged);
    if (std::int64_t{layout->width} * layout->height > maxPixels)
        return failedPicture(PictureFailure::tooLarge);
    // The file may leave a gap before the pixels; a packed bitmap has none.
    const bool hasGap = bits > fileHeader + layout->bitsOffset && bits < bytes.size();
    const std::span<const BYTE> pixels = hasGap ? bytes.subspan(bits) : packed.subspan(layout->bitsOffset);
    const std::vector<BYTE> start = standardHeader(packed, *layout);
    GlobalBlockPtr block = GlobalBlock::allocate(start.size() + pixels.size());
    if (!block) throw std::bad_alloc();
    std::memcpy(block->data(), start.data(), start.size());
    if (!pixels.empty()) std::memcpy(block->data() + start.size(), pixels.data(), pixels.size());
    if (!readPackedBitmap(block->bytes())) return failedPicture(PictureFailure::damaged);
    constexpr std::size_t coverPlace = 52, headerWithCover = 56;
    constexpr DWORD lastByte = 0xFF000000;
    if (layout->bitCount == 32 && layout->compression == BitmapCompression::bitFields &&
        layout->headerSize >= headerWithCover && loadLittle<DWORD>(&packed[coverPlace]) == lastByte)
        putOnPaper(block->bytes().subspan(start.size()));
    return {std::move(block), PictureFailure::none};
}

// Returns the data of the first chunk of this kind, or nothing if there is none.
std::span<const BYTE> partOfPng(std::span<const BYTE> png, DWORD kind) {
    constexpr std::size_t signature = 8, head = 8, around = 12;
    for (std::size_t at = signature; at + around <= png.size();) {
        const std::size_t length = loadBig<DWORD>(&png[at]);
        if (length > png.size() - at - around) break;
        if (loadBig<DWORD>(&png[at + 4]) == kind) return png.subspan(at + head, length);
        at += around + length;
    }
    return {};
}

// Returns the pixels per metre that the file declares, or 0.
SIZE pngResolution(std::span<const BYTE> png) {
    constexpr DWORD physicalSize = 0x70485973;
    constexpr BYTE metres = 1;
    const std::span<const BYTE> part = partOfPng(png, physicalSize);
    if (part.size() != 9 || part[8] != metres) return {};
    const auto value = [&](std::size_t offset) {
        const DWORD dots = loadBig<DWORD>(&part[offset]);
        return dots < 10'000'000 ? static_cast<LONG>(dots) : 0;
    };
    return {value(0), value(4)};
}

// Returns the failure of a damaged picture. Throws if memory was exhausted, which the PNG library reports as
// "Out of memory" or "insufficient memory".
DecodedPicture failedPng(const png_image& image) {
    if (std::string_view(image.message).ends_with(" memory")) throw std::bad_alloc();
    return failedPicture(PictureFailure::damaged);
}

// Whether the picture has 16-bit colours and is interlaced. Since 2025, the PNG library smears such pictures
// when it converts them to bytes in one step.
bool isDeepAndInterlaced(std::span<const BYTE> png) {
    constexpr std::size_t bitsPlace = 24, interlacePlace = 28;
    return png[bitsPlace] == 16 && png[interlacePlace] != 0;
}

void readNextBytes(png_structp png, png_bytep target, std::size_t count) {
    auto& rest = *static_cast<std::span<const BYTE>*>(png_get_io_ptr(png));
    if (count > rest.size()) png_error(png, "too short");
    std::memcpy(target, rest.data(), count);
    rest = rest.subspan(count);
}

// Uses no local objects with destructors, because errors leave the function by `longjmp`.
bool readPngRows(png_structp png, png_infop info, BYTE* pixels, std::size_t rowBytes, png_uint_32 height) {
    if (setjmp(png_jmpbuf(png))) return false;
    png_read_info(png, info);
    png_set_alpha_mode(png, PNG_ALPHA_PNG, PNG_DEFAULT_sRGB);
    png_set_expand(png);
    png_set_scale_16(png);
    png_set_gray_to_rgb(png);
    png_set_bgr(png);
    png_set_add_alpha(png, 0xFF, PNG_FILLER_AFTER);
    const int passes = png_set_interlace_handling(png);
    png_read_update_info(png, info);
    for (int pass = 0; pass < passes; ++pass) {
        for (png_uint_32 y = 0; y < height; ++y) png_read_row(png, pixels + y * rowBytes, nullptr);
    }
    return true;
}

// Reads the pixels as blue, green, red and opacity.
bool readInPasses(std::span<const BYTE> file, BYTE* pixels, const png_image& image) {
    png_structp png = png_create_read_struct(
        PNG_LIBPNG_VER_STRING, nullptr, [](png_structp failed, png_const_charp) { png_longjmp(failed, 1); },
        [](png_structp, png_const_charp) {});
    png_infop info = png ? png_create_info_struct(png) : nullptr;
    const struct Closer {
        png_structp& png;
        png_infop& info;
        ~Closer() { png_destroy_read_struct(&png, &info, nullptr); }
    } closer{png, info};
    if (!info) throw std::bad_alloc();
    png_set_read_fn(png, &file, readNextBytes);
    return readPngRows(png, info, pixels, std::size_t{image.width} * 4, image.height);
}

DecodedPicture decodePng(std::span<const BYTE> bytes) {
    png_image image = {};
    image.version = PNG_IMAGE_VERSION;
    if (!png_image_begin_read_from_memory(&image, bytes.data(), bytes.size())) return failedPng(image);
    const struct Closer {
        png_image& image;
        ~Closer() { png_image_free(&image); }
    } closer{image};
    // Treats 16-bit colours as sRGB if the file doesn't say what they are. The PNG library would treat them
    // as linear light.
    image.flags |= PNG_IMAGE_FLAG_16BIT_sRGB;
    // Refuses a picture that is larger than its bytes can hold even at PNG's best compression, so it can't be
    // complete.
    constexpr std::uint64_t bestCompression = 1032;
    if (std::uint64_t{image.width} * image.height / 8 > bytes.size() * bestCompression) {
        return failedPicture(PictureFailure::damaged);
    }
    const SIZE resolution = pngResolution(bytes);
    std::optional<NewPackedBitmap> bitmap;
    if (const PictureFailure failure = createPixels(bitmap, image.width, image.height, resolution);
        failure != PictureFailure::none) {
        return failedPicture(failure);
    }
    const auto upright = [&] {
        constexpr DWORD cameraNotes = 0x65584966;
        const SIZE size{static_cast<LONG>(image.width), static_cast<LONG>(image.height)};
        return uprightPicture(*bitmap, size, resolution, orientationIn(partOfPng(bytes, cameraNotes)));
    };
    const bool isDeep = isDeepAndInterlaced(bytes);
    if (!(image.format & PNG_FORMAT_FLAG_ALPHA) && !isDeep) {
        image.format = PNG_FORMAT_BGR;
        const auto stride = -static_cast<png_int_32>(bitmap->rowBytes());
        if (!png_image_finish_read(&image, nullptr, bitmap->row(image.height - 1), stride, nullptr))
            return failedPng(image);
        return upright();
    }
    image.format = PNG_FORMAT_BGRA;
    const GlobalBlockPtr pixels = GlobalBlock::allocate(PNG_IMAGE_SIZE(image));
    if (!pixels) throw std::bad_alloc();
    if (isDeep) {
        if (!readInPasses(bytes, pixels->data(), image)) return failedPicture(PictureFailure::damaged);
    } else if (!png_image_finish_read(&image, nullptr, pixels->data(), 0, nullptr)) {
        return failedPng(image);
    }
    // Blends the colours with the paper here. The PNG library would blend them as linear light, unlike all
    // other programs, which makes shadows and soft edges too light.
    const BYTE* next = pixels->data();
    for (png_uint_32 y = 0; y < image.height; ++y) {
        BYTE* row = bitmap->row(y);
        for (png_uint_32 x = 0; x < image.width; ++x, next += 4) {
            for (int i = 0; i < 3; ++i) *row++ = onPaper(next[i], next[3]);
        }
    }
    return upright();
}

struct PictureForm {
    std::string_view begin;
    DecodedPicture (*decode)(std::span<const BYTE>);
};
constexpr std::string_view jpegBegin = "\xFF\xD8\xFF";
const PictureForm forms[] = {
    {"BM", decodeBitmapFile},
    {"\x89PNG\r\n\x1A\n", decodePng},
    {std::string_view("II*\0", 4), decodeTiff},
    {std::string_view("MM\0*", 4), decodeTiff},
};

}  // namespace

DecodedPicture decodePicture(std::span<const BYTE> bytes, SIZE enough) {
    const std::string_view content(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    if (content.starts_with(jpegBegin)) return decodeJpeg(bytes, enough);
    for (const PictureForm& form : forms) {
        if (content.starts_with(form.begin)) return form.decode(bytes);
    }
    return failedPicture(PictureFailure::unknownFormat);
}

DecodedPicture decodePictureFile(TextView path) {
    using Cause = CFileException::Cause;
    CFile file;
    switch (const Cause cause = file.open(path, CFile::modeRead | CFile::shareDenyNone)) {
        case Cause::none:
            break;
        case Cause::badPath:
            return failedPicture(PictureFailure::pathNotFound);
        case Cause::fileNotFound:
            return failedPicture(PictureFailure::fileNotFound);
        case Cause::tooManyOpenFiles:
        case Cause::hardwareError:
            throw CFileException(cause);
        default:
            return failedPicture(PictureFailure::accessDenied);
    }
    try {
        const GlobalBlockPtr bytes = GlobalBlock::allocate(file.length());
        if (!bytes) throw std::bad_alloc();
        const std::uint32_t count = file.read(bytes->data(), static_cast<std::uint32_t>(bytes->size()));
        return decodePicture(bytes->bytes().first(count));
    } catch (const CFileException& failure) {
        if (failure.cause == Cause::hardwareError) throw;
        return failedPicture(PictureFailure::damaged);
    }
}

}  // namespace varnock
