#include "saved/batches/batch_codec.h"

#include <algorithm>

#include "foundation/document/document.h"
#include "foundation/errors/error_chain.h"
#include "foundation/settings/cipher_settings.h"

namespace varnock {

namespace {

// Progress is counted in units of 256 bytes, because a store may have more bytes than fit into 32 bits.
constexpr int progressShift = 8;
constexpr std::size_t expandedPieceSize = 32 << 10;

}  // namespace

CZBatchStreamCodec::Source CZBatchStreamCodec::sourceOf(std::span<const BYTE> bytes) {
    return [bytes](DWORD offset, std::span<BYTE> buffer) {
        std::ranges::copy(bytes.subspan(offset, buffer.size()), buffer.begin());
        return errors::none;
    };
}

void CZBatchStreamCodec::setOverallTotal(std::uint64_t total) noexcept {
    overallTotal_ = total;
    consumed_ = 0;
}

std::uint32_t CZBatchStreamCodec::getCount() const {
    return overallTotal_ ? static_cast<DWORD>(overallTotal_ >> progressShift) : CZDecodeBuffer::getCount();
}

std::uint32_t CZBatchStreamCodec::getDone() const {
    return overallTotal_ ? static_cast<DWORD>((consumed_ + delivered_) >> progressShift) : delivered_;
}

std::uint32_t CZBatchStreamCodec::readSource(BYTE* buffer, std::uint32_t count, bool) {
    sourceError_ = (*source_)(delivered_, {buffer, count});
    if (sourceError_) return 0;
    delivered_ += count;
    return count;
}

ErrorNumber CZBatchStreamCodec::compress(DWORD size, const Source& source, CZFileBase& destination,
                                         DWORD& compressedLength, const SectionCipher* cipher) {
    source_ = &source;
    size_ = size;
    delivered_ = 0;
    sourceError_ = errors::none;
    const ErrorNumber error =
        compressedStreamWrite(nullptr, 0, 0, destination, compressedLength, false, cipher);
    source_ = nullptr;
    consumed_ += std::exchange(delivered_, 0);
    return sourceError_ ? sourceError_ : error;
}

ErrorNumber CZBatchStreamCodec::expand(CZFileBase& file, DWORD offset, DWORD length,
                                       const SectionCipher* cipher, const Sink& sink) {
    if (std::uint64_t{offset} + length > file.getLength()) return setError(errors::endOfFile);
    if (ErrorNumber error = file.seekTo(offset)) return error;
    SectionExpander expander(cipher, [&](std::span<BYTE> buffer, std::uint32_t& done) -> ErrorNumber {
        done = 0;
        if (length == 0) return errors::none;
        const ErrorNumber error =
            file.read(buffer.data(), std::min(length, static_cast<DWORD>(buffer.size())), done);
        length -= done;
        return error;
    });
    KeptBytes piece(expandedPieceSize);
    for (std::uint32_t done = expandedPieceSize; done == expandedPieceSize;) {
        if (ErrorNumber error = expander.read(piece, done)) return error;
        if (ErrorNumber error = sink({piece.data(), done})) return error;
    }
    return errors::none;
}

std::optional<SectionCipher> wholeStreamCipher(const CZDoc& document) {
    std::optional<CipherBlock> key = configuredCipherBlock(u"SavedDataKey");
    if (!key && document.sectionKey()) key = *document.sectionKey();
    if (!key) return std::nullopt;
    return SectionCipher{*key,
                         configuredCipherBlock(u"SavedDataVector").value_or(TslvStream::defaultHeaderBytes)};
}

}  // namespace varnock
