// The values of a chart or map that shows summaries for the report's groups. In the header or footer of a
// group, it shows the groups inside that group.
#pragma once

#include <algorithm>

#include "foundation/objects/observed_ptr.h"
#include "model/analysis/value_grid_definition.h"

namespace varnock {

// A definition with copies of the report's group settings. Updates the copies and the summaries when the
// groups change or the chart moves. Without groups to show, the summaries total the records of the chart's
// section.
class RDGroupValueGridDefinition final : public RDStandardValueGridDefinition {
    VARNOCK_RUNTIME_CLASS(RDGroupValueGridDefinition)

    static constexpr WORD firstTag = 287;

    explicit RDGroupValueGridDefinition(RDReportDefinition& report)
        : RDStandardValueGridDefinition(&report) {}
    ~RDGroupValueGridDefinition() override;

    ValueGridKind getKind() const override { return ValueGridKind::group; }
    bool isComputableWhileReading() const override { return true; }
    void attachAreaPair(const RDAreaPair* pair) override;
    void setGroupOptions(WORD index, const RDGroupOptions& options) override;
    void addGroupOptions(const RDGroupOptions& options) override;
    void removeGroupOptions(WORD index) override;
    WORD chosenConditionCount() const override {
        return static_cast<WORD>(std::min<DWORD>(wantedGroups_, getConditionCount()));
    }

    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    // Makes `finishReading` show `count` of the report's groups. Used when a file is loaded.
    void setPendingGroupCount(DWORD count) noexcept {
        wantedGroups_ = count;
        isPending_ = true;
    }
    ErrorNumber finishReading() override;

private:
    void fields(RecordFields& record) override;
    void followReport(const CZObject* endingGroup);
    void takeGroups(const CZObject* endingGroup);
    ReportAreaPair* pairOfSummaries(const CZObject* endingGroup) const;
    void rebuildSummaryField(WORD index, const CZObject* endingGroup);
    void forgetOwner(WORD index);

    // The report's groups whose settings are copied to `conditions_`. This definition is a dependant of them.
    std::vector<ObservedPtr<CZObjectWithDependencies>> owners_;
    // The number of groups chosen. The report may have fewer inside the chart's section.
    DWORD wantedGroups_ = 0;
    bool isPending_ = false;
    bool isFollowing_ = false;
};

}  // namespace varnock
