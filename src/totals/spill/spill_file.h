// A spill file, to which bytes are appended once and from which they are read many times.
#pragma once

#include <span>
#include <vector>

#include "foundation/errors/error_number.h"
#include "platform/base/byte_order.h"

namespace varnock {

class CZFileBase;
class CZStatusSink;
class RDReportDocument;

// Stores the bytes in memory if there are few of them, and otherwise in a temporary file of the document.
class SpillFile {
public:
    // `document` must outlive this object. If it is null, all bytes stay in memory.
    explicit SpillFile(RDReportDocument* document) : document_(document) {}
    SpillFile(const SpillFile&) = delete;
    SpillFile& operator=(const SpillFile&) = delete;
    ~SpillFile();

    DWORD size() const noexcept { return writtenSize_ + static_cast<DWORD>(tail_.size()); }
    // Fails if the size would reach 4 GiB.
    ErrorNumber append(std::span<const BYTE> bytes);
    ErrorNumber append(SpillFile& source, DWORD offset, DWORD length);
    // Returns bytes that are valid until the next call. Fails if the file doesn't have all of them.
    ErrorNumber view(DWORD offset, DWORD length, std::span<const BYTE>& bytes);
    void releaseBuffers() noexcept { window_ = {}; }

    // --- Saving and loading.
    // Compresses the bytes to the stream's current position.
    ErrorNumber compressTo(CZFileBase& stream, DWORD& length, CZStatusSink* sink);
    // Expands bytes from `compressTo`. This file must be empty.
    ErrorNumber expandFrom(CZFileBase& stream, DWORD offset, DWORD length);
    // Expands data of the oldest format, which extends to the end of the stream.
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

// Reads little-endian fields from a part of a spill file. After the first error, all fields are read as 0.
class SpillReader {
public:
    SpillReader(SpillFile& file, DWORD offset, DWORD end);
    explicit SpillReader(SpillFile& file, DWORD offset = 0) : SpillReader(file, offset, file.size()) {}

    ErrorNumber error() const noexcept { return error_; }
    // Records an error if `sound` is false. Returns false after any error.
    bool check(bool sound);
    DWORD position() const noexcept { return position_; }
    DWORD remaining() const noexcept { return end_ - position_; }
    void skipTo(std::uint64_t position);

    // Returns the next bytes, which are valid until the file is read again.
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

// Collects fields in the format that `SpillReader` reads. Its memory can be reused after `clear`.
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
