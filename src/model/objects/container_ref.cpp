/*
 * Stores where a report object stands, either as a position in a section or as an offset from
 * another object, the anchor. The section, grid and grid heading kinds each save a record with a
 * tag of their own that holds just the packed position, and `read` picks the class to create from
 * that tag. Archives take another path: each `loadArchive` reads its base class's part first, and
 * sections and anchors arrive as object references. An anchored reference registers as a dependant
 * of its anchor, so that `update` can drop the pointer when the anchor is deleted.
 */
#include "model/objects/container_ref.h"

#include <algorithm>

#include "foundation/archives/archive_fields.h"
#include "foundation/errors/error_chain.h"
#include "foundation/records/record_fields.h"
#include "model/areas/section.h"
#include "model/objects/lengths.h"
#include "model/objects/report_object.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDContainerRef, CZObject)
VARNOCK_STORED_CLASS_RECORD(RDSectionContainerRef, RDContainerRef)
VARNOCK_CLASS_RECORD(RDAnchoredContainerRef, RDContainerRef)
VARNOCK_STORED_CLASS_RECORD(RDGridObjectContainerRef, RDAnchoredContainerRef)
VARNOCK_STORED_CLASS_RECORD(RDGridSectionHeadingContainerRef, RDGridObjectContainerRef)
VARNOCK_STORED_CLASS_RECORD(RDTextContainerRef, RDAnchoredContainerRef)
VARNOCK_STORED_CLASS_RECORD(RDReportContainerRef, RDSectionContainerRef)

namespace {

// `read` tells the kinds apart by these tags alone, so they must stay distinct, and changing one
// makes files that were already saved unreadable.
constexpr RecordKind sectionRecord{.tag = 190, .width = LengthWidth::one};
constexpr RecordKind gridObjectRecord{.tag = 330, .width = LengthWidth::one};
constexpr RecordKind gridHeadingRecord{.tag = 331, .width = LengthWidth::one};

// Serves both saving and loading. Coordinates are bounded after loading, because a file can hold
// any value.
void placeFields(RecordFields& record, POINT& position) {
    record.packedPair(position.x, position.y);
    if (record.loading()) position = {boundedLength(position.x), boundedLength(position.y)};
}

ErrorNumber savePlace(TslvStream& stream, const RecordKind& kind, POINT position) {
    return saveRecord(stream, kind, [&](RecordFields& record) { placeFields(record, position); });
}

void readPlace(ArchiveFields& fields, POINT& position) {
    fields.pair(position.x, position.y);
    position = {boundedLength(position.x), boundedLength(position.y)};
}

RDSection* sectionOf(const RDReportObject* object) {
    return object ? object->getSection() : nullptr;
}

RDReportObject* gridOf(const RDReportObject* heading) {
    return heading ? heading->getOwningGrid() : nullptr;
}

}  // namespace

ErrorNumber RDContainerRef::read(TslvStream& stream, std::unique_ptr<RDContainerRef>& reference) {
    reference.reset();
    WORD tag = 0;
    if (ErrorNumber error = stream.peekNextTag(tag)) return error;
    // Fills a new reference from its record. `reference` is assigned after the record has loaded
    // without error, so on failure it stays null. The record names neither section nor anchor: the
    // new object has none, and `setOwner` has to supply the section.
    const auto load = [&](const RecordKind& kind, std::unique_ptr<RDContainerRef> made) {
        POINT position{};
        const ErrorNumber error =
            loadRecord(stream, kind, [&](RecordFields& record) { placeFields(record, position); });
        if (error) return error;
        made->setPosition(position);
        reference = std::move(made);
        return errors::none;
    };
    switch (tag) {
        case sectionRecord.tag:
            return load(sectionRecord, std::make_unique<RDSectionContainerRef>());
        case gridObjectRecord.tag:
            return load(gridObjectRecord, std::make_unique<RDGridObjectContainerRef>());
        case gridHeadingRecord.tag:
            return load(gridHeadingRecord, std::make_unique<RDGridSectionHeadingContainerRef>());
        default:
            // A tag of another kind is an error. It has only been peeked at, so its record is
            // still unread in the stream.
            return setError(errors::notSupported);
    }
}

// Reads the version that begins each reference in an archive. The derived classes pass this result
// to their own `ArchiveFields`, so that an error here carries over to their fields.
ErrorNumber RDContainerRef::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, CZObject::loadArchive(archive));
    fields.version();
    return fields.error();
}

// --- In a section

ErrorNumber RDSectionContainerRef::save(TslvStream& stream) const {
    return savePlace(stream, sectionRecord, position_);
}

ErrorNumber RDSectionContainerRef::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDContainerRef::loadArchive(archive));
    fields.reference(section_);
    readPlace(fields, position_);
    return fields.error();
}

// --- Beside another object

RDAnchoredContainerRef::RDAnchoredContainerRef(RDReportObject* anchor, POINT offset) : offset_(offset) {
    setAnchor(anchor);
}

// Leaves the old anchor before joining the new one, so that the reference is registered with at
// most one object. Either anchor may be null.
void RDAnchoredContainerRef::setAnchor(RDReportObject* anchor) {
    if (anchor_) anchor_->removeDependant(this);
    anchor_ = anchor;
    if (anchor_) anchor_->addDependant(this);
}

// Clears the pointer directly instead of calling `setAnchor`, which would call back into the
// object being deleted.
void RDAnchoredContainerRef::update(CZObject* sender, DWORD hint1, WordParam) {
    if (hint1 == hint::deleted && sender == anchor_) anchor_ = nullptr;
}

// The position is computed on each call, which is how the object follows its anchor. With the
// anchor at (1000, 500) and an offset of (200, 100) the result is (1200, 600); once the anchor is
// gone it is (200, 100).
POINT RDAnchoredContainerRef::getPosition() const {
    const POINT anchor = anchor_ ? anchor_->getPosition() : POINT{};
    return {anchor.x + offset_.x, anchor.y + offset_.y};
}

// Takes the section from the grid once, at creation. After that `section_` changes through
// `setOwner`, not with the grid.
RDGridObjectContainerRef::RDGridObjectContainerRef(RDReportObject* grid, POINT offset)
    : RDAnchoredContainerRef(grid, offset), section_(sectionOf(grid)) {}

ErrorNumber RDGridObjectContainerRef::save(TslvStream& stream) const {
    return savePlace(stream, gridObjectRecord, offset_);
}

ErrorNumber RDGridObjectContainerRef::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDContainerRef::loadArchive(archive));
    RDReportObject* grid = nullptr;
    fields.reference(grid);
    readPlace(fields, offset_);
    // Attaches to the grid only after a complete read, so a failed load leaves no registration
    // behind.
    if (!fields.error()) setAnchor(grid);
    return fields.error();
}

// The anchor is the grid that owns the heading, not the heading itself. A null heading gives a
// reference without anchor or section.
RDGridSectionHeadingContainerRef::RDGridSectionHeadingContainerRef(RDReportObject* heading, POINT offset)
    : RDGridObjectContainerRef(gridOf(heading), offset) {}

ErrorNumber RDGridSectionHeadingContainerRef::save(TslvStream& stream) const {
    return savePlace(stream, gridHeadingRecord, offset_);
}

// Bypasses the grid class on purpose: a heading's archive data has no grid reference and no
// position, and reading them would consume the data that follows.
ErrorNumber RDGridSectionHeadingContainerRef::loadArchive(CArchive& archive) {
    return RDContainerRef::loadArchive(archive);
}

// --- In the oldest files

RDSection* RDTextContainerRef::getSection() const {
    // This kind keeps no section of its own, so it has none once its anchor is gone.
    return sectionOf(anchor_);
}

ErrorNumber RDTextContainerRef::save(TslvStream&) const {
    return setError(errors::notImplemented);
}

ErrorNumber RDTextContainerRef::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDContainerRef::loadArchive(archive));
    RDReportObject* text = nullptr;
    fields.reference(text);
    readPlace(fields, offset_);
    if (!fields.error()) setAnchor(text);
    return fields.error();
}

ErrorNumber RDReportContainerRef::save(TslvStream&) const {
    return setError(errors::notImplemented);
}

ErrorNumber RDReportContainerRef::loadArchive(CArchive& archive) {
    // The base class reads the section and the start. What remains must still be skipped, so that
    // the archive stands at the next item.
    ArchiveFields fields(archive, RDSectionContainerRef::loadArchive(archive));
    // Skips the place where the object ends, which follows from its size.
    fields.skipObject();
    fields.skip32();
    fields.skip32();
    return fields.error();
}

}  // namespace varnock
