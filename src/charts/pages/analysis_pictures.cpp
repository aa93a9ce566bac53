#include "charts/pages/analysis_pictures.h"

#include "charts/pages/formatted_analysis.h"
#include "format/objects/object_factory.h"
#include "format/pictures/offscreen_context.h"
#include "foundation/errors/error_chain.h"
#include "model/analysis/analysis_object.h"
#include "model/report/report_definition.h"
#include "platform/drawing/metafile.h"

namespace varnock {

ErrorNumber renderAnalysisPicture(RDAnalysisObject& object, RecordCursor& cursor,
                                  CountedPtr<HandleObject>& picture) {
    picture.reset();
    RDReportDefinition& report = *object.getReportDefinition();
    FormatEnvironment environment(report);
    std::unique_ptr<PFFormattedReportObject> made;
    if (ErrorNumber error = createFormattedObject(object, cursor, made)) return error;
    if (ErrorNumber error = made->format({cursor, environment})) return error;
    const auto& formatted = static_cast<const PFFormattedAnalysisObject&>(*made);
    if (!formatted.hasImage()) return errors::none;

    if (object.isChart()) {
        picture = formatted.recordPicture(report.page().printer());
    } else if (OffscreenContext offscreen(object.getSize(), 1, 1, report.page().printer()); offscreen) {
        formatted.drawFromCorner(offscreen.context());
        picture = offscreen.finish()->toPacked();
    }
    return picture ? errors::none : setError(errors::memoryFull);
}

}  // namespace varnock
