// A screen context that measures text as the report's printer does, without sending anything to the printer.
#pragma once

#include "foundation/drawing/draw_context.h"
#include "model/report/report_definition.h"

namespace varnock {

// Must not outlive the report.
class CZOwnedDCDrawContext final : public CZDrawContext {
public:
    explicit CZOwnedDCDrawContext(const RDReportDocument& document) : CZDrawContext(createScreenContext()) {
        const RDReportDefinition* report = document.reportDefinition();
        if (Printer* printer = report ? report->page().printer() : nullptr)
            setParent(&printer->getDrawContext());
    }
};

}  // namespace varnock
