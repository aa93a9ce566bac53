#include "platform/drawing/picture_decoder.h"

#include <algorithm>
#include <cerrno>
#include <csetjmp>
#include <cstdio>
#include <cstring>
#include <memory>
#include <new>

#include <jerror.h>
#include <jpeglib.h>
#include <png.h>
#include <tiffio.h>

#include "platform/base/byte_order.h"
#include "platform/drawing/bitmap.h"
#include "platform/files/file.h"

namespace varnock {

namespace {

constexpr std::int64_t mostPixels = std::int64_t{1} << 27;
constexpr LONG metresPerThousandInches = 254;  // in tenths of a metre

LONG perMetre(double perInch) {
    const double value = perInch * 10000 / metresPerThousandInches;
    return value > 0 && value < 1e7 ? static_cast<LONG>(value + 0.5) : 0;
}

DecodedPicture failed(PictureFailure failure) {
    return {{}, failure};
}

// Makes a bitmap of 24 bits a pixel, unless its size alone is a failure.
PictureFailure create(std::optional<NewPackedBitmap>& bitmap, std::int64_t width, std::int64_t height,
                      SIZE pixelsPerMetre) {
    if (width < 1 || height < 1) return PictureFailure::damaged;
    if (width > Bitmap::maximumExtent || height > Bitmap::maximumExtent || width * height > mostPixels) {
        return PictureFailure::tooLarge;
    }
    bitmap.emplace(static_cast<LONG>(width), static_cast<LONG>(height), 24, pixelsPerMetre);
    if (!*bitmap) throw std::bad_alloc();
    return PictureFailure::none;
}

// The header in its oldest form: newer ones describe the colours further, which metafiles and stored pictures
// can't hold.
std::vector<BYTE> usualHeader(std::span<const BYTE> packed, const PackedBitmapLayout& layout) {
    BITMAPINFOHEADER header;
    if (layout.headerSize <= sizeof header) {
        const auto whole = packed.first(layout.bitsOffset);
        return {whole.begin(), whole.end()};
    }
    std::memcpy(&header, packed.data(), sizeof header);
    header.biSize = sizeof header;
    std::vector<BYTE> start(sizeof header);
    std::memcpy(start.data(), &header, sizeof header);
    if (layout.compression == BitmapCompression::bitFields) {
        start.resize(sizeof header + sizeof layout.masks);
        std::memcpy(start.data() + sizeof header, layout.masks.data(), sizeof layout.masks);
    }
    const auto colours = packed.subspan(layout.colourOffset, layout.bitsOffset - layout.colourOffset);
    start.insert(start.end(), colours.begin(), colours.end());
    return start;
}

DecodedPicture decodeBitmapFile(std::span<const BYTE> bytes) {
    constexpr std::size_t fileHeader = 14;
    if (bytes.size() < fileHeader) return failed(PictureFailure::damaged);
    const std::size_t bits = loadLittle<DWORD>(bytes.data() + 10);
    const std::span<const BYTE> packed = bytes.subspan(fileHeader);
    const std::optional<PackedBitmapLayout> layout = readPackedBitmap(packed);
    if (!layout) return failed(PictureFailure::damaged);
    if (std::int64_t{layout->width} * layout->height > mostPixels) return failed(PictureFailure::tooLarge);
    // The file may leave a gap before the pixels; a packed bitmap has none.
    const bool hasGap = bits > fileHeader + layout->bitsOffset && bits < bytes.size();
    const std::span<const BYTE> pixels = hasGap ? bytes.subspan(bits) : packed.subspan(layout->bitsOffset);
    const std::vector<BYTE> start = usualHeader(packed, *layout);
    GlobalBlockPtr block = GlobalBlock::allocate(start.size() + pixels.size());
    if (!block) throw std::bad_alloc();
    std::memcpy(block->data(), start.data(), start.size());
    if (!pixels.empty()) std::memcpy(block->data() + start.size(), pixels.data(), pixels.size());
    if (!readPackedBitmap(block->bytes())) return failed(PictureFailure::damaged);
    return {std::move(block), PictureFailure::none};
}

// Pixels per metre as the file declares them, else 0.
LONG pngResolution(std::span<const BYTE> bytes) {
    for (std::size_t at = 8; bytes.size() - at >= 21;) {
        const DWORD length = loadBig<DWORD>(bytes.data() + at);
        const DWORD kind = loadBig<DWORD>(bytes.data() + at + 4);
        constexpr DWORD physicalSize = 0x70485973, pixels = 0x49444154;
        constexpr BYTE metres = 1;
        if (kind == physicalSize && length == 9 && bytes[at + 16] == metres) {
            const DWORD value = loadBig<DWORD>(bytes.data() + at + 8);
            return value < 10'000'000 ? static_cast<LONG>(value) : 0;
        }
        if (kind == pixels || length > bytes.size() - at - 12) break;
        at += length + std::size_t{12};
        if (at > bytes.size()) break;
    }
    return 0;
}

// "Out of memory" and "insufficient memory" are the PNG library's words.
DecodedPicture failedPng(const png_image& image) {
    if (std::string_view(image.message).ends_with(" memory")) throw std::bad_alloc();
    return failed(PictureFailure::damaged);
}

DecodedPicture decodePng(std::span<const BYTE> bytes) {
    png_image image = {};
    image.version = PNG_IMAGE_VERSION;
    if (!png_image_begin_read_from_memory(&image, bytes.data(), bytes.size())) return failedPng(image);
    const struct Closer {
        png_image& image;
        ~Closer() { png_image_free(&image); }
    } closer{image};
    // The PNG library would take colours of 16 bits for light, where the file doesn't tell.
    image.flags |= PNG_IMAGE_FLAG_16BIT_sRGB;
    // PNG packs nothing more tightly, so a larger picture can't be whole.
    constexpr std::uint64_t bestCompression = 1032;
    if (std::uint64_t{image.width} * image.height / 8 > bytes.size() * bestCompression) {
        return failed(PictureFailure::damaged);
    }
    const LONG resolution = pngResolution(bytes);
    std::optional<NewPackedBitmap> bitmap;
    if (const PictureFailure failure = create(bitmap, image.width, image.height, {resolution, resolution});
        failure != PictureFailure::none) {
        return failed(failure);
    }
    if (!(image.format & PNG_FORMAT_FLAG_ALPHA)) {
        image.format = PNG_FORMAT_BGR;
        const auto stride = -static_cast<png_int_32>(bitmap->rowBytes());
        if (!png_image_finish_read(&image, nullptr, bitmap->row(image.height - 1), stride, nullptr))
            return failedPng(image);
        return {bitmap->take(), PictureFailure::none};
    }
    image.format = PNG_FORMAT_BGRA;
    const GlobalBlockPtr pixels = GlobalBlock::allocate(PNG_IMAGE_SIZE(image));
    if (!pixels) throw std::bad_alloc();
    if (!png_image_finish_read(&image, nullptr, pixels->data(), 0, nullptr)) return failedPng(image);
    // The PNG library would mix light with the paper and not colours, which no other program does: shadows
    // and soft edges would be too light.
    const BYTE* next = pixels->data();
    for (png_uint_32 y = 0; y < image.height; ++y) {
        BYTE* row = bitmap->row(y);
        for (png_uint_32 x = 0; x < image.width; ++x, next += 4) {
            for (int i = 0; i < 3; ++i)
                *row++ = static_cast<BYTE>((next[i] * next[3] + 255 * (255 - next[3]) + 127) / 255);
        }
    }
    return {bitmap->take(), PictureFailure::none};
}

struct JpegErrors {
    jpeg_error_mgr manager;
    std::jmp_buf escape;
    jpeg_progress_mgr progress;
};

constexpr int inksOfPrinters = 4;  // cyan, magenta, yellow and black

// `isLight`: each byte says how much light an ink leaves, not how much ink there is. Most programs store inks
// so, and mark the file.
void mixInks(const BYTE* inks, BYTE* row, JDIMENSION width, bool isLight) {
    const auto left = [isLight](BYTE ink) { return isLight ? ink : 255 - ink; };
    for (JDIMENSION x = 0; x < width; ++x, inks += inksOfPrinters, row += 3) {
        const int black = left(inks[3]);
        for (int i = 0; i < 3; ++i) row[2 - i] = static_cast<BYTE>((left(inks[i]) * black + 127) / 255);
    }
}

// Only plain values may live here: errors leave by a jump. `inks` has room for a row of them where the
// picture has inks.
bool readJpegRows(jpeg_decompress_struct& picture, JpegErrors& errors, const NewPackedBitmap& bitmap,
                  BYTE* inks) {
    if (setjmp(errors.escape)) return false;
    jpeg_start_decompress(&picture);
    while (picture.output_scanline < picture.output_height) {
        BYTE* row = bitmap.row(picture.output_scanline);
        JSAMPROW rows[] = {inks ? inks : row};
        if (jpeg_read_scanlines(&picture, rows, 1) != 1) return false;
        if (inks) mixInks(inks, row, picture.output_width, picture.saw_Adobe_marker);
    }
    return true;
}

// What a camera tells of a photograph, in the form of a TIFF file. The JPEG library would keep all such
// parts, and take endless time for the thousands that a damaged file may have.
std::span<const BYTE> cameraNotes(std::span<const BYTE> jpeg) {
    constexpr std::string_view heading("Exif\0\0", 6);
    constexpr std::size_t markerSize = 2, lengthSize = 2;
    constexpr BYTE startOfScan = 0xDA;
    std::size_t at = markerSize;
    while (at + markerSize + lengthSize <= jpeg.size() && jpeg[at] == 0xFF && jpeg[at + 1] != startOfScan) {
        const std::size_t length = loadBig<WORD>(&jpeg[at + markerSize]);
        const std::span<const BYTE> part =
            jpeg.subspan(at + markerSize).first(std::min(length, jpeg.size() - at - markerSize));
        const std::string_view text(reinterpret_cast<const char*>(part.data()), part.size());
        if (jpeg[at + 1] == JPEG_APP0 + 1 &&
            text.substr(std::min(lengthSize, text.size())).starts_with(heading))
            return part.subspan(lengthSize + heading.size());
        at += markerSize + length;
    }
    return {};
}

// How the camera was held, as the TIFF library numbers it.
int orientationOf(std::span<const BYTE> jpeg) {
    constexpr WORD shortNumber = 3;
    constexpr std::size_t entrySize = 12;
    const std::span<const BYTE> told = cameraNotes(jpeg);
    const bool isLittle = !told.empty() && told[0] == 'I';
    const auto numberAt = [&]<class Number>(std::size_t at, Number) -> Number {
        if (at + sizeof(Number) > told.size()) return 0;
        return isLittle ? loadLittle<Number>(&told[at]) : loadBig<Number>(&told[at]);
    };
    const auto wordAt = [&](std::size_t at) { return numberAt(at, WORD{}); };
    const std::size_t list = numberAt(4, DWORD{});
    for (std::size_t i = 0; i < wordAt(list); ++i) {
        const std::size_t entry = list + 2 + entrySize * i;
        if (wordAt(entry) != TIFFTAG_ORIENTATION || wordAt(entry + 2) != shortNumber) continue;
        const int orientation = wordAt(entry + 8);
        return orientation <= ORIENTATION_LEFTBOT ? orientation : ORIENTATION_TOPLEFT;
    }
    return ORIENTATION_TOPLEFT;
}

// The picture as it was seen.
DecodedPicture upright(const NewPackedBitmap& bitmap, LONG width, LONG height, SIZE pixelsPerMetre,
                       int orientation) {
    const auto isOneOf = [orientation](auto... others) { return ((orientation == others) || ...); };
    const bool isSideways = orientation >= ORIENTATION_LEFTTOP;
    const bool fromRight =
        isOneOf(ORIENTATION_TOPRIGHT, ORIENTATION_BOTRIGHT, ORIENTATION_RIGHTBOT, ORIENTATION_LEFTBOT);
    const bool fromBottom =
        isOneOf(ORIENTATION_BOTRIGHT, ORIENTATION_BOTLEFT, ORIENTATION_RIGHTTOP, ORIENTATION_RIGHTBOT);
    std::optional<NewPackedBitmap> result;
    if (isSideways) {
        std::swap(pixelsPerMetre.cx, pixelsPerMetre.cy);
        create(result, height, width, pixelsPerMetre);
    } else {
        create(result, width, height, pixelsPerMetre);
    }
    for (LONG y = 0; y < height; ++y) {
        const BYTE* pixel = bitmap.row(static_cast<std::size_t>(y));
        const LONG down = fromBottom ? height - 1 - y : y;
        for (LONG x = 0; x < width; ++x, pixel += 3) {
            const LONG across = fromRight ? width - 1 - x : x;
            BYTE* const row = result->row(static_cast<std::size_t>(isSideways ? across : down));
            std::copy_n(pixel, 3, row + std::ptrdiff_t{3} * (isSideways ? down : across));
        }
    }
    return {result->take(), PictureFailure::none, isSideways};
}

bool readJpegHeader(jpeg_decompress_struct& picture, JpegErrors& errors, std::span<const BYTE> bytes) {
    if (setjmp(errors.escape)) return false;
    jpeg_mem_src(&picture, bytes.data(), static_cast<unsigned long>(bytes.size()));
    return jpeg_read_header(&picture, TRUE) == JPEG_HEADER_OK;
}

DecodedPicture failedJpeg(const JpegErrors& errors) {
    if (errors.manager.msg_code == JERR_OUT_OF_MEMORY) throw std::bad_alloc();
    return failed(PictureFailure::damaged);
}

DecodedPicture decodeJpeg(std::span<const BYTE> bytes) {
    jpeg_decompress_struct picture = {};
    JpegErrors errors;
    picture.err = jpeg_std_error(&errors.manager);
    errors.manager.error_exit = [](j_common_ptr info) {
        std::longjmp(reinterpret_cast<JpegErrors*>(info->err)->escape, 1);
    };
    errors.manager.output_message = [](j_common_ptr) {};
    if (setjmp(errors.escape)) throw std::bad_alloc();
    jpeg_create_decompress(&picture);
    // Many passes over a large picture cost endless time for few bytes.
    errors.progress = {};
    errors.progress.progress_monitor = [](j_common_ptr info) {
        constexpr int mostPasses = 100;
        if (reinterpret_cast<j_decompress_ptr>(info)->input_scan_number > mostPasses)
            info->err->error_exit(info);
    };
    picture.progress = &errors.progress;
    const struct Closer {
        jpeg_decompress_struct& picture;
        ~Closer() { jpeg_destroy_decompress(&picture); }
    } closer{picture};
    if (!readJpegHeader(picture, errors, bytes)) return failedJpeg(errors);
    const bool hasInks = picture.num_components == inksOfPrinters;
    if (picture.num_components != 1 && picture.num_components != 3 && !hasInks)
        return failed(PictureFailure::unsupported);

    const double scale = picture.density_unit == 1 ? 1 : picture.density_unit == 2 ? 2.54 : 0;
    const SIZE resolution{perMetre(picture.X_density * scale), perMetre(picture.Y_density * scale)};
    std::optional<NewPackedBitmap> bitmap;
    if (const PictureFailure failure = create(bitmap, picture.image_width, picture.image_height, resolution);
        failure != PictureFailure::none) {
        return failed(failure);
    }
    picture.out_color_space = hasInks ? JCS_CMYK : JCS_EXT_BGR;
    std::vector<BYTE> inks(hasInks ? picture.image_width * std::size_t{inksOfPrinters} : 0);
    if (!readJpegRows(picture, errors, *bitmap, hasInks ? inks.data() : nullptr)) return failedJpeg(errors);
    const int orientation = orientationOf(bytes);
    if (orientation <= ORIENTATION_TOPLEFT) return {bitmap->take(), PictureFailure::none};
    return upright(*bitmap, static_cast<LONG>(picture.image_width), static_cast<LONG>(picture.image_height),
                   resolution, orientation);
}

// A file in memory, as the TIFF library wants it.
struct TiffSource {
    std::span<const BYTE> bytes;
    std::uint64_t position = 0;

    static TiffSource& of(thandle_t handle) { return *static_cast<TiffSource*>(handle); }
    static tmsize_t read(thandle_t handle, void* buffer, tmsize_t count) {
        TiffSource& self = of(handle);
        if (self.position >= self.bytes.size() || count <= 0) return 0;
        const std::size_t some =
            std::min<std::size_t>(static_cast<std::size_t>(count), self.bytes.size() - self.position);
        std::memcpy(buffer, self.bytes.data() + self.position, some);
        self.position += some;
        return static_cast<tmsize_t>(some);
    }
    static tmsize_t write(thandle_t, void*, tmsize_t) { return 0; }
    static toff_t seek(thandle_t handle, toff_t offset, int from) {
        TiffSource& self = of(handle);
        self.position = offset + (from == SEEK_CUR   ? self.position
                                  : from == SEEK_END ? self.bytes.size()
                                                     : 0);
        return self.position;
    }
    static int close(thandle_t) { return 0; }
    static toff_t size(thandle_t handle) { return of(handle).bytes.size(); }
};

// The TIFF library says in many words that memory ran out, and then leaves out what it had none for. `errno`
// alone proves nothing, as allocations that succeed may set it too; nor do the words, as damaged files have
// impossible sizes.
int noteShortage(TIFF*, void* isMemoryShort, const char*, const char* format, va_list values) {
    const bool mayBeShort = errno == ENOMEM;
    char text[256] = {};
    std::vsnprintf(text, sizeof text, format, values);
    for (const char* word : {"memory", "alloc", "space"}) {
        if (mayBeShort && std::strstr(text, word)) *static_cast<bool*>(isMemoryShort) = true;
    }
    return 1;
}

DecodedPicture readTiff(std::span<const BYTE> bytes, bool& isMemoryShort) {
    const std::unique_ptr<TIFFOpenOptions, void (*)(TIFFOpenOptions*)> options(TIFFOpenOptionsAlloc(),
                                                                               TIFFOpenOptionsFree);
    if (!options) throw std::bad_alloc();
    TIFFOpenOptionsSetErrorHandlerExtR(options.get(), noteShortage, &isMemoryShort);
    TIFFOpenOptionsSetWarningHandlerExtR(options.get(), noteShortage, &isMemoryShort);
    TIFFOpenOptionsSetMaxSingleMemAlloc(options.get(), mostPixels * 4);
    TiffSource source{bytes};
    const std::unique_ptr<TIFF, void (*)(TIFF*)> file(
        TIFFClientOpenExt("picture", "rm", &source, TiffSource::read, TiffSource::write, TiffSource::seek,
                          TiffSource::close, TiffSource::size, nullptr, nullptr, options.get()),
        TIFFClose);
    if (!file) return failed(PictureFailure::damaged);
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    TIFFGetField(file.get(), TIFFTAG_IMAGEWIDTH, &width);
    TIFFGetField(file.get(), TIFFTAG_IMAGELENGTH, &height);
    float across = 0;
    float down = 0;
    std::uint16_t unit = RESUNIT_INCH;
    TIFFGetField(file.get(), TIFFTAG_XRESOLUTION, &across);
    TIFFGetField(file.get(), TIFFTAG_YRESOLUTION, &down);
    TIFFGetFieldDefaulted(file.get(), TIFFTAG_RESOLUTIONUNIT, &unit);
    std::uint16_t orientation = ORIENTATION_TOPLEFT;
    TIFFGetFieldDefaulted(file.get(), TIFFTAG_ORIENTATION, &orientation);
    const double scale = unit == RESUNIT_INCH ? 1 : unit == RESUNIT_CENTIMETER ? 2.54 : 0;
    const SIZE resolution{perMetre(across * scale), perMetre(down * scale)};
    std::optional<NewPackedBitmap> bitmap;
    if (const PictureFailure failure = create(bitmap, width, height, resolution);
        failure != PictureFailure::none) {
        return failed(failure);
    }
    char reason[1024];
    if (!TIFFRGBAImageOK(file.get(), reason)) return failed(PictureFailure::unsupported);
    const GlobalBlockPtr pixels = GlobalBlock::allocate(std::size_t{width} * height * 4);
    if (!pixels) throw std::bad_alloc();
    auto* colours = reinterpret_cast<std::uint32_t*>(pixels->data());
    constexpr int stopAtErrors = 1;
    // Its own orientation leaves the rows as they are stored.
    if (!TIFFReadRGBAImageOriented(file.get(), width, height, colours, orientation, stopAtErrors)) {
        return failed(PictureFailure::damaged);
    }
    for (std::uint32_t y = 0; y < height; ++y) {
        BYTE* row = bitmap->row(y);
        for (std::uint32_t x = 0; x < width; ++x) {
            const std::uint32_t colour = *colours++;
            // Colours were multiplied by how much they cover; the paper shines through the rest.
            const auto paper = static_cast<BYTE>(255 - TIFFGetA(colour));
            *row++ = static_cast<BYTE>(std::min<std::uint32_t>(255, TIFFGetB(colour) + paper));
            *row++ = static_cast<BYTE>(std::min<std::uint32_t>(255, TIFFGetG(colour) + paper));
            *row++ = static_cast<BYTE>(std::min<std::uint32_t>(255, TIFFGetR(colour) + paper));
        }
    }
    if (orientation == ORIENTATION_TOPLEFT) return {bitmap->take(), PictureFailure::none};
    return upright(*bitmap, static_cast<LONG>(width), static_cast<LONG>(height), resolution, orientation);
}

DecodedPicture decodeTiff(std::span<const BYTE> bytes) {
    bool isMemoryShort = false;
    errno = 0;
    DecodedPicture picture = readTiff(bytes, isMemoryShort);
    if (isMemoryShort) throw std::bad_alloc();
    return picture;
}

struct PictureForm {
    std::string_view begin;
    DecodedPicture (*decode)(std::span<const BYTE>);
};
const PictureForm forms[] = {
    {"BM", decodeBitmapFile},
    {"\x89PNG\r\n\x1A\n", decodePng},
    {"\xFF\xD8\xFF", decodeJpeg},
    {std::string_view("II*\0", 4), decodeTiff},
    {std::string_view("MM\0*", 4), decodeTiff},
};

}  // namespace

DecodedPicture decodePicture(std::span<const BYTE> bytes) {
    const std::string_view content(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    for (const PictureForm& form : forms) {
        if (content.starts_with(form.begin)) return form.decode(bytes);
    }
    return failed(PictureFailure::unknownFormat);
}

DecodedPicture decodePictureFile(TextView path) {
    using Cause = CFileException::Cause;
    CFile file;
    switch (const Cause cause = file.open(path, CFile::modeRead | CFile::shareDenyNone)) {
        case Cause::none:
            break;
        case Cause::badPath:
            return failed(PictureFailure::pathNotFound);
        case Cause::fileNotFound:
            return failed(PictureFailure::fileNotFound);
        case Cause::tooManyOpenFiles:
        case Cause::hardwareError:
            throw CFileException(cause);
        default:
            return failed(PictureFailure::accessDenied);
    }
    try {
        const GlobalBlockPtr bytes = GlobalBlock::allocate(file.length());
        if (!bytes) throw std::bad_alloc();
        const std::uint32_t count = file.read(bytes->data(), static_cast<std::uint32_t>(bytes->size()));
        return decodePicture(bytes->bytes().first(count));
    } catch (const CFileException& failure) {
        if (failure.cause == Cause::hardwareError) throw;
        return failed(PictureFailure::damaged);
    }
}

}  // namespace varnock
