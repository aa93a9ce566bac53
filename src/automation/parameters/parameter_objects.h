// The parameters of a report, and the values that hosts make for those of a stored procedure.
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

// Through the interfaces alone: the objects may be the host's own.
SuppliedParameters readParameterValueInfos(IParameterValueInfos& infos);

}  // namespace varnock
