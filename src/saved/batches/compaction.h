// Batches keep records without the unused ends of their text slots.
#pragma once

#include <optional>

#include "rows/layout/record_image.h"
#include "saved/batches/batch_basics.h"

namespace varnock {

// The same for all records of a batch: of each slot as much is kept as the batch's longest text needs.
class CompactionPlan {
public:
    // Keeps little of each text. The slots lie inside a record, in rising order, apart; without any,
    // everything is kept.
    explicit CompactionPlan(DWORD fullSize = 0, std::span<const ValuePlace> textSlots = {});
    // The plan that also keeps all texts of that record; none when this one does.
    std::optional<CompactionPlan> planCompaction(const BYTE* record) const;

    // Files hold a plan as moves of a record's tail: from, length, to. False for words that are no such plan.
    bool assignMoves(std::span<const DWORD> moves);
    std::vector<DWORD> moves() const;

    DWORD fullSize() const noexcept { return fullSize_; }
    DWORD storedSize() const noexcept { return storedSize_; }
    // Where a slot of the full record begins in the stored one.
    DWORD storedOffset(DWORD offset) const noexcept;

    void compactRecord(const BYTE* full, BYTE* stored) const noexcept;
    // What was left out comes back as zeros.
    void expandRecord(const BYTE* stored, BYTE* full) const noexcept;
    // For room that has these zeros: new room, or that of another record of the plan.
    void refillRecord(const BYTE* stored, BYTE* full) const noexcept;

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
