// The alerts of a report and its subreports, and how often each has fired.
#pragma once

#include "foundation/automation/collection.h"

namespace varnock {

class RDReportDocument;

CountedPtr<CZCollection> createReportAlerts(RDReportDocument& document);

}  // namespace varnock
