#include "model/groups/value_ranges.h"

#include "foundation/archives/archive_fields.h"
#include "foundation/records/record_fields.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDValueRange, CZObject)
VARNOCK_STORED_CLASS_RECORD(RDValueRangeList, CZObject)

namespace {

constexpr RecordKind listRecord{.tag = 231, .width = LengthWidth::one};
constexpr WORD endOfList = 232;
constexpr RecordKind rangeRecord{.tag = 233};

}  // namespace

bool RDValueRange::isEqual(const CZObject& other) const {
    const auto* range = objectCast<RDValueRange>(&other);
    return range && range->name == name && range->formula == formula;
}

void RDValueRange::fields(RecordFields& record) {
    record.string(name);
    record.string(formula);
}

ErrorNumber RDValueRange::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, CZObject::loadArchive(archive));
    fields.version();
    fields.string(name);
    fields.string(formula);
    return fields.error();
}

bool RDValueRangeList::isEqual(const CZObject& other) const {
    const auto* list = objectCast<RDValueRangeList>(&other);
    return list && list->othersMode == othersMode &&
           std::ranges::equal(list->ranges, ranges,
                              [](const RDValueRange& a, const RDValueRange& b) { return a.isEqual(b); });
}

ErrorNumber RDValueRangeList::save(TslvStream& stream) const {
    return saveFields(stream, [this](RecordFields& record) {
        auto& self = const_cast<RDValueRangeList&>(*this);
        WORD count = static_cast<WORD>(ranges.size());
        if (count != ranges.size()) record.fail(errors::notSupported);
        record.record(listRecord, [&](RecordFields& inner) {
            inner.packed15(self.othersMode);
            inner.int16(count);
        });
        record.elements(self.ranges, count, rangeRecord);
        record.mark(endOfList);
    });
}

ErrorNumber RDValueRangeList::load(TslvStream& stream) {
    return loadFields(stream, [this](RecordFields& record) {
        WORD count = 0;
        record.record(listRecord, [&](RecordFields& inner) {
            inner.packed15(othersMode);
            inner.int16(count);
        });
        dropUnknownMode();
        record.elements(ranges, count, rangeRecord);
        record.mark(endOfList);
    });
}

ErrorNumber RDValueRangeList::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, CZObject::loadArchive(archive));
    fields.version();
    std::vector<std::unique_ptr<RDValueRange>> stored;
    fields.objects(stored);
    ranges.clear();
    for (const auto& range : stored) {
        if (range) ranges.push_back(*range);
    }
    fields.int16(othersMode);
    dropUnknownMode();
    return fields.error();
}

}  // namespace varnock
