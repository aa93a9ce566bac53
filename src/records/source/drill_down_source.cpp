#include "records/source/drill_down_source.h"

#include <algorithm>

#include "model/report/report_definition.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source.h"
#include "rows/parameters/drill_down_parameters.h"

namespace varnock {

DSDrillDownDataSource::DSDrillDownDataSource(DSDataSource& parent, const DSDataSourceParameters& parameters)
    : DSDataSourceBase(parent.document(), parameters), parent_(parent), parentUse_(&parent) {
    parentUse_.whenEnded([this](DSDataSourceBase&) { getDataSourceManager().removeDataSource(*this); });
}

DSDataSourceBase& DSDrillDownDataSource::getDrillDownRoot() const noexcept {
    return parent_;
}

const DSDrillDownDataSource::Range& DSDrillDownDataSource::range() const {
    if (rangeVersion_ == parent_.totalsVersion()) return range_;
    range_ = {};
    if (!parent_.isDataComplete()) return range_;
    const DSDrillDownParameters* given = parameters().drillDown();
    if (parameters().groupPath().count() > 0) {
        std::optional<TotallerGroup> group;
        // If the parent's totals can't be read yet, returns an empty range, and the next call tries again.
        if (parent_.getGroupForPath(parameters().groupPath(), group)) return range_;
        if (group) range_ = {group->firstRecord(), group->recordCount()};
    } else if (given && given->secondNumber >= 0 && given->firstNumber > 0) {
        range_ = {static_cast<DWORD>(given->secondNumber), static_cast<DWORD>(given->firstNumber)};
    }
    rangeVersion_ = parent_.totalsVersion();
    return range_;
}

ErrorNumber DSDrillDownDataSource::fetchRecord(const RecordRequest& request, DSRecordValueCache& record,
                                               DSStatusSink* sink) {
    if (!parent_.isDataComplete()) {
        if (ErrorNumber error = startBackgroundProcessing(sink)) return error;
    }
    const auto [first, count] = range();
    if (request.record >= count) {
        parent_.adoptRecord(record);
        record.recordNumber = request.record;
        record.setAtEnd(true);
        return errors::none;
    }
    const DWORD last = first + count - 1;
    RecordRequest inParent = request;
    inParent.record += first;
    inParent.bound = first + std::min(request.bound, count - 1);
    if (ErrorNumber error = parent_.fetchRecord(inParent, record, sink)) return error;

    if (record.isAtEnd()) {
        // Not the number of a rejected record, which a page that begins here would fetch without selections.
        record.recordNumber = count;
        return errors::none;
    }
    const bool isLast = record.recordNumber >= last;
    record.recordNumber -= first;
    const WORD level = reportContext().report().showAllHeadersOnDrillDown() ? 0 : getDrillDownLevel();
    if (request.record == 0) record.markGroupBegin(level);
    if (isLast) record.markGroupEnd(level);
    return errors::none;
}

}  // namespace varnock
