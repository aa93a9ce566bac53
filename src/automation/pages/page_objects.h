// The pages of a report for viewers, and the state of its job. Each call creates a new object.
#pragma once

#include "platform/com/command_target.h"

namespace varnock {

class HostedReport;

CountedPtr<CCmdTarget> createPageEngine(HostedReport& report);
CountedPtr<CCmdTarget> createPrintingStatus(HostedReport& report);

}  // namespace varnock
