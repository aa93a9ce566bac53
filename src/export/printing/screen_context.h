// A context on the screen that measures on the report's printer, so that nothing is sent there.
#pragma once

#include "foundation/drawing/draw_context.h"
#include "model/report/report_definition.h"

namespace varnock {

// It must not outlive the report.
class CZOwnedDCDrawContext final : public CZDrawContext {
public:
    explicit CZOwnedDCDrawContext(const RDReportDocument& document) : CZDrawContext(createScreenContext()) {
        const RDReportDefinition* report = document.reportDefinition();
        if (Printer* printer = report ? report->page().printer() : nullptr)
            setParent(&printer->getDrawContext());
    }
};

}  // namespace varnock
