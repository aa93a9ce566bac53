// The parameters of a report, and the parameter values that hosts pass to stored procedures.
#pragma once

#include "database/tables/source_description.h"
#include "foundation/automation/collection.h"

namespace varnock {

class IParameterValueInfos;
class RDReportDocument;

CountedPtr<CZCollection> createParameterFields(RDReportDocument& document);

CountedPtr<CCmdTarget> createParameterValue();
CountedPtr<CCmdTarget> createParameterValues();
CountedPtr<CCmdTarget> createParameterValueInfo();
CountedPtr<CCmdTarget> createParameterValueInfos();

// Reads the values only through interfaces, because the host may have implemented the objects itself.
SuppliedParameters readParameterValueInfos(IParameterValueInfos& infos);

}  // namespace varnock
