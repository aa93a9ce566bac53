// A totaller as the saved data of a report holds it: a header, a header for each level, the grids of its
// cross-tabs, the totals of all groups, and the lists that lead to them. Positions count from its beginning.
#pragma once

#include "totals/spill/group_index.h"

namespace varnock {

class SpillRegion {
public:
    // `names`: of the groups of level 1.
    static ErrorNumber write(GroupIndex& index, std::span<const CString> names, SpillFile& region);
    // Into an empty index; older forms become the present one. Whatever the region holds, the index is sound
    // afterwards or the answer is an error.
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
