#include "totals/spill/spilled_level.h"

#include <cassert>

#include "totals/spill/totaller_errors.h"
#include "totals/tree/totaller_info.h"

namespace varnock {

SpilledLevel::SpilledLevel(const DSSubtotalInfo& info, const DWORD& recordCount, RDReportDocument* document)
    : info_(info), recordCount_(recordCount), values_(document) {}

// --- Writing

void SpilledLevel::addBlock(DWORD key, DWORD position, bool isOthersGroup, std::span<const Range> ranges) {
    assert(blocks_.empty() ? position == 0 : position >= blocks_.back().position);
    Block& block = blocks_.emplace_back(Block{key, position});
    byNumber_.clear();
    if (!isOthersGroup && ranges.empty()) return;
    block.merged = static_cast<DWORD>(merged_.size());
    merged_.push_back(
        {static_cast<DWORD>(subBlocks_.size()), static_cast<DWORD>(ranges.size()), isOthersGroup});
    for (const Range& range : ranges) {
        subBlocks_.push_back({range.firstNumber, position, range.count});
        position += range.count;
    }
}

ErrorNumber SpilledLevel::addValues(const DSSummaryValues& values) {
    assert(completeCount_ < blockCount());
    if (!info_.summaries->empty()) {
        blocks_[completeCount_].valueOffset = values_.size();
        writer_.clear();
        writeValueRecord(values, writer_);
        if (ErrorNumber error = values_.append(writer_.written())) {
            return setError(totallerErrors::groupNotWritten, error);
        }
    }
    ++completeCount_;
    return errors::none;
}

// --- Blocks

std::span<const SpilledLevel::SubBlock> SpilledLevel::subBlocksOf(DWORD block) const noexcept {
    if (blocks_[block].merged == none) return {};
    const Merged& merged = merged_[blocks_[block].merged];
    return std::span(subBlocks_).subspan(merged.firstSubBlock, merged.subBlockCount);
}

bool SpilledLevel::isOthersGroup(DWORD block) const noexcept {
    return blocks_[block].merged != none && merged_[blocks_[block].merged].isOthersGroup;
}

DWORD SpilledLevel::rangeCount(DWORD block) const noexcept {
    return std::max<DWORD>(static_cast<DWORD>(subBlocksOf(block).size()), 1);
}

SpilledLevel::Range SpilledLevel::getRange(DWORD block, DWORD index) const noexcept {
    const std::span<const SubBlock> ranges = subBlocksOf(block);
    if (ranges.empty()) return {key(block), end(block) - position(block)};
    return {ranges[index].key, ranges[index].count};
}

SpilledLevel::HierarchyPlace SpilledLevel::getHierarchyPlace(DWORD block) const noexcept {
    return block < hierarchy_.size() ? hierarchy_[block] : HierarchyPlace{};
}

DWORD SpilledLevel::findBlock(DWORD recordIndex) const noexcept {
    assert(recordIndex < recordCount_);
    if (recordIndex >= position(lastFound_)) {
        const DWORD next = end(lastFound_);
        if (recordIndex < next) return lastFound_;
        if (recordIndex == next && lastFound_ + 1 < blockCount()) return ++lastFound_;
    }
    const auto after = std::ranges::upper_bound(blocks_, recordIndex, {}, &Block::position);
    return lastFound_ = static_cast<DWORD>(after - blocks_.begin() - 1);
}

DWORD SpilledLevel::numberOf(DWORD block, DWORD recordIndex) const noexcept {
    const std::span<const SubBlock> ranges = subBlocksOf(block);
    if (ranges.empty()) return key(block) + (recordIndex - position(block));
    const SubBlock& range = *(std::ranges::upper_bound(ranges, recordIndex, {}, &SubBlock::position) - 1);
    return range.key + (recordIndex - range.position);
}

std::optional<DWORD> SpilledLevel::indexOf(DWORD recordNumber) const {
    if (byNumber_.empty()) {
        // Stores the list only when it is complete, because memory may run out while it is made.
        std::vector<SubBlock> all;
        for (DWORD block = 0; block < blockCount(); ++block) {
            const std::span<const SubBlock> ranges = subBlocksOf(block);
            all.insert(all.end(), ranges.begin(), ranges.end());
            if (ranges.empty()) all.push_back({key(block), position(block), end(block) - position(block)});
        }
        std::ranges::sort(all, {}, &SubBlock::key);
        byNumber_ = std::move(all);
    }
    const auto after = std::ranges::upper_bound(byNumber_, recordNumber, {}, &SubBlock::key);
    if (after == byNumber_.begin()) return std::nullopt;
    const SubBlock& range = *(after - 1);
    if (recordNumber - range.key >= range.count) return std::nullopt;
    return range.position + (recordNumber - range.key);
}

// --- Totals and names

ErrorNumber SpilledLevel::readValues(DWORD block, const DSSummaryValues*& values) {
    values = &lastValues_;
    if (block == lastValuesBlock_) return errors::none;
    lastValuesBlock_ = none;
    lastValues_.bind(info_.summaries.get());
    if (blocks_[block].valueOffset == none) return errors::none;
    SpillReader reader(values_, blocks_[block].valueOffset);
    if (ErrorNumber error = readValueRecord(reader, {}, lastValues_)) {
        return setError(totallerErrors::valuesNotLoaded, error);
    }
    lastValuesBlock_ = block;
    return errors::none;
}

const CString* SpilledLevel::findStoredName(DWORD block) const noexcept {
    return block < names_.size() && names_[block] ? &*names_[block] : nullptr;
}

void SpilledLevel::releaseBuffers() noexcept {
    values_.releaseBuffers();
    writer_ = {};
    byNumber_ = {};
}

}  // namespace varnock
