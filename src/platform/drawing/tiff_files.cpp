/*
 * Decodes a TIFF file from memory into a packed bitmap. Upright scans with one bit per pixel are
 * copied line by line into a bitmap of the same depth; other pictures go through the library's
 * RGBA conversion into a temporary block, are blended with white and then turned upright. The
 * library reports shortages through a handler that only sets a flag, and `decodeTiff` throws on
 * that flag once the library's handles are closed.
 */
#include "platform/drawing/tiff_files.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <memory>
#include <new>

#include <tiffio.h>

#include "platform/drawing/decoded_bitmap.h"

namespace varnock {

namespace {

// A file in memory, with the functions through which the TIFF library reads it.
struct TiffSource {
    std::span<const BYTE> bytes;
    std::uint64_t position = 0;

    static TiffSource& of(thandle_t handle) { return *static_cast<TiffSource*>(handle); }
    static tmsize_t read(thandle_t handle, void* buffer, tmsize_t count) {
        TiffSource& self = of(handle);
        // Without the first test, a position beyond the end would make the subtraction below wrap
        // to a huge count.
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
        // The offset is unsigned, so a step back arrives as a huge number and the sum wraps to the
        // right place: from 100, a step of -8 gives 92.
        self.position = offset + (from == SEEK_CUR   ? self.position
                                  : from == SEEK_END ? self.bytes.size()
                                                     : 0);
        return self.position;
    }
    static int close(thandle_t) { return 0; }
    static toff_t size(thandle_t handle) { return of(handle).bytes.size(); }
};

// Handles an error message of the TIFF library. Sets `isMemoryShort` if memory was exhausted, because the
// library may then return an incomplete picture. Checks both `errno` and the message: successful allocations
// may also set `errno`, and damaged files with impossible sizes cause the same messages.
int noteShortage(TIFF*, void* isMemoryShort, const char*, const char* format, va_list values) {
    // Reads `errno` first, because formatting the message may change it.
    const bool mayBeShort = errno == ENOMEM;
    char text[256] = {};
    std::vsnprintf(text, sizeof text, format, values);
    for (const char* word : {"memory", "alloc", "space"}) {
        if (mayBeShort && std::strstr(text, word)) *static_cast<bool*>(isMemoryShort) = true;
    }
    // Tells the library that the message is handled, so it doesn't also go to the global handler.
    return 1;
}

// Whether the picture is a scan in black and white. Such a scan may have so many pixels that its bitmap must
// have only one bit for each.
bool isBlackAndWhite(TIFF* file) {
    // `meaning` starts as a value that fails the test below, so a file without this tag takes the
    // general path.
    std::uint16_t bits = 0, samples = 0, meaning = PHOTOMETRIC_PALETTE;
    TIFFGetFieldDefaulted(file, TIFFTAG_BITSPERSAMPLE, &bits);
    TIFFGetFieldDefaulted(file, TIFFTAG_SAMPLESPERPIXEL, &samples);
    TIFFGetField(file, TIFFTAG_PHOTOMETRIC, &meaning);
    // Leaves out tiled files, because `readBlackAndWhite` reads scanlines, which they don't have.
    return bits == 1 && samples == 1 && meaning <= PHOTOMETRIC_MINISBLACK && !TIFFIsTiled(file);
}

DecodedPicture readBlackAndWhite(TIFF* file, std::uint32_t width, std::uint32_t height, SIZE resolution) {
    std::optional<NewPackedBitmap> bitmap;
    if (const PictureFailure failure = createPixels(bitmap, width, height, resolution, 1);
        failure != PictureFailure::none) {
        return failedPicture(failure);
    }
    std::uint16_t meaning = 0;
    TIFFGetField(file, TIFFTAG_PHOTOMETRIC, &meaning);
    std::vector<BYTE> line(static_cast<std::size_t>(TIFFScanlineSize(file)));
    // Makes a set bit white in both cases: with white stored as 0, a byte 0xF0 becomes 0x0F.
    const BYTE inverted = meaning == PHOTOMETRIC_MINISWHITE ? 0xFF : 0;
    const std::size_t count = std::min(line.size(), bitmap->rowBytes());
    for (std::uint32_t y = 0; y < height; ++y) {
        if (TIFFReadScanline(file, line.data(), y) != 1) return failedPicture(PictureFailure::damaged);
        BYTE* const row = bitmap->row(y);
        for (std::size_t i = 0; i < count; ++i) row[i] = line[i] ^ inverted;
    }
    return {.bitmap = bitmap->take()};
}

DecodedPicture readTiff(std::span<const BYTE> bytes, bool& isMemoryShort) {
    const std::unique_ptr<TIFFOpenOptions, void (*)(TIFFOpenOptions*)> options(TIFFOpenOptionsAlloc(),
                                                                               TIFFOpenOptionsFree);
    if (!options) throw std::bad_alloc();
    TIFFOpenOptionsSetErrorHandlerExtR(options.get(), noteShortage, &isMemoryShort);
    TIFFOpenOptionsSetWarningHandlerExtR(options.get(), noteShortage, &isMemoryShort);
    // Lets the library refuse a block larger than `maxPixels` pixels of 4 bytes, which a damaged
    // file may ask for.
    TIFFOpenOptionsSetMaxSingleMemAlloc(options.get(), maxPixels * 4);
    // Must be declared before `file`, so that it still exists when `TIFFClose` uses it.
    TiffSource source{bytes};
    const std::unique_ptr<TIFF, void (*)(TIFF*)> file(
        TIFFClientOpenExt("picture", "rm", &source, TiffSource::read, TiffSource::write, TiffSource::seek,
                          TiffSource::close, TiffSource::size, nullptr, nullptr, options.get()),
        TIFFClose);
    if (!file) return failedPicture(PictureFailure::damaged);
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
    // Converts to pixels per inch: 100 per centimetre are 254 per inch. Without a unit the numbers
    // give only proportions, so the scale is 0.
    const double scale = unit == RESUNIT_INCH ? 1 : unit == RESUNIT_CENTIMETER ? 2.54 : 0;
    const SIZE resolution{pixelsPerMetre(across * scale), pixelsPerMetre(down * scale)};
    // Only for pictures stored upright, because this path doesn't turn them.
    if (orientation == ORIENTATION_TOPLEFT && isBlackAndWhite(file.get()))
        return readBlackAndWhite(file.get(), width, height, resolution);
    std::optional<NewPackedBitmap> bitmap;
    if (const PictureFailure failure = createPixels(bitmap, width, height, resolution);
        failure != PictureFailure::none) {
        return failedPicture(failure);
    }
    char reason[1024];
    if (!TIFFRGBAImageOK(file.get(), reason)) return failedPicture(PictureFailure::unsupported);
    // The library writes 4 bytes per pixel, but the loop below stores 3 in the bitmap's rows, so
    // the conversion needs a block of its own.
    const GlobalBlockPtr pixels = GlobalBlock::allocate(std::size_t{width} * height * 4);
    if (!pixels) throw std::bad_alloc();
    auto* colours = reinterpret_cast<std::uint32_t*>(pixels->data());
    constexpr int stopAtErrors = 1;
    // Requests the file's own orientation, which leaves the rows as they are stored.
    if (!TIFFReadRGBAImageOriented(file.get(), width, height, colours, orientation, stopAtErrors)) {
        return failedPicture(PictureFailure::damaged);
    }
    for (std::uint32_t y = 0; y < height; ++y) {
        BYTE* row = bitmap->row(y);
        for (std::uint32_t x = 0; x < width; ++x) {
            // For example, red at opacity 128 arrives as red 128, green 0 and blue 0. The paper
            // adds 127 to each, which gives red 255, green 127 and blue 127.
            const std::uint32_t colour = *colours++;
            // Blends the pixel with white paper. Its colours are already multiplied by its opacity.
            const auto paper = static_cast<BYTE>(255 - TIFFGetA(colour));
            *row++ = static_cast<BYTE>(std::min<std::uint32_t>(255, TIFFGetB(colour) + paper));
            *row++ = static_cast<BYTE>(std::min<std::uint32_t>(255, TIFFGetG(colour) + paper));
            *row++ = static_cast<BYTE>(std::min<std::uint32_t>(255, TIFFGetR(colour) + paper));
        }
    }
    return uprightPicture(*bitmap, {static_cast<LONG>(width), static_cast<LONG>(height)}, resolution,
                          orientation);
}

}  // namespace

DecodedPicture decodeTiff(std::span<const BYTE> bytes) {
    bool isMemoryShort = false;
    // Clears an older ENOMEM, which `noteShortage` could otherwise take for a new one.
    errno = 0;
    DecodedPicture picture = readTiff(bytes, isMemoryShort);
    // Thrown only here, so that the exception doesn't pass through the library's C code. It
    // replaces even a picture that seemed complete.
    if (isMemoryShort) throw std::bad_alloc();
    return picture;
}

}  // namespace varnock
