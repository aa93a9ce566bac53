// The codec for saved data, which compresses it and, if the document has a key, enciphers it.
#pragma once

#include <functional>

#include "foundation/buffers/decode_buffer.h"

namespace varnock {

class CZDoc;

// Compresses many pieces one after the other, and reports their progress as one total.
class CZBatchStreamCodec : public CZDecodeBuffer {
public:
    // Fills the buffer with the bytes from this offset on.
    using Source = std::function<ErrorNumber(DWORD offset, std::span<BYTE> buffer)>;
    // Receives the next bytes.
    using Sink = std::function<ErrorNumber(std::span<const BYTE> bytes)>;

    CZBatchStreamCodec(CZStatusSink* sink, DWORD scale) : CZDecodeBuffer(sink, scale) {}

    // Returns a source that reads from `bytes`, which must outlive it.
    static Source sourceOf(std::span<const BYTE> bytes);

    // Sets the total size of all pieces in bytes, and restarts the progress.
    void setOverallTotal(std::uint64_t total) noexcept;
    // Compresses `size` bytes of `source` to the current position of `destination`.
    ErrorNumber compress(DWORD size, const Source& source, CZFileBase& destination, DWORD& compressedLength,
                         const SectionCipher* cipher);
    // Expands a piece and passes all of its bytes to the sink, which may stop this with an error.
    static ErrorNumber expand(CZFileBase& file, DWORD offset, DWORD length, const SectionCipher* cipher,
                              const Sink& sink);

    std::uint32_t getCount() const override;
    std::uint32_t getDone() const override;
    std::uint32_t getSourceLength() const override { return size_; }
    std::uint32_t readSource(BYTE* buffer, std::uint32_t count, bool readFlag) override;

private:
    const Source* source_ = nullptr;
    DWORD size_ = 0;
    DWORD delivered_ = 0;
    ErrorNumber sourceError_;
    std::uint64_t overallTotal_ = 0;
    std::uint64_t consumed_ = 0;
};

// Returns the cipher for streams that are compressed in one piece, or none if there is no key. The key in the
// setting "SavedDataKey" takes precedence over the document's, and "SavedDataVector" is the initialisation
// vector. Files don't say whether a stream is enciphered, so readers try the cipher first and then read
// without it.
std::optional<SectionCipher> wholeStreamCipher(const CZDoc& document);

}  // namespace varnock
