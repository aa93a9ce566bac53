// The allocation of sectors in a compound file that is being written.
#pragma once

#include <map>

#include "platform/base/types.h"

namespace varnock {

class SectorAllocator {
public:
    struct Run {
        DWORD first = 0;
        DWORD count = 0;
    };

    // Leaves the first `firstGap` sectors free for short runs of sectors. The sector `reserved` is never
    // allocated.
    SectorAllocator(DWORD firstGap, DWORD reserved) : end_(firstGap), reserved_(reserved) {
        if (firstGap > 0) gaps_.emplace(0, firstGap);
    }

    // Allocates up to `wanted` sectors in a row: at `after` if possible, else in a gap or at the end. Returns
    // a count of 0 if there are no more sector numbers.
    Run take(DWORD wanted, DWORD after);
    void give(Run run);

    // Returns the start of the free sectors at the file's end.
    DWORD end() const noexcept { return end_; }
    DWORD reserved() const noexcept { return reserved_; }

private:
    Run takeFromGap(std::map<DWORD, DWORD>::iterator gap, DWORD wanted);

    std::map<DWORD, DWORD> gaps_;  // first sector and count; adjacent gaps are joined
    DWORD end_;
    DWORD reserved_;
};

}  // namespace varnock
