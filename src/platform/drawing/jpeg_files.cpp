#include "platform/drawing/jpeg_files.h"

#include <algorithm>
#include <csetjmp>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <new>
#include <string_view>

#include <jerror.h>
#include <jpeglib.h>
#include <tiffio.h>

#include "platform/base/byte_order.h"
#include "platform/drawing/bitmap.h"
#include "platform/drawing/decoded_bitmap.h"

namespace varnock {

namespace {

struct JpegErrors {
    jpeg_error_mgr manager;
    std::jmp_buf escape;
    jpeg_progress_mgr progress;
};

constexpr int inksOfPrinters = 4;  // cyan, magenta, yellow and black

// Converts a row of CMYK pixels to BGR. A value of 255 means no ink. The standard also allows 0 for that, but
// picture programs don't write such files.
void mixInks(const BYTE* inks, BYTE* row, JDIMENSION width) {
    for (JDIMENSION x = 0; x < width; ++x, inks += inksOfPrinters, row += 3) {
        for (int i = 0; i < 3; ++i) row[2 - i] = static_cast<BYTE>((inks[i] * inks[3] + 127) / 255);
    }
}

// Reads the pixels. Uses no local objects with destructors, because errors leave the function by `longjmp`.
// `inks` is a buffer for one row of a CMYK picture, or null for others.
bool readJpegRows(jpeg_decompress_struct& picture, JpegErrors& errors, const NewPackedBitmap& bitmap,
                  BYTE* inks) {
    if (setjmp(errors.escape)) return false;
    jpeg_start_decompress(&picture);
    while (picture.output_scanline < picture.output_height) {
        BYTE* row = bitmap.row(picture.output_scanline);
        JSAMPROW rows[] = {inks ? inks : row};
        if (jpeg_read_scanlines(&picture, rows, 1) != 1) return false;
        if (inks) mixInks(inks, row, picture.output_width);
    }
    return true;
}

// Returns the offset at which the picture ends in a file of `size` bytes, or 0 if the picture is faulty.
// Other data may follow the picture.
std::size_t endOfJpeg(jpeg_decompress_struct& picture, JpegErrors& errors, std::size_t size) {
    if (setjmp(errors.escape)) return 0;
    jpeg_finish_decompress(&picture);
    return errors.manager.num_warnings ? 0 : size - picture.src->bytes_in_buffer;
}

constexpr std::size_t partHead = 4;  // the size of a segment's marker and length

// Calls `visit` for each segment before the pixels, with its marker and its bytes. Returns where the pixels
// begin, or the size of the file if there are none.
template <class Visit>
std::size_t visitParts(std::span<const BYTE> jpeg, Visit visit) {
    constexpr BYTE startOfScan = 0xDA, filling = 0xFF;
    std::size_t at = 2;
    while (at + partHead <= jpeg.size() && jpeg[at] == 0xFF) {
        if (jpeg[at + 1] == startOfScan) return at;
        if (jpeg[at + 1] == filling) {
            ++at;
            continue;
        }
        const std::size_t length = 2 + std::size_t{loadBig<WORD>(&jpeg[at + 2])};
        if (length >= partHead) visit(jpeg[at + 1], jpeg.subspan(at, std::min(length, jpeg.size() - at)));
        at += length;
    }
    return jpeg.size();
}

// Returns the Exif data that a camera adds to a photograph, in the form of a TIFF file. Searches for it
// without the JPEG library, which would take forever if a damaged file has thousands of Exif segments.
std::span<const BYTE> cameraNotes(std::span<const BYTE> jpeg) {
    constexpr std::string_view heading("Exif\0\0", 6);
    std::span<const BYTE> notes;
    visitParts(jpeg, [&](BYTE kind, std::span<const BYTE> part) {
        const std::string_view text(reinterpret_cast<const char*>(part.data()), part.size());
        if (notes.empty() && kind == JPEG_APP0 + 1 && text.substr(partHead).starts_with(heading))
            notes = part.subspan(partHead + heading.size());
    });
    return notes;
}

// Returns the file without its metadata, because recipients of a report needn't know where and by whom a
// photograph was taken. Returns nothing if the file has no pixels.
std::vector<BYTE> withoutNotes(std::span<const BYTE> jpeg) {
    constexpr int inksMark = JPEG_APP0 + 14, lastNote = JPEG_APP0 + 15;
    std::vector<BYTE> plain(jpeg.begin(), jpeg.begin() + 2);
    const std::size_t pixels = visitParts(jpeg, [&](BYTE kind, std::span<const BYTE> part) {
        const bool isNote = (kind > JPEG_APP0 && kind <= lastNote && kind != inksMark) || kind == JPEG_COM;
        if (!isNote) plain.insert(plain.end(), part.begin(), part.end());
    });
    if (pixels == jpeg.size()) return {};
    plain.insert(plain.end(), jpeg.begin() + static_cast<std::ptrdiff_t>(pixels), jpeg.end());
    return plain;
}

// Returns the offset after the picture's end marker. Cameras append more pictures, which are cut off there
// because they have metadata of their own.
std::size_t endOfPixels(std::span<const BYTE> jpeg, std::size_t pixels) {
    constexpr BYTE firstRestart = 0xD0, lastRestart = 0xD7, endOfImage = 0xD9;
    for (std::size_t at = pixels; at + partHead <= jpeg.size();) {
        const BYTE mark = jpeg[at] == 0xFF ? jpeg[at + 1] : 0;
        if (mark == 0 || mark == 0xFF || (mark >= firstRestart && mark <= lastRestart)) {
            ++at;
        } else if (mark == endOfImage) {
            return at + 2;
        } else {
            at += 2 + std::size_t{loadBig<WORD>(&jpeg[at + 2])};
        }
    }
    return jpeg.size();
}

// Returns an Exif segment that contains only the orientation.
std::vector<BYTE> noteOfOrientation(int orientation) {
    constexpr std::string_view before(
        "\xFF\xE1\0\x22"
        "Exif\0\0MM\0\x2A\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0",
        29);
    std::vector<BYTE> note(before.begin(), before.end());
    note.push_back(static_cast<BYTE>(orientation));
    note.resize(note.size() + 6);
    return note;
}

bool readJpegHeader(jpeg_decompress_struct& picture, JpegErrors& errors, std::span<const BYTE> bytes) {
    if (setjmp(errors.escape)) return false;
    jpeg_mem_src(&picture, bytes.data(), static_cast<unsigned long>(bytes.size()));
    return jpeg_read_header(&picture, TRUE) == JPEG_HEADER_OK;
}

DecodedPicture failedJpeg(const JpegErrors& errors) {
    if (errors.manager.msg_code == JERR_OUT_OF_MEMORY) throw std::bad_alloc();
    return failedPicture(PictureFailure::damaged);
}

// Writes the file. Uses no local objects with destructors, like `readJpegRows`.
bool writeJpeg(jpeg_compress_struct& file, JpegErrors& errors, const Bitmap& bitmap, BYTE*& bytes,
               unsigned long& size) {
    constexpr int quality = 90;
    if (setjmp(errors.escape)) return false;
    jpeg_create_compress(&file);
    jpeg_mem_dest(&file, &bytes, &size);
    file.image_width = static_cast<JDIMENSION>(bitmap.width());
    file.image_height = static_cast<JDIMENSION>(bitmap.height());
    file.input_components = sizeof(DWORD);
    file.in_color_space = JCS_EXT_BGRX;
    jpeg_set_defaults(&file);
    jpeg_set_quality(&file, quality, TRUE);
    file.optimize_coding = TRUE;
    jpeg_start_compress(&file, TRUE);
    while (file.next_scanline < file.image_height) {
        auto* row =
            reinterpret_cast<BYTE*>(const_cast<DWORD*>(bitmap.row(static_cast<LONG>(file.next_scanline))));
        jpeg_write_scanlines(&file, &row, 1);
    }
    jpeg_finish_compress(&file);
    return true;
}

void escapeFromErrors(JpegErrors& errors) {
    errors.manager.error_exit = [](j_common_ptr info) {
        std::longjmp(reinterpret_cast<JpegErrors*>(info->err)->escape, 1);
    };
    errors.manager.output_message = [](j_common_ptr) {};
}

}  // namespace

DecodedPicture decodeJpeg(std::span<const BYTE> bytes, SIZE enough) {
    jpeg_decompress_struct picture = {};
    JpegErrors errors;
    picture.err = jpeg_std_error(&errors.manager);
    escapeFromErrors(errors);
    if (setjmp(errors.escape)) throw std::bad_alloc();
    jpeg_create_decompress(&picture);
    // Limits the passes over the picture: a small file can demand so many that decoding takes forever.
    errors.progress = {};
    errors.progress.progress_monitor = [](j_common_ptr info) {
        constexpr int maxPasses = 100;
        if (reinterpret_cast<j_decompress_ptr>(info)->input_scan_number > maxPasses)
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
        return failedPicture(PictureFailure::unsupported);

    // Checks the whole picture even if it is scaled down, because decoding takes time for all its pixels.
    if (const PictureFailure failure = failureOfSize(picture.image_width, picture.image_height);
        failure != PictureFailure::none) {
        return failedPicture(failure);
    }
    // Lets the JPEG library reduce the picture to a half, a quarter or an eighth, but not below the size
    // `enough`. That size also suffices for photographs that are rotated afterwards, because they are fitted
    // into the same frame.
    const auto isEnough = [&](unsigned joined) {
        return enough.cx > 0 && enough.cy > 0 &&
               picture.image_width / joined >= static_cast<DWORD>(enough.cx) &&
               picture.image_height / joined >= static_cast<DWORD>(enough.cy);
    };
    while (picture.scale_denom < 8 && isEnough(picture.scale_denom * 2)) picture.scale_denom *= 2;
    const bool isWhole = picture.scale_denom == 1;
    jpeg_calc_output_dimensions(&picture);
    // Copies the size now, because data after the picture in a damaged file may change it in `picture`.
    const SIZE size{static_cast<LONG>(picture.output_width), static_cast<LONG>(picture.output_height)};

    const double scale = picture.density_unit == 1 ? 1 : picture.density_unit == 2 ? 2.54 : 0;
    const SIZE resolution{pixelsPerMetre(picture.X_density * scale),
                          pixelsPerMetre(picture.Y_density * scale)};
    std::optional<NewPackedBitmap> bitmap;
    if (const PictureFailure failure = createPixels(bitmap, size.cx, size.cy, resolution);
        failure != PictureFailure::none) {
        return failedPicture(failure);
    }
    picture.out_color_space = hasInks ? JCS_CMYK : JCS_EXT_BGR;
    std::vector<BYTE> inks(hasInks ? picture.output_width * std::size_t{inksOfPrinters} : 0);
    if (!readJpegRows(picture, errors, *bitmap, hasInks ? inks.data() : nullptr)) return failedJpeg(errors);
    const auto source = std::make_shared<JpegSource>();
    source->isGrey = picture.jpeg_color_space == JCS_GRAYSCALE;
    const bool hasUsualForm =
        (source->isGrey || picture.jpeg_color_space == JCS_YCbCr) && !picture.arith_code;
    const std::size_t end = endOfJpeg(picture, errors, bytes.size());
    const int orientation = orientationIn(cameraNotes(bytes));
    if (isWhole && orientation <= ORIENTATION_TOPLEFT && hasUsualForm && end != 0)
        source->file = withoutNotes(bytes.first(end));
    DecodedPicture decoded = uprightPicture(*bitmap, size, resolution, orientation);
    decoded.jpeg = source;
    return decoded;
}

std::vector<BYTE> jpegWithoutNotes(std::span<const BYTE> file) {
    constexpr BYTE start[] = {0xFF, 0xD8, 0xFF};
    if (file.size() < std::size(start) || !std::equal(std::begin(start), std::end(start), file.begin()))
        return {};
    const std::size_t pixels = visitParts(file, [](BYTE, std::span<const BYTE>) {});
    std::vector<BYTE> plain = withoutNotes(file.first(endOfPixels(file, pixels)));
    const int orientation = orientationIn(cameraNotes(file));
    if (!plain.empty() && orientation > ORIENTATION_TOPLEFT) {
        const std::vector<BYTE> note = noteOfOrientation(orientation);
        plain.insert(plain.begin() + 2, note.begin(), note.end());
    }
    return plain;
}

std::vector<BYTE> encodeJpeg(const Bitmap& bitmap) {
    jpeg_compress_struct file = {};
    JpegErrors errors;
    file.err = jpeg_std_error(&errors.manager);
    escapeFromErrors(errors);
    BYTE* bytes = nullptr;
    unsigned long size = 0;
    const bool isWritten = writeJpeg(file, errors, bitmap, bytes, size);
    jpeg_destroy_compress(&file);
    // Memory was exhausted, as nothing else can fail. The bytes aren't freed: the JPEG library may have done
    // so already.
    if (!isWritten) throw std::bad_alloc();
    const std::unique_ptr<BYTE, void (*)(void*)> owner(bytes, std::free);
    return {bytes, bytes + size};
}

}  // namespace varnock
