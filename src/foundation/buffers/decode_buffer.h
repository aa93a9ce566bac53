// Compresses or expands a part of one file into another.
#pragma once

#include "foundation/buffers/progress_reporter.h"
#include "foundation/buffers/section_expander.h"
#include "foundation/files/file_base.h"

namespace varnock {

// Writes and reads sections. A section is one zlib stream, usually encrypted. Callers remember its position
// and length.
class CZDecodeBuffer : public CZObject {
public:
    explicit CZDecodeBuffer(CZStatusSink* sink = nullptr, DWORD scale = 0) : progress_(sink, scale) {}

    // Compresses bytes of `source` into a section at the destination's current position. If `source` is null,
    // the `readSource` of a derived class supplies the bytes. If `cipher` is null, the section isn't
    // encrypted. `readFlag` has no effect.
    virtual ErrorNumber compressedStreamWrite(CZFileBase* source, std::uint32_t offset, std::uint32_t length,
                                              CZFileBase& destination, std::uint32_t& compressedLength,
                                              bool readFlag, const SectionCipher* cipher);
    // Expands a section and appends its bytes to the destination. With `grow`, enlarges the destination ahead
    // of the data.
    virtual ErrorNumber compressedStreamRead(CZFileBase* source, std::uint32_t offset,
                                             std::uint32_t compressedLength, CZFileBase& destination,
                                             std::uint32_t& expandedLength, bool grow,
                                             std::uint32_t initialReserve, const SectionCipher* cipher);

    // Return how many bytes will be read from the source, and how many have been.
    virtual std::uint32_t getCount() const { return total_; }
    virtual std::uint32_t getDone() const { return done_; }
    virtual std::uint32_t getSourceLength() const;
    // Returns the number of bytes read, which is less than `count` only if the source can't supply more.
    virtual std::uint32_t readSource(BYTE* buffer, std::uint32_t count, bool readFlag);
    virtual bool isCancelled() const { return false; }

private:
    ErrorNumber start(CZFileBase* source, std::uint32_t offset, std::uint32_t total);
    // Reads the next bytes of the source; sets `done` to 0 after the last.
    ErrorNumber readPiece(std::span<BYTE> buffer, std::uint32_t& done, bool readFlag);

    CZFileBase* source_ = nullptr;
    std::uint32_t total_ = 0;
    std::uint32_t done_ = 0;
    ProgressReporter progress_;
};

}  // namespace varnock
