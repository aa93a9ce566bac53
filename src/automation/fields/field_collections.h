// The collections of a report's fields, one for each kind. Each function returns a new collection object.
#pragma once

#include "foundation/automation/collection.h"

namespace varnock {

class RDReportDocument;

CountedPtr<CZCollection> createFormulaFields(RDReportDocument& document);
CountedPtr<CZCollection> createGroupNameFields(RDReportDocument& document);
CountedPtr<CZCollection> createSummaryFields(RDReportDocument& document);
CountedPtr<CZCollection> createRunningTotalFields(RDReportDocument& document);
CountedPtr<CZCollection> createSQLExpressionFields(RDReportDocument& document);

}  // namespace varnock
