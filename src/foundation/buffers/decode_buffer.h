// Compresses or expands a part of one file into another.
#pragma once

#include "foundation/buffers/progress_reporter.h"
#include "foundation/buffers/section_expander.h"
#include "foundation/files/file_base.h"

namespace varnock {

// Makes and reads sections. A section is one zlib stream, as a rule enciphered; callers keep its place and
// length.
class CZDecodeBuffer : public CZObject {
public:
    explicit CZDecodeBuffer(CZStatusSink* sink = nullptr, DWORD scale = 0) : progress_(sink, scale) {}

    // Writes the section at the destination's position. Without a source, a derived class supplies the
    // bytes; `readFlag` is for it. Without a cipher, the section stays plain.
    virtual ErrorNumber compressedStreamWrite(CZFileBase* source, std::uint32_t offset, std::uint32_t length,
                                              CZFileBase& destination, std::uint32_t& compressedLength,
                                              bool readFlag, const SectionCipher* cipher);
    // Appends the expanded bytes to the destination, which `grow` enlarges ahead of them.
    virtual ErrorNumber compressedStreamRead(CZFileBase* source, std::uint32_t offset,
                                             std::uint32_t compressedLength, CZFileBase& destination,
                                             std::uint32_t& expandedLength, bool grow,
                                             std::uint32_t initialReserve, const SectionCipher* cipher);

    // Bytes to take from the source, and those taken.
    virtual std::uint32_t getCount() const { return total_; }
    virtual std::uint32_t getDone() const { return done_; }
    virtual std::uint32_t getSourceLength() const;
    // The count of bytes read; fewer than asked when no more can be had.
    virtual std::uint32_t readSource(BYTE* buffer, std::uint32_t count, bool readFlag);
    virtual bool isCancelled() const { return false; }

private:
    ErrorNumber start(CZFileBase* source, std::uint32_t offset, std::uint32_t total);
    // The next bytes of the source; none after the last.
    ErrorNumber readPiece(std::span<BYTE> buffer, std::uint32_t& done, bool readFlag);

    CZFileBase* source_ = nullptr;
    std::uint32_t total_ = 0;
    std::uint32_t done_ = 0;
    ProgressReporter progress_;
};

}  // namespace varnock
