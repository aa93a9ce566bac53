// Services for pictures and for the cells of grids.
#include "charts/pages/analysis_pictures.h"
#include "export/job/export_services.h"
#include "format/pictures/picture_blob.h"
#include "foundation/drawing/twips_mapping.h"
#include "model/analysis/analysis_object.h"
#include "model/grids/cross_tab_object.h"
#include "model/objects/ole_object.h"
#include "platform/drawing/packed_bitmap.h"
#include "records/instances/olap_instance.h"
#include "records/source/data_source_base.h"
#include "totals/cross_tabs/value_grid.h"

namespace varnock {

namespace {

// Finds a bitmap file in the blob, where it may follow other data, such as the head of an embedded object.
// Returns the whole blob if there is none.
std::span<const BYTE> pictureOfBlob(std::span<const BYTE> blob) {
    constexpr std::size_t searched = 500;
    constexpr std::size_t fileHeaderSize = 14;
    for (std::size_t at = 0; at < searched && at + fileHeaderSize < blob.size(); ++at) {
        const std::span<const BYTE> packed = blob.subspan(at + fileHeaderSize);
        if (blob[at] == 'B' && blob[at + 1] == 'M' && readPackedBitmap(packed)) return packed;
    }
    return blob;
}

// Returns the visible part of a cropped picture, so that the hidden part isn't exported. Returns null if the
// picture isn't cropped or can't be read.
template <class Read>
CountedPtr<HandleObject> croppedPictureOf(const RDGraphicObject& object, Read&& read) {
    const PictureCrop& crop = object.crop();
    if (std::max({crop.left, crop.top, crop.right, crop.bottom}) <= 0) return nullptr;
    const PictureObject whole = read();
    const SIZE frame = object.getSize();
    return whole ? croppedPicture(whole.picture,
                                  {whole.size.cx > 0 ? whole.size.cx : frame.cx,
                                   whole.size.cy > 0 ? whole.size.cy : frame.cy},
                                  crop)
                 : nullptr;
}

}  // namespace

ExportStatus ExportServices::getObjectPicture(const void* record, ExportHandle* picture) {
    RDReportObject* object = record ? originOf(record).object : nullptr;
    if (!object || !picture) return exportInvalid;
    CountedPtr<HandleObject> shown;
    if (object->isBlobFieldObject()) {
        std::span<const BYTE> blob;
        if (const RDFieldDefinition* field = object->getFieldDefinition()) {
            if (ErrorNumber error = cursor_->getBlob(*field, blob)) return giveUp(error);
        }
        if (blob.empty()) return exportDone;
        shown = croppedPictureOf(static_cast<const RDGraphicObject&>(*object),
                                 [&] { return pictureBlobToHandle(blob); });
        if (!shown) shown = GlobalBlock::copyOf(pictureOfBlob(blob));
    } else if (object->isOleObject()) {
        const ItemPicture content = static_cast<RDOleObject*>(object)->shownPicture();
        if (!content) return exportDone;
        shown = croppedPictureOf(static_cast<const RDGraphicObject&>(*object), [&] {
            return PictureObject{content, hiMetricToTwips(content.extent)};
        });
        if (!shown && content.bitmap) shown = GlobalBlock::copyOf(content.bitmap->bytes());
        if (!shown) shown = content.metafile;
    } else if (object->isAnalysisObject()) {
        orThrow(renderAnalysisPicture(static_cast<RDAnalysisObject&>(*object), *cursor_, shown));
        if (!shown) return exportDone;
    }
    *picture = HandleTable::instance().open(std::move(shown));
    return *picture ? exportDone : exportOutOfMemory;
}

CountedPtr<const DSValueGrid> ExportServices::findValueGrid(RDGridObject& grid) {
    CountedPtr<DSValueGrid> values;
    orThrow(grid.isOlapGrid() ? getOlapGrid(*cursor_, *asOlapGrid(&grid), values)
                              : cursor_->getCrossTabGrid(*asCrossTab(&grid), values));
    return values;
}

ExportStatus ExportServices::makeGridCells(const ExportGridRecord* record, bool withLabels,
                                           const ExportGridCellTable** cells) {
    RDReportObject* object = record ? originOf(record).object : nullptr;
    if (!cells || !object || !object->isGridObject()) return exportInvalid;
    gridCells_.reset();
    auto& grid = static_cast<RDGridObject&>(*object);
    CountedPtr<const DSValueGrid> values;
    const ErrorNumber error = guarded([&] { values = findValueGrid(grid); });
    // Returns a status of its own for a failed cube, so that modules don't mistake the failure for a lack of
    // memory.
    if (error && error != errors::userCancelled && grid.isOlapGrid()) {
        job_.noteFailure(error);
        *cells = nullptr;
        return exportMessage;
    }
    orThrow(error);
    if (values) {
        gridCells_.emplace(job_.session().records(), grid, *cursor_, std::move(values),
                           [this](RDTextObject& text) { return textOf(text).getText(true); });
        *cells = &gridCells_->build(withLabels);
    }
    return exportDone;
}

ExportStatus ExportServices::getGridCells(const ExportGridRecord* grid, const ExportGridCellTable** cells) {
    return makeGridCells(grid, false, cells);
}

ExportStatus ExportServices::getGridCellsWithLabels(const ExportGridRecord* grid,
                                                    const ExportGridCellTable** cells) {
    return makeGridCells(grid, true, cells);
}

}  // namespace varnock
