// Copies pictures to and from a component outside the library, whose classes a host or a module registers.
#include "fields/formats/component_properties.h"
#include "fields/formats/format_component_interfaces.h"
#include "foundation/drawing/global_memory.h"
#include "foundation/errors/error_chain.h"

#include "model/document/report_document.h"
#include "model/objects/ole_object.h"
#include "model/objects/picture_exchange_interfaces.h"
#include "model/report/report_definition.h"
#include "platform/com/class_registry.h"
#include "platform/storage/storage.h"

namespace varnock {

namespace {

constexpr ErrorNumber onlyPicturesAreExchanged{31941};

// Uses one list of properties for both directions. It moves only the cuts, not the scales, and a
// failed read may leave `crop` partly changed, so callers pass a copy.
HRESULT moveCrop(IOutsideCrop& component, ExchangeDirection direction, PictureCrop& crop) {
    ComponentProperties<IOutsideCrop> properties(component, direction, ExchangeFailure::endsExchange);
    properties.move(&IOutsideCrop::get_Left, &IOutsideCrop::put_Left, crop.left);
    properties.move(&IOutsideCrop::get_Top, &IOutsideCrop::put_Top, crop.top);
    properties.move(&IOutsideCrop::get_Right, &IOutsideCrop::put_Right, crop.right);
    properties.move(&IOutsideCrop::get_Bottom, &IOutsideCrop::put_Bottom, crop.bottom);
    return properties.result();
}

HRESULT readImage(IStream& stream, GlobalBlockPtr& image) {
    ElementInfo info;
    // An empty stream is a success that leaves `image` null, so callers must check both the result
    // and the block.
    if (const HRESULT result = stream.Stat(&info); failed(result) || info.size == 0) return result;
    constexpr std::uint64_t largest = 1u << 30;
    // A stream of more than 1 GiB (1 << 30 bytes) is treated like a failed allocation.
    image = info.size <= largest ? GlobalBlock::allocate(info.size) : nullptr;
    if (!image) return E_OUTOFMEMORY;
    ULONG done = 0;
    const HRESULT result = stream.Read(image->data(), static_cast<ULONG>(image->size()), &done);
    // A read that succeeds but delivers too few bytes is a failure too, because the rest of the
    // block would hold no image data.
    return failed(result) || done == image->size() ? result : STG_E_READFAULT;
}

LONG scaled(LONG length, double factor) {
    const double result = length * factor;
    // Checks the range before the cast, because converting a double that doesn't fit is undefined.
    // A length of 1440 with factor 0.5 gives 720; with factor -1 it stays 1440.
    return result >= 0 && result <= maxLength ? static_cast<LONG>(result) : length;
}

}  // namespace

// --- The part shown

HRESULT RDGraphicObject::exportCrop(IOutsidePicture* picture) const {
    // `exportToExchange` passes null here if the target has no `IOutsidePicture`, so such a target
    // fails the export. The import is more lenient and skips the crop.
    if (!picture) return E_INVALIDARG;
    CountedPtr<IOutsideCrop> crop;
    if (const HRESULT result = createInstance(describeOutsideCrop.id, crop); failed(result)) return result;
    PictureCrop cuts = crop_;
    if (const HRESULT result = moveCrop(*crop, ExchangeDirection::write, cuts); failed(result)) return result;
    if (const HRESULT result = picture->put_Crop(crop.get()); failed(result)) return result;
    // The natural size is optional: it is left out if it isn't known, and a component that refuses
    // it doesn't fail the export.
    if (SIZE natural; getNaturalSize(natural)) {
        picture->put_NaturalWidth(natural.cx);
        picture->put_NaturalHeight(natural.cy);
    }
    return S_OK;
}

HRESULT RDGraphicObject::importCrop(IOutsidePicture* picture) {
    CountedPtr<IOutsideCrop> crop;
    // A source without a crop object is no error and leaves the cuts as they are.
    if (const HRESULT result = picture->get_Crop(crop.out()); failed(result) || !crop) return result;
    // Reads into a copy, so that a failure half-way leaves `crop_` unchanged. The copy also
    // carries over the present scales, which `moveCrop` doesn't touch.
    PictureCrop cuts = crop_;
    const HRESULT result = moveCrop(*crop, ExchangeDirection::read, cuts);
    if (succeeded(result)) crop_ = cuts;
    return result;
}

HRESULT RDGraphicObject::exportToExchange(IOutsideReportObject* target) {
    if (!target) return E_INVALIDARG;
    if (const HRESULT result = RDReportObject::exportToExchange(target); failed(result)) return result;
    return exportCrop(queryInterface<IOutsidePicture>(target).get());
}

HRESULT RDGraphicObject::importFromExchange(IOutsideReportObject* source, bool direct) {
    if (!source) return E_INVALIDARG;
    if (const HRESULT result = RDReportObject::importFromExchange(source, direct); failed(result))
        return result;
    const CountedPtr<IOutsidePicture> picture = queryInterface<IOutsidePicture>(source);
    return picture ? importCrop(picture.get()) : S_OK;
}

// --- The picture itself

HRESULT RDOleObject::getExchangeClassId(CLSID& out) const {
    out = describeOutsidePictureObject.id;
    return S_OK;
}

HRESULT RDOleObject::exportToExchange(IOutsideReportObject* target) {
    if (!target) return E_INVALIDARG;
    // Comes before the first change to the target, so an object that can't be exchanged leaves the
    // target untouched.
    if (!item_ || item_->kind() != ItemKind::picture) {
        setError(onlyPicturesAreExchanged).ignore();
        return E_NOTIMPL;
    }
    if (const HRESULT result = RDGraphicObject::exportToExchange(target); failed(result)) return result;
    const CountedPtr<IOutsideImage> image = queryInterface<IOutsideImage>(target);
    if (!image) return E_FAIL;
    CountedPtr<IOutsideImageData> data;
    if (const HRESULT result = createInstance(describeOutsideImageData.id, data); failed(result))
        return result;
    const GlobalBlockPtr bitmap = getBitmap();
    if (!bitmap) return E_UNEXPECTED;
    if (const HRESULT result = image->put_Kind(host::outsideImageBitmap); failed(result)) return result;
    const CountedPtr<IStream> stream = queryInterface<IStream>(data.get());
    if (!stream) return E_FAIL;
    HRESULT result = stream->Write(bitmap->data(), static_cast<ULONG>(bitmap->size()), nullptr);
    // The data is written and committed before the target gets it, so `put_Data` is reached only
    // with a complete stream.
    if (succeeded(result)) result = stream->Commit(commitDefault);
    return failed(result) ? result : image->put_Data(data.get());
}

HRESULT RDOleObject::importFromExchange(IOutsideReportObject* source, bool direct) {
    if (!source) return E_INVALIDARG;
    if (const HRESULT result = RDGraphicObject::importFromExchange(source, direct); failed(result))
        return result;
    const CountedPtr<IOutsideImage> image = queryInterface<IOutsideImage>(source);
    if (!image) return E_FAIL;
    host::OutsideImageKind kind{};
    // Another kind of image isn't an error. The general properties and the cuts have been taken
    // over by then, and the present picture stays.
    if (const HRESULT result = image->get_Kind(&kind); failed(result) || kind != host::outsideImageBitmap)
        return result;
    CountedPtr<IOutsideImageData> data;
    if (const HRESULT result = image->get_Data(data.out()); failed(result)) return result;
    const CountedPtr<IStream> stream = queryInterface<IStream>(data.get());
    if (!stream) return E_FAIL;
    GlobalBlockPtr bitmap;
    // An empty stream ends the import here with success, and the old picture stays.
    if (const HRESULT result = readImage(*stream, bitmap); failed(result) || !bitmap) return result;

    // Must be measured before the bitmap is moved into the new item. The size is in twips, as
    // `setSize` below needs it.
    SIZE size = CZGlobalMemory(bitmap).getSizeInTwips();
    double factor = 1;
    // Each factor counts only if its getter succeeds; otherwise the bitmap's own length stays.
    if (succeeded(image->get_HorizontalScale(&factor))) size.cx = scaled(size.cx, factor);
    if (succeeded(image->get_VerticalScale(&factor))) size.cy = scaled(size.cy, factor);
    const RDReportDefinition* report = getReportDefinition();
    // An object outside a report gets an item without a document.
    auto item = std::make_unique<RDOleItem>(report ? report->document() : nullptr);
    if (!item->createFromDib(std::move(bitmap))) return E_INVALIDARG;
    // Deletes the old picture only once the new one is complete.
    releaseResources();
    setItem(std::move(item));
    setSize(size);
    return S_OK;
}

}  // namespace varnock
