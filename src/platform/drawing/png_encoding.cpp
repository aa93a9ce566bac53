#include "platform/drawing/png_encoding.h"

#include <algorithm>
#include <array>
#include <csetjmp>
#include <new>
#include <optional>

#include <png.h>

namespace varnock {

namespace {

// A palette of a bitmap's colours, if there are at most 256. With a palette, most drawings and scans are
// packed much faster and become smaller.
class ColourTable {
public:
    static constexpr std::size_t maxColours = 256;

    static std::optional<ColourTable> of(const Bitmap& bitmap) {
        ColourTable table;
        DWORD former = ~bitmap.row(0)[0];
        for (LONG y = 0; y < bitmap.height(); ++y) {
            for (const DWORD pixel : std::span(bitmap.row(y), static_cast<std::size_t>(bitmap.width()))) {
                if (pixel == former) continue;
                former = pixel;
                if (!table.add(pixel)) return std::nullopt;
            }
        }
        return table;
    }

    std::span<const png_color> colours() const { return {colours_.data(), count_}; }
    // Returns the number of bits per pixel. PNG allows 1, 2, 4 and 8.
    int bits() const { return count_ <= 2 ? 1 : count_ <= 4 ? 2 : count_ <= 16 ? 4 : 8; }
    BYTE numberOf(DWORD pixel) const { return places_[placeOf(pixel)].number; }

private:
    static constexpr DWORD isTaken = 0xFF000000;
    struct Place {
        DWORD colour = 0;
        BYTE number = 0;
    };

    // Returns the colour's index in the hash table, or that of the free entry where it belongs.
    std::size_t placeOf(DWORD pixel) const {
        const DWORD colour = pixel | isTaken;
        std::size_t index = (colour * 0x9E3779B1u) >> 22;
        while (places_[index].colour != colour && places_[index].colour != 0)
            index = (index + 1) % places_.size();
        return index;
    }

    bool add(DWORD pixel) {
        Place& place = places_[placeOf(pixel)];
        if (place.colour != 0) return true;
        if (count_ == maxColours) return false;
        place = {pixel | isTaken, static_cast<BYTE>(count_)};
        colours_[count_++] = {static_cast<BYTE>(pixel >> 16), static_cast<BYTE>(pixel >> 8),
                              static_cast<BYTE>(pixel)};
        return true;
    }

    std::array<Place, 1024> places_{};
    std::array<png_color, maxColours> colours_{};
    std::size_t count_ = 0;
};

void append(png_structp png, png_bytep data, std::size_t length) {
    auto& bytes = *static_cast<std::vector<BYTE>*>(png_get_io_ptr(png));
    bool isMemoryShort = false;
    try {
        bytes.insert(bytes.end(), data, data + length);
    } catch (const std::bad_alloc&) {
        isMemoryShort = true;
    }
    if (isMemoryShort) png_error(png, "out of memory");
}

// Uses no local objects with destructors, because errors leave the function by `longjmp`. `line` is a buffer
// for one row of palette numbers.
bool writeRows(png_structp png, png_infop info, const Bitmap& bitmap, const ColourTable* table, BYTE* line) {
    if (setjmp(png_jmpbuf(png))) return false;
    const auto width = static_cast<png_uint_32>(bitmap.width());
    png_set_IHDR(png, info, width, static_cast<png_uint_32>(bitmap.height()), table ? table->bits() : 8,
                 table ? PNG_COLOR_TYPE_PALETTE : PNG_COLOR_TYPE_RGB, PNG_INTERLACE_NONE,
                 PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    if (table) png_set_PLTE(png, info, table->colours().data(), static_cast<int>(table->colours().size()));
    // Chooses one filter, because trying them all takes longer than packing the row.
    png_set_filter(png, PNG_FILTER_TYPE_BASE, table ? PNG_FILTER_NONE : PNG_FILTER_SUB);
    png_write_info(png, info);
    png_set_packing(png);
    png_set_bgr(png);
    if (!table) png_set_filler(png, 0, PNG_FILLER_AFTER);
    for (LONG y = 0; y < bitmap.height(); ++y) {
        const DWORD* const row = bitmap.row(y);
        if (table)
            std::transform(row, row + width, line, [&](DWORD pixel) { return table->numberOf(pixel); });
        png_write_row(png, table ? line : reinterpret_cast<const BYTE*>(row));
    }
    png_write_end(png, info);
    return true;
}

}  // namespace

std::vector<BYTE> encodePng(const Bitmap& bitmap) {
    std::vector<BYTE> bytes;
    const std::optional<ColourTable> table = ColourTable::of(bitmap);
    std::vector<BYTE> line(table ? static_cast<std::size_t>(bitmap.width()) : 0);
    png_structp png = png_create_write_struct(
        PNG_LIBPNG_VER_STRING, nullptr, [](png_structp failed, png_const_charp) { png_longjmp(failed, 1); },
        [](png_structp, png_const_charp) {});
    png_infop info = png ? png_create_info_struct(png) : nullptr;
    const struct Closer {
        png_structp& png;
        png_infop& info;
        ~Closer() { png_destroy_write_struct(&png, &info); }
    } closer{png, info};
    if (!info) return {};
    png_set_write_fn(png, &bytes, append, nullptr);
    if (!writeRows(png, info, bitmap, table ? &*table : nullptr, line.data())) bytes.clear();
    return bytes;
}

}  // namespace varnock
