// The computed OLAP grids of a report. They are saved with its data, and then need their cubes no more.
#pragma once

#include <map>

#include "totals/grid_stores/grid_stream.h"
#include "totals/olap/olap_grid.h"
#include "totals/olap/olap_slices.h"

namespace varnock {

class DSStatusSink;

// The grids of an object go when it does, and when it discards them. Those of a file are read when they are
// first asked for.
class DSOlapGridManager final : public CZObject {
public:
    explicit DSOlapGridManager(RDReportDocument& document);

    // A grid that isn't there yet is computed, and the sink hears of that.
    ErrorNumber getGrid(RDOlapGridObject& object, const OlapSliceMembers& members,
                        CountedPtr<DSValueGrid>& grid, DSStatusSink* sink);
    // Also those in the file; and the cubes are read anew.
    void discardAll();
    // For a refresh: all are computed anew. `takeGridsBack`: as before.
    void setGridsAside();
    bool hasGridsAside(RDOlapGridObject& object) const;
    void takeGridsBack();

    // --- With the saved data: a record in the document's stream, and a stream of their own.
    // `hasFormerRecords`: those from before a refresh are saved, and so are the grids of that time.
    ErrorNumber store(TslvStream& stream, bool hasFormerRecords);
    // After an error there are no grids.
    ErrorNumber load(TslvStream& stream);
    // The grids of the oldest files aren't shown any more.
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    struct Entry {
        CountedPtr<DSOLAPGrid> grid;
        // Where the loaded stream has the grid, until `grid` holds it.
        DWORD offset = 0;
    };
    // By the texts of their keys.
    using Entries = std::map<CString, Entry>;
    struct Grids {
        Entries present;
        // From before a refresh.
        Entries former;

        const Entries& toStore(bool hasFormerRecords) const {
            return hasFormerRecords && !former.empty() ? former : present;
        }
    };

    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    Entries& entriesOf(RDOlapGridObject& object);
    void removeGrids(RDOlapGridObject& object);
    // By other ones, the slices that keys choose go.
    void followKeyRules();
    // None for a record that can't be read.
    CountedPtr<DSOLAPGrid> gridOf(RDOlapGridObject& object, const Entry& entry) const;
    ErrorNumber writeGrids(const GridStream::AddGrid& add, bool hasFormerRecords) const;

    RDReportDocument& document_;
    // The manager is a dependant of each.
    std::map<RDOlapGridObject*, Grids> grids_;
    // By which the slices were found.
    std::optional<OlapKeyRules> keyRules_;
    GridStream stream_;
};

}  // namespace varnock
