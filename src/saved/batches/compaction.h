// The compaction of records in batches, which leaves out the unused ends of text slots.
#pragma once

#include <optional>

#include "rows/layout/record_image.h"
#include "saved/batches/batch_basics.h"

namespace varnock {

// The parts of each record that a batch stores. Text slots are stored up to the length that the batch's
// longest text needs.
class CompactionPlan {
public:
    // Creates a plan that stores only a short part of each text. The slots must be in a record, in ascending
    // order and without overlap. Without slots, records are stored whole.
    explicit CompactionPlan(DWORD fullSize = 0, std::span<const ValueSlot> textSlots = {});
    // Returns a plan that also stores the texts of `record` completely, or none if this plan already does.
    std::optional<CompactionPlan> planCompaction(const BYTE* record) const;

    // Loads the plan from a file. To leave out a part of a record, the rest of the record is moved over it:
    // `moves` has the old offset, the length and the new offset for each move. Returns false if the plan
    // isn't valid.
    bool assignMoves(std::span<const DWORD> moves);
    std::vector<DWORD> moves() const;

    DWORD fullSize() const noexcept { return fullSize_; }
    DWORD storedSize() const noexcept { return storedSize_; }
    // Returns the offset in the stored record of a slot that begins at `offset` in the full record.
    DWORD storedOffset(DWORD offset) const noexcept;

    void compactRecord(const BYTE* full, BYTE* stored) const noexcept;
    // Restores the full record, with zeros in place of the parts left out.
    void expandRecord(const BYTE* stored, BYTE* full) const noexcept;
    // Restores the full record faster than `expandRecord`, because it doesn't write the zeros: `full` must
    // already have them, for instance from another record of this plan.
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
