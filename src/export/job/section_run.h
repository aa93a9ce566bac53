// Runs the formulas and the event of a section for a record and evaluates its options, in the same order as
// pages do. Exports of records and the rows that hosts read use this, so that formulas with counters have the
// same results everywhere.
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

class SectionRun {
public:
    // Runs the section's formulas, notifies hosts that listen to the section in `document`, and evaluates the
    // options. Without `runsFormulas`, the caller runs the formulas. If `document` is null, notifies no one.
    ErrorNumber enter(RDSection& section, RecordCursor& cursor, bool runsFormulas, PagedDocument* document,
                      SectionOptionsPtr& options);
    // Returns the options of the last section's area, which are evaluated once for all of its sections.
    const SectionOptionsPtr& ofArea() const noexcept { return ofArea_; }

private:
    const RDArea* area_ = nullptr;
    SectionOptionsPtr ofArea_;
};

}  // namespace varnock
