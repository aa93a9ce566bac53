#include "foundation/archives/archive_fields.h"
#include "foundation/records/record_fields.h"
#include "model/areas/ruler.h"
#include "model/areas/section_kinds.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

constexpr RecordKind sectionRecord{.tag = 140, .width = LengthWidth::four};
constexpr RecordKind pageNameRecord{.tag = 91, .version = formatPageVersion, .width = LengthWidth::four};

}  // namespace

void RDSection::fields(RecordFields& record, bool& hasRuler, WORD& objectCount) {
    record.int32(height_);
    if (record.loading()) height_ = boundedLength(height_);
    record.int16(hasRuler);
    record.int16(objectCount);
    nameFields(record);
    record.whileBytesRemain();
    record.object(tag_);
    record.int16(tagOutputSetting_);
}

ErrorNumber RDSection::save(TslvStream& stream) const {
    const SectionKind* kind = findSectionKind(code_);
    if (!kind) return errors::notSupported;
    return saveFields(stream, [&](RecordFields& record) {
        auto& self = const_cast<RDSection&>(*this);
        bool hasRuler = ruler_ != nullptr;
        WORD count = static_cast<WORD>(objects_.size());
        if (count != objects_.size()) record.fail(errors::notSupported);
        record.record({.tag = kind->recordTag, .width = LengthWidth::four}, [&](RecordFields& outer) {
            outer.record(sectionRecord, [&](RecordFields& inner) { self.fields(inner, hasRuler, count); });
        });
        record.record(sectionCodeRecord, self.code_);
        if (!record.error()) record.fail(options_->save(record.stream()));
        for (const auto& object : objects_) {
            if (!record.error()) record.fail(object->save(record.stream()));
        }
        if (ruler_) record.object(*ruler_);
        record.mark(kind->recordTag + 1);
    });
}

ErrorNumber RDSection::readSection(TslvStream& stream, RDArea& area, std::unique_ptr<RDSection>& section) {
    section.reset();
    WORD tag = 0;
    if (ErrorNumber error = stream.peekNextTag(tag)) return error;
    const auto* kind = std::ranges::find(sectionKinds, tag, &SectionKind::recordTag);
    if (kind == std::end(sectionKinds)) return errors::notSupported;
    std::unique_ptr<RDSection> read = kind->make(nullptr, 0, 0);
    read->setPlace(area, 0);
    if (ErrorNumber error = read->load(stream, *kind)) return error;
    section = std::move(read);
    return errors::none;
}

ErrorNumber RDSection::load(TslvStream& stream, const SectionKind& kind) {
    return loadFields(stream, [&](RecordFields& record) {
        bool hasRuler = false;
        WORD count = 0;
        record.record({.tag = kind.recordTag, .width = LengthWidth::four}, [&](RecordFields& outer) {
            outer.record(sectionRecord, [&](RecordFields& inner) { fields(inner, hasRuler, count); });
        });
        // Not used: the section has its place already.
        SectionCode stored;
        record.record(sectionCodeRecord, stored);
        if (!record.error()) {
            record.fail(options_->load(record.stream(), *getReportDefinition()->getFieldManager()));
        }
        for (; count > 0 && !record.error(); --count) {
            std::unique_ptr<RDReportObject> object;
            record.fail(RDReportObject::readObject(record.stream(), *this, object));
            if (object) addObject(std::move(object));
        }
        if (hasRuler && !record.error()) {
            ruler_ = std::make_unique<RDVerticalRulerDefinition>(*this);
            record.object(*ruler_);
        }
        record.mark(kind.recordTag + 1);
    });
}

ErrorNumber RDSection::writeNameRecord(TslvStream& stream) {
    CString name = getName();
    return saveRecord(stream, pageNameRecord, [&name](RecordFields& record) { record.string(name); });
}

ErrorNumber RDSection::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, RDNamedObjectWithProxy::loadArchive(archive));
    fields.version();
    RDArea* area = nullptr;
    fields.reference(area);
    area_ = area;
    code_.readArchive(fields);
    fields.int32(height_);
    height_ = boundedLength(height_);
    fields.object(ruler_);
    fields.part(*options_);
    fields.objectsLater(objects_);
    fields.whenRead([this] {
        for (const auto& object : objects_) object->setContainerOwner(this);
        return errors::none;
    });
    fields.version();
    return fields.error();
}

}  // namespace varnock
