// The grids of cross-tabs with values that are known only while printing: totallers keep none of these.
#pragma once

#include <functional>
#include <map>

#include "totals/grid_stores/grid_stream.h"

namespace varnock {

class RDCrossTabObject;

// Which group of which data source a grid was computed for.
struct CrossTabGridKey {
    // Any number that the owner of the manager knows the source by.
    DWORD dataSource = 0;
    std::vector<LONG> groupNumbers;

    friend auto operator<=>(const CrossTabGridKey&, const CrossTabGridKey&) = default;
};

// One for each report. The grids of a cross-tab go when it does, and when it discards them. Those of a file
// are read when they are first asked for.
class DSCrossTabGridManager final : public CZObject {
public:
    explicit DSCrossTabGridManager(RDReportDocument& document);

    // None when there is no grid, and for one that doesn't fit the cross-tab any more.
    CountedPtr<DSValueGrid> findGrid(RDCrossTabObject& crossTab, const CrossTabGridKey& key);
    // What a totaller has built for the cross-tab.
    void addGrid(RDCrossTabObject& crossTab, const CrossTabGridKey& key, const CountedPtr<DSValueGrid>& grid);
    void removeGrids(RDCrossTabObject& crossTab);
    // The grids whose group numbers begin with those of the key.
    void removeGridsBelow(RDCrossTabObject& crossTab, const CrossTabGridKey& key);
    void removeGridsOfDataSource(DWORD dataSource);
    // Also those in the file.
    void discardAll();

    // --- With the saved data: a record in the document's stream, and a stream of their own. Files know data
    // sources by their indexes; the grids of a source without one are left out.
    using IndexOfSource = std::function<std::optional<WORD>(DWORD dataSource)>;
    using SourceAtIndex = std::function<std::optional<DWORD>(WORD index)>;
    ErrorNumber save(TslvStream& stream, const IndexOfSource& indexOf);
    // Without the record there is nothing to load. After an error there are no grids.
    ErrorNumber load(TslvStream& stream, const SourceAtIndex& sourceAt);

private:
    struct Entry {
        CountedPtr<DSCrossTabGrid> grid;
        // Where the loaded stream has the grid, until `grid` holds it.
        DWORD offset = 0;
    };
    using Entries = std::map<CrossTabGridKey, Entry>;

    using CZObject::save;
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    Entries& entriesOf(RDCrossTabObject& crossTab);
    // None for a grid that can't be read, or doesn't fit the cross-tab any more.
    CountedPtr<DSCrossTabGrid> gridOf(RDCrossTabObject& crossTab, const Entry& entry) const;
    ErrorNumber writeGrids(const GridStream::AddGrid& add, const IndexOfSource& indexOf) const;

    RDReportDocument& document_;
    // The manager is a dependant of each.
    std::map<RDCrossTabObject*, Entries> grids_;
    GridStream stream_;
};

}  // namespace varnock
