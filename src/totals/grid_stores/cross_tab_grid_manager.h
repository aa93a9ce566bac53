// The store for grids of cross-tabs with values that are known only while printing. Totallers store all other
// grids.
#pragma once

#include <functional>
#include <map>

#include "totals/grid_stores/grid_stream.h"

namespace varnock {

class RDCrossTabObject;

// The data source and group for which a grid was computed.
struct CrossTabGridKey {
    // Any number by which the manager's owner identifies the source.
    DWORD dataSource = 0;
    std::vector<LONG> groupNumbers;

    friend auto operator<=>(const CrossTabGridKey&, const CrossTabGridKey&) = default;
};

// Stores the grids of a report's cross-tabs. Deletes those of a cross-tab when the cross-tab is deleted or
// discards them. Grids in a file are read on first use.
class DSCrossTabGridManager final : public CZObject {
public:
    explicit DSCrossTabGridManager(RDReportDocument& document);

    // Returns null if there is no grid, or if it can't be read or no longer fits the cross-tab.
    CountedPtr<DSValueGrid> findGrid(RDCrossTabObject& crossTab, const CrossTabGridKey& key);
    // Stores a grid that a totaller has built for the cross-tab.
    void addGrid(RDCrossTabObject& crossTab, const CrossTabGridKey& key, const CountedPtr<DSValueGrid>& grid);
    void removeGrids(RDCrossTabObject& crossTab);
    // Removes the grids whose group numbers begin with those of the key.
    void removeGridsBelow(RDCrossTabObject& crossTab, const CrossTabGridKey& key);
    void removeGridsOfDataSource(DWORD dataSource);
    // Deletes all grids, including those in the report's file.
    void discardAll();

    // --- Saving and loading.
    // Files identify data sources by their indexes. The grids of a source without an index aren't saved.
    using IndexOfSource = std::function<std::optional<WORD>(DWORD dataSource)>;
    using SourceAtIndex = std::function<std::optional<DWORD>(WORD index)>;
    ErrorNumber save(TslvStream& stream, const IndexOfSource& indexOf);
    // Loads the index of the saved grids, if there are any. After an error, there are no grids.
    ErrorNumber load(TslvStream& stream, const SourceAtIndex& sourceAt);

private:
    struct Entry {
        CountedPtr<DSCrossTabGrid> grid;
        // The position of the grid in the loaded stream, until `grid` is set.
        DWORD offset = 0;
    };
    using Entries = std::map<CrossTabGridKey, Entry>;

    using CZObject::save;
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    Entries& entriesOf(RDCrossTabObject& crossTab);
    // Returns null if the grid can't be read, or no longer fits the cross-tab.
    CountedPtr<DSCrossTabGrid> gridOf(RDCrossTabObject& crossTab, const Entry& entry) const;
    ErrorNumber writeGrids(const GridStream::AddGrid& add, const IndexOfSource& indexOf) const;

    RDReportDocument& document_;
    // The manager is registered as a dependant of each cross-tab.
    std::map<RDCrossTabObject*, Entries> grids_;
    GridStream stream_;
};

}  // namespace varnock
