// Bytes that are appended once and read again and again.
#pragma once

#include <span>
#include <vector>

#include "foundation/errors/error_number.h"
#include "platform/base/byte_order.h"

namespace varnock {

class CZFileBase;
class CZStatusSink;
class RDReportDocument;

// The bytes stay in memory while they are few, and go to a temporary file of the document once they are many.
class SpillFile {
public:
    // The document must outlive it; without one, all stays in memory.
    explicit SpillFile(RDReportDocument* document) : document_(document) {}
    SpillFile(const SpillFile&) = delete;
    SpillFile& operator=(const SpillFile&) = delete;
    ~SpillFile();

    DWORD size() const noexcept { return writtenSize_ + static_cast<DWORD>(tail_.size()); }
    // An error past 4 GB.
    ErrorNumber append(std::span<const BYTE> bytes);
    ErrorNumber append(SpillFile& source, DWORD offset, DWORD length);
    // Valid until the next call. An error when they aren't all there.
    ErrorNumber view(DWORD offset, DWORD length, std::span<const BYTE>& bytes);
    void releaseBuffers() noexcept { window_ = {}; }

    // --- As a part of a report file.
    // At the stream's position.
    ErrorNumber compressTo(CZFileBase& stream, DWORD& length, CZStatusSink* sink);
    // Into an empty file, from what `compressTo` has written.
    ErrorNumber expandFrom(CZFileBase& stream, DWORD offset, DWORD length);
    // The oldest form, up to the stream's end.
    ErrorNumber explodeFrom(CZFileBase& stream, DWORD offset);

private:
    ErrorNumber writeTail();
    void clear() noexcept;

    RDReportDocument* document_;
    CZFileBase* file_ = nullptr;
    DWORD writtenSize_ = 0;
    std::vector<BYTE> tail_;
    std::vector<BYTE> window_;
    DWORD windowOffset_ = 0;
};

// Little-endian fields from a part of a spill file. The first error sticks, and all reads as 0 from then on.
class SpillReader {
public:
    SpillReader(SpillFile& file, DWORD offset, DWORD end);
    explicit SpillReader(SpillFile& file, DWORD offset = 0) : SpillReader(file, offset, file.size()) {}

    ErrorNumber error() const noexcept { return error_; }
    // Notes an error if what was read isn't `sound`. False after any error.
    bool check(bool sound);
    DWORD position() const noexcept { return position_; }
    DWORD remaining() const noexcept { return end_ - position_; }
    void skipTo(std::uint64_t position);

    // Valid until the file is asked again.
    std::span<const BYTE> bytes(std::uint64_t count);
    template <class T>
    T value() {
        const std::span<const BYTE> taken = bytes(sizeof(T));
        return taken.empty() ? T{} : loadLittle<T>(taken.data());
    }

private:
    SpillFile& file_;
    DWORD position_ = 0;
    DWORD end_ = 0;
    ErrorNumber error_;
};

// Gathers the fields that a SpillReader reads, in memory that serves again.
class SpillWriter {
public:
    std::span<const BYTE> written() const noexcept { return bytes_; }
    std::size_t size() const noexcept { return bytes_.size(); }
    BYTE& operator[](std::size_t offset) noexcept { return bytes_[offset]; }
    void clear() noexcept { bytes_.clear(); }

    void zeros(std::size_t count) { bytes_.resize(bytes_.size() + count); }
    void bytes(const void* added, std::size_t count) {
        const auto* first = static_cast<const BYTE*>(added);
        bytes_.insert(bytes_.end(), first, first + count);
    }
    template <class T>
    void value(std::type_identity_t<T> field) {
        field = littleEndian(field);
        bytes(&field, sizeof field);
    }

private:
    std::vector<BYTE> bytes_;
};

}  // namespace varnock
