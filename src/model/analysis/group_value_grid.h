// The values of a chart or map that shows summaries of the report's own groups below the one that it stands
// in.
#pragma once

#include "foundation/objects/observed_ptr.h"
#include "model/analysis/value_grid_definition.h"

namespace varnock {

// It follows the report's groups: when they change, or the chart moves, it takes them and its summary anew.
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

    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    // For readers of older files: the chart takes `count` of the report's groups once the report is there.
    void setPendingGroupCount(DWORD count) noexcept { pendingGroupCount_ = count; }
    ErrorNumber finishReading() override;

private:
    void fields(RecordFields& record) override;
    void followReport(const CZObject* endingGroup);
    void takeGroups(DWORD count, const CZObject* endingGroup);
    void rebuildSummaryField();
    void forgetOwner(WORD index);

    // The report's group that each condition is a copy of; the definition is its dependant.
    std::vector<ObservedPtr<CZObjectWithDependencies>> owners_;
    // Of a record that was read, until the report has its groups.
    DWORD pendingGroupCount_ = 0;
    // The `percentageOfLevel` that the summary had at first, to which it returns where it can.
    std::optional<WORD> requestedLevel_;
    bool isFollowing_ = false;
};

}  // namespace varnock
