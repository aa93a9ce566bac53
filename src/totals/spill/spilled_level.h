// The groups of one level in print order, each with its records and the place of its totals. The comment in
// totals/tree/totaller.h has an example.
#pragma once

#include <optional>

#include "totals/spill/value_record.h"
#include "totals/summaries/summary_values.h"
#include "totals/tree/totaller_group.h"

namespace varnock {

struct DSSubtotalInfo;

// Stores each group of the level as a block of records. There are no gaps between the blocks, so each ends
// where the next begins.
class SpilledLevel {
public:
    using Range = TotallerGroup::Range;
    struct HierarchyPlace {
        WORD depth = 0;
        DWORD childCount = 0;
    };
    // Files store `Block::key`, a record's number, in 30 bits.
    static constexpr DWORD maxRecords = 1u << 30;

    // The last block ends at `recordCount`, the record count of the totaller.
    SpilledLevel(const DSSubtotalInfo& info, const DWORD& recordCount, RDReportDocument* document);

    // --- Writing. Totals are added in the order of their blocks, but may be added later.
    // Adds a group. `ranges` is set only for a group that was merged from several.
    void addBlock(DWORD key, DWORD position, bool isOthersGroup = false, std::span<const Range> ranges = {});
    void addHierarchyPlace(const HierarchyPlace& place) { hierarchy_.push_back(place); }
    ErrorNumber addValues(const DSSummaryValues& values);

    // --- Blocks.
    DWORD blockCount() const noexcept { return static_cast<DWORD>(blocks_.size()); }
    DWORD position(DWORD block) const noexcept { return blocks_[block].position; }
    DWORD end(DWORD block) const noexcept {
        return block + 1 < blocks_.size() ? position(block + 1) : recordCount_;
    }
    DWORD key(DWORD block) const noexcept { return blocks_[block].key; }
    bool hasMergedGroups() const noexcept { return !merged_.empty(); }
    bool isOthersGroup(DWORD block) const noexcept;
    DWORD rangeCount(DWORD block) const noexcept;
    Range getRange(DWORD block, DWORD index) const noexcept;
    HierarchyPlace getHierarchyPlace(DWORD block) const noexcept;
    // Returns the block of a record, whose index must be less than the record count. Needs no search if
    // records are read in order.
    DWORD findBlock(DWORD recordIndex) const noexcept;
    // Convert a record's index to its number and back (see totaller.h), but only on the innermost level. A
    // discarded record has no index.
    DWORD numberOf(DWORD block, DWORD recordIndex) const noexcept;
    std::optional<DWORD> indexOf(DWORD recordNumber) const;

    // --- Totals and names.
    bool hasValues(DWORD block) const noexcept { return block < completeCount_; }
    // Returns totals that are valid until the next call. They are empty if the block doesn't have any yet.
    ErrorNumber readValues(DWORD block, const DSSummaryValues*& values);
    DWORD valueLength() const noexcept { return values_.size(); }
    // Returns null unless the name was loaded from a file.
    const CString* findStoredName(DWORD block) const noexcept;
    void dropNameTable() noexcept { names_ = {}; }
    void releaseBuffers() noexcept;

private:
    friend class SpillRegion;
    static constexpr DWORD none = 0xFFFFFFFF;

    struct Block {
        DWORD key;
        DWORD position;
        DWORD valueOffset = none;
        DWORD merged = none;
    };
    struct SubBlock {
        DWORD key;
        DWORD position;
        DWORD count;
    };
    struct Merged {
        DWORD firstSubBlock;
        DWORD subBlockCount;  // 0 unless the group was merged from several
        bool isOthersGroup;
    };

    std::span<const SubBlock> subBlocksOf(DWORD block) const noexcept;

    const DSSubtotalInfo& info_;
    const DWORD& recordCount_;
    std::vector<Block> blocks_;
    std::vector<Merged> merged_;
    std::vector<SubBlock> subBlocks_;
    std::vector<HierarchyPlace> hierarchy_;
    std::vector<std::optional<CString>> names_;
    DWORD completeCount_ = 0;
    SpillFile values_;
    SpillWriter writer_;

    mutable DWORD lastFound_ = 0;
    // All ranges, sorted by their keys. Filled when `indexOf` is first called.
    mutable std::vector<SubBlock> byNumber_;
    DSSummaryValues lastValues_;
    DWORD lastValuesBlock_ = none;
};

}  // namespace varnock
