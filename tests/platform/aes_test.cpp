#include "platform/crypto/aes.h"

#include <gtest/gtest.h>

#include <vector>

namespace varnock {
namespace {

// The published standard's example of AES-128 in cipher feedback mode.
constexpr CipherBlock key{0x2B, 0x7E, 0x15, 0x16, 0x28, 0xAE, 0xD2, 0xA6,
                          0xAB, 0xF7, 0x15, 0x88, 0x09, 0xCF, 0x4F, 0x3C};
constexpr CipherBlock vector{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
const std::vector<BYTE> plain{0x6B, 0xC1, 0xBE, 0xE2, 0x2E, 0x40, 0x9F, 0x96, 0xE9, 0x3D, 0x7E,
                              0x11, 0x73, 0x93, 0x17, 0x2A, 0xAE, 0x2D, 0x8A, 0x57, 0x1E, 0x03,
                              0xAC, 0x9C, 0x9E, 0xB7, 0x6F, 0xAC, 0x45, 0xAF, 0x8E, 0x51};
const std::vector<BYTE> enciphered{0x3B, 0x3F, 0xD9, 0x2E, 0xB7, 0x2D, 0xAD, 0x20, 0x33, 0x34, 0x49,
                                   0xF8, 0xE8, 0x3C, 0xFB, 0x4A, 0xC8, 0xA6, 0x45, 0x37, 0xA0, 0xB3,
                                   0xA9, 0x3F, 0xCD, 0xE3, 0xCD, 0xAD, 0x9F, 0x1C, 0xE5, 0x8B};

TEST(CfbStream, GivesThePublishedExampleInPiecesOfAnySize) {
    const AesCipher cipher(key);
    for (std::size_t piece = 1; piece <= plain.size(); ++piece) {
        SCOPED_TRACE(piece);
        std::vector<BYTE> bytes = plain;
        CfbStream forth(cipher, vector);
        CfbStream back(cipher, vector);
        for (std::size_t at = 0; at < bytes.size(); at += piece) {
            forth.encrypt(&bytes[at], std::min(piece, bytes.size() - at));
        }
        EXPECT_EQ(bytes, enciphered);
        for (std::size_t at = 0; at < bytes.size(); at += piece) {
            back.decrypt(&bytes[at], std::min(piece, bytes.size() - at));
        }
        EXPECT_EQ(bytes, plain);
    }
}

TEST(CfbStream, DecryptsManyBlocks) {
    const AesCipher cipher(key);
    std::vector<BYTE> bytes(100'000);
    for (std::size_t at = 0; at < bytes.size(); ++at) bytes[at] = static_cast<BYTE>(at * at / 7);
    std::vector<BYTE> changed = bytes;
    CfbStream(cipher, vector).encrypt(changed.data(), changed.size());
    EXPECT_NE(changed, bytes);
    CfbStream back(cipher, vector);
    back.decrypt(changed.data(), 5);
    back.decrypt(changed.data() + 5, changed.size() - 5);
    EXPECT_EQ(changed, bytes);
}

}  // namespace
}  // namespace varnock
