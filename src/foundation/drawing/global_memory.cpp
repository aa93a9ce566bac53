#include "foundation/drawing/global_memory.h"

#include <algorithm>

#include "foundation/drawing/twips_mapping.h"
#include "foundation/errors/error_chain.h"
#include "platform/drawing/picture_decoder.h"

namespace varnock {

VARNOCK_CLASS_RECORD(CZGlobalMemory, CObject)

namespace {

constexpr LONG screenDotsPerInch = 96;
constexpr LONG fewestDotsPerInch = 72;  // a lower resolution means that none was set
constexpr double metresPerInch = 0.025403;

LONG dotsPerInch(LONG pixelsPerMetre) {
    return static_cast<LONG>(pixelsPerMetre * metresPerInch + 0.5);
}

std::optional<BITMAPINFOHEADER> headerOf(const GlobalBlock* block) {
    BITMAPINFOHEADER header;
    if (!block || block->size() < sizeof header) return std::nullopt;
    std::memcpy(&header, block->data(), sizeof header);
    if (header.biSize != sizeof header) return std::nullopt;
    return header;
}

void setHeader(GlobalBlock& block, const BITMAPINFOHEADER& header) {
    std::memcpy(block.data(), &header, sizeof header);
}

// Appends a row of pixels in the RLE8 encoding: runs of equal bytes, and stretches of different ones.
void encodeLine(std::span<const BYTE> line, std::vector<BYTE>& out) {
    constexpr std::size_t longest = 255;
    const auto runAt = [&](std::size_t at) {
        std::size_t end = at + 1;
        while (end < line.size() && end - at < longest && line[end] == line[at]) ++end;
        return end - at;
    };
    for (std::size_t at = 0; at < line.size();) {
        // Finds the end of a stretch of different bytes. It must have at least three, because RLE8 uses the
        // lengths 0 to 2 as codes, such as that for the end of a row.
        std::size_t end = at;
        while (end < line.size() && end - at < longest) {
            const std::size_t run = runAt(end);
            if (run > 3) break;
            end += run;
        }
        end = std::min(end, at + longest);
        const std::size_t length = end - at;
        if (length < 3) {
            const std::size_t run = runAt(at);
            out.push_back(static_cast<BYTE>(run));
            out.push_back(line[at]);
            at += run;
            continue;
        }
        out.push_back(0);
        out.push_back(static_cast<BYTE>(length));
        out.insert(out.end(), line.begin() + static_cast<std::ptrdiff_t>(at),
                   line.begin() + static_cast<std::ptrdiff_t>(end));
        if (length % 2) out.push_back(0);
        at = end;
    }
    out.push_back(0);
    out.push_back(0);
}

}  // namespace

bool isValidDib(const GlobalBlock* block) {
    if (!block) return false;
    const std::optional<PackedBitmapLayout> layout = readPackedBitmap(block->bytes());
    if (!layout) return false;
    constexpr std::size_t oldestHeader = 12;
    if (layout->headerSize == oldestHeader) return layout->bitCount != 16 && layout->bitCount != 32;
    return layout->headerSize == sizeof(BITMAPINFOHEADER);
}

bool CZGlobalMemory::attach(GlobalBlockPtr block) {
    block_ = std::move(block);
    if (std::optional<BITMAPINFOHEADER> header = headerOf(block_.get())) {
        for (LONG* perMetre : {&header->biXPelsPerMeter, &header->biYPelsPerMeter}) {
            if (dotsPerInch(*perMetre) < fewestDotsPerInch) {
                *perMetre = static_cast<LONG>(screenDotsPerInch / metresPerInch + 0.5);
            }
        }
        setHeader(*block_, *header);
    }
    return true;
}

SIZE CZGlobalMemory::getSizeInTwips() const {
    const std::optional<BITMAPINFOHEADER> header = headerOf(block_.get());
    if (!header) return {};
    const auto size = [](LONG pixels, LONG perMetre) {
        const LONG dots = dotsPerInch(perMetre);
        const std::int64_t twips = std::abs(std::int64_t{pixels}) * twipsPerInch /
                                   (dots < fewestDotsPerInch ? screenDotsPerInch : dots);
        return static_cast<LONG>(std::min<std::int64_t>(twips, unboundedTwips - 1));
    };
    return {size(header->biWidth, header->biXPelsPerMeter), size(header->biHeight, header->biYPelsPerMeter)};
}

int CZGlobalMemory::getBitCount() const {
    const std::optional<PackedBitmapLayout> layout =
        block_ ? readPackedBitmap(std::as_const(*block_).bytes()) : std::nullopt;
    return layout ? layout->bitCount : 0;
}

GlobalBlockPtr CZGlobalMemory::duplicate() const {
    return block_ ? GlobalBlock::copyOf(block_->bytes()) : GlobalBlockPtr();
}

bool CZGlobalMemory::draw(DeviceContext& context, const RECT& target) const {
    if (!headerOf(block_.get())) return false;
    if (isEmpty(target)) return true;
    const POINT corner = context.toDevice(POINT{target.left, target.top});
    const StretchModeGuard smooth(context, corner);
    return context.stretchPacked(target, block_->bytes());
}

ErrorNumber CZGlobalMemory::compressRle8() {
    if (!block_) return errors::invalidFileHandle;
    std::optional<BITMAPINFOHEADER> header = headerOf(block_.get());
    const std::optional<PackedBitmapLayout> layout = readPackedBitmap(std::as_const(*block_).bytes());
    // Compresses only bitmaps of 8 bits per pixel whose rows are stored from the bottom up, because the RLE8
    // encoding allows no others.
    if (!header || !layout || layout->bitCount != 8 || layout->compression != BitmapCompression::none ||
        layout->topDown) {
        return errors::none;
    }
    return guarded([&]() -> ErrorNumber {
        const std::span<const BYTE> bits = std::as_const(*block_).bytes().subspan(layout->bitsOffset);
        const std::size_t plainSize = layout->rowBytes() * static_cast<std::size_t>(layout->height);
        std::vector<BYTE> encoded;
        for (LONG y = 0; y < layout->height; ++y) {
            encodeLine(bits.subspan(static_cast<std::size_t>(y) * layout->rowBytes(),
                                    static_cast<std::size_t>(layout->width)),
                       encoded);
            if (encoded.size() + 2 >= plainSize) return errors::none;
        }
        encoded.push_back(0);
        encoded.push_back(1);
        GlobalBlockPtr smaller = GlobalBlock::allocate(layout->bitsOffset + encoded.size());
        if (!smaller) return errors::memoryFull;
        std::memcpy(smaller->data(), block_->data(), layout->bitsOffset);
        std::memcpy(smaller->data() + layout->bitsOffset, encoded.data(), encoded.size());
        header->biCompression = static_cast<DWORD>(BitmapCompression::rle8);
        header->biSizeImage = static_cast<DWORD>(encoded.size());
        setHeader(*smaller, *header);
        block_ = std::move(smaller);
        return errors::none;
    });
}

ErrorNumber CZGlobalMemory::loadPictureFile(TextView path, JpegSourcePtr* jpeg) {
    return guarded([&]() -> ErrorNumber {
        DecodedPicture picture = decodePictureFile(path);
        switch (picture.failure) {
            case PictureFailure::none:
                attach(std::move(picture.bitmap));
                if (jpeg) *jpeg = std::move(picture.jpeg);
                return errors::none;
            case PictureFailure::pathNotFound:
                return errors::invalidDirectory;
            case PictureFailure::fileNotFound:
            case PictureFailure::accessDenied:
                return errors::fileNotFound;
            case PictureFailure::tooLarge:
                return errors::memoryFull;
            default:
                return unrecognizedBitmap;
        }
    });
}

}  // namespace varnock
