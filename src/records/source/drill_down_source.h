// One group of another data source. It has no records of its own, and only translates their numbers.
#pragma once

#include "records/source/data_source_base.h"

namespace varnock {

// It ends with its parent.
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

    // Only read from files, and saved again.
    std::vector<DWORD> storedCounts;

private:
    // Among the parent's records in print order.
    struct Range {
        DWORD first = 0;
        DWORD count = 0;
    };

    // Follows the group when the parent's records are selected, sorted or totalled anew.
    const Range& range() const;

    DSDataSource& parent_;
    DataSourceUse parentUse_;
    mutable Range range_;
    mutable std::optional<DWORD> rangeVersion_;
};

}  // namespace varnock
