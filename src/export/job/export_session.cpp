#include "export/job/export_session.h"

#include "foundation/errors/error_chain.h"

namespace varnock {

ExportSession::ExportSession(const BoundModules& modules, WORD drillDownLevel)
    : modules_(modules),
      records_({.linesAndColumns = modules.formatModule->getVersion() < ExportFormatModule::versionWithAreas,
                .columnOrder = modules.format->columnOrder != 0,
                .xmlTags = modules.formatModule->knownName() == u"x7fxml",
                .drillDownLevel = drillDownLevel}),
      format_(modules.formatModule, *modules.format),
      destination_(modules.destinationModule, modules.destinationIndex) {}

ErrorNumber ExportSession::start(RDReportDefinition& report, ExportHandle parentWindow) {
    return guarded([&] {
        const ExportReportRecord& record = records_.describeReport(report);
        if (ErrorNumber error = format_.start(parentWindow, record, modules_.formatOptions.get()))
            return error;
        return destination_.start(parentWindow, format_, record, modules_.destinationOptions.get(),
                                  modules_.suggestedFile);
    });
}

}  // namespace varnock
