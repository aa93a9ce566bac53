// What groups and cross-tabs were like when the records were totalled.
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
    // The records outside its specified groups were dropped.
    bool discardsOthers() const noexcept { return options_.isSpecifiedOrderDiscardingOthers(); }

    // Records fall into other groups, or these come in another order.
    bool hasOtherDefinition(const RDGroupOptions& now, const ChangedFields& changed) const;
    // The same groups, from the last to the first.
    bool isOnlyReversed(const RDGroupOptions& now, const ChangedFields& changed) const;
    // The group as it is `now` (none once deleted) may have records that its specified order had dropped.
    bool wantsDiscardedRecords(const RDGroupOptions* now, const ChangedFields& changed) const;
    // Totals choose or order the groups in another way.
    bool hasOtherLimit(const RDGroupOptions& now) const;
    bool hasOtherNames(const RDGroupOptions& now, const ChangedFields& changed) const;
    // Another definition, limit or names.
    bool isChanged(const RDGroupOptions& now, const ChangedFields& changed) const;

    void fields(RecordFields& record, RDReportDefinition& report);
    void archiveFields(ArchiveFields& archive, RDReportDefinition& report);

private:
    bool hasOtherRecords(const RDGroupOptions& now, const ChangedFields& changed) const;

    // Fields that the report's groups no longer need aren't in use because of these.
    RDGroupOptions options_{nullptr, 0, QVSortDirection::ascending, FieldClaim::hold};
};

using AnalysisGroupItems = std::vector<AnalysisGroupItem>;

void groupItemListFields(RecordFields& record, AnalysisGroupItems& items, RDReportDefinition& report);
void archivedGroupItemList(ArchiveFields& archive, AnalysisGroupItems& items, RDReportDefinition& report);

class AnalysisCrossTabItem {
public:
    AnalysisCrossTabItem() = default;
    explicit AnalysisCrossTabItem(RDGridObject& crossTab);

    // None once it has been deleted.
    RDGridObject* object() const noexcept;
    // It was totalled while the records were read.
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

// None for an object that stands in no section.
RDAreaPair* areaPairOf(const RDReportObject& object);
// The place of an area pair in the report's list, and back; 0xFFFF and none for what isn't there.
WORD indexOfAreaPair(const RDReportDefinition& report, const CZObject* pair);
RDAreaPair* areaPairAt(const RDReportDefinition& report, WORD index);

}  // namespace varnock
