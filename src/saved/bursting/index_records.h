// The stored form of the indexes in index_set.h. One part has the entries, which say which records of a batch
// have a value. The other part has the values in order, each with the offsets of its entries.
#pragma once

#include <array>

#include "fields/value_types.h"
#include "platform/base/byte_order.h"
#include "saved/batches/long_values.h"

namespace varnock {

inline constexpr DWORD burstingMaskBytes = 125;

// Reads successive bytes through a buffer.
class IndexReader {
public:
    IndexReader(const LongValuePart& bytes, DWORD offset, DWORD bufferSize)
        : bytes_(&bytes), next_(offset), bufferSize_(bufferSize) {}

    DWORD position() const noexcept { return next_ - static_cast<DWORD>(buffer_.size() - at_); }
    // Returns the first error. After an error, everything read is zero or empty.
    ErrorNumber error() const noexcept { return error_; }
    void read(std::span<BYTE> out);
    template <class Number>
    Number readNumber() {
        BYTE bytes[sizeof(Number)];
        read(bytes);
        return loadLittle<Number>(bytes);
    }
    // Reads a length and that many bytes.
    void readCounted(std::vector<BYTE>& out);

private:
    const LongValuePart* bytes_;
    DWORD next_;
    DWORD bufferSize_;
    std::vector<BYTE> buffer_;
    std::size_t at_ = 0;
    ErrorNumber error_;
};

// An entry: the records of one batch that have the same value.
class SRBatchBurstingIndex {
public:
    explicit SRBatchBurstingIndex(WORD batch = 0) noexcept : batch_(batch) {}

    WORD batch() const noexcept { return batch_; }
    std::span<const BYTE> mask() const noexcept { return mask_; }
    // Positions must be added in ascending order.
    void addRecord(WORD position) noexcept;

    // Writes a range if the records are adjacent, otherwise a bitmap.
    ErrorNumber write(LongValuePart& entries) const;
    ErrorNumber read(const LongValuePart& entries, DWORD offset);

private:
    WORD batch_;
    WORD first_ = 0;
    WORD last_ = 0;
    WORD count_ = 0;
    std::array<BYTE, burstingMaskBytes> mask_{};
};

struct SRDistinctBurstingValue {
    // The bytes of the value, as in a record. Empty for null.
    std::vector<BYTE> value;
    // The offsets of the value's entries, in the order of their batches.
    std::vector<DWORD> entryOffsets;

    const void* get() const noexcept { return value.empty() ? nullptr : value.data(); }
    void appendTo(std::vector<BYTE>& bytes) const;
    // Read a value and then its entry offsets, in this order. `readValue` fails if the bytes aren't a value
    // of this type.
    ErrorNumber readValue(IndexReader& reader, ValueType type);
    ErrorNumber readEntryOffsets(IndexReader& reader);
};

void appendCountedBytes(std::vector<BYTE>& bytes, std::span<const BYTE> counted);

}  // namespace varnock
