#include "model/objects/ole_object.h"

#include "foundation/drawing/draw_context.h"
#include "foundation/drawing/global_memory.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/message_texts.h"
#include "model/changes/change_records.h"
#include "model/document/report_document.h"
#include "model/report/host_ids.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDOleObject, RDGraphicObject)

namespace {

constexpr RecordKind oleRecord{.tag = static_cast<WORD>(ReportObjectRecord::ole), .width = LengthWidth::one};
constexpr WORD endOfOleObject = 176;
constexpr LONG pictureText = 17071;

constexpr ReportObjectKind oleKind{.record = ReportObjectRecord::ole,
                                   .nameKind = 6,
                                   .kindCode = 10,
                                   .pageRecordTag = 45,
                                   .namePrefix = u"Picture",
                                   .kindWord = 25227,
                                   .outputName = u"FormattedPicture",
                                   .hostClass = &host_id::oleObjectClass};

}  // namespace

RDOleObject::RDOleObject(RDSection* section, std::unique_ptr<RDOleItem> item) : RDGraphicObject(section) {
    setItem(std::move(item));
    if (section) getName();
}

RDOleObject::~RDOleObject() {
    if (item_) item_->setOwner(nullptr);
    if (RDReportDefinition* report = getReportDefinition()) report->exchange().remove(*this);
}

const ReportObjectKind& RDOleObject::kind() const {
    return oleKind;
}

void RDOleObject::setItem(std::unique_ptr<RDOleItem> item) {
    if (item_) item_->setOwner(nullptr);
    item_ = std::move(item);
    if (item_) item_->setOwner(this);
}

void RDOleObject::releaseResources() {
    if (!item_) return;
    const std::unique_ptr<RDOleItem> item = std::move(item_);
    item->setOwner(nullptr);
    item->destroyStorage();
}

bool RDOleObject::getNaturalSize(SIZE& size) const {
    if (item_) return item_->getExtentInTwips(size);
    return RDOleItem(nullptr).getExtentInTwips(size);
}

CString RDOleObject::getToolTipText() const {
    CString text = RDGraphicObject::getToolTipText();
    if (text.empty()) loadMessageText(pictureText, text);
    return text;
}

void RDOleObject::refitToItem() {
    RDReportDefinition* report = getReportDefinition();
    RDSection* section = getSection();
    if (!report || !section) return;
    SIZE natural;
    getNaturalSize(natural);
    crop_.clampCrop(natural);
    const SIZE size = crop_.mapPointToPicture(natural);
    RECT rect = getRect();
    if (size.cx == rect.right - rect.left && size.cy == rect.bottom - rect.top) {
        CZTargetChangeData2 record(*this);
        report->broadcastChange(ReportChange::objectChanged, &record);
        return;
    }
    if (report->document()) report->document()->clearOwnedObjects();
    rect.right = rect.left + size.cx;
    rect.bottom = rect.top + size.cy;
    const LONG bottom = getBorderFormat().getAdornedRect(rect).bottom;
    if (bottom > section->getHeight()) report->setSectionHeight(*section, bottom, false);
    // Copies the crop, because `setObjectRect` treats the new size as a stretched picture and changes
    // `crop_`.
    const PictureCrop crop = crop_;
    report->setObjectRect(*this, rect, 1).ignore();
    crop_ = crop;
}

// --- Drawing

void RDOleObject::draw(CZDrawContext& context, const RECT& rect) const {
    if (!item_ || !context.device()) return;
    SIZE natural;
    if (!getNaturalSize(natural)) {
        natural = crop_.mapPointFromPicture({rect.right - rect.left, rect.bottom - rect.top});
    }
    const RECT target = context.toDeviceRect(crop_.getFullRect(rect, natural));
    Region clip;
    const bool isClipped = context.createClipRegion(clip);
    context.intersectClipRect(rect);
    item_->drawStretched(*context.device(), target);
    if (isClipped) context.selectClipRegion(clip);
}

void RDOleObject::drawOffset(CZDrawContext& context, LONG dx, LONG dy) const {
    const RECT rect = getRect();
    draw(context, {rect.left + dx, rect.top + dy, rect.right + dx, rect.bottom + dy});
}

GlobalBlockPtr RDOleObject::getBitmap() const {
    return item_ ? item_->picture().bitmap : GlobalBlockPtr();
}

ErrorNumber RDOleObject::writeImageBits(TslvStream& stream) const {
    const GlobalBlockPtr bitmap = getBitmap();
    if (!bitmap) return setError(errors::notSupported);
    return stream.writeRaw(bitmap->data(), static_cast<DWORD>(bitmap->size()));
}

// --- The picture that a host shows instead

ItemPicture RDOleObject::shownPicture() const {
    return temporaryPicture_ || !item_ ? temporaryPicture_ : item_->picture();
}

void RDOleObject::releaseTemporaryState() {
    temporaryPicture_ = {};
    temporaryPictureObject.reset();
    RDGraphicObject::releaseTemporaryState();
}

bool RDOleObject::hasTemporaryState() const noexcept {
    return temporaryPicture_ || RDGraphicObject::hasTemporaryState();
}

// --- Records

void RDOleObject::fields(RecordFields& record) {
    graphicFields(record);
    record.whileBytesRemain();
    record.int32(oleReserved_);
}

ErrorNumber RDOleObject::save(TslvStream& stream) const {
    if (!item_) return setError(errors::notSupported);
    if (ErrorNumber error = saveRecord(stream, oleRecord, [this](RecordFields& record) {
            const_cast<RDOleObject*>(this)->fields(record);
        })) {
        return error;
    }
    if (ErrorNumber error = saveFormats(stream)) return error;
    if (ErrorNumber error = item_->save(stream)) return error;
    return saveMark(stream, endOfOleObject);
}

ErrorNumber RDOleObject::loadBody(TslvStream& stream, RDSection& section) {
    if (ErrorNumber error = loadRecord(stream, oleRecord, [this](RecordFields& record) { fields(record); })) {
        return error;
    }
    if (ErrorNumber error = loadFormats(stream, section)) return error;
    std::unique_ptr<RDOleItem> item;
    if (ErrorNumber error = RDOleItem::read(stream, item)) return error;
    setItem(std::move(item));
    if (ErrorNumber error = loadMark(stream, endOfOleObject)) return error;
    if (RDReportDefinition* report = section.getReportDefinition(); report && !exchangeKey.empty()) {
        report->exchange().add(*this);
    }
    return errors::none;
}

ErrorNumber RDOleObject::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDGraphicObject::loadArchive(archive));
    fields.version();
    std::unique_ptr<RDOleItem> item;
    fields.object(item);
    if (fields.error()) return fields.error();
    setItem(std::move(item));
    return errors::none;
}

ErrorNumber RDOleObject::writeGeometry(TslvStream& stream) const {
    return writePageRecord(stream, {TextView()});
}

}  // namespace varnock
