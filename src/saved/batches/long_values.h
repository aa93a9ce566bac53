// Values that don't fit into a record: long texts, memos and pictures. Each batch keeps its own.
#pragma once

#include "saved/batches/spill_streams.h"

namespace varnock {

class DSMemoBlobValue;

// Where a value stands among the long values of its batch.
struct LongValuePlace {
    DWORD offset = 0;
    DWORD length = 0;
};

// The slot of a long text holds the marker, and behind it the text's place.
bool isMarkedBatchBuffer(std::span<const BYTE> slot) noexcept;
LongValuePlace readLongValueMarker(const BYTE* slot) noexcept;
void writeLongValueMarker(BYTE* slot, LongValuePlace place) noexcept;

// A row of bytes that grows at its end. All but the newest lie in a spill stream, in pieces, since others
// write to the same stream in between.
class LongValuePart {
public:
    LongValuePart(KindEntryTable& streams, StoreKind kind) noexcept : streams_(&streams), kind_(kind) {}

    DWORD size() const noexcept { return spilledSize_ + static_cast<DWORD>(newest_.size()); }
    bool empty() const noexcept { return size() == 0; }
    std::size_t memoryInUse() const noexcept { return newest_.capacity(); }

    ErrorNumber append(std::span<const BYTE> bytes);
    // Appends what `other`, which has been spilled, holds there, without writing it once more.
    ErrorNumber appendShared(const LongValuePart& other, LongValuePlace place);
    // Nothing stays in memory.
    ErrorNumber spill();
    // Any thread may read while nobody appends.
    ErrorNumber read(DWORD offset, std::span<BYTE> bytes) const;
    // Loads the value. Nothing is allocated for a place that the part doesn't hold.
    ErrorNumber read(LongValuePlace place, DSMemoBlobValue& value) const;
    // Whether just these bytes stand there.
    ErrorNumber compare(DWORD offset, std::span<const BYTE> bytes, bool& isSame) const;
    void clear() noexcept;

private:
    struct Piece {
        DWORD end;  // among the part's bytes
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
