#include "saved/batches/compaction.h"

#include <algorithm>
#include <cassert>
#include <cstring>

#include "platform/base/byte_order.h"

namespace varnock {

namespace {

constexpr DWORD wordsPerMove = 3;
// The minimum number of bytes to store of each slot, which is enough for the marker of a long text.
constexpr DWORD minStoredBytes = 16;
// The number of bytes by which the stored part of a text slot grows, so that it rarely has to grow again.
constexpr DWORD storedBytesStep = 8;

}  // namespace

bool isPermutation(std::span<const WORD> order) {
    std::vector<bool> seen(order.size());
    for (const WORD index : order) {
        if (index >= order.size() || seen[index]) return false;
        seen[index] = true;
    }
    return true;
}

CompactionPlan::CompactionPlan(DWORD fullSize, std::span<const ValueSlot> textSlots)
    : fullSize_(fullSize), storedSize_(fullSize) {
    for (const ValueSlot& slot : textSlots) {
        assert(gaps_.empty() || slot.offset >= gaps_.back().start + gaps_.back().size);
        assert(slot.offset + slot.length <= fullSize);
        if (slot.length <= minStoredBytes) continue;
        gaps_.push_back({slot.offset + minStoredBytes, slot.length - minStoredBytes});
        storedSize_ -= gaps_.back().size;
    }
}

std::optional<CompactionPlan> CompactionPlan::planCompaction(const BYTE* record) const {
    // Whether the text continues in the gap, the part of its slot that isn't stored. It doesn't if the last
    // character before the gap is the zero that ends the text.
    const auto reaches = [record](const Gap& gap) {
        return gap.size > 0 && loadLittle<WORD>(record + gap.start - sizeof(WORD)) != 0;
    };
    if (std::ranges::none_of(gaps_, reaches)) return {};
    CompactionPlan wider = *this;
    for (Gap& gap : wider.gaps_) {
        while (reaches(gap)) {
            const DWORD more = std::min(gap.size, storedBytesStep);
            gap = {gap.start + more, gap.size - more};
            wider.storedSize_ += more;
        }
    }
    std::erase_if(wider.gaps_, [](const Gap& gap) { return gap.size == 0; });
    return wider;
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

DWORD CompactionPlan::storedOffset(DWORD offset) const noexcept {
    DWORD stored = offset;
    for (const Gap& gap : gaps_) {
        if (gap.start < offset) stored -= gap.size;
    }
    return stored;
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
    for (const Gap& gap : gaps_) std::memset(full + gap.start, 0, gap.size);
    refillRecord(stored, full);
}

void CompactionPlan::refillRecord(const BYTE* stored, BYTE* full) const noexcept {
    DWORD at = 0;
    for (const Gap& gap : gaps_) {
        std::memcpy(full + at, stored, gap.start - at);
        stored += gap.start - at;
        at = gap.start + gap.size;
    }
    std::memcpy(full + at, stored, fullSize_ - at);
}

}  // namespace varnock
