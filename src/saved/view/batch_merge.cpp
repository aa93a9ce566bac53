#include "saved/view/batch_merge.h"

#include <algorithm>
#include <functional>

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

ErrorNumber BatchMerge::advance(WORD number, bool& sameKey) {
    const DSDataViewBlock& block = blocks_[number];
    Head& head = heads_[number];
    sameKey = head.position >= 0 && !block.duplicates.empty();
    while (++head.position < block.recordCount) {
        const WORD record = block.recordAt(static_cast<WORD>(head.position));
        const RecordAddress address = records_.locateRecord(block.firstRecord + record);
        sameKey = sameKey && testBatchBit(block.duplicates, record);
        if (filter_ && !filter_->testBit(address)) continue;
        // Doesn't read the key if there is only one block, which isn't compared with others.
        if (sameKey || blocks_.size() == 1) return errors::none;
        head.key.clear();
        return records_.readSortKey(address, keys_, keyMaker_, head.key);
    }
    head.ended = true;
    sameKey = false;
    return errors::none;
}

bool BatchMerge::comesFirst(WORD first, WORD second) const noexcept {
    const Head& one = heads_[first];
    const Head& other = heads_[second];
    if (one.ended || other.ended) return other.ended;
    // Compares only the common length, because no key is the beginning of another.
    const std::size_t common = std::min(one.key.size(), other.key.size());
    const int order = common == 0 ? 0 : std::memcmp(one.key.data(), other.key.data(), common);
    return order != 0 ? order < 0 : first < second;
}

ErrorNumber BatchMerge::start() {
    if (blocks_.empty() || !records_.fitsKeys(keys_))
        return setError(savedErrors::sorting, batchErrors::outOfRange);
    for (WORD block = 0; block < blocks_.size(); ++block) {
        bool sameKey = false;
        if (ErrorNumber error = advance(block, sameKey)) return error;
    }
    order_.start(blocks_.size(), std::bind_front(&BatchMerge::comesFirst, this));
    return errors::none;
}

bool BatchMerge::hasSameKeyNext() const noexcept {
    const DSDataViewBlock& block = blocks_[order_.winner()];
    const LONG next = heads_[order_.winner()].position + 1;
    return !filter_ && next < block.recordCount && !block.duplicates.empty() &&
           testBatchBit(block.duplicates, block.recordAt(static_cast<WORD>(next)));
}

ErrorNumber BatchMerge::next(RecordAddress& address) {
    // Moves on from the previous record only now, because it had to stay in memory until the caller had read
    // it.
    if (!order_.hasStarted()) {
        if (ErrorNumber error = start()) return error;
    } else {
        bool sameKey = false;
        if (ErrorNumber error = advance(order_.winner(), sameKey)) return error;
        if (!sameKey) order_.replay(std::bind_front(&BatchMerge::comesFirst, this));
    }
    const WORD block = order_.winner();
    if (heads_[block].ended) return setError(savedErrors::locating, batchErrors::outOfRange);
    const DSDataViewBlock& winner = blocks_[block];
    address = records_.locateRecord(winner.firstRecord +
                                    winner.recordAt(static_cast<WORD>(heads_[block].position)));
    return errors::none;
}

}  // namespace varnock
