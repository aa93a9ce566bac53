// Records are put away without the unused ends of their text slots.
#pragma once

#include "saved/batches/batch_basics.h"

namespace varnock {

// The same for all records of a batch: of each slot as much is kept as the batch's longest text needs.
class CompactionPlan {
public:
    // Keeps everything.
    explicit CompactionPlan(DWORD fullSize = 0) : fullSize_(fullSize), storedSize_(fullSize) {}
    // For whole records that stand in a row. The slots lie inside a record, in rising order, apart.
    static CompactionPlan planCompaction(std::span<const BYTE> records, DWORD fullSize,
                                         std::span<const TextSlot> slots);

    // Files hold a plan as moves of a record's tail: from, length, to. False for words that are no such plan.
    bool assignMoves(std::span<const DWORD> moves);
    std::vector<DWORD> moves() const;

    DWORD fullSize() const noexcept { return fullSize_; }
    DWORD storedSize() const noexcept { return storedSize_; }

    void compactRecord(const BYTE* full, BYTE* stored) const noexcept;
    // What was left out comes back as zeros.
    void expandRecord(const BYTE* stored, BYTE* full) const noexcept;

private:
    // A part of the full record that isn't stored.
    struct Gap {
        DWORD start;
        DWORD size;
    };

    std::vector<Gap> gaps_;
    DWORD fullSize_;
    DWORD storedSize_;
};

}  // namespace varnock
