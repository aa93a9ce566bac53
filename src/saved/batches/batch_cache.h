// The memory that the batches of a report may hold, however many data sources it has.
#pragma once

#include <list>

#include "foundation/objects/object_root.h"
#include "platform/memory/kept_blocks.h"
#include "saved/batches/spill_streams.h"

namespace varnock {

class BatchWindowReader;

class BatchCache : public CZObject {
public:
    // For the windows of one store together. A merge reads from all its batches in turn, so each needs one.
    static constexpr DWORD windowBytesPerStore = 8 << 20;

    static BatchCache& of(DSReportContext& context);

    // Small stores stay in memory as long as there is room; false when there is none.
    bool takeResidentRoom(std::size_t bytes) noexcept;
    void returnResidentRoom(std::size_t bytes) noexcept { residentBytes_ -= bytes; }

private:
    friend class BatchWindowReader;

    // The windows that were opened first are closed to make room.
    void makeWindowRoom(std::size_t bytes) noexcept;

    std::list<BatchWindowReader*> windows_;
    std::size_t windowBytes_ = 0;
    std::size_t residentBytes_ = 0;
};

// Records of one size in a row in a spill stream.
struct SpilledRecords {
    SpillStream stream;
    DWORD offset = 0;
    DWORD recordSize = 0;
    DWORD count = 0;
};

// Holds a few records of a spilled batch.
class BatchWindowReader {
public:
    explicit BatchWindowReader(BatchCache& cache) noexcept : cache_(cache) {}
    ~BatchWindowReader() { reset(); }
    BatchWindowReader(const BatchWindowReader&) = delete;
    BatchWindowReader& operator=(const BatchWindowReader&) = delete;

    // The record is there until any window is read again. `allowance`: the bytes that the window may take.
    ErrorNumber readRecord(const SpilledRecords& records, DWORD index, DWORD allowance, const BYTE*& record) {
        if (index - first_ >= count_) {
            if (ErrorNumber error = fillWindow(records, index, allowance)) return error;
        }
        record = bytes_.data() + std::size_t{index - first_} * records.recordSize;
        return errors::none;
    }
    void reset() noexcept;

private:
    ErrorNumber fillWindow(const SpilledRecords& records, DWORD index, DWORD allowance);
    void allocateWindow(std::size_t size);

    BatchCache& cache_;
    std::list<BatchWindowReader*>::iterator place_;  // while there are bytes
    KeptVector<BYTE> bytes_;
    DWORD first_ = 0;
    DWORD count_ = 0;
};

}  // namespace varnock
