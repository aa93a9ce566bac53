#include "model/objects/graphic_object.h"

#include "model/changes/change_records.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDGraphicObject, RDReportObject)

namespace {

constexpr RecordKind graphicRecord{.tag = 174, .width = LengthWidth::one};

}  // namespace

RDGraphicObject::RDGraphicObject(RDSection* section) : RDReportObject(section) {
    ownBorder().gapToContent = false;
}

void RDGraphicObject::setCropAndScale(const PictureCrop& crop) {
    const SIZE oldSize = getSize();
    const RECT oldBorder = getBorderRect();
    const bool wasFormatDependent = isFormatDependent();
    SIZE natural;
    if (!getNaturalSize(natural)) natural = crop_.mapPointFromPicture(oldSize);

    crop_ = crop;
    cropBeforeFormat_.reset();
    const SIZE size = crop_.mapPointToPicture(natural);
    setStoredSize(size);
    RDSection* section = getSection();
    if (size == oldSize || !section) return;
    RDObjectRectChangeData record(*this, *section, oldBorder, 0, wasFormatDependent);
    if (RDReportDefinition* report = getReportDefinition()) {
        report->broadcastChange(ReportChange::objectMoved, &record);
    }
}

void RDGraphicObject::setSize(const SIZE& size) {
    SIZE natural;
    if (getNaturalSize(natural)) {
        if (isInFormatEvent() && !cropBeforeFormat_) cropBeforeFormat_ = crop_;
        crop_.clampCrop(natural);
        crop_.computeScales(natural, size);
    }
    RDReportObject::setSize(size);
}

void RDGraphicObject::releaseTemporaryState() {
    if (cropBeforeFormat_) crop_ = *cropBeforeFormat_;
    cropBeforeFormat_.reset();
    RDReportObject::releaseTemporaryState();
}

void RDGraphicObject::setPictureGeometry(const SIZE& natural, const RECT& crop, const RECT& rect) {
    setNaturalSize(natural);
    crop_.left = crop.left;
    crop_.top = crop.top;
    crop_.right = crop.right;
    crop_.bottom = crop.bottom;
    setRect(rect);
}

void RDGraphicObject::graphicFields(RecordFields& outer) {
    outer.record(graphicRecord, [this](RecordFields& record) {
        commonFields(record);
        record.whileBytesRemain();
        record.int32(graphicReserved_);
    });
}

ErrorNumber RDGraphicObject::saveFormats(TslvStream& stream) const {
    if (ErrorNumber error = RDReportObject::saveFormats(stream)) return error;
    return saveFields(stream, cropBeforeFormat_ ? *cropBeforeFormat_ : crop_);
}

ErrorNumber RDGraphicObject::loadFormats(TslvStream& stream, RDSection& section) {
    if (ErrorNumber error = RDReportObject::loadFormats(stream, section)) return error;
    return varnock::loadFields(stream, crop_);
}

ErrorNumber RDGraphicObject::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDReportObject::loadArchive(archive));
    fields.version();
    fields.part(crop_);
    return fields.error();
}

ErrorNumber RDGraphicObject::writeGeometry(TslvStream& stream) const {
    return writePageRecord(stream, {TextView()});
}

}  // namespace varnock
