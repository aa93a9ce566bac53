// Saved data is compressed and, when the document has a key, enciphered.
#pragma once

#include <functional>

#include "foundation/buffers/decode_buffer.h"

namespace varnock {

class CZDoc;

// Works on many pieces in turn and reports their progress against one total.
class CZBatchStreamCodec : public CZDecodeBuffer {
public:
    // Fills the buffer with the bytes from this offset on.
    using Source = std::function<ErrorNumber(DWORD offset, std::span<BYTE> buffer)>;
    // Takes the next bytes.
    using Sink = std::function<ErrorNumber(std::span<const BYTE> bytes)>;

    CZBatchStreamCodec(CZStatusSink* sink, DWORD scale) : CZDecodeBuffer(sink, scale) {}

    // For bytes in memory, which the source must not outlive.
    static Source sourceOf(std::span<const BYTE> bytes);

    // The bytes of all pieces together; progress starts again.
    void setOverallTotal(std::uint64_t total) noexcept;
    // Writes at the destination's position.
    ErrorNumber compress(DWORD size, const Source& source, CZFileBase& destination, DWORD& compressedLength,
                         const SectionCipher* cipher);
    // Whatever the piece expands to goes to the sink, which may refuse it.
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

// For streams that are compressed in one piece: the settings "SavedDataKey" and "SavedDataVector", else the
// document's key, else none. Nothing in a file tells whether it was used, so readers try it first and then do
// without.
std::optional<SectionCipher> wholeStreamCipher(const CZDoc& document);

}  // namespace varnock
