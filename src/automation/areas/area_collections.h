// The collections of a report's areas, sections and sort fields. Each call makes a new one.
#pragma once

#include "foundation/automation/collection.h"

namespace varnock {

class RDArea;
class RDReportDocument;

CountedPtr<CZCollection> createAreas(RDReportDocument& document);
// Return all sections of the report, or those of one area, in their order.
CountedPtr<CZCollection> createSections(RDReportDocument& document);
CountedPtr<CZCollection> createSections(RDArea& area);
CountedPtr<CZCollection> createRecordSortFields(RDReportDocument& document);
CountedPtr<CZCollection> createGroupSortFields(RDReportDocument& document);

}  // namespace varnock
