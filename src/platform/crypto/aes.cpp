#include "platform/crypto/aes.h"

#include <nettle/aes.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "platform/objects/exceptions.h"

namespace varnock {

AesCipher::AesCipher(const CipherBlock& key) : context_(new aes128_ctx) {
    aes128_set_encrypt_key(context_.get(), key.data());
}

AesCipher::~AesCipher() = default;

void AesCipher::encryptBlocks(const BYTE* input, BYTE* output, std::size_t blockCount) const {
    aes128_encrypt(context_.get(), blockCount * sizeof(CipherBlock), output, input);
}

CfbStream::CfbStream(const AesCipher& cipher, const CipherBlock& initialVector)
    : cipher_(cipher), block_(initialVector) {}

void CfbStream::nextKeyStream() {
    cipher_.encryptBlocks(block_.data(), block_.data(), 1);
    used_ = 0;
}

void CfbStream::encrypt(void* bytes, std::size_t count) {
    auto* next = static_cast<BYTE*>(bytes);
    auto* const end = next + count;
    while (next != end) {
        if (used_ == block_.size()) nextKeyStream();
        const std::size_t part = std::min<std::size_t>(end - next, block_.size() - used_);
        for (std::size_t index = 0; index < part; ++index) next[index] = block_[used_ + index] ^= next[index];
        next += part;
        used_ += part;
    }
}

void CfbStream::decrypt(void* bytes, std::size_t count) {
    auto* next = static_cast<BYTE*>(bytes);
    auto* const end = next + count;
    while (next != end) {
        // Decrypts many blocks at once, which is faster. Encryption can't do this, because it needs the
        // result of each block for the next one.
        constexpr std::size_t batch = 256;
        const std::size_t blocks = std::min<std::size_t>((end - next) / block_.size(), batch);
        if (blocks && used_ == block_.size()) {
            const std::size_t size = blocks * block_.size();
            BYTE keyStream[batch * sizeof(CipherBlock)];
            std::memcpy(keyStream, block_.data(), block_.size());
            std::memcpy(keyStream + block_.size(), next, size - block_.size());
            std::memcpy(block_.data(), next + size - block_.size(), block_.size());
            cipher_.encryptBlocks(keyStream, keyStream, blocks);
            for (std::size_t index = 0; index < size; ++index) next[index] ^= keyStream[index];
            next += size;
            continue;
        }
        if (used_ == block_.size()) nextKeyStream();
        for (; next != end && used_ != block_.size(); ++next, ++used_) {
            const BYTE cipherText = *next;
            *next ^= block_[used_];
            block_[used_] = cipherText;
        }
    }
}

CipherBlock randomBlock() {
    CipherBlock block;
    if (::getentropy(block.data(), block.size()) != 0) throw CResourceException();
    return block;
}

}  // namespace varnock
