// The pictures of a page as bitmaps and metafiles, which come after all its other records.
#include "format/pictures/formatted_picture.h"
#include "format/pictures/octree_quantizer.h"
#include "format/pictures/offscreen_context.h"
#include "format/records/format_registry.h"
#include "format/sections/formatted_section.h"
#include "foundation/drawing/global_memory.h"
#include "foundation/errors/error_chain.h"
#include "model/report/report_definition.h"
#include "model/settings/export_settings.h"
#include "platform/drawing/metafile.h"
#include "platform/drawing/packed_bitmap.h"

namespace varnock {

namespace {

constexpr ErrorNumber imagesNotWritten{31557};

constexpr WORD imagesTag = 70;
constexpr WORD imagesEndTag = 71;
constexpr WORD bitmapImageTag = 72;
constexpr WORD metafileImageTag = 106;

// Copies the bitmap and stores the number of bytes of its pixels in the header, where readers expect it.
// Returns null if there is no bitmap, or if its header doesn't have 40 bytes, because readers know no other.
GlobalBlockPtr withImageSize(const GlobalBlockPtr& packed) {
    const std::optional<PackedBitmapLayout> layout =
        packed ? readPackedBitmap(packed->bytes()) : std::nullopt;
    if (!layout || layout->headerSize != sizeof(BITMAPINFOHEADER)) return nullptr;
    GlobalBlockPtr copy = GlobalBlock::copyOf(packed->bytes());
    if (!copy) throw std::bad_alloc();
    if (layout->compression == BitmapCompression::none) {
        storeLittle(copy->data() + offsetof(BITMAPINFOHEADER, biSizeImage),
                    static_cast<DWORD>(layout->rowBytes() * static_cast<std::size_t>(layout->height)));
    }
    return copy;
}

// Returns the colour that is visible where the picture doesn't cover its frame.
COLORREF colourBehind(const PFFormattedPictureObject& object) {
    const COLORREF own = object.borderFormat().backColor;
    if (own != RDAdornmentOptions::noBackColor) return own;
    const PFFormattedPageContent* section = object.getPageContent();
    const LONG sections = section ? section->options().backColor : RDSectionOptionsInstance::noBackColor;
    return sections == RDSectionOptionsInstance::noBackColor ? white : static_cast<COLORREF>(sections);
}

ErrorNumber makePackedPicture(const PFFormattedPictureObject& object, const RDReportDefinition& main,
                              COLORREF behind, GlobalBlockPtr& packed) {
    if (main.keepImageColourDepth) packed = withImageSize(object.getImageHandle());
    if (!packed) {
        const ExportSettings& settings = getExportSettings();
        OffscreenContext offscreen({object.getBounds().width(), object.getBounds().height()},
                                   settings.bitmapMagnifNumerator, settings.bitmapMagnifDenominator,
                                   main.page().printer());
        if (!offscreen) return setError(errors::memoryFull);
        const RECT frame{0, 0, object.getBounds().width(), object.getBounds().height()};
        offscreen.context().fillRect(frame, Brush::solid(behind));
        object.drawFromCorner(offscreen.context());
        const BitmapPtr bitmap = offscreen.finish();
        packed = main.keepImageColourDepth ? withImageSize(bitmap->toPacked()) : reduceTo8Bit(*bitmap);
        if (!packed) return setError(errors::memoryFull);
    }
    CZGlobalMemory memory(std::move(packed));
    const ErrorNumber error = memory.getBitCount() == 8 ? memory.compressRle8() : errors::none;
    packed = memory.detach();
    return error;
}

}  // namespace

ErrorNumber FormatRegistry::writeImages(RDReportDefinition& report) {
    DWORD kind = 0;
    options_.lookup(pageOption::image, kind);
    if ((kind & 0xFFFF) != pageOption::bitmapImages)
        return setError(
            errors::notSupported, errors::none,
            u"The pictures of pages are available only as bitmaps: set ImageOptions to qvDIBImageType.");

    ErrorNumber error = writeImageRecords(report, report, 0);
    for (const RDReportDefinition* subreport : subreportDefinitions_.kept()) {
        if (!error) error = writeImageRecords(report, *subreport, subreportDefinitions_.find(*subreport) + 1);
    }
    return error ? setError(imagesNotWritten, error) : errors::none;
}

ErrorNumber FormatRegistry::writeImageRecords(RDReportDefinition& main, const RDReportDefinition& report,
                                              LONG number) {
    if (ErrorNumber error = PageRecord(*this, imagesTag, LengthWidth::one).packed15(number).end())
        return error;
    LONG index = 0;
    for (const PFFormattedPictureObject* object : reports_[&report].images.kept()) {
        if (ErrorNumber error = writeImage(main, *object, index++)) return error;
    }
    return writeMark(imagesEndTag);
}

ErrorNumber FormatRegistry::writeImage(RDReportDefinition& main, const PFFormattedPictureObject& object,
                                       LONG index) {
    if (!object.hasImage() || hasOption(pageOption::values, pageOption::textsOnly)) return errors::none;
    const bool isCut = object.isSplitAtTop() || object.isSplitAtBottom();
    if (!isCut && object.wantsMetafile(*this)) {
        const MetafilePtr metafile = object.recordPicture(main.page().printer());
        if (!metafile) return setError(errors::memoryFull);
        wroteMetafile_ = true;
        PageRecord record(*this, metafileImageTag, LengthWidth::four);
        if (ErrorNumber error = record.packed15(index).raw(metafile->bits()).end()) return error;
    }
    if (!isCut && !object.wantsBitmap(*this)) return errors::none;

    GlobalBlockPtr made;
    const COLORREF behind = colourBehind(object);
    GlobalBlockPtr& packed =
        imageCache_ && !isCut && object.imageKey() ? (*imageCache_)[{object.imageKey(), behind}] : made;
    if (!packed) {
        if (ErrorNumber error = makePackedPicture(object, main, behind, packed)) return error;
    }
    wroteBitmap_ = true;
    return PageRecord(*this, bitmapImageTag, LengthWidth::four).packed15(index).raw(packed->bytes()).end();
}

}  // namespace varnock
