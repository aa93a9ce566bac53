// The memory limits that all batches of a report share, however many data sources it has.
#pragma once

#include <list>

#include "foundation/objects/object_root.h"
#include "platform/memory/kept_blocks.h"
#include "saved/batches/spill_streams.h"

namespace varnock {

class BatchWindowReader;

class BatchCache : public CZObject {
public:
    static BatchCache& of(DSReportContext& context);

    // Reserves memory for a small store that stays in memory. Returns false if there isn't enough left.
    bool reserveResidentBytes(std::size_t bytes) noexcept;
    void releaseResidentBytes(std::size_t bytes) noexcept { residentBytes_ -= bytes; }

private:
    friend class BatchWindowReader;

    // Closes the least recently used readers until there is room.
    void freeWindowBytes(std::size_t bytes) noexcept;

    std::list<BatchWindowReader*> windows_;
    std::size_t windowBytes_ = 0;
    std::size_t residentBytes_ = 0;
};

// Successive records of the same size in a spill stream.
struct SpilledRecords {
    SpillStream stream;
    DWORD offset = 0;
    DWORD recordSize = 0;
    DWORD count = 0;
};

// Reads the spilled batches of a store through windows, which have a few records of each batch. The windows
// are next to each other in memory, because a merge reads from all batches in turn.
class BatchWindowReader {
public:
    BatchWindowReader(BatchCache& cache, DWORD recordsPerBatch) noexcept
        : cache_(cache), recordsPerBatch_(recordsPerBatch) {}
    ~BatchWindowReader() { reset(); }
    BatchWindowReader(const BatchWindowReader&) = delete;
    BatchWindowReader& operator=(const BatchWindowReader&) = delete;

    void setBatchCount(std::size_t count) noexcept { batchCount_ = count; }
    // Returns a record, which is valid until any reader of the report reads the next one.
    ErrorNumber readRecord(const SpilledRecords& records, RecordAddress address, const BYTE*& record) {
        if (!holds(address)) {
            if (ErrorNumber error = fillWindow(records, address)) return error;
        }
        record = recordAt(address);
        return errors::none;
    }
    // Prefetches a record into the processor's cache, if it is in a window. Reads the record's bytes, because
    // the processor ignores prefetch hints for pages whose address it must look up first.
    void touchRecord(RecordAddress address) const noexcept {
        if (!holds(address)) return;
        const volatile BYTE* record = recordAt(address);
        const DWORD size = windows_[numberOf(address.batch)].recordSize;
        for (DWORD at = 0; at < size; at += 64) static_cast<void>(record[at]);
        static_cast<void>(record[size - 1]);
    }
    void reset() noexcept;

private:
    struct Window {
        DWORD batch = 0;
        DWORD first = 0;
        DWORD count = 0;
        DWORD recordSize = 0;
    };

    bool isOpen() const noexcept { return !windows_.empty(); }
    // Returns the number of the batch's window. If there are more batches than windows, some share one.
    std::size_t numberOf(WORD batch) const noexcept { return batch & (windows_.size() - 1); }
    bool holds(RecordAddress address) const noexcept {
        if (!isOpen()) return false;
        const Window& window = windows_[numberOf(address.batch)];
        return window.batch == address.batch && address.index - window.first < window.count;
    }
    const BYTE* recordAt(RecordAddress address) const noexcept {
        const std::size_t number = numberOf(address.batch);
        const Window& window = windows_[number];
        return buffer_.data() + number * windowSize_ +
               std::size_t{address.index - window.first} * window.recordSize;
    }
    ErrorNumber fillWindow(const SpilledRecords& records, RecordAddress address);
    // Allocates a window for each batch. The more batches there are, the smaller the windows. If even windows
    // of one record would take too much memory, several batches share one. Keeps the present windows if there
    // are enough of them and they are large enough.
    void allocateWindow(DWORD recordSize);

    BatchCache& cache_;
    DWORD recordsPerBatch_;
    // this reader in the cache's list; valid only while `isOpen`
    std::list<BatchWindowReader*>::iterator listEntry_;
    std::size_t batchCount_ = 0;
    std::size_t openedFor_ = 0;  // the number of batches for which there are windows
    // The number of windows is a power of two.
    std::vector<Window> windows_;
    DWORD windowSize_ = 0;
    std::size_t bytesInUse_ = 0;
    KeptBytes buffer_;
};

}  // namespace varnock
