// The stored form of a totaller in the saved data of a report: a header, a header for each level, the grids
// of its cross-tabs, the totals of all groups, and the lists of their positions. All positions are relative
// to its beginning.
#pragma once

#include "totals/spill/group_index.h"

namespace varnock {

class SpillRegion {
public:
    // Writes a totaller. `names` are those of the groups on level 1.
    static ErrorNumber write(GroupIndex& index, std::span<const CString> names, SpillFile& region);
    // Reads a totaller into an empty index. Converts older forms to the current one, and fails if the region
    // is damaged.
    static ErrorNumber read(SpillFile& region, bool hasUnicodeTexts, GroupIndex& index);

private:
    struct Header;
    struct LevelHeader;

    static void writeLists(const SpilledLevel& level, std::span<const CString> names, DWORD start,
                           LevelHeader& header, SpillWriter& lists);
    static ErrorNumber readBlocks(SpillFile& region, const LevelHeader& header, const ValueRecordForm& form,
                                  SpilledLevel& level, DWORD& recordCount);
    static ErrorNumber readHierarchy(SpillFile& region, const LevelHeader& header, SpilledLevel& level);
    static ErrorNumber readNames(SpillFile& region, const LevelHeader& header, bool isUnicode,
                                 SpilledLevel& level);
};

}  // namespace varnock
