#include "platform/drawing/packed_bitmap.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cstring>

#include "platform/drawing/bitmap.h"

namespace varnock {

namespace {

constexpr std::size_t oldestHeader = 12;
constexpr DWORD blackAndWhite[] = {0, 0xFFFFFF};

template <class T>
T valueAt(std::span<const BYTE> bytes, std::size_t offset) {
    T value;
    std::memcpy(&value, bytes.data() + offset, sizeof value);
    return value;
}

bool isKnownHeader(std::size_t size) {
    return size == oldestHeader || size == 40 || size == 52 || size == 56 || size == 64 || size == 108 ||
           size == 124;
}

// Extracts one colour of a pixel and scales it to eight bits.
class ChannelReader {
public:
    explicit ChannelReader(DWORD mask)
        : mask_(mask), shift_(mask ? std::countr_zero(mask) : 0), limit_(mask >> shift_) {}

    DWORD operator()(DWORD pixel) const {
        return limit_ ? static_cast<DWORD>((std::uint64_t{(pixel & mask_) >> shift_} * 255 + limit_ / 2) /
                                           limit_)
                      : 0;
    }

private:
    DWORD mask_;
    int shift_;
    DWORD limit_;
};

class PackedBitmapReader {
public:
    PackedBitmapReader(std::span<const BYTE> packed, const PackedBitmapLayout& layout, Bitmap& bitmap)
        : layout_(layout), bits_(packed.subspan(layout.bitsOffset)), bitmap_(bitmap) {
        colours_.fill(0xFF000000);
        for (std::size_t i = 0; i < std::min<std::size_t>(layout.colourCount, colours_.size()); ++i) {
            const BYTE* colour = packed.data() + layout.colourOffset + i * layout.colourSize;
            colours_[i] = 0xFF000000 | static_cast<DWORD>(colour[2]) << 16 |
                          static_cast<DWORD>(colour[1]) << 8 | colour[0];
        }
    }

    void readPlain(bool transparent) {
        for (LONG y = 0; y < layout_.height; ++y) {
            const BYTE* source = bits_.data() + static_cast<std::size_t>(y) * layout_.rowBytes();
            readRow(source, rowAt(y), transparent);
        }
    }

    // Reads pixels that are compressed as runs. Between runs there are single pixels, and escapes that end a
    // line, end the bitmap or skip pixels.
    void readRuns() {
        const bool half = layout_.compression == BitmapCompression::rle4;
        LONG x = 0;
        LONG y = 0;
        std::size_t at = 0;
        // Leaves out pixels beyond the right edge, so that `x` stays inside the row.
        const auto shown = [&](int count) { return std::min(count, layout_.width - x); };
        const auto put = [&](BYTE value) { rowAt(y)[x++] = colours_[value]; };
        while (at + 2 <= bits_.size() && y < layout_.height) {
            const BYTE count = bits_[at];
            const BYTE value = bits_[at + 1];
            at += 2;
            if (count) {
                for (int i = 0, end = shown(count); i < end; ++i)
                    put(!half ? value : i % 2 ? value & 0xF : value >> 4);
            } else if (value == 0) {
                x = 0;
                ++y;
            } else if (value == 1) {
                return;
            } else if (value == 2) {
                if (at + 2 > bits_.size()) return;
                x += shown(bits_[at]);
                y += bits_[at + 1];
                at += 2;
            } else {
                const std::size_t length = half ? (value + 1u) / 2 : value;
                if (at + length > bits_.size()) return;
                for (std::size_t i = 0, end = static_cast<std::size_t>(shown(value)); i < end; ++i) {
                    put(!half ? bits_[at + i] : i % 2 ? bits_[at + i / 2] & 0xF : bits_[at + i / 2] >> 4);
                }
                at += length + length % 2;
            }
        }
    }

private:
    DWORD* rowAt(LONG y) { return bitmap_.row(layout_.topDown ? y : layout_.height - 1 - y); }

    void readRow(const BYTE* source, DWORD* target, bool transparent) const {
        const auto width = static_cast<std::size_t>(layout_.width);
        switch (layout_.bitCount) {
            case 1:
                for (std::size_t x = 0; x < width; ++x)
                    target[x] = colours_[source[x / 8] >> (7 - x % 8) & 1];
                break;
            case 4:
                for (std::size_t x = 0; x < width; ++x)
                    target[x] = colours_[source[x / 2] >> (x % 2 ? 0 : 4) & 0xF];
                break;
            case 8:
                for (std::size_t x = 0; x < width; ++x) target[x] = colours_[source[x]];
                break;
            case 24:
                for (std::size_t x = 0; x < width; ++x, source += 3) {
                    target[x] = 0xFF000000 | static_cast<DWORD>(source[2]) << 16 |
                                static_cast<DWORD>(source[1]) << 8 | source[0];
                }
                break;
            default:
                readMasked(source, target, transparent);
                break;
        }
    }

    void readMasked(const BYTE* source, DWORD* target, bool transparent) const {
        const std::size_t size = static_cast<std::size_t>(layout_.bitCount) / 8;
        const ChannelReader red(layout_.masks[0]);
        const ChannelReader green(layout_.masks[1]);
        const ChannelReader blue(layout_.masks[2]);
        const bool direct = size == 4 && layout_.masks == std::array<DWORD, 3>{0xFF0000, 0xFF00, 0xFF};
        for (LONG x = 0; x < layout_.width; ++x, source += size) {
            DWORD pixel = 0;
            std::memcpy(&pixel, source, size);
            if (direct) {
                target[x] = transparent ? pixel : pixel | 0xFF000000;
            } else {
                target[x] = 0xFF000000 | red(pixel) << 16 | green(pixel) << 8 | blue(pixel);
            }
        }
    }

    const PackedBitmapLayout& layout_;
    std::span<const BYTE> bits_;
    Bitmap& bitmap_;
    std::array<DWORD, 256> colours_;
};

}  // namespace

NewPackedBitmap::NewPackedBitmap(LONG width, LONG height, int bitCount, SIZE pixelsPerMetre) noexcept
    : rowBytes_((static_cast<std::size_t>(width) * static_cast<std::size_t>(bitCount) + 31) / 32 * 4),
      height_(static_cast<std::size_t>(height)),
      bitsOffset_(sizeof(BITMAPINFOHEADER) + (bitCount == 1 ? sizeof blackAndWhite : 0)),
      block_(GlobalBlock::allocate(bitsOffset_ + rowBytes_ * height_)) {
    assert(width >= 1 && height >= 1 && std::int64_t{width} * height <= Bitmap::maximumPixels);
    if (!block_) return;
    if (bitCount == 1)
        std::memcpy(block_->data() + sizeof(BITMAPINFOHEADER), blackAndWhite, sizeof blackAndWhite);
    BITMAPINFOHEADER header;
    header.biWidth = width;
    header.biHeight = height;
    header.biBitCount = static_cast<WORD>(bitCount);
    header.biSizeImage = static_cast<DWORD>(rowBytes_ * height_);
    header.biXPelsPerMeter = pixelsPerMetre.cx;
    header.biYPelsPerMeter = pixelsPerMetre.cy;
    std::memcpy(block_->data(), &header, sizeof header);
}

// Checks every value, because the bytes come from files and other programs.
std::optional<PackedBitmapLayout> readPackedBitmap(std::span<const BYTE> packed) {
    if (packed.size() < oldestHeader) return std::nullopt;
    PackedBitmapLayout layout;
    layout.headerSize = valueAt<DWORD>(packed, 0);
    if (!isKnownHeader(layout.headerSize) || layout.headerSize > packed.size()) return std::nullopt;
    std::size_t masksAfterHeader = 0;
    int planes;
    std::int64_t height;
    if (layout.headerSize == oldestHeader) {
        layout.width = valueAt<WORD>(packed, 4);
        height = valueAt<WORD>(packed, 6);
        planes = valueAt<WORD>(packed, 8);
        layout.bitCount = valueAt<WORD>(packed, 10);
        layout.colourSize = 3;
    } else {
        const auto header = valueAt<BITMAPINFOHEADER>(packed, 0);
        layout.width = header.biWidth;
        height = header.biHeight;
        planes = header.biPlanes;
        layout.bitCount = header.biBitCount;
        if (header.biCompression > static_cast<DWORD>(BitmapCompression::bitFields)) return std::nullopt;
        layout.compression = static_cast<BitmapCompression>(header.biCompression);
        layout.colourCount = header.biClrUsed;
    }
    layout.topDown = height < 0;
    height = std::abs(height);
    if (layout.width < 1 || height < 1 || height > 0x7FFFFFFF || planes != 1) return std::nullopt;
    layout.height = static_cast<LONG>(height);

    const int bits = layout.bitCount;
    if (bits != 1 && bits != 4 && bits != 8 && bits != 16 && bits != 24 && bits != 32) return std::nullopt;
    switch (layout.compression) {
        case BitmapCompression::none:
            break;
        case BitmapCompression::rle8:
            if (bits != 8) return std::nullopt;
            break;
        case BitmapCompression::rle4:
            if (bits != 4) return std::nullopt;
            break;
        case BitmapCompression::bitFields:
            if (bits != 16 && bits != 32) return std::nullopt;
            if (layout.headerSize == 40) masksAfterHeader = 12;
            if (packed.size() < 52) return std::nullopt;
            for (std::size_t i = 0; i < 3; ++i) layout.masks[i] = valueAt<DWORD>(packed, 40 + i * 4);
            break;
    }
    if (layout.compression != BitmapCompression::bitFields) {
        if (bits == 16) layout.masks = {0x7C00, 0x3E0, 0x1F};
        if (bits == 32) layout.masks = {0xFF0000, 0xFF00, 0xFF};
    }
    if (layout.colourCount == 0 && bits <= 8) layout.colourCount = std::size_t{1} << bits;

    layout.colourOffset = layout.headerSize + masksAfterHeader;
    if (layout.colourCount > packed.size() / layout.colourSize) return std::nullopt;
    layout.bitsOffset = layout.colourOffset + layout.colourCount * layout.colourSize;
    if (layout.bitsOffset > packed.size()) return std::nullopt;
    const std::size_t bytesLeft = packed.size() - layout.bitsOffset;
    if (layout.compression == BitmapCompression::rle8 || layout.compression == BitmapCompression::rle4) {
        // Refuses a size with more pixels than the compressed runs can describe, because it would only
        // exhaust the memory. A run has two bytes and at most 255 pixels.
        if (std::int64_t{layout.width} * height > static_cast<std::int64_t>(bytesLeft) * 256 + 65536)
            return std::nullopt;
    } else if (bytesLeft / layout.rowBytes() < static_cast<std::size_t>(height)) {
        return std::nullopt;
    }
    return layout;
}

BitmapPtr Bitmap::fromPacked(std::span<const BYTE> packed, bool transparent) {
    const std::optional<PackedBitmapLayout> layout = readPackedBitmap(packed);
    if (!layout) return {};
    BitmapPtr bitmap = create(layout->width, layout->height);
    if (!bitmap) return {};
    bitmap->transparent_ = transparent && layout->bitCount == 32;
    PackedBitmapReader reader(packed, *layout, *bitmap);
    if (layout->compression == BitmapCompression::rle8 || layout->compression == BitmapCompression::rle4) {
        reader.readRuns();
    } else {
        reader.readPlain(bitmap->transparent_);
    }
    return bitmap;
}

}  // namespace varnock
