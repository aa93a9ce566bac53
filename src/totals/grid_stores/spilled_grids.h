// The computed cross-tabs of all groups of one totaller.
#pragma once

#include <map>

#include "totals/grid_stores/grid_record.h"

namespace varnock {

class DSTotallerInfo;

// Stores the grids of cross-tabs. Each grid is written to a spill file as soon as it is added. Only the last
// few that were added or read stay in memory.
class DSSpilledCrossTabGrids {
public:
    static constexpr WORD keyRecordSize = 16;
    // The place of the grids in the data of a stored totaller.
    struct StoredPlace {
        WORD version = GridRecordForm::currentVersion;
        WORD keySize = keyRecordSize;
        DWORD keyCount = 0;
        DWORD keyPosition = 0xFFFFFFFF;
        DWORD dataPosition = 0xFFFFFFFF;
        DWORD dataLength = 0;
    };

    DSSpilledCrossTabGrids(const DSTotallerInfo& info, RDReportDocument* document)
        : info_(info), records_(document) {}

    // A group is identified by its level and the index of its first record.
    ErrorNumber addGrid(WORD level, DWORD firstRecord, DWORD recordCount,
                        const CountedPtr<DSCrossTabGrid>& grid);
    // Returns null if there is no such grid.
    ErrorNumber findGrid(WORD level, DWORD firstRecord, const DSCrossTabTotallerInfo& crossTab,
                         CountedPtr<DSCrossTabGrid>& grid);
    void releaseBuffers() noexcept;

    // --- Saving and loading with the totaller.
    DWORD count() const noexcept { return static_cast<DWORD>(places_.size()); }
    SpillFile& records() noexcept { return records_; }
    void writeKeys(SpillWriter& writer) const;
    // Loads the grids of a stored totaller. There must be no grids yet.
    ErrorNumber load(SpillFile& region, const StoredPlace& place, const ValueRecordForm& values);

private:
    struct Key {
        WORD level;
        DWORD firstRecord;
        BYTE gridId;

        friend auto operator<=>(const Key&, const Key&) = default;
    };
    struct Place {
        DWORD offset;
        DWORD recordCount;
    };

    void keepAtHand(const Key& key, const CountedPtr<DSCrossTabGrid>& grid);
    const DSCrossTabTotallerInfo* findStoredCrossTab(WORD level, WORD gridKey, WORD version) const;

    const DSTotallerInfo& info_;
    SpillFile records_;
    std::map<Key, Place> places_;
    std::vector<std::pair<Key, CountedPtr<DSCrossTabGrid>>> atHand_;
};

}  // namespace varnock
