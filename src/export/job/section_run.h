// What a section does at a record before any of it is shown, in the order that pages have. Exports of records
// and the rows that hosts read take the same steps, so that formulas that count give all of them one result.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/base/counted_ptr.h"

namespace varnock {

class PagedDocument;
class RDArea;
class RDSection;
class RDSectionOptionsInstance;
class RecordCursor;

using SectionOptionsPtr = CountedPtr<const RDSectionOptionsInstance>;

// Goes from section to section.
class SectionRun {
public:
    // Without `runsFormulas`, those that wait for the pages are left to the caller. Hosts that listen in
    // `document` hear of the section; none for nobody.
    ErrorNumber enter(RDSection& section, RecordCursor& cursor, bool runsFormulas, PagedDocument* document,
                      SectionOptionsPtr& options);
    // Those of the last section's area, decided once for all of its sections.
    const SectionOptionsPtr& ofArea() const noexcept { return ofArea_; }

private:
    const RDArea* area_ = nullptr;
    SectionOptionsPtr ofArea_;
};

}  // namespace varnock
