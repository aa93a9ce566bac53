// The links between the tables of a report.
#pragma once

#include "foundation/automation/collection.h"

namespace varnock {

class RDReportDocument;

CountedPtr<CZCollection> createTableLinks(RDReportDocument& document);

}  // namespace varnock
