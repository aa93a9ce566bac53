#include "format/pictures/picture_blob.h"

#include <algorithm>
#include <string_view>

#include "foundation/drawing/global_memory.h"
#include "foundation/drawing/twips_mapping.h"
#include "model/objects/lengths.h"
#include "platform/base/byte_fields.h"
#include "platform/base/mul_div.h"
#include "platform/drawing/metafile.h"
#include "platform/drawing/packed_bitmap.h"
#include "platform/drawing/picture_decoder.h"
#include "platform/drawing/placeable_metafile.h"

namespace varnock {

namespace {

using BlobBytes = std::span<const BYTE>;

constexpr WORD oleFieldSignature = 0x1C15;
constexpr DWORD postScriptSignature = 0xC6D3D0C5;

// The kinds of OLE objects in the oldest form of their streams.
constexpr DWORD linkedObject = 1;
constexpr DWORD embeddedObject = 2;

template <class Word>
bool beginsWith(BlobBytes bytes, Word signature) {
    return FieldReader(bytes).value<Word>() == signature;
}

BlobBytes partOf(BlobBytes bytes, std::size_t offset, std::size_t length = std::dynamic_extent) {
    return offset > bytes.size() ? BlobBytes()
                                 : bytes.subspan(offset, std::min(length, bytes.size() - offset));
}

// Limits a picture's size, in twips, to 200 inches. No paper is longer, and data in a database must not be
// able to fill pages without end.
SIZE boundedSize(SIZE size) {
    constexpr LONG maxPaperLength = 200 * twipsPerInch;
    const LONG longest = std::max(size.cx, size.cy);
    if (longest <= maxPaperLength) return size;
    return {mulDiv(size.cx, maxPaperLength, longest), mulDiv(size.cy, maxPaperLength, longest)};
}

PictureObject fromBitmap(GlobalBlockPtr bitmap) {
    if (!bitmap) return {};
    const SIZE size = boundedSize(CZGlobalMemory(bitmap).getSizeInTwips());
    return {{.extent = twipsToHiMetric(size), .bitmap = std::move(bitmap)}, size};
}

PictureObject fromMetafile(MetafilePtr metafile) {
    if (!metafile) return {};
    const RECT& frame = metafile->frame();
    const auto between = [](LONG from, LONG to) {
        return static_cast<LONG>(std::clamp<std::int64_t>(std::int64_t{to} - from, 0, maxLength));
    };
    const SIZE extent{between(frame.left, frame.right), between(frame.top, frame.bottom)};
    return {{.extent = extent, .metafile = std::move(metafile)}, boundedSize(hiMetricToTwips(extent))};
}

PictureObject readPlainPicture(BlobBytes bytes, SIZE enough = {}) {
    if (readPackedBitmap(bytes)) {
        GlobalBlockPtr copy = GlobalBlock::copyOf(bytes);
        if (!copy) throw std::bad_alloc();
        return fromBitmap(std::move(copy));
    }
    if (beginsWith(bytes, placeableMetafileKey)) return fromMetafile(placeableMetafileToEnhanced(bytes));
    if (MetafilePtr metafile = Metafile::fromBits(bytes)) {
        return fromMetafile(
            metafile->form() == Metafile::Form::enhanced ? metafile : convertToEnhancedMetafile(bytes, {}));
    }
    DecodedPicture decoded = decodePicture(bytes, enough);
    PictureObject picture = fromBitmap(std::move(decoded.bitmap));
    picture.picture.jpeg = std::move(decoded.jpeg);
    picture.wasSideways = decoded.wasSideways;
    return picture;
}

PictureObject readPostScriptPreview(BlobBytes bytes) {
    // After the signature and the position of the PostScript program come the positions of a metafile and of
    // a TIFF file.
    FieldReader header(partOf(bytes, 12));
    for (int preview = 0; preview < 2; ++preview) {
        const DWORD offset = header.value<DWORD>();
        if (PictureObject found = readPlainPicture(partOf(bytes, offset, header.value<DWORD>())))
            return found;
    }
    return {};
}

BlobBytes readSized(FieldReader& reader) {
    return reader.bytes(reader.value<DWORD>());
}

// Reads the presentation of an OLE object, which is a picture of its content. The version and kind before it
// must already be read.
PictureObject readPresentation(FieldReader& reader) {
    const BlobBytes name = readSized(reader);
    const std::string_view format(reinterpret_cast<const char*>(name.data()), name.size());
    const auto length = [&] {
        const std::int64_t stored = static_cast<LONG>(reader.value<DWORD>());
        return static_cast<LONG>(std::min<std::int64_t>(std::abs(stored), maxLength));
    };
    const SIZE extent{length(), length()};
    const BlobBytes data = readSized(reader);
    constexpr std::size_t metafileHeaderLength = 8;
    if (format.starts_with("METAFILEPICT")) {
        return fromMetafile(convertToEnhancedMetafile(partOf(data, metafileHeaderLength), extent));
    }
    return format.starts_with("DIB") ? readPlainPicture(data) : PictureObject();
}

PictureObject readOleField(BlobBytes bytes) {
    // Skips the header, which ends with the name of the object's class.
    const WORD nameLength = FieldReader(partOf(bytes, 10)).value<WORD>();
    const WORD nameOffset = FieldReader(partOf(bytes, 14)).value<WORD>();
    FieldReader reader(partOf(bytes, std::size_t{nameOffset} + nameLength));
    reader.value<DWORD>();
    const DWORD kind = reader.value<DWORD>();
    if (kind != linkedObject && kind != embeddedObject) return readPresentation(reader);

    // Skips class, topic and item. Then comes the object's own data or, for a linked object, its place on the
    // network.
    for (int text = 0; text < 3; ++text) readSized(reader);
    const BlobBytes own = readSized(reader);
    if (kind == linkedObject) reader.bytes(2 * sizeof(DWORD));
    reader.bytes(2 * sizeof(DWORD));
    if (PictureObject shown = readPresentation(reader)) return shown;
    // Tries the object's own data, because paint programs store their file without a separate picture of it.
    return kind == embeddedObject ? readPlainPicture(own) : PictureObject();
}

}  // namespace

PictureObject pictureBlobToHandle(std::span<const BYTE> bytes, SIZE enough) {
    if (beginsWith(bytes, oleFieldSignature)) return readOleField(bytes);
    return beginsWith(bytes, postScriptSignature) ? readPostScriptPreview(bytes)
                                                  : readPlainPicture(bytes, enough);
}

void dropUnseenPixels(ItemPicture& picture, SIZE shown) {
    const auto layout = picture.bitmap ? readPackedBitmap(picture.bitmap->bytes()) : std::nullopt;
    if (!layout || layout->bitCount == 1) return;
    const SIZE size{pixelsInPrint(layout->width, 1.0 * shown.cx / twipsPerInch),
                    pixelsInPrint(layout->height, 1.0 * shown.cy / twipsPerInch)};
    if (size == SIZE{layout->width, layout->height}) return;
    const BitmapPtr bitmap = Bitmap::ofPacked(picture.bitmap);
    const RECT whole{0, 0, layout->width, layout->height};
    if (!bitmap || bitmap->twoColours(whole)) return;
    picture.bitmap = bitmap->shrunk(whole, size)->toPacked();
    if (!picture.bitmap) throw std::bad_alloc();
    if (picture.jpeg) picture.jpeg = std::make_shared<JpegSource>();
}

CountedPtr<HandleObject> croppedPicture(const ItemPicture& picture, SIZE size, PictureCrop crop) {
    crop.clampCrop(size);
    const RECT cuts{std::max(crop.left, 0), std::max(crop.top, 0), std::max(crop.right, 0),
                    std::max(crop.bottom, 0)};
    if (cuts == RECT()) return nullptr;
    if (!picture.bitmap) {
        const SIZE shown =
            twipsToHiMetric({size.cx - cuts.left - cuts.right, size.cy - cuts.top - cuts.bottom});
        const SIZE corner = twipsToHiMetric({cuts.left, cuts.top}), whole = twipsToHiMetric(size);
        MetafileRecorder recorder({0, 0, shown.cx, shown.cy});
        picture.draw(recorder.context(),
                     {-corner.cx, -corner.cy, whole.cx - corner.cx, whole.cy - corner.cy});
        return recorder.close();
    }
    const BitmapPtr bitmap = Bitmap::fromPacked(picture.bitmap->bytes());
    const auto across = [&](LONG cut) { return mulDiv(cut, bitmap->width(), size.cx); };
    const auto down = [&](LONG cut) { return mulDiv(cut, bitmap->height(), size.cy); };
    const RECT part{across(cuts.left), down(cuts.top), bitmap->width() - across(cuts.right),
                    bitmap->height() - down(cuts.bottom)};
    return bitmap->shrunk(part, {std::max(part.width(), 1), std::max(part.height(), 1)})->toPacked();
}

}  // namespace varnock
