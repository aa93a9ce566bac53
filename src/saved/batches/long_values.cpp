#include "saved/batches/long_values.h"

#include <algorithm>
#include <array>
#include <limits>

#include "foundation/errors/error_chain.h"
#include "rows/layout/record_image.h"
#include "rows/values/memo_blob_value.h"

namespace varnock {

namespace {

constexpr std::size_t markerOffsetAt = sizeof longValueMarker;
constexpr std::size_t markerLengthAt = markerOffsetAt + sizeof(DWORD);

constexpr std::size_t maxUnspilledBytes = 256 << 10;

}  // namespace

bool isMarkedBatchBuffer(std::span<const BYTE> slot) noexcept {
    return slot.size() >= maxSlotLength &&
           std::memcmp(slot.data(), longValueMarker, sizeof longValueMarker) == 0;
}

LongValueExtent readLongValueMarker(const BYTE* slot) noexcept {
    return {loadLittle<DWORD>(slot + markerOffsetAt), loadLittle<DWORD>(slot + markerLengthAt)};
}

void writeLongValueMarker(BYTE* slot, LongValueExtent extent) noexcept {
    std::memcpy(slot, longValueMarker, sizeof longValueMarker);
    storeLittle(slot + markerOffsetAt, extent.offset);
    storeLittle(slot + markerLengthAt, extent.length);
}

ErrorNumber LongValuePart::append(std::span<const BYTE> bytes) {
    if (bytes.size() > std::numeric_limits<DWORD>::max() - size()) return setError(errors::diskFull);
    if (newest_.size() + bytes.size() > maxUnspilledBytes) {
        if (ErrorNumber error = spill()) return error;
        if (bytes.size() > maxUnspilledBytes) return spillPiece(bytes);
    }
    newest_.insert(newest_.end(), bytes.begin(), bytes.end());
    return errors::none;
}

ErrorNumber LongValuePart::appendShared(const LongValuePart& other, LongValueExtent extent) {
    if (extent.length > std::numeric_limits<DWORD>::max() - size()) return setError(errors::diskFull);
    if (ErrorNumber error = spill()) return error;
    if (std::uint64_t{extent.offset} + extent.length > other.spilledSize_)
        return setError(batchErrors::outOfRange);
    // Uses an index instead of an iterator, because `other` may be this object, whose pieces grow below.
    auto piece = static_cast<std::size_t>(
        std::ranges::upper_bound(other.pieces_, extent.offset, {}, &Piece::end) - other.pieces_.begin());
    for (; extent.length > 0; ++piece) {
        const auto [end, streamEnd] = other.pieces_[piece];
        const DWORD rest = end - extent.offset;
        const DWORD count = std::min(rest, extent.length);
        spilledSize_ += count;
        pieces_.push_back({spilledSize_, streamEnd - rest + count});
        extent = {extent.offset + count, extent.length - count};
    }
    stream_ = other.stream_;
    return errors::none;
}

ErrorNumber LongValuePart::spill() {
    if (newest_.empty()) return errors::none;
    if (ErrorNumber error = spillPiece(newest_)) return error;
    newest_ = std::vector<BYTE>();
    return errors::none;
}

ErrorNumber LongValuePart::spillPiece(std::span<const BYTE> bytes) {
    if (ErrorNumber error = streams_->getEntryStream(kind_, stream_)) return error;
    DWORD offset = 0;
    if (ErrorNumber error = stream_.append(bytes, offset)) return error;
    const auto size = static_cast<DWORD>(bytes.size());
    pieces_.push_back({spilledSize_ + size, offset + size});
    spilledSize_ += size;
    return errors::none;
}

ErrorNumber LongValuePart::read(DWORD offset, std::span<BYTE> bytes) const {
    if (offset + bytes.size() > size()) return setError(batchErrors::outOfRange);
    auto piece = std::ranges::upper_bound(pieces_, offset, {}, &Piece::end);
    for (; !bytes.empty() && piece != pieces_.end(); ++piece) {
        const DWORD rest = piece->end - offset;
        const std::size_t count = std::min<std::size_t>(rest, bytes.size());
        if (ErrorNumber error = stream_.read(piece->streamEnd - rest, bytes.first(count))) return error;
        bytes = bytes.subspan(count);
        offset += static_cast<DWORD>(count);
    }
    if (!bytes.empty()) std::copy_n(&newest_[offset - spilledSize_], bytes.size(), bytes.begin());
    return errors::none;
}

ErrorNumber LongValuePart::read(LongValueExtent extent, DSMemoBlobValue& value) const {
    if (std::uint64_t{extent.offset} + extent.length > size()) return setError(batchErrors::outOfRange);
    value.setSource(extent.length, [&](std::span<BYTE> buffer) { return read(extent.offset, buffer); });
    const ErrorNumber error = value.load();
    // Clears a value that couldn't be loaded, because it still refers to the local variables of this call.
    if (error || !value.isLoaded()) value.freeData();
    return error;
}

ErrorNumber LongValuePart::compare(DWORD offset, std::span<const BYTE> bytes, bool& isSame) const {
    isSame = std::uint64_t{offset} + bytes.size() <= size();
    std::array<BYTE, 16 << 10> buffer;
    while (isSame && !bytes.empty()) {
        const std::span<BYTE> there = std::span(buffer).first(std::min(buffer.size(), bytes.size()));
        if (ErrorNumber error = read(offset, there)) return error;
        isSame = std::ranges::equal(there, bytes.first(there.size()));
        bytes = bytes.subspan(there.size());
        offset += static_cast<DWORD>(there.size());
    }
    return errors::none;
}

void LongValuePart::clear() noexcept {
    *this = LongValuePart(*streams_, kind_);
}

}  // namespace varnock
