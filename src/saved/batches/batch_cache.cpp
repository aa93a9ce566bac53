#include "saved/batches/batch_cache.h"

#include <algorithm>
#include <bit>

#include "rows/context/report_context.h"

namespace varnock {

namespace {

constexpr std::size_t maxWindowBytes = 8 << 20;
constexpr std::size_t maxWindowSize = 64 << 10;
// Enough for four stores, because database records, formula records, memos and the sort index are read at the
// same time.
constexpr std::size_t allWindowBytes = maxWindowBytes * 4;
constexpr std::size_t allResidentBytes = 16 << 20;
// How many bytes to read around a record that is far from the previous one.
constexpr DWORD scatteredWindowBytes = 1024;

}  // namespace

BatchCache& BatchCache::of(DSReportContext& context) {
    std::unique_ptr<CZObject>& cache = context.batchCache();
    if (!cache) cache = std::make_unique<BatchCache>();
    return static_cast<BatchCache&>(*cache);
}

bool BatchCache::reserveResidentBytes(std::size_t bytes) noexcept {
    if (residentBytes_ + bytes > allResidentBytes) return false;
    residentBytes_ += bytes;
    return true;
}

void BatchCache::freeWindowBytes(std::size_t bytes) noexcept {
    while (!windows_.empty() && windowBytes_ + bytes > allWindowBytes) windows_.front()->reset();
}

void BatchWindowReader::reset() noexcept {
    if (!isOpen()) return;
    windows_.clear();
    cache_.windowBytes_ -= bytesInUse_;
    cache_.windows_.erase(listEntry_);
    buffer_ = KeptBytes();
}

void BatchWindowReader::allocateWindow(DWORD recordSize) {
    const std::size_t batches = std::max<std::size_t>(batchCount_, 1);
    // Rounds up, so that the windows needn't be allocated again for batches with somewhat longer texts.
    const std::size_t batchSize = std::bit_ceil(std::size_t{recordsPerBatch_} * recordSize);
    const std::size_t size =
        std::max<std::size_t>(recordSize, std::min({maxWindowSize, maxWindowBytes / batches, batchSize}));
    if (isOpen() && size <= windowSize_ && batches <= openedFor_) {
        cache_.windows_.splice(cache_.windows_.end(), cache_.windows_, listEntry_);
        return;
    }
    reset();
    openedFor_ = std::bit_ceil(batches);
    // Allocates windows for future batches as well. They take no memory until data is read into them.
    std::size_t count = openedFor_;
    while (count > 1 && std::min(count, batches) * size > maxWindowBytes) count /= 2;
    const std::size_t bytesInUse = std::min(count, batches) * size;
    cache_.freeWindowBytes(bytesInUse);
    KeptBytes buffer(count * size);
    std::vector<Window> windows(count);
    listEntry_ = cache_.windows_.insert(cache_.windows_.end(), this);
    windows_ = std::move(windows);
    buffer_ = std::move(buffer);
    windowSize_ = static_cast<DWORD>(size);
    bytesInUse_ = bytesInUse;
    cache_.windowBytes_ += bytesInUse;
}

ErrorNumber BatchWindowReader::fillWindow(const SpilledRecords& records, RecordAddress address) {
    allocateWindow(records.recordSize);
    const std::size_t number = numberOf(address.batch);
    Window& window = windows_[number];
    if (window.batch != address.batch) window = {address.batch};
    DWORD count = std::clamp<DWORD>(windowSize_ / records.recordSize, 1, records.count);
    // Fills the window if it has no records of the batch yet, or if the record soon follows those in the
    // window: the batch is then probably read in order. Otherwise, reads only a few records.
    const DWORD index = address.index;
    const bool readsOn =
        window.count == 0 || (index >= window.first && index - window.first < window.count + count / 8 + 1);
    if (!readsOn && count < records.count)
        count = std::clamp<DWORD>(scatteredWindowBytes / records.recordSize, 1, count);
    // Includes the previous record, because readers look back by one record.
    const DWORD first = std::min(index > 0 && count > 2 ? index - 1 : index, records.count - count);

    window.count = 0;
    const std::span buffer =
        std::span(buffer_).subspan(number * windowSize_, std::size_t{count} * records.recordSize);
    if (ErrorNumber error = records.stream.read(records.offset + first * records.recordSize, buffer))
        return error;
    window = {address.batch, first, count, records.recordSize};
    return errors::none;
}

}  // namespace varnock
