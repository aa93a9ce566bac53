// The event in which hosts change a section and its objects for the record that is about to be formatted.
#pragma once

#include "foundation/automation/connection_point.h"
#include "foundation/automation/object_proxy.h"

namespace varnock {

class RDSection;

// For the document's overrides of the event. Whoever fires has put the section in its format event, and
// given the document the cursor.
bool hasFormatSinks(const RDSection& section) noexcept;
void fireFormatEvent(RDSection& section);

// The base of a section's proxy.
class SectionEventSource : public CZProxy {
public:
    explicit SectionEventSource(RDSection& section);

    bool hasSinks() const noexcept { return events_.hasSinks(); }
    void fireFormat();

private:
    CZEventPoint events_;
};

}  // namespace varnock
