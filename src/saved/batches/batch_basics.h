// Small types, functions and errors that all code for records in batches uses.
#pragma once

#include <span>
#include <vector>

#include "foundation/errors/error_number.h"

namespace varnock {

// The kind of data in a store or stream. The numbers are stored in files.
enum class StoreKind : WORD {
    recordIndex = 1,  // the order of the records, in older files
    database = 2,
    memoItems = 3,
    memoData = 4,
    formula = 5,
    formulaMemoItems = 6,
    formulaMemoData = 7,
    sortIndex = 8,
    databaseLongValues = 9,
    formulaLongValues = 10,
};

// The address of a record: its batch, and its index in that batch.
struct RecordAddress {
    WORD batch = 0;
    WORD index = 0;

    friend bool operator==(RecordAddress, RecordAddress) = default;
};

// Files count batches in 16 bits.
inline constexpr std::size_t maxBatches = 0xFFFF;

// One bit for each record of a batch, the lowest bit of a byte first.
using BatchBits = std::vector<BYTE>;

constexpr std::size_t bytesForBits(std::size_t count) noexcept {
    return (count + 7) / 8;
}
constexpr bool testBatchBit(std::span<const BYTE> bits, std::size_t index) noexcept {
    return bits[index / 8] >> index % 8 & 1;
}
constexpr void setBatchBit(std::span<BYTE> bits, std::size_t index) noexcept {
    bits[index / 8] |= static_cast<BYTE>(1 << index % 8);
}
constexpr void clearBatchBit(std::span<BYTE> bits, std::size_t index) noexcept {
    bits[index / 8] &= static_cast<BYTE>(~(1 << index % 8));
}

// Whether the numbers are 0 to their count - 1, in any order.
bool isPermutation(std::span<const WORD> order);

// These errors have no texts of their own: their cause tells the user what happened.
namespace batchErrors {
inline constexpr ErrorNumber readingRecord{29582};
inline constexpr ErrorNumber addingRecord{29584};
inline constexpr ErrorNumber finishing{29585};
inline constexpr ErrorNumber reloading{29587};
inline constexpr ErrorNumber makingBatch{29588};
inline constexpr ErrorNumber spilling{29589};
inline constexpr ErrorNumber readingMemos{29597};
inline constexpr ErrorNumber addingMemos{29598};
inline constexpr ErrorNumber finishingMemos{29599};
inline constexpr ErrorNumber outOfRange{29611};
inline constexpr ErrorNumber noSpillStream{29616};
inline constexpr ErrorNumber storedStream{29669};
inline constexpr ErrorNumber missingStream{29671};
}  // namespace batchErrors

}  // namespace varnock
