// The options for exports of a report.
#pragma once

#include "platform/com/command_target.h"

namespace varnock {

class HostedReport;

// Returns a new object with the export options. All such objects of a report share the same values.
CountedPtr<CCmdTarget> createExportOptions(HostedReport& report);

}  // namespace varnock
