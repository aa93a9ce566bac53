// The store for the computed OLAP grids of a report. They are saved with its data, and can then be shown
// without their cubes.
#pragma once

#include <map>

#include "totals/grid_stores/grid_stream.h"
#include "totals/olap/olap_grid.h"
#include "totals/olap/olap_slices.h"

namespace varnock {

class DSStatusSink;

// Stores the computed OLAP grids of a report. Deletes those of an object when the object is deleted or
// discards them. Grids in a file are read on first use.
class DSOlapGridManager final : public CZObject {
public:
    explicit DSOlapGridManager(RDReportDocument& document);

    // Returns the grid for these members. If there is none yet, computes it and reports the progress to
    // `sink`.
    ErrorNumber getGrid(RDOlapGridObject& object, const OlapSliceMembers& members,
                        CountedPtr<DSValueGrid>& grid, DSStatusSink* sink);
    // Deletes all grids, including those in the report's file, so that the cubes are read again.
    void discardAll();
    // Sets the grids aside for a refresh, which computes new ones. Leaves those in place that can't be
    // computed again. `restoreGrids` undoes this if the refresh fails.
    void setGridsAside();
    bool hasGridsAside(RDOlapGridObject& object) const;
    void restoreGrids();

    // --- Saving and loading.
    // Saves the grids. `hasFormerRecords` means that the file gets the records from before a refresh, and
    // therefore the grids that were set aside.
    ErrorNumber store(TslvStream& stream, bool hasFormerRecords);
    // After an error, there are no grids.
    ErrorNumber load(TslvStream& stream);
    // Deletes the grids of the oldest files, which are no longer shown.
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    struct Entry {
        CountedPtr<DSOLAPGrid> grid;
        // The position of the grid in the loaded stream, until `grid` is set.
        DWORD offset = 0;
    };
    // The keys are texts from `olapKeyText`.
    using Entries = std::map<CString, Entry>;
    struct Grids {
        Entries present;
        // The grids from before a refresh.
        Entries former;

        const Entries& toStore(bool hasFormerRecords) const {
            return hasFormerRecords && !former.empty() ? former : present;
        }
    };

    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    Entries& entriesOf(RDOlapGridObject& object);
    void removeGrids(RDOlapGridObject& object);
    // Deletes the grids that depend on keys if the report's settings for comparing keys have changed, but
    // keeps those that can't be computed again.
    void followKeyRules();
    // Returns null if the grid can't be read.
    CountedPtr<DSOLAPGrid> gridOf(RDOlapGridObject& object, const Entry& entry) const;
    ErrorNumber writeGrids(const GridStream::AddGrid& add, bool hasFormerRecords) const;

    RDReportDocument& document_;
    // The manager is registered as a dependant of each object.
    std::map<RDOlapGridObject*, Grids> grids_;
    // The settings for comparing keys with which the current grids were computed.
    std::optional<OlapKeyRules> keyRules_;
    GridStream stream_;
};

}  // namespace varnock
