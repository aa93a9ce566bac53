#include "platform/crypto/aes.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/rand.h>

#include <algorithm>
#include <cstring>
#include <new>

#include "platform/objects/exceptions.h"

namespace varnock {

// Threads may still save reports while the process ends, when OpenSSL would have cleaned up.
[[maybe_unused]] static const int openSslLasts = OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);

AesCipher::AesCipher(const CipherBlock& key) : context_(EVP_CIPHER_CTX_new()) {
    auto* context = static_cast<EVP_CIPHER_CTX*>(context_);
    if (!context || EVP_EncryptInit_ex(context, EVP_aes_128_ecb(), nullptr, key.data(), nullptr) != 1) {
        EVP_CIPHER_CTX_free(context);
        throw std::bad_alloc();
    }
    EVP_CIPHER_CTX_set_padding(context, 0);
}

AesCipher::~AesCipher() {
    EVP_CIPHER_CTX_free(static_cast<EVP_CIPHER_CTX*>(context_));
}

void AesCipher::encryptBlocks(const BYTE* input, BYTE* output, std::size_t blockCount) const {
    int done = 0;
    // Unnoticed, a failure would leave the text in the clear.
    if (EVP_EncryptUpdate(static_cast<EVP_CIPHER_CTX*>(context_), output, &done, input,
                          static_cast<int>(blockCount * sizeof(CipherBlock))) != 1) {
        throw CResourceException();
    }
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
        // Each whole block's key stream comes from the cipher text before it, so many are made in one go.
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

void fillWithRandomBytes(void* bytes, std::size_t count) {
    if (RAND_bytes(static_cast<unsigned char*>(bytes), static_cast<int>(count)) != 1)
        throw CResourceException();
}

}  // namespace varnock
