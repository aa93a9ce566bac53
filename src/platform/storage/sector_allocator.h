// Which sectors of a compound file in the making are taken.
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

    // The first `firstGap` sectors are left as a gap for short runs; `reserved` is never handed out.
    SectorAllocator(DWORD firstGap, DWORD reserved) : end_(firstGap), reserved_(reserved) {
        if (firstGap > 0) gaps_.emplace(0, firstGap);
    }

    // One run of at most the wanted number, at `after` if possible, else in a gap or at the end. A count of 0
    // says that the numbers are used up.
    Run take(DWORD wanted, DWORD after);
    void give(Run run);

    // All sectors from here on are free.
    DWORD end() const noexcept { return end_; }
    DWORD reserved() const noexcept { return reserved_; }

private:
    Run takeFromGap(std::map<DWORD, DWORD>::iterator gap, DWORD wanted);

    std::map<DWORD, DWORD> gaps_;  // first sector and count, neighbours joined
    DWORD end_;
    DWORD reserved_;
};

}  // namespace varnock
