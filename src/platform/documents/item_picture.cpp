#include "platform/documents/item_picture.h"

#include <algorithm>

#include "platform/base/byte_fields.h"
#include "platform/base/mul_div.h"
#include "platform/drawing/packed_bitmap.h"
#include "platform/drawing/picture_decoder.h"
#include "platform/drawing/placeable_metafile.h"
#include "platform/storage/whole_streams.h"

namespace varnock {

namespace {

enum class StoredFormat : DWORD { windowsMetafile = 3, bitmap = 8, enhancedMetafile = 14 };

constexpr DWORD standardFormat = 0xFFFFFFFF;
constexpr DWORD standardFormatToo = 0xFFFFFFFE;
// Marks a bitmap that came from a JPEG, so that exported documents may store it as a JPEG. The mark is in a
// field that other programs ignore.
constexpr DWORD wasJpeg = 0x4745504A;
constexpr int maximumPictures = 16;  // an object has at most one for each aspect

CString pictureStreamName(int index) {
    CString name(u"\002OlePres000");
    name.setAt(name.length() - 2, static_cast<char16_t>(u'0' + index / 10));
    name.setAt(name.length() - 1, static_cast<char16_t>(u'0' + index % 10));
    return name;
}

ItemPicture parsePicture(std::span<const BYTE> stream) {
    FieldReader fields(stream);
    const DWORD marker = fields.value<DWORD>();
    // Ignores private formats, which have other markers and can't be drawn here.
    if (marker != standardFormat && marker != standardFormatToo) return {};
    const auto format = static_cast<StoredFormat>(fields.value<DWORD>());
    const DWORD deviceSize = fields.value<DWORD>();
    if (deviceSize < 4) return {};
    fields.bytes(deviceSize - 4);

    ItemPicture picture;
    picture.aspect = static_cast<DrawAspect>(fields.value<DWORD>());
    fields.bytes(8);  // skips the number of the shown part, and options for notifications
    const DWORD origin = fields.value<DWORD>();
    picture.extent.cx = static_cast<LONG>(fields.value<DWORD>());
    picture.extent.cy = static_cast<LONG>(fields.value<DWORD>());
    const std::span<const BYTE> data = fields.bytes(fields.value<DWORD>());
    if (!fields.ok()) return {};

    switch (format) {
        case StoredFormat::windowsMetafile:
            picture.metafile = convertToEnhancedMetafile(data, picture.extent);
            break;
        case StoredFormat::enhancedMetafile:
            picture.metafile = Metafile::fromBits(data);
            break;
        case StoredFormat::bitmap:
            if (!readPackedBitmap(data)) break;
            picture.bitmap = GlobalBlock::copyOf(data);
            if (!picture.bitmap) throw std::bad_alloc();
            if (origin == wasJpeg) picture.jpeg = std::make_shared<JpegSource>();
            break;
    }
    return picture;
}

MetafilePtr readMetafile(std::span<const BYTE> file) {
    if (MetafilePtr sized = placeableMetafileToEnhanced(file)) return sized;
    MetafilePtr metafile = Metafile::fromBits(file);
    const bool isEnhanced = !metafile || metafile->form() == Metafile::Form::enhanced;
    return isEnhanced ? metafile : convertToEnhancedMetafile(file, {});
}

SIZE bitmapExtent(const GlobalBlock& bitmap) {
    constexpr LONG hundredthsPerMetre = 100'000;
    constexpr LONG usual = 3780;  // 96 dots per inch, in dots per metre
    const std::span<const BYTE> packed(bitmap.data(), bitmap.size());
    const std::optional<PackedBitmapLayout> layout = readPackedBitmap(packed);
    if (!layout) return {};
    BITMAPINFOHEADER header;
    // Skips the oldest header, which is shorter and contains no resolution.
    if (layout->headerSize >= sizeof header) std::memcpy(&header, packed.data(), sizeof header);
    const auto side = [](LONG dots, LONG perMetre) {
        return mulDiv(dots, hundredthsPerMetre, perMetre > 0 ? perMetre : usual);
    };
    return {side(layout->width, header.biXPelsPerMeter), side(layout->height, header.biYPelsPerMeter)};
}

// Returns the index of the picture for the aspect, or the first free index.
int findPicture(IStorage& storage, DrawAspect aspect, ItemPicture& picture) {
    int index = 0;
    for (; index < maximumPictures; ++index) {
        const std::vector<BYTE> stream = readElement(storage, pictureStreamName(index));
        if (stream.empty()) break;
        if (ItemPicture found = parsePicture(stream); found && found.aspect == aspect) {
            picture = std::move(found);
            break;
        }
    }
    return index;
}

}  // namespace

bool ItemPicture::draw(DeviceContext& context, const RECT& target) const {
    if (metafile) return metafile->play(context, target);
    if (bitmap) return context.stretchPicture(target, bitmap, jpeg);
    return true;
}

ItemPicture readItemPicture(IStorage& storage, DrawAspect aspect) {
    ItemPicture picture{.aspect = aspect};
    findPicture(storage, aspect, picture);
    return picture;
}

ItemPicture readStillPicture(IStorage& storage, DrawAspect aspect) {
    const std::vector<BYTE> file = readElement(storage, u"CONTENTS");
    ItemPicture picture{.aspect = aspect, .metafile = readMetafile(file)};
    if (picture.metafile) {
        picture.extent = {picture.metafile->frame().width(), picture.metafile->frame().height()};
    } else if (DecodedPicture decoded = decodePicture(file); decoded.bitmap) {
        picture.extent = bitmapExtent(*decoded.bitmap);
        picture.bitmap = std::move(decoded.bitmap);
        picture.jpeg = std::move(decoded.jpeg);
    }
    return picture;
}

HRESULT writeItemPicture(IStorage& storage, const ItemPicture& picture) {
    std::span<const BYTE> data;
    if (picture.metafile) data = picture.metafile->bits();
    if (picture.bitmap) data = picture.bitmap->bytes();

    const DWORD head[] = {
        standardFormat,
        static_cast<DWORD>(picture.metafile ? StoredFormat::enhancedMetafile : StoredFormat::bitmap),
        4,  // the size of the device's description, which has no further fields
        static_cast<DWORD>(picture.aspect),
        0xFFFFFFFF,  // shows the whole object, not a part
        0,
        picture.bitmap && picture.jpeg ? wasJpeg : 0,
        static_cast<DWORD>(picture.extent.cx),
        static_cast<DWORD>(picture.extent.cy),
        static_cast<DWORD>(data.size()),
    };
    std::vector<BYTE> stream(sizeof head + data.size());
    for (std::size_t i = 0; i < std::size(head); ++i) storeLittle(stream.data() + i * 4, head[i]);
    std::ranges::copy(data, stream.begin() + sizeof head);
    ItemPicture former;
    const int index = findPicture(storage, picture.aspect, former);
    return index < maximumPictures ? writeElement(storage, pictureStreamName(index), stream)
                                   : STG_E_MEDIUMFULL;
}

}  // namespace varnock
