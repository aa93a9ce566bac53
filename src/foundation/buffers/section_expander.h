// Expands a section: a part of a file that is compressed with zlib and usually encrypted.
#pragma once

#include <functional>
#include <optional>
#include <span>

#include "foundation/buffers/zlib_stream.h"
#include "foundation/errors/error_number.h"
#include "platform/crypto/aes.h"
#include "platform/memory/kept_blocks.h"

namespace varnock {

struct SectionCipher {
    CipherBlock key;
    CipherBlock initialVector;
};

// The state of a cipher that encrypts or decrypts one section.
class SectionCoder {
public:
    explicit SectionCoder(const SectionCipher& cipher)
        : cipher_(cipher.key), stream_(cipher_, cipher.initialVector) {}
    CfbStream* operator->() noexcept { return &stream_; }

private:
    AesCipher cipher_;
    CfbStream stream_;
};

class SectionExpander {
public:
    // Reads the next bytes of the section into `buffer`; sets `done` to 0 at its end.
    using Source = std::function<ErrorNumber(std::span<BYTE> buffer, std::uint32_t& done)>;

    SectionExpander(const SectionCipher* cipher, Source source);

    // Reads fewer bytes than `output` can take only at the end of the section. Returns invalidRecord if the
    // section is damaged or incomplete.
    ErrorNumber read(std::span<BYTE> output, std::uint32_t& done);

private:
    Source source_;
    std::optional<SectionCoder> cipher_;
    ZlibStream zlib_{nullptr, nullptr};
    KeptBytes piece_;
    std::span<const BYTE> input_;
    bool ended_ = false;
};

}  // namespace varnock
