#include "saved/view/batch_merge.h"

#include <algorithm>

#include "foundation/errors/error_chain.h"
#include "saved/view/record_filter.h"

namespace varnock {

BatchMerge::BatchMerge(SRSavedRecords& records, std::span<const DSDataViewBlock> blocks,
                       const DSDataViewRecordFilter* filter, const DSKeyList& keys)
    : records_(records),
      blocks_(blocks),
      filter_(filter),
      keys_(keys),
      keyMaker_(keys),
      heads_(blocks.size()) {}

ErrorNumber BatchMerge::advance(WORD batch, bool& sameKey) {
    const DSDataViewBlock& block = blocks_[batch];
    Head& head = heads_[batch];
    sameKey = head.position >= 0 && !block.duplicates.empty();
    while (++head.position < block.recordCount) {
        const BatchPlace place{batch, block.recordAt(static_cast<WORD>(head.position))};
        sameKey = sameKey && testBatchBit(block.duplicates, place.index);
        if (filter_ && !filter_->testBit(place)) continue;
        // A batch that is alone is compared with nothing.
        if (sameKey || blocks_.size() == 1) return errors::none;
        head.key.clear();
        return records_.readSortKey(place, keys_, keyMaker_, head.key);
    }
    head.ended = true;
    sameKey = false;
    return errors::none;
}

bool BatchMerge::comesFirst(WORD first, WORD second) const noexcept {
    const Head& one = heads_[first];
    const Head& other = heads_[second];
    if (one.ended || other.ended) return other.ended;
    // No key is the beginning of another.
    const std::size_t common = std::min(one.key.size(), other.key.size());
    const int order = common == 0 ? 0 : std::memcmp(one.key.data(), other.key.data(), common);
    return order != 0 ? order < 0 : first < second;
}

ErrorNumber BatchMerge::start() {
    if (blocks_.empty() || !records_.fitsKeys(keys_))
        return setError(savedErrors::sorting, batchErrors::outOfRange);
    const std::size_t count = blocks_.size();
    std::vector<WORD> winners(2 * count);
    for (WORD batch = 0; batch < count; ++batch) {
        bool sameKey = false;
        if (ErrorNumber error = advance(batch, sameKey)) return error;
        winners[count + batch] = batch;
    }
    tree_.resize(count);
    for (std::size_t node = count - 1; node > 0; --node) {
        winners[node] = winners[2 * node];
        tree_[node] = winners[2 * node + 1];
        if (comesFirst(tree_[node], winners[node])) std::swap(tree_[node], winners[node]);
    }
    tree_[0] = winners[1];
    return errors::none;
}

void BatchMerge::replay(WORD batch) noexcept {
    for (std::size_t node = (tree_.size() + batch) / 2; node > 0; node /= 2) {
        if (comesFirst(tree_[node], batch)) std::swap(tree_[node], batch);
    }
    tree_[0] = batch;
}

ErrorNumber BatchMerge::next(BatchPlace& place) {
    // The last winner moves on only now, so that its record was still in the batch's window for its reader.
    if (tree_.empty()) {
        if (ErrorNumber error = start()) return error;
    } else {
        bool sameKey = false;
        if (ErrorNumber error = advance(tree_[0], sameKey)) return error;
        if (!sameKey) replay(tree_[0]);
    }
    const WORD batch = tree_[0];
    if (heads_[batch].ended) return setError(savedErrors::locating, batchErrors::outOfRange);
    place = {batch, blocks_[batch].recordAt(static_cast<WORD>(heads_[batch].position))};
    return errors::none;
}

}  // namespace varnock
