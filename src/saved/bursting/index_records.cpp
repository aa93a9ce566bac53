/*
 * Converts index entries and distinct values to little-endian bytes and back. An entry is stored
 * as a short range or as a full bitmap, whichever its records allow, and is always read back into
 * a bitmap. A value is stored as counted bytes, followed by the count and the offsets of its
 * entries. All reading goes through `IndexReader`, which remembers its first error, so callers can
 * read several numbers before they check it.
 */
#include "saved/bursting/index_records.h"

#include <algorithm>
#include <cassert>

#include "foundation/errors/error_chain.h"

namespace varnock {

namespace {

constexpr WORD bitmapEntryMode = 0;
constexpr WORD rangeEntryMode = 1;
// The size of a bitmap entry, 2 + 2 + 125 = 129 bytes. A range entry takes only 8, so one buffer
// of this size holds either kind.
constexpr DWORD maxEntrySize = 2 * sizeof(WORD) + burstingMaskBytes;

template <class Number>
void appendIndexNumber(std::vector<BYTE>& bytes, Number number) {
    bytes.resize(bytes.size() + sizeof number);
    storeLittle(&bytes[bytes.size() - sizeof number], number);
}

}  // namespace

// Copies piecewise, so `out` may be longer than the buffer. Reading past the end of the part is an
// error, not a short read.
void IndexReader::read(std::span<BYTE> out) {
    while (!out.empty() && !error_) {
        if (at_ == buffer_.size()) {
            if (next_ >= bytes_->size()) {
                error_ = setError(errors::invalidRecord);
                break;
            }
            buffer_.resize(std::min(bufferSize_, bytes_->size() - next_));
            error_ = bytes_->read(next_, buffer_);
            next_ += static_cast<DWORD>(buffer_.size());
            at_ = 0;
            continue;
        }
        const std::size_t count = std::min(out.size(), buffer_.size() - at_);
        std::copy_n(&buffer_[at_], count, out.begin());
        at_ += count;
        out = out.subspan(count);
    }
    // Fills only what wasn't read; without an error, `out` is empty by now.
    std::ranges::fill(out, BYTE{0});
}

void IndexReader::readCounted(std::vector<BYTE>& out) {
    const auto length = readNumber<DWORD>();
    // Checked before `out` is resized, so that a damaged length can't demand huge memory. With 20
    // bytes left, a length of 21 fails.
    if (!error_ && length > bytes_->size() - position()) error_ = setError(errors::invalidRecord);
    out.resize(error_ ? 0 : length);
    read(out);
}

void appendCountedBytes(std::vector<BYTE>& bytes, std::span<const BYTE> counted) {
    appendIndexNumber(bytes, static_cast<DWORD>(counted.size()));
    bytes.insert(bytes.end(), counted.begin(), counted.end());
}

// --- Entries

void SRBatchBurstingIndex::addRecord(WORD position) noexcept {
    // The position must also be less than 1000, the number of bits in the 125 bytes of the mask.
    assert(count_ == 0 || position > last_);
    if (count_++ == 0) first_ = position;
    last_ = position;
    setBatchBit(mask_, position);
}

ErrorNumber SRBatchBurstingIndex::write(LongValuePart& entries) const {
    // Positions 3, 4, 5 give 5 - 3 + 1 = 3, which equals the count. Positions 3 and 5 also span 3
    // but count 2, so they need a bitmap. A single record is a range.
    const bool isRange = last_ - first_ + 1 == count_;
    const WORD words[] = {littleEndian(batch_), littleEndian(isRange ? rangeEntryMode : bitmapEntryMode),
                          littleEndian(first_), littleEndian(last_)};
    const std::span bytes(reinterpret_cast<const BYTE*>(words), sizeof words);
    if (isRange) return entries.append(bytes);
    if (ErrorNumber error = entries.append(bytes.first(2 * sizeof(WORD)))) return error;
    return entries.append(mask_);
}

ErrorNumber SRBatchBurstingIndex::read(const LongValuePart& entries, DWORD offset) {
    IndexReader reader(entries, offset, maxEntrySize);
    *this = SRBatchBurstingIndex(reader.readNumber<WORD>());
    if (reader.readNumber<WORD>() == bitmapEntryMode) {
        // Only the mask is restored; `first_`, `last_` and `count_` stay zero, so no records may
        // be added to this entry afterwards.
        reader.read(mask_);
        return reader.error();
    }
    const auto first = reader.readNumber<WORD>();
    const auto last = reader.readNumber<WORD>();
    // The upper limit keeps the bits within the mask and also lets the loop end, because a `WORD`
    // can't exceed a `last` of 65535.
    if (first > last || last >= burstingMaskBytes * 8) return setError(errors::invalidRecord);
    for (WORD position = first; position <= last; ++position) addRecord(position);
    return reader.error();
}

// --- Values

void SRDistinctBurstingValue::appendTo(std::vector<BYTE>& bytes) const {
    appendCountedBytes(bytes, value);
    // 16 bits are enough, because a store has at most `maxBatches` batches.
    appendIndexNumber(bytes, static_cast<WORD>(entryOffsets.size()));
    for (const DWORD offset : entryOffsets) appendIndexNumber(bytes, offset);
}

ErrorNumber SRDistinctBurstingValue::readValue(IndexReader& reader, ValueType type) {
    reader.readCounted(value);
    if (reader.error() || value.empty()) return reader.error();
    // A text must have whole 16-bit units and end with a zero, so a text of two characters takes 6
    // bytes. Empty bytes have already been accepted as null.
    const bool isSound = type == ValueType::string
                             ? value.size() % 2 == 0 && loadLittle<WORD>(&value[value.size() - 2]) == 0
                             : value.size() == storedLength(type);
    return isSound ? errors::none : setError(errors::invalidRecord);
}

ErrorNumber SRDistinctBurstingValue::readEntryOffsets(IndexReader& reader) {
    // After an error the count is zero, so the list becomes empty.
    entryOffsets.resize(reader.readNumber<WORD>());
    for (DWORD& offset : entryOffsets) offset = reader.readNumber<DWORD>();
    return reader.error();
}

}  // namespace varnock
