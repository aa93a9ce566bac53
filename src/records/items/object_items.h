// What charts and maps were like when their values were computed.
#pragma once

#include "records/items/group_items.h"

namespace varnock {

class RDAnalysisObject;

class AnalysisObjectItem {
public:
    // What of the object is out of date.
    enum class Difference { none, values, instances };

    AnalysisObjectItem() = default;
    explicit AnalysisObjectItem(RDAnalysisObject& object);

    // None once it has been deleted.
    RDAnalysisObject* object() const noexcept;
    // Its values are totalled while the records are read.
    bool wasComputedWhileReading() const noexcept { return computedWhileReading_; }
    Difference compare(RDAnalysisObject& object, const ChangedFields& changed, bool textOrderChanged) const;

    void fields(RecordFields& record, RDReportDefinition& report);

private:
    ObservedPtr<CZObjectWithDependencies> object_;
    bool computedWhileReading_ = true;
};

}  // namespace varnock
