// What a host says about the exports of a report.
#pragma once

#include "platform/com/command_target.h"

namespace varnock {

class HostedReport;

// All such objects of one report show the same values.
CountedPtr<CCmdTarget> createExportOptions(HostedReport& report);

}  // namespace varnock
