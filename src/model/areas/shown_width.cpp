#include "model/areas/shown_width.h"

#include <algorithm>

#include "model/areas/section.h"
#include "model/objects/subreport_object.h"
#include "model/report/report_definition.h"

namespace varnock {

LONG shownWidthOf(const RDSection& section) {
    const RDReportDefinition* const report = section.getReportDefinition();
    const RDReportDefinition* const main = report ? report->getMainReport() : nullptr;
    const RDSubreportObject* const frame = main ? main->subreports().find(report->document()) : nullptr;
    if (!frame || frame->isOnDemandSubreport()) return section.getWidth();
    const RDSection* const around = frame->getSection();
    const LONG room = around ? around->getWidth() - frame->getPosition().x : maxLength;
    return std::min({section.getWidth(), frame->getWidth(), std::max<LONG>(room, 0)});
}

}  // namespace varnock
