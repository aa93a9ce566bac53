/*
 * Sorts the values of one field by an external merge sort. `addBatch` gathers distinct values in a
 * map ordered by sort key and writes each batch's entries at once, so only values and entry
 * offsets stay in memory. When these reach the budget, `spill` writes them as a sorted run.
 * `finish` spills the rest and merges all runs into the final order, joining the entry offsets of
 * values that occur in several runs.
 */
#include "saved/bursting/index_builder.h"

#include <algorithm>

#include "model/groups/group_options.h"
#include "saved/saved_records/batch_sorting.h"

namespace varnock {

namespace {

// Estimated memory in bytes that each value needs in addition to its own bytes.
constexpr std::size_t gatheredValueOverhead = 128;
constexpr DWORD runBufferSize = 8192;

// A cursor in one run, with the value last read and its key. `end` is the offset where the run
// ends.
struct SRSpilledBurstingValues {
    IndexReader reader;
    DWORD end;
    std::vector<BYTE> key = {};
    SRDistinctBurstingValue current = {};

    // Must not be called at the end of the run, because it would read on into the next run.
    ErrorNumber moveOn(ValueType type) {
        reader.readCounted(key);
        if (ErrorNumber error = current.readValue(reader, type)) return error;
        return current.readEntryOffsets(reader);
    }
};

}  // namespace

BurstingIndexBuilder::BurstingIndexBuilder(const ValueSlot& slot, TextOrder texts, std::size_t memoryBudget,
                                           LongValuePart& entries, LongValuePart runs)
    : slot_(slot), texts_(texts), memoryBudget_(memoryBudget), entries_(entries), runs_(std::move(runs)) {
    // Indexes nulls as nulls, even if the report converts them to values now, because this setting may
    // change.
    slot_.nullValue = nullptr;
}

BurstingIndexBuilder::Gathered& BurstingIndexBuilder::findValue(const void* value) {
    key_.clear();
    appendSortKey(key_, value, slot_.type, exactCondition(slot_.type), QVSortDirection::ascending, texts_);
    // Values with equal sort keys count as one value, and the bytes of the first one are kept.
    const auto [found, isNew] = gathered_.try_emplace(key_);
    if (!isNew) return found->second;
    std::vector<BYTE>& copy = found->second.distinct.value;
    if (const auto* bytes = static_cast<const BYTE*>(value))
        copy.assign(bytes, bytes + sizeOfValue(slot_.type, value));
    // Set before any spill and never cleared, so it holds for all runs. The copy of a null stays
    // empty, which is how a null is stored.
    hasNull_ = hasNull_ || !value;
    memoryUse_ += gatheredValueOverhead + key_.size() + copy.size();
    return found->second;
}

ErrorNumber BurstingIndexBuilder::addBatch(FilledBatches& batch, std::span<const WORD> order) {
    // Gathered values can be held by pointer, because a map doesn't move its elements. Entries are
    // referred to by index instead, because this vector moves them when it grows.
    std::vector<std::pair<Gathered*, SRBatchBurstingIndex>> entries;
    RecordImages::TextBuffer buffer;
    for (WORD position = 0; position < batch.count(); ++position) {
        Gathered& value =
            findValue(batch.record(order.empty() ? position : order[position]).read(slot_, buffer));
        if (!value.entry) {
            value.entry = entries.size();
            entries.emplace_back(&value, SRBatchBurstingIndex(batch.number()));
        }
        // The bit is the record's new position, not its old index. With the order 2, 0, 1, the
        // value of record 2 gets bit 0. Positions ascend here, as `addRecord` requires.
        entries[*value.entry].second.addRecord(position);
    }
    // Checked before anything is written, so that no entry is made from values that couldn't be
    // read.
    if (ErrorNumber error = batch.takeError()) return error;

    for (const auto& [value, entry] : entries) {
        // The index is valid only for this batch's `entries`, so the next batch must start without
        // one.
        value->entry.reset();
        value->distinct.entryOffsets.push_back(entries_.size());
        if (ErrorNumber error = entry.write(entries_)) return error;
    }
    memoryUse_ += entries.size() * sizeof(DWORD);
    // Spills only between batches, because clearing the map would invalidate the pointers in
    // `entries`. A batch can therefore exceed the budget.
    return memoryUse_ >= memoryBudget_ ? spill() : errors::none;
}

ErrorNumber BurstingIndexBuilder::spill() {
    // Avoids empty runs, since `finish` reads a first value from every run.
    if (gathered_.empty()) return errors::none;
    std::vector<BYTE> bytes;
    for (const auto& [key, value] : gathered_) {
        bytes.clear();
        appendCountedBytes(bytes, key);
        value.distinct.appendTo(bytes);
        if (ErrorNumber error = runs_.append(bytes)) return error;
    }
    runEnds_.push_back(runs_.size());
    gathered_.clear();
    memoryUse_ = 0;
    return errors::none;
}

ErrorNumber BurstingIndexBuilder::finish(LongValuePart& values, std::vector<DWORD>& valueOffsets) {
    if (ErrorNumber error = spill()) return error;
    std::vector<SRSpilledBurstingValues> runs;
    std::vector<std::size_t> heap;
    for (const DWORD end : runEnds_) {
        heap.push_back(runs.size());
        runs.push_back({IndexReader(runs_, runs.empty() ? 0 : runs.back().end, runBufferSize), end});
        if (ErrorNumber error = runs.back().moveOn(slot_.type)) return error;
    }
    // Puts the earlier run first if values are equal, because it has the earlier batches.
    const auto comesLater = [&](std::size_t first, std::size_t second) {
        // The standard heap has its greatest element in front, so the reversed comparison brings
        // the smallest key there.
        return std::tie(runs[first].key, first) > std::tie(runs[second].key, second);
    };
    std::ranges::make_heap(heap, comesLater);

    std::vector<BYTE> bytes;
    while (!heap.empty()) {
        // A copy, because `moveOn` overwrites the run's key. If run 0 has A and C, and run 1 has A
        // and B, this round takes A from both runs, and the next rounds take B and then C.
        const Key key = runs[heap.front()].key;
        SRDistinctBurstingValue merged{runs[heap.front()].current.value, {}};
        while (!heap.empty() && runs[heap.front()].key == key) {
            std::ranges::pop_heap(heap, comesLater);
            SRSpilledBurstingValues& run = runs[heap.back()];
            std::ranges::copy(run.current.entryOffsets, std::back_inserter(merged.entryOffsets));
            // The reader may have buffered bytes of the next run, but its position counts only the
            // bytes consumed.
            if (run.reader.position() == run.end) {
                heap.pop_back();
                continue;
            }
            if (ErrorNumber error = run.moveOn(slot_.type)) return error;
            std::ranges::push_heap(heap, comesLater);
        }
        bytes.clear();
        merged.appendTo(bytes);
        valueOffsets.push_back(values.size());
        if (ErrorNumber error = values.append(bytes)) return error;
    }
    return errors::none;
}

}  // namespace varnock
