#include "automation/frame/object_font.h"

#include "automation/frame/explained_refusal.h"
#include "model/report/report_definition.h"

namespace varnock {

LogicalFont& defaultFont(const RDReportDefinition& report, LONG objectKind) {
    LogicalFont* const font = getDefaultObjectFont(*report.getFontCache(), objectKind);
    require(
        font, E_OUTOFMEMORY,
        u"No font can be read here. Install some, such as Debian's fonts-liberation, unless too many files "
        u"are open.");
    return *font;
}

}  // namespace varnock
