// The event in which hosts change a section and its objects for the record that is about to be formatted.
#pragma once

#include "foundation/automation/connection_point.h"
#include "foundation/automation/object_proxy.h"

namespace varnock {

class PagedDocument;
class RDSection;

// Check whether the section's format event has listeners, and fire the event. Before firing it, call
// `beginFormatEvent` of the section and `setCurrentFormattingInfo` of the document.
bool hasFormatSinks(const RDSection& section) noexcept;
void fireFormatEvent(RDSection& section);

// A connection point for events that fire while pages are made. Tells the document when listeners come or go.
class PageEventPoint : public CZEventPoint {
public:
    PageEventPoint(CCmdTarget& owner, const InterfaceDescription& events, PagedDocument& document)
        : CZEventPoint(owner, events), document_(document) {}

    void onAdvise(bool connecting) override;

private:
    PagedDocument& document_;
};

// The base class of a section's proxy, which fires the section's event.
class SectionEventSource : public CZProxy {
public:
    explicit SectionEventSource(RDSection& section);

    bool hasSinks() const noexcept { return events_.hasSinks(); }
    void fireFormat();

private:
    PageEventPoint events_;
};

}  // namespace varnock
