// The bytes of bursting indexes. A row of entries says which records of a batch have a value; a row of
// values, in their order, says where the entries of each stand.
#pragma once

#include <array>

#include "fields/value_types.h"
#include "platform/base/byte_order.h"
#include "saved/batches/long_values.h"

namespace varnock {

inline constexpr DWORD burstingMaskBytes = 125;

// Reads on through a row of bytes.
class IndexReader {
public:
    IndexReader(const LongValuePart& bytes, DWORD offset, DWORD bufferSize)
        : bytes_(&bytes), next_(offset), bufferSize_(bufferSize) {}

    DWORD position() const noexcept { return next_ - static_cast<DWORD>(buffer_.size() - at_); }
    // After a failure all that is read is zero or empty.
    ErrorNumber error() const noexcept { return error_; }
    void read(std::span<BYTE> out);
    template <class Number>
    Number readNumber() {
        BYTE bytes[sizeof(Number)];
        read(bytes);
        return loadLittle<Number>(bytes);
    }
    // A length, and as many bytes.
    void readCounted(std::vector<BYTE>& out);

private:
    const LongValuePart* bytes_;
    DWORD next_;
    DWORD bufferSize_;
    std::vector<BYTE> buffer_;
    std::size_t at_ = 0;
    ErrorNumber error_;
};

// The records of one batch that have one value.
class SRBatchBurstingIndex {
public:
    explicit SRBatchBurstingIndex(WORD batch = 0) noexcept : batch_(batch) {}

    WORD batch() const noexcept { return batch_; }
    std::span<const BYTE> mask() const noexcept { return mask_; }
    // In rising order.
    void addRecord(WORD position) noexcept;

    // As a range where the records stand together.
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
    // As a record has it; empty for the null.
    std::vector<BYTE> value;
    // In the order of their batches.
    std::vector<DWORD> entryOffsets;

    const void* get() const noexcept { return value.empty() ? nullptr : value.data(); }
    void appendTo(std::vector<BYTE>& bytes) const;
    // To be called one after the other. A value that isn't one of the type fails.
    ErrorNumber readValue(IndexReader& reader, ValueType type);
    ErrorNumber readEntryOffsets(IndexReader& reader);
};

void appendCountedBytes(std::vector<BYTE>& bytes, std::span<const BYTE> counted);

}  // namespace varnock
