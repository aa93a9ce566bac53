// The groups of one data source with their totals.
//
// Records are counted in two ways. A record's number is its place in the order of the data view; its index is
// its place in print order, which differs once groups are sorted by their totals, cut or put into
// hierarchies.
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

// The totals of one level that a drill-down source takes from the source above it.
struct ExternalSummaries {
    DSSummaryValues values;
    // Of the group that stands for all that a limit left out.
    bool isOthersGroup = false;
};

// Where a record stands among the groups.
struct RecordMarks {
    static constexpr WORD noLevel = 0xFFFF;

    DWORD recordNumber = 0;
    // The outermost level on which a group begins with the record, and on which one ends with it. An open
    // group doesn't end yet.
    WORD beginsLevel = noLevel;
    WORD endsLevel = noLevel;
    bool isInOthersGroup = false;
};

// Which part of the group tree a viewer wants.
struct GroupTreeRequest {
    // Only the groups on this path and below it: right below it from number `startChild` on, and
    // `levelsPastOpen` levels deep, where 0 is all levels.
    const GroupPath* openPath = nullptr;
    DWORD startChild = 0;
    WORD levelsPastOpen = 0;
    // On so many levels, none but the open group is in the view.
    WORD viewLevels = 0;
    // From the outermost level on; no limit for 0 and past the end.
    std::span<const WORD> maxNodesPerLevel;

    bool hasData = true;
    // The groups of the last level lead on to another data source.
    bool hasFurtherRanges = false;
    // Groups that the report leaves out keep their numbers, and aren't listed; all are without a function.
    std::function<ErrorNumber(const TotallerGroup& group, bool& isShown)> showsGroup;
    // From a path of this totaller to what the viewer calls it; the same without a function.
    std::function<void(GroupPath& path)> adjustPath;
    std::function<ErrorNumber(TslvStream& stream)> writeFormats;
};

// Sorted records can be read back while they are still coming, unless the groups need reordering. Otherwise
// the totaller has no groups to show before `finish`. A group that is complete takes 16 bytes of memory, and
// its totals go to a temporary file once they are many.
class DSTotaller {
public:
    // `sortedInput`: the records come in the order of their groups. `external`: from level 0 on, for the
    // levels that `info` doesn't total.
    DSTotaller(const DSTotallerInfo& info, TotalsHost& host, bool sortedInput,
               std::vector<ExternalSummaries> external = {});
    ~DSTotaller();

    const DSTotallerInfo& info() const noexcept;
    TotalsHost& host() const noexcept;

    // --- Filling. After an error the totaller is of no use.
    // Writes the ordinals of groups in record order into the record.
    ErrorNumber addRecord(DSRecordValueBuffer& record);
    ErrorNumber finish(CZStatusSink* sink = nullptr);
    bool isFinished() const noexcept;

    // --- Counts. Level 0 has one group.
    // Without the records of discarded groups.
    DWORD recordCount() const noexcept;
    DWORD groupCount() const noexcept;
    DWORD groupCountAt(WORD level) const noexcept;
    // All groups, and all their totals.
    void countValues(DWORD& groups, DWORD& totals) const noexcept;
    // Bytes of the totals of complete groups.
    DWORD spillLength() const noexcept;

    // --- Records in print order.
    // None past the last record that has come.
    std::optional<RecordMarks> findRecord(DWORD recordIndex) const;
    // Puts what `findRecord` answers into the cache, or the end mark. The record isn't read, unless it lies
    // in a group of others, whose order formula gets the value -1.
    ErrorNumber markRecord(DWORD recordIndex, DSRecordValueCache& record);
    // Whether the group of the level that holds the record has all its records and its totals.
    bool isGroupComplete(DWORD recordIndex, WORD level) const;
    // The records of a group in print order, each as it was read. Where a limit has discarded groups inside
    // it, they come in the order of the data view, with those of the discarded groups: its totals count
    // these, too.
    ErrorNumber walkRecords(const TotallerGroup& group, const PrintedRecords::Visit& visit);

    // --- Groups. There is none, and no error, without records and on a level that doesn't exist; a position
    // or path that leads to no group is an error. `position` is a record's index, or its number; any leads to
    // the group of level 0, so that a report that shows no record still has its totals.
    ErrorNumber getGroupAt(WORD level, DWORD position, std::optional<TotallerGroup>& group,
                           bool byIndex = true);
    ErrorNumber getGroupByPath(const GroupPath& path, std::optional<TotallerGroup>& group);
    // Path and name where asked for.
    bool groupExists(WORD level, DWORD recordIndex, GroupPath* path = nullptr, CString* name = nullptr);
    // The totals of the group and of all around it, from level 0 on; nothing for the empty path.
    ErrorNumber getPathSummaryValues(const GroupPath& path, std::vector<ExternalSummaries>& levels);
    ErrorNumber writeGroupTree(TslvStream& stream, const GroupTreeRequest& request);

    // --- Cross-tabs, for the group of their own level that holds the record. There is no grid without
    // records, and for a cross-tab without summaries or groups. For those that pass `testDefinitionFields`:
    // the totaller keeps their grids.
    ErrorNumber getCrossTabGrid(DWORD recordIndex, RDCrossTabObject& crossTab, CountedPtr<DSValueGrid>& grid);
    // For cross-tabs that don't pass `testDefinitionFields`: a new grid, from the records as they are
    // printed.
    ErrorNumber buildCrossTabGrid(DWORD recordIndex, RDCrossTabObject& crossTab, PrintedRecords& records,
                                  CountedPtr<DSValueGrid>& grid);

    // --- In the saved data of a report.
    struct StoredPlace {
        DWORD offset = 0;
        DWORD length = 0;
    };
    // A finished totaller, compressed, at the end of the stream. Reads the first record of each outermost
    // group for its name.
    ErrorNumber store(CZFileBase& stream, StoredPlace& place, CZStatusSink* sink = nullptr);
    struct StoredForm {
        bool isImploded = false;  // of the oldest files: from the offset to the end of the stream
        bool hasUnicodeTexts = true;
    };
    // What was stored for an `info` of the same shape; an error for anything else.
    static ErrorNumber load(CZFileBase& stream, const StoredPlace& place, const StoredForm& form,
                            const DSTotallerInfo& info, TotalsHost& host,
                            std::unique_ptr<DSTotaller>& totaller, CZStatusSink* sink = nullptr);
    // The stored names of the outermost groups don't hold any more.
    void dropNameTables();
    // Frees memory that is filled again when needed.
    void releaseBuffers();

private:
    friend class TotallerGroup;
    struct State;

    bool hasDiscardedGroups(const TotallerGroup& group) const;
    ErrorNumber walkWithDiscarded(const TotallerGroup& group, const PrintedRecords::Visit& visit);

    // Without a tree, for loading.
    DSTotaller(const DSTotallerInfo& info, TotalsHost& host);

    std::unique_ptr<State> state_;
};

}  // namespace varnock
