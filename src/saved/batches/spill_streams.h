// The spill streams: temporary files for batches that don't stay in memory.
#pragma once

#include <array>

#include "platform/base/counted_ptr.h"
#include "saved/batches/batch_basics.h"

namespace varnock {

class BatchCache;
class CZFileBase;
class DSReportContext;

// A temporary file that several stores and threads share. Each call locks the file and sets its position.
class SpillStream {
public:
    SpillStream() = default;
    explicit SpillStream(CZFileBase* file) noexcept : file_(file) {}
    explicit operator bool() const noexcept { return file_ != nullptr; }

    // Appends the bytes, and sets `offset` to where they begin. Fails if the file would reach 4 GiB.
    ErrorNumber append(std::span<const BYTE> bytes, DWORD& offset) const;
    // Reads as many bytes as `bytes` has room for. Fails if there are fewer.
    ErrorNumber read(DWORD offset, std::span<BYTE> bytes) const;

private:
    CZFileBase* file_ = nullptr;
};

// The open spill streams of one set of saved records or of one view, and the batch cache that the whole
// report shares. Only the report's own thread may use this class, but it may pass the streams to other
// threads.
class KindEntryTable {
public:
    explicit KindEntryTable(DSReportContext& context);
    ~KindEntryTable();
    KindEntryTable(const KindEntryTable&) = delete;
    KindEntryTable& operator=(const KindEntryTable&) = delete;

    // Returns the stream for this kind of data, and opens it on first use. Several kinds may share a stream.
    ErrorNumber getEntryStream(StoreKind kind, SpillStream& stream);
    // Releases the streams. Their data can't be read afterwards.
    void clear();

    DSReportContext& context() const noexcept { return *context_; }
    BatchCache& batchCache() const noexcept { return cache_; }

private:
    CountedPtr<DSReportContext> context_;
    BatchCache& cache_;
    // Indexed by the stream kinds of the report's `TempStreamCache`.
    std::array<CZFileBase*, 7> files_{};
};

}  // namespace varnock
