// The values of a chart or map that shows summaries of the report's own groups below the one that it stands
// in.
#pragma once

#include <algorithm>

#include "foundation/objects/observed_ptr.h"
#include "model/analysis/value_grid_definition.h"

namespace varnock {

// It follows the report's groups: when they change, or the chart moves, it takes them and its summary anew.
// In a time in which there are none for it, the summary is that of the chart's section.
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
    // For readers: the chart takes `count` of the report's groups once the report is there.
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

    // The report's group that each condition is a copy of; the definition is its dependant.
    std::vector<ObservedPtr<CZObjectWithDependencies>> owners_;
    // How many somebody has chosen. The report may have fewer for it.
    DWORD wantedGroups_ = 0;
    bool isPending_ = false;
    bool isFollowing_ = false;
};

}  // namespace varnock
