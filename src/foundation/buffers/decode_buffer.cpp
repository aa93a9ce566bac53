#include "foundation/buffers/decode_buffer.h"

#include <algorithm>

#include "foundation/buffers/growing_writer.h"

namespace varnock {

std::uint32_t CZDecodeBuffer::getSourceLength() const {
    return source_ ? source_->getLength() : 0;
}

std::uint32_t CZDecodeBuffer::readSource(BYTE* buffer, std::uint32_t count, bool) {
    std::uint32_t done = 0;
    if (!source_ || source_->read(buffer, count, done)) return 0;
    return done;
}

ErrorNumber CZDecodeBuffer::start(CZFileBase* source, std::uint32_t offset, std::uint32_t total) {
    source_ = source;
    total_ = total;
    done_ = 0;
    return source ? source->seekTo(offset) : errors::none;
}

ErrorNumber CZDecodeBuffer::readPiece(std::span<BYTE> buffer, std::uint32_t& done, bool readFlag) {
    const auto wanted = static_cast<std::uint32_t>(std::min<std::size_t>(buffer.size(), total_ - done_));
    done = wanted ? readSource(buffer.data(), wanted, readFlag) : 0;
    if (done != wanted) return errors::memoryFull;
    done_ += done;
    progress_.report(getDone(), getCount());
    return errors::none;
}

ErrorNumber CZDecodeBuffer::compressedStreamWrite(CZFileBase* source, std::uint32_t offset,
                                                  std::uint32_t length, CZFileBase& destination,
                                                  std::uint32_t& compressedLength, bool readFlag,
                                                  const SectionCipher* cipher) {
    compressedLength = 0;
    if (ErrorNumber error = start(source, offset, source ? length : getSourceLength())) return error;
    ZlibStream zlib{nullptr, nullptr};
    if (zlibOpenDeflate(zlib) != ZlibResult::goOn) return errors::memoryFull;
    std::optional<SectionCoder> coder;
    if (cipher) coder.emplace(*cipher);

    KeptBytes sourcePiece(CZFileBuffer::defaultCapacity);
    KeptBytes packedPiece(CZFileBuffer::defaultCapacity);
    std::span<const BYTE> input;
    for (bool ended = false; !ended;) {
        std::span<BYTE> room(packedPiece);
        while (!room.empty() && !ended) {
            if (input.empty()) {
                std::uint32_t done = 0;
                if (ErrorNumber error = readPiece(sourcePiece, done, readFlag)) return error;
                input = std::span(sourcePiece).first(done);
            }
            const ZlibResult result = zlibDeflateChunk(*zlib, done_ == total_, input, room);
            ended = result == ZlibResult::ended;
            if (!ended && result != ZlibResult::goOn) return errors::memoryFull;
        }
        const auto packed = static_cast<std::uint32_t>(packedPiece.size() - room.size());
        if (coder) (*coder)->encrypt(packedPiece.data(), packed);
        if (ErrorNumber error = destination.write(packedPiece.data(), packed)) return error;
        compressedLength += packed;
    }
    return errors::none;
}

ErrorNumber CZDecodeBuffer::compressedStreamRead(CZFileBase* source, std::uint32_t offset,
                                                 std::uint32_t compressedLength, CZFileBase& destination,
                                                 std::uint32_t& expandedLength, bool grow,
                                                 std::uint32_t initialReserve, const SectionCipher* cipher) {
    expandedLength = 0;
    std::uint32_t end;
    if (ErrorNumber error = destination.seekToEnd(end)) return error;
    if (ErrorNumber error = start(source, offset, compressedLength)) return error;
    SectionExpander expander(cipher, [this](std::span<BYTE> buffer, std::uint32_t& done) {
        return readPiece(buffer, done, true);
    });
    CZGrowingFileWriter writer(destination, 0,
                               {.initialReserve = initialReserve, .step = grow ? 131072u : 0});
    KeptBytes piece(CZFileBuffer::defaultCapacity);
    for (std::uint32_t done = 1; done;) {
        if (isCancelled()) return errors::userCancelled;
        if (ErrorNumber error = expander.read(piece, done)) return error;
        if (ErrorNumber error = writer.write(piece.data(), done)) return error;
        expandedLength += done;
    }
    return writer.finish();
}

}  // namespace varnock
