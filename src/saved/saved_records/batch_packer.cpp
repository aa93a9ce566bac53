#include "saved/saved_records/batch_packer.h"

#include "foundation/errors/error_chain.h"
#include "saved/bursting/index_set.h"

namespace varnock {

class BatchPacker::Job final : public BatchThread::Job {
public:
    // One store's batch and what packing makes of it.
    struct Part {
        RecordBatchStore* store = nullptr;
        RecordBatch* batch = nullptr;
        SpillStream stream;
        PackedRecords packed;
    };

    Job(BatchPacker& packer, bool sorts, bool isLast) : packer_(packer), sorts_(sorts), isLast_(isLast) {}

    std::size_t size() const noexcept override {
        std::size_t bytes = 0;
        for (const Part& part : parts) bytes += part.batch ? part.batch->filledRecords().size() : 0;
        return bytes;
    }
    void run() noexcept override {
        error_ = packer_.packUnlessFailed([this] { return pack(); });
    }
    void complete() override {
        if (error_) {
            if (!packer_.owner_.failure) packer_.owner_.failure = error_;
            return;
        }
        packer_.completedEnd_ = number_ + 1;
        for (Part& part : parts) {
            if (part.batch) part.store->markBatchWritten(*part.batch, std::move(part.packed));
        }
        if (!sorts_) return;
        packer_.owner_.duplicateFlags.resize(number_);
        packer_.owner_.duplicateFlags.push_back(std::move(duplicates_));
        if (run_) packer_.owner_.sortedRuns.push_back(std::move(*run_));
    }

    Part parts[2];

private:
    ErrorNumber pack() {
        FilledBatches batches(parts[0].batch, parts[1].batch);
        number_ = batches.number();
        BatchOrder sorted;
        if (sorts_) {
            KeptVector<BYTE> keys;
            if (ErrorNumber error = packer_.sorter_.sort(batches, packer_.keyMaker_, sorted, &keys))
                return error;
            duplicates_.resize(sorted.duplicates.size());
            for (std::size_t at = 0; at < sorted.order.size(); ++at) {
                if (testBatchBit(sorted.duplicates, sorted.order[at])) setBatchBit(duplicates_, at);
            }
            packer_.run_.add(static_cast<WORD>(sorted.order.size()), duplicates_, std::move(keys));
            if (isLast_ || packer_.run_.isFull()) run_ = packer_.run_.end();
        }
        for (std::size_t area = 0; area < std::size(parts); ++area) {
            Part& part = parts[area];
            if (!part.batch) continue;
            packer_.owner_.bursting.addBatch(static_cast<RecordArea>(area), batches, sorted.order);
            part.packed = part.batch->pack(sorted.order);
            // Ignores a failed write, because the store's `finish` tries again and returns the error.
            if (part.stream) part.packed.spillTo(part.stream).ignore();
        }
        return errors::none;
    }

    BatchPacker& packer_;
    bool sorts_;
    bool isLast_;
    WORD number_ = 0;
    BatchBits duplicates_;
    std::optional<DSDataViewBlock> run_;
    ErrorNumber error_;
};

template <class Step>
ErrorNumber BatchPacker::packUnlessFailed(Step&& step) noexcept {
    if (!packingError_) packingError_ = guarded(step);
    return packingError_;
}

ErrorNumber BatchPacker::closeBatches(const Stores& stores, bool sort, bool isLast) {
    if (isLast) waitForBatches();
    auto job = std::make_unique<Job>(*this, sort, isLast);
    for (std::size_t area = 0; area < stores.size(); ++area) {
        Job::Part& part = job->parts[area];
        part.store = stores[area];
        if (!part.store) continue;
        if (!isLast) {
            if (ErrorNumber error = part.store->fillBuffer().longValues().spill()) return error;
            if (ErrorNumber error = owner_.streams.getEntryStream(part.store->shape().kind, part.stream))
                return error;
        }
        if (ErrorNumber error = part.store->closeFillBuffer(part.batch)) return error;
        if (sort) sortedEnd_ = part.store->batchCount();
    }
    if (isLast) {
        job->run();
        job->complete();
    } else {
        if (ErrorNumber error = owner_.bursting.openWorkStreams()) return error;
        thread_.queueBatch(std::move(job));
    }
    return owner_.failure;
}

ErrorNumber BatchPacker::sortFillBuffers(const Stores& stores) {
    waitForBatches();
    const auto filling = [&](std::size_t area) {
        return stores[area] ? &stores[area]->fillBuffer() : nullptr;
    };
    return packUnlessFailed([&] {
        FilledBatches batches(filling(0), filling(1));
        BatchOrder sorted;
        if (ErrorNumber error = sorter_.sort(batches, keyMaker_, sorted)) return error;
        for (RecordBatch* batch : {filling(0), filling(1)}) {
            if (batch) batch->reorder(sorted.order);
        }
        return errors::none;
    });
}

}  // namespace varnock
