#include "records/items/object_items.h"

#include "foundation/records/record_fields.h"
#include "model/analysis/analysis_object.h"

namespace varnock {

AnalysisObjectItem::AnalysisObjectItem(RDAnalysisObject& object) : object_(&object) {}

RDAnalysisObject* AnalysisObjectItem::object() const noexcept {
    return static_cast<RDAnalysisObject*>(object_.get());
}

// NOT_BUILT: without the definitions of value grids, every chart counts as changed and none can be saved.
AnalysisObjectItem::Difference AnalysisObjectItem::compare(RDAnalysisObject&, const ChangedFields&,
                                                           bool) const {
    return Difference::instances;
}

void AnalysisObjectItem::fields(RecordFields& record, RDReportDefinition&) {
    record.fail(errors::notSupported);
}

}  // namespace varnock
