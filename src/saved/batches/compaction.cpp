#include "saved/batches/compaction.h"

#include <algorithm>
#include <cstring>

#include "platform/base/byte_order.h"
#include "saved/batches/long_values.h"

namespace varnock {

namespace {

constexpr DWORD wordsPerMove = 3;
// A marker, and a zero behind it.
constexpr DWORD keptOfMarkedSlot = 16;

DWORD usedBytesOfSlot(const BYTE* slot, DWORD length) {
    for (DWORD used = 0; used + sizeof(WORD) <= length; used += sizeof(WORD)) {
        if (loadLittle<WORD>(slot + used) != 0) continue;
        return used == 0 && isMarkedBatchBuffer({slot, length}) ? keptOfMarkedSlot
                                                                : used + DWORD{sizeof(WORD)};
    }
    return length;
}

}  // namespace

bool isPermutation(std::span<const WORD> order) {
    std::vector<bool> seen(order.size());
    for (const WORD index : order) {
        if (index >= order.size() || seen[index]) return false;
        seen[index] = true;
    }
    return true;
}

CompactionPlan CompactionPlan::planCompaction(std::span<const BYTE> records, DWORD fullSize,
                                              std::span<const TextSlot> slots) {
    CompactionPlan plan(fullSize);
    for (const TextSlot& slot : slots) {
        DWORD used = 0;
        for (std::size_t at = slot.offset; at < records.size() && used < slot.length; at += fullSize)
            used = std::max(used, usedBytesOfSlot(&records[at], slot.length));
        if (used == slot.length) continue;
        plan.gaps_.push_back({slot.offset + used, slot.length - used});
        plan.storedSize_ -= slot.length - used;
    }
    return plan;
}

bool CompactionPlan::assignMoves(std::span<const DWORD> moves) {
    *this = CompactionPlan(fullSize_);
    if (moves.size() % wordsPerMove != 0) return false;
    std::uint64_t lastEnd = 0;
    for (std::size_t i = 0; i < moves.size(); i += wordsPerMove) {
        const std::uint64_t saved = fullSize_ - storedSize_;
        const std::uint64_t end = moves[i] + saved;
        const std::uint64_t start = moves[i + 2] + saved;
        if (start < lastEnd || start >= end || end + moves[i + 1] != fullSize_) return false;
        gaps_.push_back({static_cast<DWORD>(start), static_cast<DWORD>(end - start)});
        storedSize_ -= gaps_.back().size;
        lastEnd = end;
    }
    return storedSize_ > 0;
}

std::vector<DWORD> CompactionPlan::moves() const {
    std::vector<DWORD> words;
    DWORD saved = 0;
    for (const Gap& gap : gaps_) {
        const DWORD end = gap.start + gap.size;
        words.insert(words.end(), {end - saved, fullSize_ - end, gap.start - saved});
        saved += gap.size;
    }
    return words;
}

void CompactionPlan::compactRecord(const BYTE* full, BYTE* stored) const noexcept {
    DWORD at = 0;
    for (const Gap& gap : gaps_) {
        stored = std::copy(full + at, full + gap.start, stored);
        at = gap.start + gap.size;
    }
    std::copy(full + at, full + fullSize_, stored);
}

void CompactionPlan::expandRecord(const BYTE* stored, BYTE* full) const noexcept {
    DWORD at = 0;
    for (const Gap& gap : gaps_) {
        std::memcpy(full + at, stored, gap.start - at);
        std::memset(full + gap.start, 0, gap.size);
        stored += gap.start - at;
        at = gap.start + gap.size;
    }
    std::memcpy(full + at, stored, fullSize_ - at);
}

}  // namespace varnock
