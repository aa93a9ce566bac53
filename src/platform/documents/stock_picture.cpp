#include "platform/documents/stock_picture.h"

#include <cstring>

#include "platform/base/mul_div.h"
#include "platform/com/automates.h"
#include "platform/com/stock_objects.h"
#include "platform/drawing/packed_bitmap.h"
#include "platform/drawing/picture_decoder.h"
#include "platform/drawing/placeable_metafile.h"
#include "platform/files/file.h"

namespace varnock {

namespace {

class IPictureContent : public IUnknown {
public:
    static constexpr IID iid{0x3F61A0C7, 0x52D9, 0x4B0E, {0x8A, 0x47, 0xC1, 0x9E, 0x20, 0x6B, 0xD5, 0x73}};

    virtual const ItemPicture& content() const = 0;
};

class StockPicture final : public Automates<Implements<CCmdTarget, IPictureContent>, IPictureDisp> {
public:
    explicit StockPicture(ItemPicture picture) : picture_(std::move(picture)) {}

    const ItemPicture& content() const override { return picture_; }
    HRESULT get_Width(LONG* out) override { return give(picture_.extent.cx, out); }
    HRESULT get_Height(LONG* out) override { return give(picture_.extent.cy, out); }

private:
    static HRESULT give(LONG length, LONG* out) {
        if (!out) return E_POINTER;
        *out = length;
        return S_OK;
    }

    ItemPicture picture_;
};

SIZE extentOfPackedBitmap(std::span<const BYTE> packed, const PackedBitmapLayout& layout) {
    BITMAPINFOHEADER header;
    if (layout.headerSize >= sizeof header) std::memcpy(&header, packed.data(), sizeof header);
    const auto length = [](LONG pixels, LONG pixelsPerMetre) {
        // The resolutions are in pixels per metre. Those below 72 dots per inch are implausible, and replaced
        // by the screen's 96.
        constexpr LONG coarsest = 2834, screens = 3780, hundredthsOfMillimetres = 100000;
        return mulDiv(pixels, hundredthsOfMillimetres, pixelsPerMetre < coarsest ? screens : pixelsPerMetre);
    };
    return {length(layout.width, header.biXPelsPerMeter), length(layout.height, header.biYPelsPerMeter)};
}

ItemPicture pictureOfFileBytes(std::span<const BYTE> bytes) {
    MetafilePtr metafile = placeableMetafileToEnhanced(bytes);
    if (!metafile) metafile = Metafile::fromBits(bytes);
    if (metafile && metafile->form() == Metafile::Form::enhanced)
        return {.extent = {metafile->frame().width(), metafile->frame().height()}, .metafile = metafile};

    const DecodedPicture decoded = decodePicture(bytes);
    if (!decoded.bitmap) return {};
    const std::span<const BYTE> packed(decoded.bitmap->data(), decoded.bitmap->size());
    const std::optional<PackedBitmapLayout> layout = readPackedBitmap(packed);
    if (!layout) return {};
    return {.extent = extentOfPackedBitmap(packed, *layout), .bitmap = decoded.bitmap, .jpeg = decoded.jpeg};
}

}  // namespace

ItemPicture pictureOfObject(IUnknown* object) {
    const CountedPtr<IPictureContent> own = queryInterface<IPictureContent>(object);
    return own ? own->content() : ItemPicture();
}

HRESULT varnockCreatePicture(const void* bytes, std::size_t count, IPictureDisp** out) noexcept {
    if (!out) return E_POINTER;
    *out = nullptr;
    if (!bytes) return E_INVALIDARG;
    try {
        ItemPicture picture = pictureOfFileBytes({static_cast<const BYTE*>(bytes), count});
        if (!picture) return E_INVALIDARG;
        *out = CountedPtr<IPictureDisp>(new StockPicture(std::move(picture))).detach();
        return S_OK;
    } catch (...) {
        return E_OUTOFMEMORY;
    }
}

HRESULT varnockLoadPicture(const char16_t* path, IPictureDisp** out) noexcept {
    if (!out) return E_POINTER;
    *out = nullptr;
    if (!path) return E_INVALIDARG;
    try {
        CFile file;
        if (file.open(path, CFile::modeRead | CFile::shareDenyNone) != CFileException::Cause::none)
            return STG_E_FILENOTFOUND;
        const GlobalBlockPtr bytes = GlobalBlock::allocate(file.length());
        if (!bytes) return E_OUTOFMEMORY;
        const std::uint32_t count = file.read(bytes->data(), static_cast<std::uint32_t>(bytes->size()));
        return varnockCreatePicture(bytes->data(), count, out);
    } catch (...) {
        return STG_E_READFAULT;
    }
}

}  // namespace varnock
