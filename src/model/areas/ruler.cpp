#include "model/areas/ruler.h"

#include <algorithm>

#include "foundation/archives/archive_fields.h"
#include "foundation/errors/error_chain.h"
#include "model/report/report_definition.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDRulerDefinition, CZObject)
VARNOCK_STORED_CLASS_RECORD(RDHorizontalRulerDefinition, RDRulerDefinition)
VARNOCK_STORED_CLASS_RECORD(RDVerticalRulerDefinition, RDRulerDefinition)

namespace {

constexpr RecordKind countRecord{.tag = 263, .width = LengthWidth::one};

// Returns the guideline that comes first by `before` among those that qualify. Of equal ones, returns the
// first in the list.
template <class Guideline, class Qualifies, class Before>
Guideline* findByPosition(const std::vector<std::unique_ptr<Guideline>>& guidelines, Qualifies&& qualifies,
                          Before&& before) {
    Guideline* found = nullptr;
    for (const auto& guideline : guidelines) {
        const LONG position = guideline->position();
        if (qualifies(position) && (!found || before(position, found->position()))) found = guideline.get();
    }
    return found;
}

}  // namespace

template <class Self, class Guideline>
Guideline* RulerOf<Self, Guideline>::createGuideline(LONG index) {
    auto made = std::make_unique<Guideline>(static_cast<Self*>(this));
    Guideline* guideline = made.get();
    const bool isInside = index >= 0 && static_cast<std::size_t>(index) < guidelines_.size();
    guidelines_.insert(isInside ? guidelines_.begin() + index : guidelines_.end(), std::move(made));
    return guideline;
}

template <class Self, class Guideline>
void RulerOf<Self, Guideline>::deleteGuideline(Guideline& guideline) {
    // Searches from the end, because callers that delete many guidelines begin there.
    const auto found = std::find_if(guidelines_.rbegin(), guidelines_.rend(),
                                    [&](const auto& one) { return one.get() == &guideline; });
    if (found != guidelines_.rend()) guidelines_.erase(std::next(found).base());
}

template <class Self, class Guideline>
Guideline* RulerOf<Self, Guideline>::getFirst() const {
    return findByPosition(
        guidelines_, [](LONG) { return true; }, std::less<>());
}

template <class Self, class Guideline>
Guideline* RulerOf<Self, Guideline>::getLast() const {
    return findByPosition(
        guidelines_, [](LONG position) { return position > 0; }, std::greater<>());
}

template <class Self, class Guideline>
Guideline* RulerOf<Self, Guideline>::findPrevious(LONG position) const {
    return findByPosition(
        guidelines_, [position](LONG other) { return other >= 0 && other < position; }, std::greater<>());
}

template <class Self, class Guideline>
Guideline* RulerOf<Self, Guideline>::findNext(LONG position) const {
    return findByPosition(
        guidelines_, [position](LONG other) { return other > position; }, std::less<>());
}

template <class Self, class Guideline>
Guideline* RulerOf<Self, Guideline>::getByRank(LONG rank) const {
    if (rank == 0) return getFirst();
    Guideline* guideline = getLast();
    for (auto steps = static_cast<LONG>(guidelines_.size()) - rank - 1; steps > 0 && guideline; --steps) {
        guideline = findPrevious(guideline->position());
    }
    return guideline;
}

template <class Self, class Guideline>
void RulerOf<Self, Guideline>::fields(RecordFields& record) {
    auto count = static_cast<WORD>(guidelines_.size());
    if (count != guidelines_.size()) return record.fail(errors::notSupported);
    record.record({.tag = Self::recordTag, .width = LengthWidth::one}, [&](RecordFields& outer) {
        outer.record(countRecord, [&](RecordFields& inner) { inner.int16(count); });
    });
    record.elements(guidelines_, count, [&](std::unique_ptr<Guideline>& guideline) {
        if (!guideline) guideline = std::make_unique<Guideline>(static_cast<Self*>(this));
        guideline->fields(record);
    });
    record.mark(Self::recordTag + 1);
}

template <class Self, class Guideline>
ErrorNumber RulerOf<Self, Guideline>::save(TslvStream& stream) const {
    return saveFields(stream, [this](RecordFields& record) { const_cast<RulerOf*>(this)->fields(record); });
}

template <class Self, class Guideline>
ErrorNumber RulerOf<Self, Guideline>::load(TslvStream& stream) {
    return loadFields(stream, [this](RecordFields& record) { fields(record); });
}

template <class Self, class Guideline>
void RulerOf<Self, Guideline>::guidelineArchiveFields(ArchiveFields& archive) {
    archive.version();  // version of the base class
    archive.version();
    archive.objectsLater(guidelines_);
    archive.whenRead([this] {
        for (const auto& guideline : guidelines_) guideline->setRuler(static_cast<Self*>(this));
        return errors::none;
    });
    archive.version();
}

template class RulerOf<RDHorizontalRulerDefinition, RDVerticalGuideline>;
template class RulerOf<RDVerticalRulerDefinition, RDHorizontalGuideline>;

ErrorNumber RDHorizontalRulerDefinition::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, CZObject::loadArchive(archive));
    guidelineArchiveFields(fields);
    fields.reference(report_);
    return fields.error();
}

// --- The ruler of a section

RDReportDefinition* RDVerticalRulerDefinition::getReportDefinition() const {
    return section_ ? section_->getReportDefinition() : nullptr;
}

RDHorizontalGuideline* RDVerticalRulerDefinition::addGuideline(LONG position, bool resize) {
    RDHorizontalGuideline* guideline = createGuideline();
    guideline->setPosition(position);
    if (resize) guideline->resizeToRequiredHeight();
    return guideline;
}

RDHorizontalGuideline* RDVerticalRulerDefinition::insertGuidelineAt(LONG index) {
    const RDHorizontalGuideline* previous = index < 0    ? getLast()
                                            : index == 0 ? nullptr
                                                         : getByRank(index - 1);
    RDHorizontalGuideline* guideline = createGuideline(index);
    guideline->setPosition(previous ? previous->position() + 1 : 1);
    guideline->setSpacing(previous ? guideline->getLineHeight() : guideline->getExtentAbove());
    return guideline;
}

ErrorNumber RDVerticalRulerDefinition::alignAttachedObjects() {
    for (const auto& guideline : guidelines()) {
        if (ErrorNumber error = guideline->alignAttachedObjects()) return error;
    }
    return errors::none;
}

ErrorNumber RDVerticalRulerDefinition::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive, CZObject::loadArchive(archive));
    guidelineArchiveFields(fields);
    fields.reference(section_);
    return fields.error();
}

}  // namespace varnock
