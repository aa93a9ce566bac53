// The first-pass analysis's items for groups and cross-tabs: their settings when the records were totalled.
#pragma once

#include "model/groups/group_options.h"
#include "records/items/field_items.h"

namespace varnock {

class RDAreaPair;
class RDGridObject;
class RDReportObject;

class AnalysisGroupItem {
public:
    AnalysisGroupItem() = default;
    explicit AnalysisGroupItem(const RDGroupOptions& options) : options_(options, FieldClaim::hold) {}

    const RDGroupOptions& options() const noexcept { return options_; }
    // Whether records that belonged to none of the specified groups were discarded.
    bool discardsOthers() const noexcept { return options_.isSpecifiedOrderDiscardingOthers(); }

    // Whether records now belong to other groups, or the groups are in another order.
    bool hasOtherDefinition(const RDGroupOptions& now, const ChangedFields& changed) const;
    // Whether the groups are unchanged or only in reverse order. False for groups that aren't in ascending or
    // descending order.
    bool isOnlyReversed(const RDGroupOptions& now, const ChangedFields& changed) const;
    // Whether the group now needs records that its specified order may have discarded. `now` is null if the
    // group was deleted.
    bool wantsDiscardedRecords(const RDGroupOptions* now, const ChangedFields& changed) const;
    // Whether the top-N settings, or the totals that sort the groups, have changed.
    bool hasOtherLimit(const RDGroupOptions& now) const;
    bool hasOtherNames(const RDGroupOptions& now, const ChangedFields& changed) const;
    // Whether `hasOtherDefinition`, `hasOtherLimit` or `hasOtherNames` finds a change.
    bool isChanged(const RDGroupOptions& now, const ChangedFields& changed) const;

    void fields(RecordFields& record, RDReportDefinition& report);
    void archiveFields(ArchiveFields& archive, RDReportDefinition& report);

private:
    bool hasOtherRecords(const RDGroupOptions& now, const ChangedFields& changed) const;

    // `FieldClaim::hold` keeps the fields of these options alive, but doesn't mark them as used, because the
    // report's groups may no longer need them.
    RDGroupOptions options_{nullptr, 0, QVSortDirection::ascending, FieldClaim::hold};
};

using AnalysisGroupItems = std::vector<AnalysisGroupItem>;

void groupItemListFields(RecordFields& record, AnalysisGroupItems& items, RDReportDefinition& report);
void archivedGroupItemList(ArchiveFields& archive, AnalysisGroupItems& items, RDReportDefinition& report);

class AnalysisCrossTabItem {
public:
    AnalysisCrossTabItem() = default;
    explicit AnalysisCrossTabItem(RDGridObject& crossTab);

    // Returns null once the cross-tab has been deleted.
    RDGridObject* object() const noexcept;
    // Whether the cross-tab was totalled while the records were read.
    bool wasTotalledWhileReading() const noexcept { return totalledWhileReading_; }
    bool isChanged(const RDGridObject& crossTab, const ChangedFields& changed) const;

    void fields(RecordFields& record, RDReportDefinition& report);
    void archiveFields(ArchiveFields& archive, RDReportDefinition& report);

private:
    void takePlaces(const RDReportDefinition& report, WORD objectIndex, WORD pairIndex);

    ObservedPtr<CZObjectWithDependencies> object_;
    ObservedPtr<CZObjectWithDependencies> areaPair_;
    AnalysisGroupItems rowGroups_;
    AnalysisGroupItems columnGroups_;
    bool totalledWhileReading_ = true;
};

// Returns null for an object that isn't in a section.
RDAreaPair* areaPairOf(const RDReportObject& object);
// These two convert an area pair to its index in the report's list and back. They return 0xFFFF and null if
// there is none.
WORD indexOfAreaPair(const RDReportDefinition& report, const CZObject* pair);
RDAreaPair* areaPairAt(const RDReportDefinition& report, WORD index);

}  // namespace varnock
