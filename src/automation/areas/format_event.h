// The event in which hosts change a section and its objects for the record that is about to be formatted.
#pragma once

#include "foundation/automation/connection_point.h"
#include "foundation/automation/object_proxy.h"

namespace varnock {

class PagedDocument;
class RDSection;

// `HostedReport` answers `hasFormatListener` and `fireFormatEvent` with these. Whoever fires the event has
// put the section into its format event, and given the document the cursor.
bool hasFormatSinks(const RDSection& section) noexcept;
void fireFormatEvent(RDSection& section);

// For events that fire while pages are made.
class PageEventPoint : public CZEventPoint {
public:
    PageEventPoint(CCmdTarget& owner, const InterfaceDescription& events, PagedDocument& document)
        : CZEventPoint(owner, events), document_(document) {}

    void onAdvise(bool connecting) override;

private:
    PagedDocument& document_;
};

// The base of a section's proxy.
class SectionEventSource : public CZProxy {
public:
    explicit SectionEventSource(RDSection& section);

    bool hasSinks() const noexcept { return events_.hasSinks(); }
    void fireFormat();

private:
    PageEventPoint events_;
};

}  // namespace varnock
