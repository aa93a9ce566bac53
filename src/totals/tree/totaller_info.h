// What a totaller computes, level by level: 0 is the whole report, 1 its outermost group. Totallers know the
// report only from here.
#pragma once

#include <memory>
#include <vector>

#include "foundation/objects/observed_ptr.h"
#include "model/groups/group_options.h"
#include "totals/summaries/summary_info.h"

namespace varnock {

class DSCrossTabTotallerInfo;
class DSReportContext;
class DSTotallerInfo;
class RDAnalysisObject;
class RDCrossTabObject;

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
    bool discardsOthers() const noexcept;
    bool isHierarchical() const noexcept;

    RDGroupOptions options;
    std::vector<SortKey> sortKeys;
    bool hiddenForDrillDown = false;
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

    DSSubtotalInfo();
    DSSubtotalInfo(DSSubtotalInfo&&) noexcept;
    ~DSSubtotalInfo();

    CountedPtr<DSSummaryInfoList> summaries = DSSummaryInfoList::create();
    // False when the totals of the level come from outside.
    bool isTotalledHere = true;
    // The summaries that take the values of the records.
    std::vector<WORD> valueSummaryIndexes;
    std::vector<Feed> feeds;
    std::vector<Percentage> percentages;
    // None on level 0.
    std::unique_ptr<DSGroupSubtotalInfo> group;
    // Of the objects in the level's header and footer.
    std::vector<std::unique_ptr<DSCrossTabTotallerInfo>> crossTabInfos;
    std::vector<CountedPtr<DSTotallerInfo>> detailGridInfos;
};

class DSTotallerInfo : public Counted<DSTotallerInfo> {
public:
    // For the levels of a prepared context. `requireAllSources`: the server groups the records, so that the
    // summaries of the last level come with them and all others must follow from those; notSupported when
    // one doesn't. The totals of the levels above `firstTotalledLevel` come from outside.
    static ErrorNumber create(CountedPtr<DSTotallerInfo>& info, DSReportContext& context,
                              bool requireAllSources, WORD firstTotalledLevel);
    ~DSTotallerInfo();

    WORD getGroupCount() const noexcept { return static_cast<WORD>(levels_.size() - 1); }
    const DSSubtotalInfo& getLevelInfo(WORD level) const noexcept { return levels_[level]; }
    // Those of the whole report, of which a context may cover fewer.
    WORD getLevelCount() const noexcept;
    DSSummaryInfo::StringCompare getStringCompare() const noexcept { return stringCompare_; }

    // Groups are sorted by their totals or form hierarchies: their order is known only after the last record.
    bool needsGroupReordering() const noexcept;
    bool hasCrossTabs() const noexcept;
    // None for a cross-tab without summaries or groups, and for one on a level that isn't covered.
    const DSCrossTabTotallerInfo* findCrossTabInfo(const RDCrossTabObject& crossTab) const;

private:
    DSTotallerInfo();

    std::vector<DSSubtotalInfo> levels_;
    DSSummaryInfo::StringCompare stringCompare_ = nullptr;
    WORD reportLevelCount_ = 0;
};

}  // namespace varnock
