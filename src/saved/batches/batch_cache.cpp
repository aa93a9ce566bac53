#include "saved/batches/batch_cache.h"

#include <algorithm>

#include "rows/context/report_context.h"

namespace varnock {

namespace {

// Database records, formula records and the sort index are read side by side.
constexpr std::size_t allWindowBytes = BatchCache::windowBytesPerStore * 5 / 2;
constexpr std::size_t allResidentBytes = 16 << 20;
// What is read around a record that lies far from the one before it.
constexpr DWORD scatteredWindowBytes = 1024;

}  // namespace

BatchCache& BatchCache::of(DSReportContext& context) {
    std::unique_ptr<CZObject>& cache = context.batchCache();
    if (!cache) cache = std::make_unique<BatchCache>();
    return static_cast<BatchCache&>(*cache);
}

bool BatchCache::takeResidentRoom(std::size_t bytes) noexcept {
    if (residentBytes_ + bytes > allResidentBytes) return false;
    residentBytes_ += bytes;
    return true;
}

void BatchCache::makeWindowRoom(std::size_t bytes) noexcept {
    while (!windows_.empty() && windowBytes_ + bytes > allWindowBytes) windows_.front()->reset();
}

void BatchWindowReader::reset() noexcept {
    first_ = count_ = 0;
    if (bytes_.empty()) return;
    cache_.windowBytes_ -= bytes_.size();
    cache_.windows_.erase(place_);
    bytes_ = KeptVector<BYTE>();
}

void BatchWindowReader::allocateWindow(std::size_t size) {
    reset();
    cache_.makeWindowRoom(size);
    KeptVector<BYTE> bytes(size);
    place_ = cache_.windows_.insert(cache_.windows_.end(), this);
    bytes_ = std::move(bytes);
    cache_.windowBytes_ += size;
}

ErrorNumber BatchWindowReader::fillWindow(const SpilledRecords& records, DWORD index, DWORD allowance) {
    DWORD count = std::clamp<DWORD>(allowance / records.recordSize, 1, records.count);
    // Without a window so far, the batch is most likely read on from here.
    const bool readsOn = count_ == 0 || (index >= first_ && index - first_ < count_ + count / 8 + 1);
    if (!readsOn && count < records.count)
        count = std::clamp<DWORD>(scatteredWindowBytes / records.recordSize, 1, count);
    // Readers look back by one record.
    const DWORD first = std::min(index > 0 && count > 2 ? index - 1 : index, records.count - count);

    const std::size_t size = std::size_t{count} * records.recordSize;
    if (bytes_.size() < size) allocateWindow(size);
    count_ = 0;
    if (ErrorNumber error =
            records.stream.read(records.offset + first * records.recordSize, {bytes_.data(), size}))
        return error;
    first_ = first;
    count_ = count;
    return errors::none;
}

}  // namespace varnock
