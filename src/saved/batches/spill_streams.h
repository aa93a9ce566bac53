// The temporary files that batches go to when they don't stay in memory.
#pragma once

#include <array>

#include "platform/base/counted_ptr.h"
#include "saved/batches/batch_basics.h"

namespace varnock {

class BatchCache;
class CZFileBase;
class DSReportContext;

// A file that many stores and threads share: each call says where it works, and holds the file's lock.
class SpillStream {
public:
    SpillStream() = default;
    explicit SpillStream(CZFileBase* file) noexcept : file_(file) {}
    explicit operator bool() const noexcept { return file_ != nullptr; }

    // `offset` becomes where the bytes begin. A file never grows past 4 GiB.
    ErrorNumber append(std::span<const BYTE> bytes, DWORD& offset) const;
    // All of them, or an error.
    ErrorNumber read(DWORD offset, std::span<BYTE> bytes) const;

private:
    CZFileBase* file_ = nullptr;
};

// The spill streams that one user has open, and the memory that it shares with the report's other stores.
// Only the thread that drives the report asks; the streams themselves may go to another.
class KindEntryTable {
public:
    explicit KindEntryTable(DSReportContext& context);
    ~KindEntryTable();
    KindEntryTable(const KindEntryTable&) = delete;
    KindEntryTable& operator=(const KindEntryTable&) = delete;

    // Opened at the first request. Several kinds may get the same stream.
    ErrorNumber getEntryStream(StoreKind kind, SpillStream& stream);
    // Lets go of the streams: what was written can't be read any more.
    void clear();

    DSReportContext& context() const noexcept { return *context_; }
    BatchCache& batchCache() const noexcept { return cache_; }

private:
    CountedPtr<DSReportContext> context_;
    BatchCache& cache_;
    // By the kind under which the report's cache of temporary streams knows them.
    std::array<CZFileBase*, 7> files_{};
};

}  // namespace varnock
