// The description of what a totaller computes, level by level: 0 is the whole report, and 1 its outermost
// group. Totallers take their settings from here, not from the report itself.
#pragma once

#include <memory>
#include <vector>

#include "foundation/objects/observed_ptr.h"
#include "model/grids/grid_axis.h"
#include "model/groups/group_options.h"
#include "totals/summaries/summary_info.h"

namespace varnock {

class DSRecordValueBuffer;
class DSReportContext;
class RDCrossTabObject;
class RDDetailValueGridDefinition;
class RDSortField;

// How the records of one level are grouped, and which of the groups are kept.
struct DSGroupSubtotalInfo {
    // A summary by which groups are sorted, as its index in the level's list.
    struct SortKey {
        WORD summary;
        bool descending;
    };

    explicit DSGroupSubtotalInfo(const RDGroupOptions& groupOptions);

    // Returns the field by which records are grouped. For groups that the report's author has defined, this
    // is the formula that numbers them.
    RDFieldDefinition* groupField() const noexcept;
    // If records outside the `specifiedGroups` are grouped by the condition field, returns this field,
    // otherwise null.
    RDFieldDefinition* othersConditionField() const noexcept;
    bool usesRecordOrder() const noexcept { return options.sortDirection() == QVSortDirection::recordOrder; }
    // Sets `discards` if the record is in none of the `specifiedGroups` and there is no group for the others.
    ErrorNumber discardsRecord(DSRecordValueBuffer& record, bool& discards) const;
    bool isHierarchical() const noexcept;
    // Whether the groups are sorted by totals or a hierarchy, and not by their values.
    bool isReordered() const noexcept { return !sortKeys.empty() || isHierarchical(); }

    RDGroupOptions options;
    std::vector<SortKey> sortKeys;
    bool hiddenForDrillDown = false;
};

// The groups and summaries of one cross-tab.
class DSCrossTabTotallerInfo {
public:
    DSCrossTabTotallerInfo(RDCrossTabObject& crossTab, TextOrder texts);
    // Whether the cross-tab has both summaries and groups. Otherwise, there is nothing to compute.
    static bool hasValues(const RDCrossTabObject& crossTab);

    // Null if the cross-tab has been deleted.
    RDCrossTabObject* crossTabObject() const noexcept;

    BYTE gridId;
    WORD level;
    // Whether all values that the cross-tab needs are known while records are read.
    bool computableFromRecords;
    TextOrder texts;
    // In the order of the report's summary fields, which may differ from their order in the cross-tab's
    // cells.
    CountedPtr<DSSummaryInfoList> summaries = DSSummaryInfoList::create();
    // From the outermost group on.
    PerAxis<std::vector<DSGroupSubtotalInfo>> groups;

private:
    ObservedPtr<RDCrossTabObject> crossTab_;
};

struct DSSubtotalInfo {
    // A percentage on this level, and the summary that counts as 100%, usually on an outer level.
    struct Percentage {
        WORD summary;
        WORD baseLevel;
        WORD baseSummary;
    };
    // A summary of an outer level that takes its values from one of this level.
    struct Feed {
        WORD summary;
        WORD outerLevel;
        WORD outerSummary;
    };

    CountedPtr<DSSummaryInfoList> summaries = DSSummaryInfoList::create();
    // False if a drill-down takes the level's totals from the data source in which it was opened.
    bool isTotalledHere = true;
    // The summaries to which the values of records are added.
    std::vector<WORD> valueSummaryIndexes;
    std::vector<Feed> feeds;
    std::vector<Percentage> percentages;
    // Null on level 0.
    std::unique_ptr<DSGroupSubtotalInfo> group;
    // The cross-tabs in the level's header and footer.
    std::vector<std::unique_ptr<DSCrossTabTotallerInfo>> crossTabInfos;
};

class DSTotallerInfo : public Counted<DSTotallerInfo> {
public:
    // Describes the levels of `context`. Set `requireAllSources` if the database groups the records and
    // returns only the summaries of the innermost group: fails with notSupported if a summary of an outer
    // group can't be computed from them. Levels before `firstTotalledLevel` aren't totalled here.
    static ErrorNumber create(CountedPtr<DSTotallerInfo>& info, DSReportContext& context,
                              bool requireAllSources, WORD firstTotalledLevel);
    // Creates the description for a chart or map with groups of its own, which are the levels from 1 on.
    static CountedPtr<DSTotallerInfo> createForGrid(const RDDetailValueGridDefinition& definition,
                                                    TextOrder texts);

    WORD getGroupCount() const noexcept { return static_cast<WORD>(levels_.size() - 1); }
    const DSSubtotalInfo& getLevelInfo(WORD level) const noexcept { return levels_[level]; }
    // Returns the number of levels in the whole report, of which this object may describe only a part.
    WORD getLevelCount() const noexcept;
    TextOrder getStringCompare() const noexcept { return texts_; }
    // Whether the groups are those of a chart or map. If so, the totaller writes nothing into the records,
    // and the groups store their names and values, because the records can't be read again.
    bool isForGrid() const noexcept { return isForGrid_; }

    // Whether groups are sorted by their totals or form hierarchies, so that their order is known only after
    // the last record.
    bool needsGroupReordering() const noexcept;
    // Returns null if the cross-tab has no summaries or groups, or if its level isn't included.
    const DSCrossTabTotallerInfo* findCrossTabInfo(const RDCrossTabObject& crossTab) const;

private:
    DSTotallerInfo(WORD groupCount, TextOrder texts);

    // Returns the level and index of the first summary, from `firstLevel` on, that computes the same as
    // `summary`.
    std::optional<std::pair<WORD, WORD>> findSource(const DSSummaryInfo& summary, WORD firstLevel) const;
    ErrorNumber addSummary(WORD level, DSSummaryInfo summary, bool requireAllSources);
    void addPercentageBases(bool combineFromDeeper);
    void addSortKey(WORD level, const RDSortField& sortField);
    void collectLevelObjects(WORD level, DSReportContext& context);

    std::vector<DSSubtotalInfo> levels_;
    TextOrder texts_;
    WORD reportLevelCount_ = 0;
    bool isForGrid_ = false;
};

}  // namespace varnock
