#include "model/objects/blob_field_object.h"

#include "fields/definitions/field_collector.h"
#include "fields/manager/stored_references.h"
#include "foundation/buffers/imploder.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/memory_files.h"
#include "foundation/files/stream_file.h"
#include "foundation/text/message_texts.h"
#include "model/document/report_document.h"
#include "model/objects/field_names.h"
#include "model/report/host_ids.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDBlobFieldObject, RDGraphicObject)

namespace {

constexpr RecordKind bodyRecord{.tag = static_cast<WORD>(ReportObjectRecord::blobField),
                                .width = LengthWidth::one};
constexpr WORD endRecord = 178;
constexpr LONG pictureFieldText = 17074;
constexpr TextView streamPrefix = u"BLOB";
constexpr std::uint32_t maxPictureSize = 1 << 30;
constexpr DWORD createMode = CFile::modeCreate | CFile::modeWrite | CFile::shareExclusive;
constexpr DWORD readMode = CFile::modeRead | CFile::shareExclusive;

constexpr ReportObjectKind blobFieldKind{.record = ReportObjectRecord::blobField,
                                         .nameKind = 1,
                                         .kindCode = 9,
                                         .pageRecordTag = 41,
                                         .namePrefix = u"Field",
                                         .kindWord = 25220,
                                         .outputName = u"UnknownObject",
                                         .hostClass = &host_id::blobFieldObjectClass};

}  // namespace

RDBlobFieldObject::RDBlobFieldObject(RDSection* section, RDFieldDefinition* field)
    : RDGraphicObject(section) {
    setField(field);
    if (!section) return;
    if (const RDReportDefinition* report = getReportDefinition(); report && report->document()) {
        blobNumber_ = report->document()->nextBinaryDataNumber();
    }
    getName();
}

const ReportObjectKind& RDBlobFieldObject::kind() const {
    return blobFieldKind;
}

CString RDBlobFieldObject::getNamePrefix() const {
    return getFieldNamePrefix(field_.get());
}

CString RDBlobFieldObject::getToolTipText() const {
    CString text = RDGraphicObject::getToolTipText();
    if (text.empty()) loadMessageText(pictureFieldText, text);
    return text;
}

bool RDBlobFieldObject::getNaturalSize(SIZE& size) const {
    size = naturalSize_;
    return true;
}

void RDBlobFieldObject::collectFields(FieldCollector& collector) const {
    RDGraphicObject::collectFields(collector);
    if (field_) field_->collectFields(collector);
}

void RDBlobFieldObject::update(CZObject* sender, DWORD hint1, WordParam) {
    if (sender != field_.get() || (hint1 != hint::deleted && hint1 != hint::valueTypeChanged)) return;
    setField(nullptr);
    if (RDReportDefinition* report = getReportDefinition()) report->deleteObject(*this, true);
}

void RDBlobFieldObject::releaseResources() {
    const RDReportDefinition* report = getReportDefinition();
    if (report && report->document()) report->document()->destroyBinaryData(blobNumber_, streamPrefix);
}

// --- The picture in the report file

ErrorNumber RDBlobFieldObject::saveImageData() const {
    if (!imageData_) return errors::none;
    const RDReportDefinition* report = getReportDefinition();
    if (!report || !report->document()) return setError(errors::notSupported);
    const auto stream = report->document()->openBinaryData(blobNumber_, createMode, streamPrefix);
    if (!stream) return setError(errors::memoryFull);
    CZGlobalMemoryFile image;
    image.attach(imageData_, false);
    const bool isWritten = CZImploder(&image, stream.get()).implode();
    const CZErrorInfoPtr reason = getCurrentError();
    image.detach();
    const ErrorNumber closed = stream->close();
    if (isWritten) return closed;
    return reason ? setCurrentError(reason) : setError(errors::fileFailed);
}

ErrorNumber RDBlobFieldObject::loadImageData(CZDoc& document) {
    clearCurrentError();
    const auto stream = document.openBinaryData(blobNumber_, readMode, streamPrefix);
    if (!stream) return currentFailureOfMachine();
    LengthLimited<CZGlobalMemoryFile> image(maxPictureSize);
    // Ignores a damaged picture, because the database still has it. Returns other errors, such as too little
    // memory, because a later save would otherwise lose the intact picture.
    if (!CZImploder(stream.get(), &image).explode()) return currentFailureOfMachine();
    imageData_ = image.detach();
    return errors::none;
}

// --- Records

void RDBlobFieldObject::fields(RecordFields& record, const RDFieldManager* manager) {
    graphicFields(record);
    StoredFieldReference reference(field_.get());
    reference.fields(record);
    record.packedPair(naturalSize_.cx, naturalSize_.cy);
    record.int32(blobNumber_);
    if (!record.loading() || record.error()) return;
    RDFieldDefinition* field = nullptr;
    if (ErrorNumber error = reference.resolve(*manager, field)) return record.fail(error);
    setField(field);
}

ErrorNumber RDBlobFieldObject::save(TslvStream& stream) const {
    if (ErrorNumber error = saveRecord(stream, bodyRecord, [this](RecordFields& record) {
            const_cast<RDBlobFieldObject*>(this)->fields(record, nullptr);
        })) {
        return error;
    }
    if (ErrorNumber error = saveFormats(stream)) return error;
    if (ErrorNumber error = saveImageData()) return error;
    return saveMark(stream, endRecord);
}

ErrorNumber RDBlobFieldObject::loadBody(TslvStream& stream, RDSection& section) {
    const RDReportDefinition* report = section.getReportDefinition();
    if (!report || !report->getFieldManager() || !report->document()) return setError(errors::notSupported);
    if (ErrorNumber error = loadRecord(
            stream, bodyRecord, [&](RecordFields& record) { fields(record, report->getFieldManager()); })) {
        return error;
    }
    if (ErrorNumber error = loadFormats(stream, section)) return error;
    if (ErrorNumber error = loadImageData(*report->document())) return error;
    return loadMark(stream, endRecord);
}

ErrorNumber RDBlobFieldObject::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDGraphicObject::loadArchive(archive));
    fields.version();
    RDFieldDefinition* field = nullptr;
    fields.reference(field);
    fields.pair(naturalSize_.cx, naturalSize_.cy);
    fields.int32(blobNumber_);
    if (fields.error()) return fields.error();
    setField(field);
    auto* document = dynamic_cast<CZDoc*>(ownerDocument(archive));
    return document ? loadImageData(*document) : errors::none;
}

ErrorNumber RDBlobFieldObject::writeGeometry(TslvStream& stream) const {
    const CString fieldName = field_ ? field_->getName() : CString();
    return writePageRecord(stream, {fieldName, TextView()});
}

}  // namespace varnock
