// The values that don't fit into a record: long texts, memos and pictures. Each batch has its own.
#pragma once

#include "saved/batches/spill_streams.h"

namespace varnock {

class DSMemoBlobValue;

// Where a value is among the long values of its batch.
struct LongValueExtent {
    DWORD offset = 0;
    DWORD length = 0;
};

// If a text is too long for its slot in the record, the slot contains a marker, followed by the extent that
// says where the text is.
bool isMarkedBatchBuffer(std::span<const BYTE> slot) noexcept;
LongValueExtent readLongValueMarker(const BYTE* slot) noexcept;
void writeLongValueMarker(BYTE* slot, LongValueExtent extent) noexcept;

// A sequence of bytes that grows at its end. All but the newest bytes are in a spill stream, in several
// pieces, because other objects write to the same stream in between.
class LongValuePart {
public:
    LongValuePart(KindEntryTable& streams, StoreKind kind) noexcept : streams_(&streams), kind_(kind) {}

    DWORD size() const noexcept { return spilledSize_ + static_cast<DWORD>(newest_.size()); }
    bool empty() const noexcept { return size() == 0; }
    std::size_t memoryInUse() const noexcept { return newest_.capacity(); }

    ErrorNumber append(std::span<const BYTE> bytes);
    // Appends bytes that are already in `other`, without writing them again. `other` must have been spilled.
    ErrorNumber appendShared(const LongValuePart& other, LongValueExtent extent);
    // Writes all bytes that are still in memory to the spill stream.
    ErrorNumber spill();
    // Thread-safe as long as nothing is appended.
    ErrorNumber read(DWORD offset, std::span<BYTE> bytes) const;
    // Loads a value. Fails without allocating memory if `extent` is out of range.
    ErrorNumber read(LongValueExtent extent, DSMemoBlobValue& value) const;
    // Sets `isSame` if the bytes at `offset` are equal to `bytes`.
    ErrorNumber compare(DWORD offset, std::span<const BYTE> bytes, bool& isSame) const;
    void clear() noexcept;

private:
    struct Piece {
        DWORD end;  // the offset in the whole `LongValuePart` at which the piece ends
        DWORD streamEnd;
    };

    ErrorNumber spillPiece(std::span<const BYTE> bytes);

    KindEntryTable* streams_;
    StoreKind kind_;
    SpillStream stream_;
    std::vector<Piece> pieces_;
    DWORD spilledSize_ = 0;
    std::vector<BYTE> newest_;
};

}  // namespace varnock
