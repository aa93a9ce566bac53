// Reads a compressed section of a file as if it were a file of its own.
#pragma once

#include "foundation/buffers/section_expander.h"
#include "foundation/files/file_base.h"

namespace varnock {

// A compressed section of another file, which is decompressed while it is read. Seeking backwards starts
// again at the section's beginning, so put a buffer in front of this object.
class CZZFileBufferCompressor final : public CZFileBase {
public:
    // The limit for expanded sections: a small hostile file could expand without end. No report needs more.
    static constexpr std::uint32_t maxSectionLength = 0x10000000;

    // Compresses the whole source into a section at the end of the destination.
    static ErrorNumber compress(CZFileBase& source, CZFileBase& destination, const SectionCipher* cipher,
                                std::uint32_t& compressedLength);

    CZZFileBufferCompressor(CZFileBase& file, std::uint32_t sectionOffset, const SectionCipher* cipher);

    ErrorNumber read(void* buffer, std::uint32_t count, std::uint32_t& done) override;
    // Can't seek from the end, whose position is unknown until everything has been read.
    ErrorNumber seek(std::int64_t offset, Origin origin, std::uint32_t& position) override;
    ErrorNumber seekToBegin() override { return seekTo(0); }
    std::uint32_t getPosition() const override { return position_; }

    ErrorNumber write(const void*, std::uint32_t) override { return errors::notImplemented; }
    ErrorNumber seekToEnd(std::uint32_t&) override { return errors::notImplemented; }
    ErrorNumber setLength(std::uint32_t) override { return errors::notImplemented; }
    std::uint32_t getLength() const override { return unknownPosition; }
    ErrorNumber close() override { return errors::none; }
    void abort() override {}
    bool lock() override { return file_.lock(); }
    bool unlock() override { return file_.unlock(); }

private:
    void start();

    CZFileBase& file_;
    std::uint32_t sectionOffset_;
    std::optional<SectionCipher> cipher_;
    std::optional<SectionExpander> expander_;
    std::uint32_t fileOffset_ = 0;  // the position of the next compressed bytes
    std::uint32_t position_ = 0;
};

}  // namespace varnock
