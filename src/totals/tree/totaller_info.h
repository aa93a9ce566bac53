// What a totaller computes, level by level: 0 is the whole report, 1 its outermost group. Totallers know the
// report only from here.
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

// How the records of one level fall into groups, and which of the groups stay.
struct DSGroupSubtotalInfo {
    // Groups are sorted by the summary of that index in the level's list.
    struct SortKey {
        WORD summary;
        bool descending;
    };

    explicit DSGroupSubtotalInfo(const RDGroupOptions& groupOptions);

    // The condition field; in a specified order the formula that numbers the groups.
    RDFieldDefinition* groupField() const noexcept;
    // The condition field, where the records outside the specified groups have groups of their own.
    RDFieldDefinition* othersConditionField() const noexcept;
    bool usesRecordOrder() const noexcept { return options.sortDirection() == QVSortDirection::recordOrder; }
    // Whether the record is in none of the specified groups, and no group of others is wanted.
    ErrorNumber discardsRecord(DSRecordValueBuffer& record, bool& discards) const;
    bool isHierarchical() const noexcept;
    // Its groups don't stay in the order of their values: totals or a hierarchy decide.
    bool isReordered() const noexcept { return !sortKeys.empty() || isHierarchical(); }

    RDGroupOptions options;
    std::vector<SortKey> sortKeys;
    bool hiddenForDrillDown = false;
};

// The groups and summaries of one cross-tab.
class DSCrossTabTotallerInfo {
public:
    DSCrossTabTotallerInfo(RDCrossTabObject& crossTab, TextOrder texts);
    // Without summaries or without groups there is nothing to compute.
    static bool hasValues(const RDCrossTabObject& crossTab);

    // None once it has been deleted.
    RDCrossTabObject* crossTabObject() const noexcept;

    BYTE gridId;
    WORD level;
    // All that it needs is known while the records are read.
    bool computableFromRecords;
    TextOrder texts;
    // In the order of the report's fields, which may not be that of the cells.
    CountedPtr<DSSummaryInfoList> summaries = DSSummaryInfoList::create();
    // From the outermost on.
    PerAxis<std::vector<DSGroupSubtotalInfo>> groups;

private:
    ObservedPtr<RDCrossTabObject> crossTab_;
};

struct DSSubtotalInfo {
    // A percentage of this level, and the summary of an outer level that is its whole.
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
    // False when a drill-down takes the level's totals from the source above it.
    bool isTotalledHere = true;
    // The summaries that take the values of the records.
    std::vector<WORD> valueSummaryIndexes;
    std::vector<Feed> feeds;
    std::vector<Percentage> percentages;
    // None on level 0.
    std::unique_ptr<DSGroupSubtotalInfo> group;
    // Of the objects in the level's header and footer.
    std::vector<std::unique_ptr<DSCrossTabTotallerInfo>> crossTabInfos;
};

class DSTotallerInfo : public Counted<DSTotallerInfo> {
public:
    // For the levels of a prepared context. `requireAllSources`: the server groups the records, so that the
    // summaries of the last level come with them and all others must follow from those; notSupported when one
    // doesn't. A drill-down takes the totals above `firstTotalledLevel` from the source above it.
    static ErrorNumber create(CountedPtr<DSTotallerInfo>& info, DSReportContext& context,
                              bool requireAllSources, WORD firstTotalledLevel);
    // For a chart or map with groups of its own, which are the levels from 1 on.
    static CountedPtr<DSTotallerInfo> createForGrid(const RDDetailValueGridDefinition& definition,
                                                    TextOrder texts);

    WORD getGroupCount() const noexcept { return static_cast<WORD>(levels_.size() - 1); }
    const DSSubtotalInfo& getLevelInfo(WORD level) const noexcept { return levels_[level]; }
    // The count of levels of the whole report; a context may cover fewer.
    WORD getLevelCount() const noexcept;
    TextOrder getStringCompare() const noexcept { return texts_; }
    // Whether the groups are those of a chart or map. Then nothing is written into the records, and they
    // can't be read again: groups keep their names and values.
    bool isForGrid() const noexcept { return isForGrid_; }

    // Groups are sorted by their totals or form hierarchies: their order is known only after the last record.
    bool needsGroupReordering() const noexcept;
    // None for a cross-tab without summaries or groups, and for one on a level that isn't covered.
    const DSCrossTabTotallerInfo* findCrossTabInfo(const RDCrossTabObject& crossTab) const;

private:
    DSTotallerInfo(WORD groupCount, TextOrder texts);

    // The first summary of a level from `firstLevel` on that computes the same; its level and index.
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
