// The totaller, which sorts the records of a data source into groups and computes the totals of each group.
//
// Headers show totals, and groups may be sorted by their totals, so a report may need all totals before it
// can print its first page. It may also have a million groups. While records are added, a tree (group_tree.h)
// has an object for each group, which computes its totals. From the tree, the groups go to the index
// (spill/group_index.h). There, each level of groups is a list of blocks in print order, with 16 bytes for
// each group. The totals go to a spill file (spill/spill_file.h), from which they are read when they are
// printed.
//
// For example, five orders are grouped by region and city, and the regions are sorted by their totals:
//
//     records in the data view            blocks of the regions        blocks of the cities
//     number  region  city    amount      key  position  total         key  position  total
//     0       East    Riga         5      1    0         North 60      1    0         Bergen 20
//     1       North   Bergen      20      4    3         West  15      2    1         Oslo   40
//     2       North   Oslo        10      0    4         East   5      4    3         Cork   15
//     3       North   Oslo        30                                   0    4         Riga    5
//     4       West    Cork        15
//
// The data view (saved/view/data_view.h) has the selected records in the order of their sort keys, which
// doesn't depend on totals. In totals/, a record's number is its position in the data view, and its index is
// its position in print order: the order from Cork has the number 4 and the index 3. A block has the number
// (`key`) and the index (`position`) of its first record, and ends where the next one begins. So the record
// at index 2 is the second one in the block of Oslo, which begins at index 1 with the number 2: its number is
// 3. The groups inside a group are the blocks of the next level that begin in its range of indexes.
//
// If records come sorted and groups stay in their order, a group leaves the tree once its totals are final,
// and printing can begin before all records are read. Otherwise, all groups stay there until `finish`.
//
// What must always hold:
// - The blocks of each level cover all indexes without gaps, and where a group begins, a group of the next
//   level begins, too.
// - Totals are written in the order of the blocks. While records are still being added, only the last blocks
//   of a level may therefore lack their totals.
// - If a report shows only the top groups, the others are either discarded or merged into one group.
//   Discarded groups have no blocks, but still count in the totals of outer groups. The block of a merged
//   group also lists the ranges of numbers of its records, which may not be adjacent in the data view.
#pragma once

#include <functional>
#include <span>

#include "totals/summaries/summary_values.h"
#include "totals/tree/totaller_group.h"
#include "totals/tree/totaller_info.h"
#include "totals/tree/totals_host.h"

namespace varnock {

class CZFileBase;
class CZStatusSink;
class DSValueGrid;
class TslvStream;

// The totals of one level that a drill-down source takes from its parent source.
struct ExternalSummaries {
    DSSummaryValues values;
    // Whether these are the totals of "others": all records outside the top or bottom groups.
    bool isOthersGroup = false;
};

// The position of a record among the groups.
struct RecordMarks {
    static constexpr WORD noLevel = 0xFFFF;

    DWORD recordNumber = 0;
    // The outermost level on which a group begins with the record, and the outermost level on which one ends.
    // A group that may still grow doesn't end yet.
    WORD beginsLevel = noLevel;
    WORD endsLevel = noLevel;
    bool isInOthersGroup = false;
};

// The part of the group tree that a viewer requests.
struct GroupTreeRequest {
    // If set, lists only the groups on this path and those inside its last group. Levels with a limit
    // (`maxNodesPerLevel`) also list siblings of the path's group, up to the limit.
    const GroupPath* openPath = nullptr;
    DWORD startChild = 0;     // the first child of the path's last group to list
    WORD levelsPastOpen = 0;  // how many levels below the path to list; 0 means all
    // The level of the group to which the viewer has drilled down, or 0. Siblings of this group and of its
    // outer groups aren't listed.
    WORD viewLevels = 0;
    // The largest number of groups to list on each level, from the outermost on. 0 means no limit, as does a
    // missing level.
    std::span<const WORD> maxNodesPerLevel;

    bool hasData = true;
    // Whether a viewer can open the groups of the last level, because another data source has their details.
    bool hasFurtherRanges = false;
    // Decides whether a group is listed. Groups that aren't listed keep their numbers. If empty, all groups
    // are listed.
    std::function<ErrorNumber(const TotallerGroup& group, bool& isShown)> showsGroup;
    // Converts a path of this totaller to the path that the viewer uses. If empty, both are the same.
    std::function<void(GroupPath& path)> adjustPath;
    std::function<ErrorNumber(TslvStream& stream)> writeFormats;
};

// Groups can be read before `finish` only if the records come sorted and the groups stay in their order.
class DSTotaller {
public:
    // `sortedInput` means that the records come in the order of their groups. `external` has the totals, from
    // level 0 on, for the levels that `info` doesn't total.
    DSTotaller(const DSTotallerInfo& info, TotalsHost& host, bool sortedInput,
               std::vector<ExternalSummaries> external = {});
    ~DSTotaller();

    const DSTotallerInfo& info() const noexcept;
    TotalsHost& host() const noexcept;

    // --- Filling. After an error, the totaller can't be used.
    // Adds a record. If groups are in the order of the records, also stores their numbers in the record.
    ErrorNumber addRecord(DSRecordValueBuffer& record);
    ErrorNumber finish(CZStatusSink* sink = nullptr);
    bool isFinished() const noexcept;

    // --- Counts. Level 0 has one group.
    // Returns the number of records, without those of discarded groups.
    DWORD recordCount() const noexcept;
    DWORD groupCount() const noexcept;
    DWORD groupCountAt(WORD level) const noexcept;
    // Returns the number of all groups, and of all their totals.
    void countValues(DWORD& groups, DWORD& totals) const noexcept;
    // Returns the size in bytes of the totals and cross-tabs of complete groups.
    DWORD spillLength() const noexcept;

    // --- Records in print order.
    // Returns the record's position among the groups, or none if there is no such record yet.
    std::optional<RecordMarks> findRecord(DWORD recordIndex) const;
    // Stores the result of `findRecord` in `record`, or marks it as the end of the data. If the record's
    // group was moved to "others" because of its total, also changes the formula value that tells the
    // record's group. This may require reading the record.
    ErrorNumber markRecord(DWORD recordIndex, DSRecordValueCache& record);
    // Whether the record's group on this level has all its records and its totals.
    bool isGroupComplete(DWORD recordIndex, WORD level) const;
    // Visits the records of a group in print order, with the values that they had when they were read. If a
    // limit may have discarded groups inside it, visits the records in the order of the data view and
    // includes those of the discarded groups, which also count in the totals.
    ErrorNumber walkRecords(const TotallerGroup& group, const PrintedRecords::Visit& visit);

    // --- Groups.
    // Returns the group of a record. `position` is the record's index in print order or, without `byIndex`,
    // its index before the groups were sorted by totals. Fails if there is no such record, except on level 0:
    // the whole report has totals even if it shows no record. Returns none if the totaller has no records or
    // no such level.
    ErrorNumber getGroupAt(WORD level, DWORD position, std::optional<TotallerGroup>& group,
                           bool byIndex = true);
    // Returns the group with this path. Fails if there is no such group. Returns none if the totaller has no
    // records or the path is too long.
    ErrorNumber getGroupByPath(const GroupPath& path, std::optional<TotallerGroup>& group);
    // Whether the record has a group on this level. Returns the group's path and name if these pointers
    // aren't null.
    bool groupExists(WORD level, DWORD recordIndex, GroupPath* path = nullptr, CString* name = nullptr);
    // Returns the totals of the group and of all outer groups, from level 0 on. Returns nothing for an empty
    // path.
    ErrorNumber getPathSummaryValues(const GroupPath& path, std::vector<ExternalSummaries>& levels);
    ErrorNumber writeGroupTree(TslvStream& stream, const GroupTreeRequest& request);

    // --- Cross-tabs.
    // Returns the grid of a cross-tab, for the record's group on the cross-tab's level, and stores it. All
    // values must be known while records are read (`testDefinitionFields`). Returns none if there are no
    // records, or if the cross-tab has no summaries or groups.
    ErrorNumber getCrossTabGrid(DWORD recordIndex, RDCrossTabObject& crossTab, CountedPtr<DSValueGrid>& grid);
    // Makes a new grid of a cross-tab that doesn't pass `testDefinitionFields`, from the records as they are
    // printed.
    ErrorNumber buildCrossTabGrid(DWORD recordIndex, RDCrossTabObject& crossTab, PrintedRecords& records,
                                  CountedPtr<DSValueGrid>& grid);

    // --- Saving and loading.
    struct StoredPlace {
        DWORD offset = 0;
        DWORD length = 0;
    };
    // Appends the finished totaller to the stream in compressed form. Reads the first record of each
    // outermost group to get its name.
    ErrorNumber store(CZFileBase& stream, StoredPlace& place, CZStatusSink* sink = nullptr);
    struct StoredForm {
        bool isImploded = false;  // compressed by the method "implode", as in the oldest files
        bool hasUnicodeTexts = true;
    };
    // Loads a totaller that was stored for an `info` with the same levels and summaries. Fails if the data
    // doesn't fit them.
    static ErrorNumber load(CZFileBase& stream, const StoredPlace& place, const StoredForm& form,
                            const DSTotallerInfo& info, TotalsHost& host,
                            std::unique_ptr<DSTotaller>& totaller, CZStatusSink* sink = nullptr);
    // Drops the stored names of the outermost groups, which are no longer valid.
    void dropNameTables();
    // Frees memory that is filled again when needed.
    void releaseBuffers();

private:
    friend class TotallerGroup;
    struct State;

    bool hasDiscardedGroups(const TotallerGroup& group) const;
    ErrorNumber walkWithDiscarded(const TotallerGroup& group, const PrintedRecords::Visit& visit);

    // Creates a totaller without a group tree, for loading.
    DSTotaller(const DSTotallerInfo& info, TotalsHost& host);

    std::unique_ptr<State> state_;
};

}  // namespace varnock
