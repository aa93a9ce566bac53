// Saves and loads areas, and the pairs of a header and a footer that they form.
#include "foundation/archives/archive_fields.h"
#include "foundation/records/record_fields.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

constexpr RecordKind areaRecord{.tag = 138, .width = LengthWidth::four};
constexpr WORD endOfArea = 139;

}  // namespace

// --- Areas

void RDArea::fields(RecordFields& record, WORD& sectionCount) {
    record.int32(leastPrintedHeight_);
    record.int16(sectionCount);
    record.whileBytesRemain();
    if (record.more()) nameFields(record);
    record.object(tag_);
    record.int16(tagOutputSetting_);
}

ErrorNumber RDArea::save(TslvStream& stream) const {
    return saveFields(stream, [this](RecordFields& record) {
        auto& self = const_cast<RDArea&>(*this);
        WORD count = static_cast<WORD>(sections_.size());
        if (count != sections_.size()) record.fail(errors::notSupported);
        record.record(areaRecord, [&](RecordFields& inner) { self.fields(inner, count); });
        record.record(areaCodeRecord, [&](RecordFields& inner) { self.code_.fields(inner); });
        if (!record.error()) record.fail(options_->save(record.stream()));
        for (const auto& section : sections_) {
            if (!record.error()) record.fail(section->save(record.stream()));
        }
        record.mark(endOfArea);
    });
}

ErrorNumber RDArea::load(TslvStream& stream) {
    return loadFields(stream, [this](RecordFields& record) {
        WORD count = 0;
        record.record(areaRecord, [&](RecordFields& inner) { fields(inner, count); });
        record.record(areaCodeRecord, [this](RecordFields& inner) { code_.fields(inner); });
        if (record.error()) return;
        record.fail(options_->load(record.stream(), *getReportDefinition()->getFieldManager()));
        for (; count > 0 && !record.error(); --count) {
            std::unique_ptr<RDSection> section;
            record.fail(RDSection::readSection(record.stream(), *this, section));
            if (section) appendSection(std::move(section));
        }
        record.mark(endOfArea);
    });
}

ErrorNumber RDArea::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDNamedObjectWithProxy::loadArchive(archive));
    fields.version();
    fields.part(*options_);
    fields.reference(pair_);
    code_.readArchive(fields);
    fields.objectsLater(sections_);
    fields.whenRead([this] {
        numberSections(0);
        return errors::none;
    });
    fields.int32(leastPrintedHeight_);
    return fields.error();
}

// --- Pairs

ErrorNumber RDAreaPair::save(TslvStream& stream) const {
    return saveFields(stream, [this](RecordFields& record) {
        auto& self = const_cast<RDAreaPair&>(*this);
        record.record({.tag = recordTag(), .width = LengthWidth::one}, [&](RecordFields& inner) {
            self.ownFields(inner);
            inner.object(self.tag_);
        });
        record.record(areaKindCodeRecord, self.code_);
        record.object(self.header_);
        record.object(self.footer_);
        record.fail(record.error() ? record.error() : saveRest(record.stream()));
        record.mark(recordTag() + 1);
    });
}

ErrorNumber RDAreaPair::readAreaPair(TslvStream& stream, RDReportDefinition& report,
                                     std::unique_ptr<RDAreaPair>& pair) {
    pair.reset();
    WORD tag = 0;
    if (ErrorNumber error = stream.peekNextTag(tag)) return error;
    std::unique_ptr<RDAreaPair> read;
    switch (tag) {
        case 130:
            read = std::make_unique<RDReportAreaPair>();
            break;
        case 132:
            read = std::make_unique<RDPageAreaPair>();
            break;
        case 134:
            read = std::make_unique<RDDetailArea>();
            break;
        case 136:
            read = std::make_unique<RDGroupAreaPair>();
            break;
        default:
            return errors::notSupported;
    }
    read->report_ = &report;
    if (ErrorNumber error = read->load(stream)) return error;
    pair = std::move(read);
    return errors::none;
}

ErrorNumber RDAreaPair::load(TslvStream& stream) {
    return loadFields(stream, [this](RecordFields& record) {
        record.record({.tag = recordTag(), .width = LengthWidth::one}, [this](RecordFields& inner) {
            ownFields(inner);
            inner.whileBytesRemain();
            inner.object(tag_);
        });
        // Keeps the kind that the record's tag has determined, whatever the record contains.
        const AreaPairKind kind = code_.kind;
        record.record(areaKindCodeRecord, code_);
        code_.kind = kind;
        header_ = std::make_unique<RDArea>();
        footer_ = std::make_unique<RDArea>();
        placeAreas();
        record.object(*header_);
        record.object(*footer_);
        placeAreas();
        if (!record.error()) record.fail(loadRest(record.stream()));
        record.mark(recordTag() + 1);
    });
}

ErrorNumber RDAreaPair::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, CZObject::loadArchive(archive));
    fields.version();
    fields.reference(report_);
    code_.readArchive(fields);
    fields.objectLater(header_);
    fields.objectLater(footer_);
    fields.whenRead([this] {
        if (!header_ || !footer_) return errors::invalidRecord;
        placeAreas();
        return errors::none;
    });
    ownArchiveFields(fields);
    return fields.error();
}

void RDAreaPair::ownArchiveFields(ArchiveFields& archive) {
    archive.version();
}

void RDDetailArea::ownFields(RecordFields& record) {
    record.int16(copiesToPrint);
}

void RDDetailArea::ownArchiveFields(ArchiveFields& archive) {
    constexpr WORD withCopies = 0x0501;
    if (archive.version(withCopies) >= withCopies) archive.int16(copiesToPrint);
}

void RDGroupAreaPair::ownFields(RecordFields& record) {
    record.int16(repeatGroupHeader);
    record.int16(keepGroupTogether);
    record.whileBytesRemain();
    record.int32(groupIndent);
}

ErrorNumber RDGroupAreaPair::saveRest(TslvStream& stream) const {
    return groupOptions_.saveRecord(stream);
}

ErrorNumber RDGroupAreaPair::loadRest(TslvStream& stream) {
    if (ErrorNumber error = groupOptions_.load(stream, *report_, this)) return error;
    groupOptions_.setAttached(true);
    return errors::none;
}

void RDGroupAreaPair::ownArchiveFields(ArchiveFields& archive) {
    archive.version();
    archive.int16(repeatGroupHeader);
    archive.int16(keepGroupTogether);
    archive.part(groupOptions_);
    if (!archive.error()) groupOptions_.setAttached(true);
}

}  // namespace varnock
