/*
 * Keeps batches' bytes in temporary files shared by several stores, and chooses the file by the
 * kind of data. The table borrows a file from the report's stream cache when a kind is first
 * requested, remembers it in a slot, and gives it back when it is cleared or destroyed. The
 * streams that it hands out hold only the file's pointer, so they must not be used after that.
 */
#include "saved/batches/spill_streams.h"

#include <mutex>

#include "foundation/errors/error_chain.h"
#include "rows/context/report_context.h"
#include "rows/context/stream_caches.h"
#include "saved/batches/batch_cache.h"

namespace varnock {

namespace {

// The result is also the index into `files_`, so it must stay below the size of that array. Kinds
// with the same number append to the same file.
DWORD tempStreamKindOf(StoreKind kind) {
    switch (kind) {
        case StoreKind::database:
        case StoreKind::memoItems:
            return 1;
        case StoreKind::recordIndex:
            return 2;
        case StoreKind::formula:
        case StoreKind::formulaMemoItems:
            return 3;
        case StoreKind::sortIndex:
            return 6;
        // Doesn't use the buffered stream (`TempStreamCache::bufferedKind`) for long values, because a buffer
        // doesn't help with large pieces.
        default:
            return 0;
    }
}

}  // namespace

ErrorNumber SpillStream::append(std::span<const BYTE> bytes, DWORD& offset) const {
    // Holds the lock over both the seek and the write. Otherwise another thread could move the
    // position in between, and the bytes wouldn't be at `offset`.
    const std::lock_guard lock(*file_);
    if (ErrorNumber error = file_->seekToEnd(offset)) return error;
    // Subtracts instead of adding, so that the comparison can't wrap around. It also ensures that
    // the size fits the cast below.
    if (bytes.size() >= unknownPosition - offset) return setError(errors::diskFull);
    return file_->write(bytes.data(), static_cast<DWORD>(bytes.size()));
}

ErrorNumber SpillStream::read(DWORD offset, std::span<BYTE> bytes) const {
    const std::lock_guard lock(*file_);
    if (ErrorNumber error = file_->seekTo(offset)) return error;
    std::uint32_t done = 0;
    if (ErrorNumber error = file_->read(bytes.data(), static_cast<DWORD>(bytes.size()), done)) return error;
    return done == bytes.size() ? errors::none : setError(errors::endOfFile);
}

KindEntryTable::KindEntryTable(DSReportContext& context)
    : context_(&context), cache_(BatchCache::of(context)) {}

KindEntryTable::~KindEntryTable() {
    clear();
}

ErrorNumber KindEntryTable::getEntryStream(StoreKind kind, SpillStream& stream) {
    const DWORD streamKind = tempStreamKindOf(kind);
    CZFileBase*& file = files_[streamKind];
    DWORD length = 0;
    if (!file) file = context_->getTempStreamCache().openStream(streamKind, length);
    if (!file) return setErrorWithCause(batchErrors::noSpillStream, getCurrentError());
    stream = SpillStream(file);
    return errors::none;
}

void KindEntryTable::clear() {
    for (CZFileBase*& file : files_) {
        // Empties the slot before the release, so that a second call, such as the destructor's,
        // doesn't release the file twice.
        if (file) context_->getTempStreamCache().releaseStream(std::exchange(file, nullptr), true);
    }
}

}  // namespace varnock
