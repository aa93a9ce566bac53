// Ends a series of changes, and does everything that was postponed until the report is complete again.
#include <algorithm>

#include "foundation/logs/diagnostics_log.h"
#include "model/grids/grid_object.h"
#include "model/report/report_definition.h"

namespace varnock {

ErrorNumber RDReportDefinition::endChangingReportStructure(bool keepPrinter) {
    DiagnosticsEvent event(u"End changing report structure");
    structureChanging_ = false;
    event.logString(u"Compiling all formulas", {});
    ErrorNumber error = compileAllFormulas();
    if (!error) error = prepareSQLExpressionFields();
    recompileObjectFormulas();
    if (keepPrinter) return error;

    refreshingStructure_ = true;
    const ErrorNumber refreshed = fieldManager_->refreshDatabaseParameters();
    if (refreshed && refreshed != errors::userCancelled) setDocumentError(refreshed);
    page_.replaceLostPrinter();
    refreshingStructure_ = false;
    // Ignores errors: an object that can't follow its guidelines stays where it is.
    alignObjectsOnGuidelines().ignore();
    for (RDGridObject* grid : grids_.olapGrids()) {
        if (ErrorNumber failure = grid->refresh()) setDocumentError(failure);
    }
    return error;
}

}  // namespace varnock
