#include "export/job/section_run.h"

#include "fields/definitions/formula_field_base.h"
#include "format/jobs/paged_document.h"
#include "model/areas/section.h"
#include "records/cursor/record_cursor.h"

namespace varnock {

ErrorNumber SectionRun::enter(RDSection& section, RecordCursor& cursor, bool runsFormulas,
                              PagedDocument* document, SectionOptionsPtr& options) {
    if (runsFormulas) {
        if (ErrorNumber error = cursor.evaluateDependentFormulas(section)) return error;
    }
    if (std::exchange(area_, section.area()) != section.area() || section.code().sectionIndex == 0) {
        if (ErrorNumber error = area_->options().evaluateConditions(&cursor, {}, ofArea_)) return error;
    }
    if (document && document->hasFormatListener(section)) {
        section.beginFormatEvent();
        RecordCursor* former = document->setCurrentFormattingInfo(&cursor);
        const ErrorNumber error = guarded([&] { document->fireFormatEvent(section, cursor); });
        document->setCurrentFormattingInfo(former);
        section.endFormatEvent();
        if (error) return error;
    }
    return section.getOptions().evaluateConditions(&cursor, {}, options);
}

}  // namespace varnock
