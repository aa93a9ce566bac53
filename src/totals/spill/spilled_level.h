// The groups of one level in print order, each with its records and the place of its totals.
#pragma once

#include <optional>

#include "totals/spill/value_record.h"
#include "totals/summaries/summary_values.h"
#include "totals/tree/totaller_group.h"

namespace varnock {

struct DSSubtotalInfo;

// A block stands for one group. The blocks cover the records without gaps, so each ends where the next
// begins.
class SpilledLevel {
public:
    using Range = TotallerGroup::Range;
    struct HierarchyPlace {
        WORD depth = 0;
        DWORD childCount = 0;
    };
    // Stored keys have 30 bits.
    static constexpr DWORD mostRecords = 1u << 30;

    // `recordCount` is that of the totaller, where the last block ends.
    SpilledLevel(const DSSubtotalInfo& info, const DWORD& recordCount, RDReportDocument* document);

    // --- Writing. The totals follow their blocks in the same order, but may lag behind.
    // `ranges`: only for a group that was made of several.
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
    // For an index below the record count. Reading in order needs no search.
    DWORD findBlock(DWORD recordIndex) const noexcept;
    // From a record's index to its number and back, on the innermost level. A discarded record has no index.
    DWORD numberOf(DWORD block, DWORD recordIndex) const noexcept;
    std::optional<DWORD> indexOf(DWORD recordNumber) const;

    // --- Totals and names.
    bool hasValues(DWORD block) const noexcept { return block < completeCount_; }
    // Valid until the next call; without results for a block that has no totals yet.
    ErrorNumber readValues(DWORD block, const DSSummaryValues*& values);
    DWORD valueLength() const noexcept { return values_.size(); }
    // Only a level that was loaded has names here.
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
        DWORD subBlockCount;  // 0 when the group has one range like any other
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
    // All ranges by their keys, once `indexOf` has needed them.
    mutable std::vector<SubBlock> byNumber_;
    DSSummaryValues lastValues_;
    DWORD lastValuesBlock_ = none;
};

}  // namespace varnock
