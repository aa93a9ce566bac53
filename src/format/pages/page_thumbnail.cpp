// The small picture of page 1 that file managers show for a report.
#include <algorithm>

#include "format/pages/formatted_page.h"
#include "format/pictures/octree_quantizer.h"
#include "format/pictures/offscreen_context.h"
#include "foundation/document/summary_info.h"
#include "foundation/errors/error_chain.h"
#include "model/report/report_definition.h"
#include "platform/base/byte_fields.h"

namespace varnock {

namespace {

constexpr LONG thumbnailPercent = 20;

void addWords(FieldWriter& writer, std::initializer_list<LONG> words) {
    for (const LONG word : words) writer.value(static_cast<WORD>(word));
}

// Returns a Windows metafile that only shows the packed bitmap. Sizes in a metafile are numbers of 16-bit
// words.
std::vector<BYTE> metafileOfBitmap(std::span<const BYTE> packed, LONG width, LONG height) {
    constexpr WORD setWindowOrigin = 0x020B, setWindowExtent = 0x020C, stretchBitmap = 0x0F43, endOfFile = 0;
    constexpr DWORD headerSize = 9, pointRecordSize = 5, endRecordSize = 3;
    const auto bitmapRecordSize = static_cast<DWORD>(14 + packed.size() / 2);

    FieldWriter writer;
    addWords(writer, {1, headerSize, 0x0300});
    writer.value(headerSize + 2 * pointRecordSize + bitmapRecordSize + endRecordSize);
    addWords(writer, {0});
    writer.value(bitmapRecordSize);
    addWords(writer, {0});

    writer.value(pointRecordSize);
    addWords(writer, {setWindowOrigin, 0, 0});
    writer.value(pointRecordSize);
    addWords(writer, {setWindowExtent, height, width});
    writer.value(bitmapRecordSize);
    writer.value(stretchBitmap);
    writer.value(rasterOperation::copy);
    addWords(writer, {0, height, width, 0, 0, height, width, 0, 0});
    writer.bytes(packed);
    writer.value(endRecordSize);
    writer.value(endOfFile);
    return writer.written();
}

}  // namespace

ErrorNumber PFFormattedPage::renderThumbnail() const {
    RDReportDocument& document = *report_.document();
    CZSummaryInfo* const summary = document.summaryInfo();
    if (document.optionWord() == 0 || !summary) return errors::none;

    RECT margins;
    report_.page().getMargins(margins);
    const SIZE size{getTotalWidth() + margins.left + margins.right, report_.page().getPrintableSize().cy};
    OffscreenContext offscreen(size, thumbnailPercent, 100, report_.page().printer());
    if (!offscreen) return setError(errors::memoryFull);
    drawObjects(offscreen.context(), {margins.left, margins.top});
    const BitmapPtr bitmap = offscreen.finish();
    const GlobalBlockPtr packed = reduceTo8Bit(*bitmap);
    if (!packed) return setError(errors::memoryFull);

    // The thumbnail is stored like clipboard data, in the built-in format for metafile pictures, with their
    // mapping mode and size.
    constexpr DWORD builtInFormat = 0xFFFFFFFF, metafilePicture = 3;
    constexpr LONG maxExtent = 0x7FFF;
    const SIZE extent = twipsToHiMetric(size);
    FieldWriter writer;
    writer.value(builtInFormat);
    writer.value(metafilePicture);
    addWords(writer, {static_cast<LONG>(MappingMode::anisotropic), std::min(extent.cx, maxExtent),
                      std::min(extent.cy, maxExtent), 0});
    writer.bytes(metafileOfBitmap(packed->bytes(), bitmap->width(), bitmap->height()));
    return summary->setThumbnail(writer.written()) ? errors::none : setError(errors::memoryFull);
}

}  // namespace varnock
