/*
 * Hands out runs of sectors from gaps or from the file's end, and takes them back. Gaps lie below
 * `end_` and never touch each other or the end, which `give` ensures by joining them.
 */
#include "platform/storage/sector_allocator.h"

#include <algorithm>

#include "platform/storage/compound_format.h"

namespace varnock {

// Takes the start of the gap and keeps the rest: 3 sectors from {10, 8} give {10, 3} and leave
// {13, 5}. A smaller gap is used up and gives fewer than wanted.
SectorAllocator::Run SectorAllocator::takeFromGap(std::map<DWORD, DWORD>::iterator gap, DWORD wanted) {
    const auto [first, count] = *gap;
    gaps_.erase(gap);
    if (count <= wanted) return {first, count};
    gaps_.emplace(first + wanted, count - wanted);
    return {first, wanted};
}

SectorAllocator::Run SectorAllocator::take(DWORD wanted, DWORD after) {
    if (const auto next = gaps_.find(after); next != gaps_.end()) return takeFromGap(next, wanted);
    if (after != end_) {
        // Limits the search, because a longer one costs more than the space is worth.
        constexpr int gapsLookedAt = 32;
        int looked = 0;
        for (auto gap = gaps_.begin(); gap != gaps_.end() && looked < gapsLookedAt; ++gap, ++looked) {
            if (gap->second >= wanted) return takeFromGap(gap, wanted);
        }
    }
    // Steps over the reserved sector, and a run stops before it. With the end at 95 and sector 100
    // reserved, a request for 10 gives {95, 5}, and the next run at the end starts at 101.
    if (end_ == reserved_) ++end_;
    const DWORD limit =
        end_ < reserved_ ? std::min(reserved_, compound::lastRegularSector) : compound::lastRegularSector;
    const Run run{end_, std::min(wanted, limit - end_)};
    end_ += run.count;
    return run;
}

void SectorAllocator::give(Run run) {
    if (run.count == 0) return;
    auto next = gaps_.lower_bound(run.first);
    if (next != gaps_.begin()) {
        const auto previous = std::prev(next);
        if (previous->first + previous->second == run.first) {
            run = {previous->first, previous->second + run.count};
            gaps_.erase(previous);
        }
    }
    if (next != gaps_.end() && run.first + run.count == next->first) {
        run.count += next->second;
        next = gaps_.erase(next);
    }
    // Free space at the end becomes no gap but moves the end back.
    if (run.first + run.count == end_) {
        end_ = run.first;
    } else {
        gaps_.emplace_hint(next, run.first, run.count);
    }
}

}  // namespace varnock
