#include "format/pictures/formatted_picture.h"

#include <optional>

#include "fields/definitions/formula_field_base.h"
#include "format/objects/clip_scope.h"
#include "format/records/format_registry.h"
#include "foundation/drawing/global_memory.h"
#include "foundation/errors/error_chain.h"
#include "foundation/printing/printer.h"
#include "model/objects/blob_field_object.h"
#include "model/objects/ole_object.h"
#include "model/report/report_definition.h"
#include "platform/base/mul_div.h"
#include "records/cursor/record_cursor.h"

namespace varnock {

namespace {

constexpr ErrorNumber blobFieldNotFormatted{29786};
constexpr ErrorNumber oleObjectNotFormatted{29805};

constexpr WORD plainPictureTag = 62;
constexpr WORD blobPictureTag = 64;
constexpr WORD olePictureTag = 69;

ImageMode imageModeOf(const FormatRegistry& registry, DWORD kind) {
    DWORD mode = 0;
    return registry.options().lookup(kind, mode) ? ImageMode{mode} : ImageMode::both;
}

// Returns the margins that centre a picture in its frame without stretching it. Used for photographs that
// were turned upright, because their frame may be designed for wide ones.
PictureCrop marginsWithin(const SIZE& picture, const SIZE& frame) {
    const auto margin = [](LONG length, LONG otherLength, LONG framed, LONG otherFramed) {
        return std::min(0, (length - mulDiv(otherLength, framed, otherFramed)) / 2);
    };
    const LONG across = margin(picture.cx, picture.cy, frame.cx, frame.cy);
    const LONG down = margin(picture.cy, picture.cx, frame.cy, frame.cx);
    return {across, down, across, down};
}

bool keepsAllPixels(const RDReportObject& object) {
    const RDReportDefinition* const report = object.getReportDefinition();
    const RDReportDefinition* const main = report->getMainReport();
    return (main ? main : report)->keepImageColourDepth;
}

// Returns the size in pixels to which the picture may be reduced while it is decoded; 0 if all its pixels are
// needed. Requires 600 pixels per inch, so that `keepPrintedPixels` can merge pairs of them into 300.
SIZE enoughPixels(const RDBlobFieldObject& object) {
    if (!object.crop().isWhole() || object.getObjectFormat().mayGrow() || keepsAllPixels(object)) return {};
    constexpr LONG pixelsPerInch = 600;
    const SIZE frame = object.getSize();
    return {mulDiv(frame.cx, pixelsPerInch, twipsPerInch), mulDiv(frame.cy, pixelsPerInch, twipsPerInch)};
}

}  // namespace

PFFormattedPictureObject::PFFormattedPictureObject(RDGraphicObject& object) noexcept
    : PFFormattedReportObject(object) {}

bool PFFormattedPictureObject::isBlank() const {
    return !isVisible() || (reportObject().isBlobFieldObject() && !hasImage());
}

ErrorNumber PFFormattedPictureObject::format(const FormatArguments& arguments) {
    if (ErrorNumber error = evaluateFormats(arguments.cursor, {})) {
        return setError(reportObject().isOleObject() ? oleObjectNotFormatted : blobFieldNotFormatted, error);
    }
    setDesignedBounds(arguments);
    wholeSize_ = reportObject().getSize();
    return errors::none;
}

void PFFormattedPictureObject::show(PictureObject picture, bool takesPictureSize) {
    shown_ = std::move(picture);
    crop_ = static_cast<const RDGraphicObject&>(reportObject()).crop();
    const bool knowsSize = shown_.size.cx > 0 && shown_.size.cy > 0;
    if (shown_.size.cx <= 0) shown_.size.cx = wholeSize_.cx;
    if (shown_.size.cy <= 0) shown_.size.cy = wholeSize_.cy;
    crop_.clampCrop(shown_.size);

    fillsFrame_ = !objectFormat().canGrow || !knowsSize;
    if (fillsFrame_) {
        if (shown_.wasSideways && crop_.isWhole()) crop_ = marginsWithin(shown_.size, wholeSize_);
        crop_.computeScales(shown_.size, wholeSize_);
    } else if (takesPictureSize && isVisible()) {
        const SIZE size = crop_.mapPointToPicture(shown_.size);
        wholeSize_ = {boundedLength(size.cx), boundedLength(size.cy)};
        setSize({wholeSize_.cx, std::max<LONG>(wholeSize_.cy - consumedHeight(), 0)});
    }
}

RECT PFFormattedPictureObject::wholeRect(const RECT& shown) const {
    // Fills the frame exactly with an uncropped picture. Doesn't use the scales in `crop_`, because they are
    // rounded to thousandths, which would be visible if a large picture is shown small.
    return fillsFrame_ && crop_.isWhole() ? shown : crop_.getFullRect(shown, shown_.size);
}

void PFFormattedPictureObject::keepPrintedPixels() {
    const RECT whole = wholeRect({0, 0, wholeSize_.cx, wholeSize_.cy});
    dropUnseenPixels(shown_.picture, {whole.width(), whole.height()});
}

void PFFormattedPictureObject::drawContent(CZDrawContext& context, POINT origin) const {
    if (!shown_ || !context.device()) return;
    const RECT& bounds = getBounds();
    const RECT frame{origin.x + bounds.left, origin.y + bounds.top, origin.x + bounds.right,
                     origin.y + bounds.bottom};
    const LONG top = frame.top - consumedHeight();
    const RECT whole = wholeRect({frame.left, top, frame.left + wholeSize_.cx, top + wholeSize_.cy});

    std::optional<ClipScope> clip;
    if (whole != frame) clip.emplace(context, frame);
    const StretchModeGuard smooth(*context.device(), {});
    shown_.picture.draw(*context.device(), context.toDeviceRect(whole));
}

void PFFormattedPictureObject::drawFromCorner(CZDrawContext& context) const {
    drawContent(context, {-getBounds().left, -getBounds().top});
}

MetafilePtr PFFormattedPictureObject::recordPicture(Printer* printer) const {
    CZDrawContext* const measuring = printer && printer->hasDC() ? &printer->getDrawContext() : nullptr;
    const SIZE frame = twipsToHiMetric(SIZE{getBounds().width(), getBounds().height()});
    MetafileRecorder recorder({0, 0, frame.cx, frame.cy}, measuring ? measuring->device() : nullptr);
    {
        CZDrawContext context{DeviceContextPtr(&recorder.context())};
        context.setParent(measuring);
        drawFromCorner(context);
    }
    return recorder.close();
}

// --- Page data

GlobalBlockPtr PFFormattedPictureObject::getImageHandle() const {
    return !crop_.isWhole() || isSplitAtTop() || isSplitAtBottom() ? nullptr : shown_.picture.bitmap;
}

bool PFFormattedPictureObject::wantsMetafile(const FormatRegistry& registry) const {
    const ImageMode mode = imageModeOf(registry, imageKind());
    return mode == ImageMode::metafile ||
           ((mode == ImageMode::both || mode == ImageMode::metafileIfAny) && hasMetafileForm());
}

bool PFFormattedPictureObject::wantsBitmap(const FormatRegistry& registry) const {
    const ImageMode mode = imageModeOf(registry, imageKind());
    return mode == ImageMode::bitmap || mode == ImageMode::both ||
           (mode == ImageMode::metafileIfAny && !hasMetafileForm());
}

ErrorNumber PFFormattedPictureObject::writePageRecord(FormatRegistry& registry) const {
    PageRecord record(registry, plainPictureTag, LengthWidth::two);
    writeCommonRecordPart(record, registry);
    writeLinkTexts(record);
    saveLinkRecord(record);
    return record.end();
}

PageRecord& PFFormattedPictureObject::writeImagePart(PageRecord& record, FormatRegistry& registry) const {
    constexpr LONG noImage = 0x7FFF;
    const LONG index = registry.findImageObjectIndex(*this);
    writeCommonRecordPart(record, registry);
    record.packed15(index < 0 ? noImage : index);
    writeLinkTexts(record);
    return record;
}

// --- Pictures of the report

PFFormattedOleObject::PFFormattedOleObject(RDOleObject& object) noexcept : PFFormattedPictureObject(object) {}

ErrorNumber PFFormattedOleObject::format(const FormatArguments& arguments) {
    if (ErrorNumber error = PFFormattedPictureObject::format(arguments)) return error;
    const auto& object = static_cast<const RDOleObject&>(reportObject());
    const ItemPicture picture = object.shownPicture();
    const ItemPicture* const own = object.item() ? &object.item()->picture() : nullptr;
    isOfHost_ = object.hasTemporaryState();
    hasHostsPicture_ =
        picture && (!own || own->bitmap != picture.bitmap || own->metafile != picture.metafile);
    show({picture, hiMetricToTwips(SIZE{boundedLength(picture.extent.cx), boundedLength(picture.extent.cy)})},
         false);
    return errors::none;
}

void PFFormattedOleObject::recordFormatUse(FormatRegistry& registry) const {
    PFFormattedPictureObject::recordFormatUse(registry);
    registry.registerImageObject(*this);
}

ErrorNumber PFFormattedOleObject::writePageRecord(FormatRegistry& registry) const {
    PageRecord record(registry, olePictureTag, LengthWidth::two);
    writeImagePart(record, registry).int16(hasHostsPicture_);
    saveLinkRecord(record);
    return record.end();
}

// --- Pictures in records

ErrorNumber PFFormattedBlobFieldObject::create(RDBlobFieldObject& object, RecordCursor& cursor,
                                               std::unique_ptr<PFFormattedReportObject>& formatted) {
    std::span<const BYTE> bytes;
    if (const RDFieldDefinition* field = object.getFieldDefinition()) {
        if (ErrorNumber error = cursor.getBlob(*field, bytes)) return error;
    }
    if (PictureObject picture = pictureBlobToHandle(bytes, enoughPixels(object))) {
        formatted = std::make_unique<PFFormattedBlobFieldObject>(object, std::move(picture));
    } else {
        formatted = std::make_unique<PFFormattedPictureObject>(object);
    }
    return errors::none;
}

PFFormattedBlobFieldObject::PFFormattedBlobFieldObject(RDBlobFieldObject& object,
                                                       PictureObject picture) noexcept
    : PFFormattedPictureObject(object), value_(std::move(picture)) {}

ErrorNumber PFFormattedBlobFieldObject::format(const FormatArguments& arguments) {
    if (ErrorNumber error = PFFormattedPictureObject::format(arguments)) return error;
    show(std::move(value_), true);
    if (!keepsAllPixels(reportObject())) keepPrintedPixels();
    return errors::none;
}

void PFFormattedBlobFieldObject::recordFormatUse(FormatRegistry& registry) const {
    PFFormattedPictureObject::recordFormatUse(registry);
    registry.registerImageObject(*this);
}

ErrorNumber PFFormattedBlobFieldObject::writePageRecord(FormatRegistry& registry) const {
    PageRecord record(registry, blobPictureTag, LengthWidth::two);
    saveLinkRecord(writeImagePart(record, registry));
    return record.end();
}

}  // namespace varnock
