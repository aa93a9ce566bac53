// A data source that shows one group of its parent. It has no records of its own and only translates record
// numbers.
#pragma once

#include "records/source/data_source_base.h"

namespace varnock {

// Is deleted together with its parent.
class DSDrillDownDataSource final : public DSDataSourceBase {
public:
    DSDrillDownDataSource(DSDataSource& parent, const DSDataSourceParameters& parameters);

    Kind getKind() const noexcept override { return Kind::drillDown; }
    DSDataSource& recordHolder() const noexcept override { return parent_; }
    DSDataSourceBase& getDrillDownRoot() const noexcept override;

    DWORD getSavedRecordCount() const override { return range().count; }
    DWORD getSelectedRecordCount() const override { return range().count; }
    DWORD getRecordOffset() const override { return range().first; }
    ErrorNumber fetchRecord(const RecordRequest& request, DSRecordValueCache& record,
                            DSStatusSink* sink) override;

    // Not used, only loaded from files and saved again.
    std::vector<DWORD> storedCounts;

private:
    // A range of the parent's records, in print order.
    struct Range {
        DWORD first = 0;
        DWORD count = 0;
    };

    // Returns the group's range. Finds it again if the parent's records have been selected, sorted or
    // totalled since the last call.
    const Range& range() const;

    DSDataSource& parent_;
    DataSourceUse parentUse_;
    mutable Range range_;
    mutable std::optional<DWORD> rangeVersion_;
};

}  // namespace varnock
