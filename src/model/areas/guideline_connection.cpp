// Connects objects to guidelines, and saves and loads both guidelines and connections.
#include <algorithm>

#include "foundation/archives/archive_fields.h"
#include "foundation/errors/error_chain.h"
#include "model/areas/ruler.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDConnection, CZObject)
VARNOCK_STORED_CLASS_RECORD(RDGuidelineConnection, RDConnection)

namespace {

constexpr RecordKind baseRecord{.tag = 268, .width = LengthWidth::one};
constexpr RecordKind horizontalRecord{.tag = 269, .width = LengthWidth::one};
constexpr WORD horizontalEnd = 270;
constexpr RecordKind verticalRecord{.tag = 271, .width = LengthWidth::one};
constexpr WORD verticalEnd = 272;
constexpr RecordKind connectionRecord{.tag = 273, .width = LengthWidth::one};
constexpr RecordKind guidelineConnectionRecord{.tag = 274, .width = LengthWidth::one};

}  // namespace

RDConnection::RDConnection(RDReportObject& object, HorizontalAnchor horizontal, VerticalAnchor vertical)
    : horizontalAnchor_(horizontal), verticalAnchor_(vertical) {
    setObject(&object);
}

RDConnection::~RDConnection() {
    setObject(nullptr);
}

void RDConnection::setObject(RDReportObject* object) {
    if (object == object_) return;
    if (object_) object_->removeConnection(*this);
    object_ = object;
    if (object_) object_->addConnection(*this);
}

void RDConnection::disconnect() {
    if (guideline_) {
        guideline_->disconnect(*this);
    } else {
        setObject(nullptr);
    }
}

void RDConnection::fields(RecordFields& record) {
    const RDSection* section = guideline_->getSection();
    const RDReportDefinition* report = guideline_->getReportDefinition();
    ObjectPosition place;
    if (!record.loading() && object_ && report && !report->getObjectPosition(*object_, place)) place = {};
    record.int16(place.section);
    record.int16(place.object);
    record.int32(offsets_[0]);
    record.int32(offsets_[1]);
    record.packed15(horizontalAnchor_);
    record.packed15(verticalAnchor_);
    record.whileBytesRemain();
    for (WORD& index : place.sub) record.int16(index);
    const bool hasObject = place.section != ObjectPosition::none || place.object != ObjectPosition::none;
    if (!record.loading() || record.error() || !hasObject) return;
    RDReportObject* object = section  ? section->getObjectAt(place)
                             : report ? report->getObjectAtPosition(place)
                                      : nullptr;
    if (!object) return record.fail(setError(errors::notSupported));
    setObject(object);
}

ErrorNumber RDConnection::loadArchive(CArchive& archive) {
    constexpr WORD withoutObject = 0x0501;
    ArchiveFields fields(archive, CZObject::loadArchive(archive));
    RDReportObject* object = nullptr;
    if (fields.version(withoutObject) != withoutObject) fields.reference(object);
    fields.version();
    fields.int16(horizontalAnchor_);
    fields.int16(verticalAnchor_);
    fields.int32(offsets_[0]);
    fields.int32(offsets_[1]);
    if (!fields.error() && object) setObject(object);
    return fields.error();
}

ErrorNumber RDGuidelineConnection::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDConnection::loadArchive(archive));
    fields.version();
    // Skips the reference to the guideline, which is set when the guideline's list of connections is
    // complete.
    fields.skipObject();
    return fields.error();
}

// --- Guidelines

void RDGuideline::baseFields(RecordFields& record, WORD& connectionCount) {
    if (connections_.size() > 0xFFFF) return record.fail(errors::notSupported);
    if (!record.loading()) connectionCount = static_cast<WORD>(connections_.size());
    record.record(baseRecord, [&](RecordFields& inner) {
        inner.int32(position_);
        inner.int16(connectionCount);
    });
    if (record.loading()) setPosition(std::clamp(position_, -maxLength, maxLength));
}

void RDGuideline::connectionFields(RecordFields& record, WORD connectionCount) {
    record.elements(connections_, connectionCount, [&](std::unique_ptr<RDGuidelineConnection>& connection) {
        if (!connection) {
            connection = std::make_unique<RDGuidelineConnection>();
            connection->guideline_ = this;
        }
        record.record(guidelineConnectionRecord,
                      [&](RecordFields& inner) { inner.record(connectionRecord, *connection); });
    });
}

void RDHorizontalGuideline::boundExtents() {
    fixedExtentAbove = boundedLength(fixedExtentAbove);
    fixedExtentBelow = boundedLength(fixedExtentBelow);
}

void RDHorizontalGuideline::fields(RecordFields& record) {
    WORD connectionCount = 0;
    record.record(horizontalRecord, [&](RecordFields& inner) {
        baseFields(inner, connectionCount);
        inner.int32(fixedExtentAbove);
        inner.int32(fixedExtentBelow);
    });
    if (record.loading()) boundExtents();
    connectionFields(record, connectionCount);
    record.mark(horizontalEnd);
}

void RDVerticalGuideline::fields(RecordFields& record) {
    WORD connectionCount = 0;
    record.record(verticalRecord, [&](RecordFields& inner) { baseFields(inner, connectionCount); });
    connectionFields(record, connectionCount);
    record.mark(verticalEnd);
}

ErrorNumber RDGuideline::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, CZObject::loadArchive(archive));
    fields.version();
    // Skips the reference to the ruler, which is set when the ruler's list of guidelines is complete.
    fields.skipObject();
    fields.int32(position_);
    setPosition(std::clamp(position_, -maxLength, maxLength));
    fields.objectsLater(connections_);
    fields.whenRead([this] {
        for (const auto& connection : connections_) connection->guideline_ = this;
        return errors::none;
    });
    return fields.error();
}

ErrorNumber RDHorizontalGuideline::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDGuideline::loadArchive(archive));
    fields.version();
    fields.int32(fixedExtentAbove);
    fields.int32(fixedExtentBelow);
    boundExtents();
    return fields.error();
}

ErrorNumber RDVerticalGuideline::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDGuideline::loadArchive(archive));
    fields.version();
    return fields.error();
}

}  // namespace varnock
