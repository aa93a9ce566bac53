#include "saved/batches/batch_store.h"

#include <algorithm>
#include <cassert>

#include "foundation/errors/error_chain.h"
#include "platform/base/byte_order.h"
#include "saved/batches/stored_stream.h"

namespace varnock {

RecordBatchStore::RecordBatchStore(KindEntryTable& streams, BatchShape shape, Sources sources)
    : streams_(streams),
      shape_(shape),
      sources_(sources),
      recordsPerBatch_(shape.capacity),
      bytesPerBatch_(shape.memoryBudget),
      windows_(streams.batchCache(), recordsPerBatch_) {}

RecordBatchStore::~RecordBatchStore() = default;

RecordBatch* RecordBatchStore::findBatch(WORD batch) const noexcept {
    if (batch < batches_.size()) return batches_[batch].get();
    return batch == batches_.size() ? filling_.get() : nullptr;
}

DWORD RecordBatchStore::batchRecordCount(WORD batch) const noexcept {
    const RecordBatch* found = findBatch(batch);
    return found ? found->count() : 0;
}

bool RecordBatchStore::hasPartialBatches() const noexcept {
    return batches_.size() > 1 && starts_[batches_.size() - 1] != (batches_.size() - 1) * shape_.capacity;
}

std::size_t RecordBatchStore::memoryInUse() const noexcept {
    std::size_t bytes = filling_ ? filling_->memoryInUse() : 0;
    for (const auto& batch : batches_) bytes += batch->memoryInUse();
    return bytes;
}

// --- Writing

RecordBatch& RecordBatchStore::fillBuffer() {
    if (filling_) return *filling_;
    filling_ = std::make_unique<RecordBatch>(shape_, streams_, batchCount());
    if (!spareBuffers_.empty()) {
        filling_->reuseBuffer(std::move(spareBuffers_.back()));
        spareBuffers_.pop_back();
    }
    return *filling_;
}

void RecordBatchStore::appendBatch(std::unique_ptr<RecordBatch> batch) {
    starts_.push_back(closedCount() + batch->count());
    batches_.push_back(std::move(batch));
    windows_.setBatchCount(batches_.size());
    // Once half of `maxBatches` are in use, doubles the size of new batches after every `growthStep`
    // batches. Otherwise, a store with only a few long records in each batch would be full after some hundred
    // thousand records. Earlier batches keep the size that other programs expect.
    constexpr std::size_t growthStep = 4096;
    if (batches_.size() > maxBatches / 2 && batches_.size() % growthStep == 0) {
        recordsPerBatch_ = std::min(recordsPerBatch_ * 2, shape_.maxRecords());
        bytesPerBatch_ *= 2;
    }
}

bool RecordBatchStore::isFillBufferFull() const noexcept {
    if (fillCount() == 0) return false;
    const std::size_t bytes = filling_->filledRecords().size();
    return fillCount() >= recordsPerBatch_ ||
           (bytesPerBatch_ > 0 && bytes + filling_->plan().storedSize() > bytesPerBatch_);
}

ErrorNumber RecordBatchStore::closeFillBuffer(RecordBatch*& closed) {
    closed = nullptr;
    if (fillCount() == 0) return errors::none;
    if (batches_.size() == maxBatches) return setError(batchErrors::makingBatch, errors::resourcesExhausted);
    closed = filling_.get();
    appendBatch(std::move(filling_));
    return errors::none;
}

void RecordBatchStore::markBatchWritten(RecordBatch& batch, PackedRecords packed) {
    spareBuffers_.push_back(batch.replaceRecords(std::move(packed)));
}

ErrorNumber RecordBatchStore::closeAndPack(RecordBatch*& closed) {
    if (ErrorNumber error = closeFillBuffer(closed)) return error;
    if (closed) markBatchWritten(*closed, closed->pack({}));
    return errors::none;
}

ErrorNumber RecordBatchStore::closeFullBatch() {
    if (!isFillBufferFull()) return errors::none;
    RecordBatch* closed = nullptr;
    if (ErrorNumber error = closeAndPack(closed)) return error;
    return closed->putAway(false);
}

ErrorNumber RecordBatchStore::addRecord(std::span<const BYTE> record) {
    if (ErrorNumber error = closeFullBatch()) return setError(batchErrors::addingRecord, error);
    fillBuffer().append(record);
    return errors::none;
}

ErrorNumber RecordBatchStore::finish() {
    RecordBatch* closed = nullptr;
    if (ErrorNumber error = closeAndPack(closed)) return setError(batchErrors::finishing, error);
    filling_.reset();
    spareBuffers_.clear();
    for (const auto& batch : batches_) {
        if (ErrorNumber error = batch->putAway(isSmall())) return setError(batchErrors::spilling, error);
    }
    return errors::none;
}

// --- Reading

RecordAddress RecordBatchStore::locate(DWORD record) const noexcept {
    // Guesses the batch first, which is right if all batches are full.
    std::size_t batch = std::min<std::size_t>(record / recordsPerBatch_, batches_.size());
    if (record < starts_[batch] || (batch < batches_.size() && record >= starts_[batch + 1]))
        batch = static_cast<std::size_t>(std::ranges::upper_bound(starts_, record) - starts_.begin()) - 1;
    return {static_cast<WORD>(batch), static_cast<WORD>(std::min<DWORD>(record - starts_[batch], 0xFFFF))};
}

ErrorNumber RecordBatchStore::getRecordAt(RecordAddress address, std::span<BYTE> buffer) {
    RecordBatch* batch = findBatch(address.batch);
    if (!batch || address.index >= batch->count() || buffer.size() != shape_.recordSize)
        return setError(batchErrors::readingRecord, batchErrors::outOfRange);
    ErrorNumber error = batch->isLoaded() ? errors::none : batch->ensureLoaded(*sources_.images, isSmall());
    const BYTE* stored = nullptr;
    if (!error) error = batch->readRecord(address.index, windows_, stored);
    if (error) return setError(batchErrors::readingRecord, error);
    batch->plan().expandRecord(stored, buffer.data());
    return errors::none;
}

ErrorNumber RecordBatchStore::getLongValues(WORD number, const LongValuePart*& part) {
    RecordBatch* batch = findBatch(number);
    if (!batch) return setError(batchErrors::outOfRange);
    part = &batch->longValues();
    return sources_.longValues ? batch->loadLongValues(*sources_.longValues) : errors::none;
}

// --- In files

ErrorNumber RecordBatchStore::loadBatchesFromStates(std::span<const RecordIndexState> states) {
    assert(recordCount() == 0);
    for (const RecordIndexState& state : states) {
        auto batch = std::make_unique<RecordBatch>(shape_, streams_, batchCount());
        if (batches_.size() == maxBatches || !batch->bindToState(state) ||
            (state.hasLongValues && !sources_.longValues))
            return setError(batchErrors::makingBatch, errors::invalidRecord);
        appendBatch(std::move(batch));
    }
    return errors::none;
}

ErrorNumber RecordBatchStore::reloadFromSpillStream(SpillStream stream, DWORD start, DWORD size) {
    assert(recordCount() == 0);
    const auto damaged = [] { return setError(batchErrors::reloading, errors::invalidRecord); };
    for (std::uint64_t at = start, end = at + size; at < end;) {
        BYTE headerBytes[BatchImageHeader::size];
        if (end - at < sizeof headerBytes) return damaged();
        if (ErrorNumber error = stream.read(static_cast<DWORD>(at), headerBytes))
            return setError(batchErrors::reloading, error);
        const BatchImageHeader header = BatchImageHeader::read(headerBytes);
        const std::uint64_t records = at + header.recordsOffset();
        const std::uint64_t recordBytes = std::uint64_t{header.count} * header.recordSize;
        if (records > end || recordBytes > end - records) return damaged();
        if (header.kind == shape_.kind) {
            if (header.recordSize != shape_.recordSize || header.count > shape_.maxRecords())
                return damaged();
            std::vector<WORD> sortIndex(header.hasSortIndex ? header.count : 0);
            const std::span indexBytes(reinterpret_cast<BYTE*>(sortIndex.data()),
                                       sortIndex.size() * sizeof(WORD));
            if (ErrorNumber error = stream.read(static_cast<DWORD>(at + sizeof headerBytes), indexBytes))
                return setError(batchErrors::reloading, error);
            for (WORD& index : sortIndex) index = littleEndian(index);
            auto batch = std::make_unique<RecordBatch>(shape_, streams_, batchCount());
            const SpilledRecords spilled{stream, static_cast<DWORD>(records), header.recordSize,
                                         header.count};
            if (batches_.size() == maxBatches || !batch->bindToSpilled(spilled, std::move(sortIndex)))
                return damaged();
            appendBatch(std::move(batch));
        }
        at = records + recordBytes;
    }
    return errors::none;
}

ErrorNumber RecordBatchStore::bringAllBatchesIn() {
    for (const auto& batch : batches_) {
        if (!batch->storedState()) continue;
        const LongValuePart* longValues = nullptr;
        if (ErrorNumber error = batch->ensureLoaded(*sources_.images, isSmall())) return error;
        if (ErrorNumber error = getLongValues(batch->number(), longValues)) return error;
        batch->forgetCompressedSource();
    }
    return errors::none;
}

std::uint64_t RecordBatchStore::imageSize() const noexcept {
    std::uint64_t size = 0;
    for (const auto& batch : batches_) size += batch->imageSize() + batch->longValues().size();
    return size;
}

std::optional<BatchStates> RecordBatchStore::statesThatStay() const {
    BatchStates states;
    for (const auto& batch : batches_) {
        const std::optional<RecordIndexState>& state = batch->storedState();
        if (!state || !sources_.images->canStay() ||
            (state->hasLongValues && !sources_.longValues->canStay()))
            return std::nullopt;
        states.push_back(*state);
    }
    return states;
}

ErrorNumber RecordBatchStore::storeBatches(StoredStreamWriter& images, StoredStreamWriter* longValues,
                                           BatchStates& states) {
    for (const auto& batch : batches_) {
        if (ErrorNumber error = storeBatch(*batch, images, longValues, states.emplace_back())) return error;
    }
    return errors::none;
}

ErrorNumber RecordBatchStore::storeBatch(RecordBatch& batch, StoredStreamWriter& images,
                                         StoredStreamWriter* longValues, RecordIndexState& state) {
    const std::optional<RecordIndexState>& old = batch.storedState();
    if (old && sources_.images->canBeCopied()) {
        state = *old;
        if (ErrorNumber error = images.copy(old->image, state.image)) return error;
    } else {
        if (ErrorNumber error = batch.ensureLoaded(*sources_.images, isSmall())) return error;
        if (ErrorNumber error = batch.writeImage(images, state)) return error;
    }

    state.longValues = {};
    state.hasLongValues = longValues && batch.hasLongValues();
    if (!state.hasLongValues) return errors::none;
    if (old && old->hasLongValues && sources_.longValues->canBeCopied())
        return longValues->copy(old->longValues, state.longValues);
    if (ErrorNumber error = batch.loadLongValues(*sources_.longValues)) return error;
    return batch.writeLongValues(*longValues, state);
}

void RecordBatchStore::bindCompressedSources(std::span<const RecordIndexState> states) {
    for (std::size_t batch = 0; batch < states.size(); ++batch)
        batches_[batch]->bindCompressedSource(states[batch]);
}

}  // namespace varnock
