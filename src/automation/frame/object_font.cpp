#include "automation/frame/object_font.h"

#include "automation/frame/explained_refusal.h"
#include "model/report/report_definition.h"
#include "platform/fonts/font_catalogue.h"

namespace varnock {

LogicalFont& defaultFont(const RDReportDefinition& report, LONG objectKind) {
    LogicalFont* const font = getDefaultObjectFont(*report.getFontCache(), objectKind);
    require(font, E_OUTOFMEMORY, noFontAdvice);
    return *font;
}

}  // namespace varnock
