#include "automation/areas/format_event.h"

#include "automation/areas/sections_faces.h"
#include "automation/frame/automation_objects.h"
#include "automation/frame/explained_refusal.h"
#include "format/jobs/paged_document.h"
#include "records/cursor/record_cursor.h"

namespace varnock {

namespace {

// A member that answers a question about the event's record, such as IsStartOfGroup. Returns false between
// the events of a job.
struct FormattingFact {
    bool operator()(RDReportDefinition& report) const {
        require(report.document()->isProcessing(), E_ACCESSDENIED,
                u"This can be read only during the event that passed this object.");
        const auto* const document = objectCast<PagedDocument>(report.document());
        const RecordCursor* const cursor = document ? document->currentFormattingInfo() : nullptr;
        return cursor && (cursor->*fact)();
    }

    bool (RecordCursor::*fact)() const;
};

struct FormattingInfoMembers {
    static constexpr FormattingFact IsRepeatedGroupHeader{&RecordCursor::isInRepeatedGroupHeader};
    static constexpr FormattingFact IsStartOfGroup{&RecordCursor::startsGroups};
    static constexpr FormattingFact IsEndOfGroup{&RecordCursor::endsGroups};
};
using CMFormattingInfo = Wrapper<OfReport, IFormattingInfoFace, FormattingInfoMembers>;

SectionEventSource* eventSourceOf(const RDSection& section) noexcept {
    return static_cast<SectionEventSource*>(section.existingProxy());
}

}  // namespace

bool hasFormatSinks(const RDSection& section) noexcept {
    const SectionEventSource* const source = eventSourceOf(section);
    return source && source->hasSinks();
}

void fireFormatEvent(RDSection& section) {
    if (hasFormatSinks(section)) eventSourceOf(section)->fireFormat();
}

void PageEventPoint::onAdvise(bool) {
    document_.pageListenersChanged();
}

SectionEventSource::SectionEventSource(RDSection& section)
    : CZProxy(section),
      events_(*this, ISectionEvent::description, static_cast<PagedDocument&>(*getOwnerDocument())) {}

void SectionEventSource::fireFormat() {
    // Creates the object for each event: a stored one would keep the report open.
    const auto info = makeObject<CMFormattingInfo>(*static_cast<RDReportDocument*>(getOwnerDocument()));
    events_.fire(ISectionEvent::format, {Variant(static_cast<IDispatch*>(info.get()))});
}

}  // namespace varnock
