// AES with a 16-byte key in cipher-feedback mode, and the system's random bytes.
#pragma once

#include <array>
#include <cstddef>
#include <memory>

#include "platform/base/types.h"

struct aes128_ctx;  // defined by the nettle library

namespace varnock {

// A key, an initial vector or a block of data.
using CipherBlock = std::array<BYTE, 16>;

class AesCipher {
public:
    explicit AesCipher(const CipherBlock& key);
    ~AesCipher();

    void encryptBlocks(const BYTE* input, BYTE* output, std::size_t blockCount) const;

private:
    std::unique_ptr<aes128_ctx> context_;
};

// Encrypts or decrypts bytes in place. Each call continues where the previous one stopped. The cipher must
// outlive the stream.
class CfbStream {
public:
    CfbStream(const AesCipher& cipher, const CipherBlock& initialVector);

    void encrypt(void* bytes, std::size_t count);
    void decrypt(void* bytes, std::size_t count);

private:
    void nextKeyStream();

    const AesCipher& cipher_;
    // The current block of the key stream. Its used bytes are replaced by cipher text, from which the next
    // block is made.
    CipherBlock block_;
    std::size_t used_ = sizeof(CipherBlock);
};

CipherBlock randomBlock();

}  // namespace varnock
