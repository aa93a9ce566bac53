// The fixed prefix codes of imploded data.
//
// Data begins with two bytes: whether bytes are coded (1) or stored as they are (0), and the number of low
// bits (4 to 6) of a distance. Then come bits, beginning with the lowest of each byte. After a 0 comes a
// byte; after a 1 a copy of earlier bytes, as a length and a distance. Length 519 ends the data.
#pragma once

#include <array>
#include <cstdint>

namespace varnock::imploded {

inline constexpr unsigned windowSize = 4096;
inline constexpr unsigned minCopyLength = 2;
inline constexpr unsigned endLength = 519;
inline constexpr unsigned lowBitsOfShortest = 2;

// A prefix code. Shorter codes are assigned first, and codes of the same length in the order of their
// symbols. Codes are stored from their first bit on, each bit inverted.
template <unsigned symbolCount, unsigned longest>
class PrefixCode {
public:
    struct Code {
        std::uint16_t bits;
        std::uint8_t length;
    };
    struct Match {
        std::uint8_t symbol;
        std::uint8_t length;
    };

    // Each run has a code length in its low four bits, and in the others how many further symbols share it.
    template <std::size_t runCount>
    constexpr explicit PrefixCode(const std::uint8_t (&runs)[runCount]) {
        unsigned filled = 0;
        for (const std::uint8_t run : runs) {
            for (int left = run >> 4; left >= 0; --left) codes_[filled++].length = run & 15;
        }
        unsigned next = 0;
        for (unsigned length = 1; length <= longest; ++length, next <<= 1) {
            for (unsigned symbol = 0; symbol < symbolCount; ++symbol) {
                if (codes_[symbol].length == length) add(symbol, length, next++);
            }
        }
    }

    constexpr const Code& code(unsigned symbol) const { return codes_[symbol]; }
    // Returns the symbol at the beginning of the next bits. Every combination of bits begins with a symbol.
    constexpr const Match& match(unsigned bits) const { return matches_[bits & (matches_.size() - 1)]; }

    constexpr bool isComplete() const {
        for (const Match& match : matches_) {
            if (!match.length) return false;
        }
        return true;
    }

private:
    constexpr void add(unsigned symbol, unsigned length, unsigned number) {
        unsigned bits = 0;
        for (unsigned bit = 0; bit < length; ++bit) bits |= (~number >> bit & 1) << (length - 1 - bit);
        codes_[symbol].bits = static_cast<std::uint16_t>(bits);
        for (unsigned rest = bits; rest < matches_.size(); rest += 1u << length) {
            matches_[rest] = {static_cast<std::uint8_t>(symbol), static_cast<std::uint8_t>(length)};
        }
    }

    std::array<Code, symbolCount> codes_{};
    std::array<Match, std::size_t{1} << longest> matches_{};
};

inline constexpr std::uint8_t byteRuns[]{
    11, 124, 8,  7,  28, 7,  188, 13,  76,  4,   10,  8,   12, 10, 12, 10, 8,  23, 8,  9,  7,  6,  7,  8,  7,
    6,  55,  8,  23, 24, 12, 11,  7,   9,   11,  12,  6,   7,  22, 5,  7,  24, 6,  11, 9,  6,  7,  22, 7,  11,
    38, 7,   9,  8,  25, 11, 8,   11,  9,   12,  8,   12,  5,  38, 5,  38, 5,  11, 7,  5,  6,  21, 6,  10, 53,
    8,  7,   24, 10, 27, 44, 253, 253, 253, 252, 252, 252, 13, 12, 45, 12, 45, 12, 61, 12, 45, 44, 173};
inline constexpr PrefixCode<256, 13> byteCode(byteRuns);

// A length is coded as its class; the extra bits that follow are added to the class's base.
inline constexpr std::uint8_t lengthRuns[]{2, 35, 36, 53, 38, 23};
inline constexpr PrefixCode<16, 7> lengthCode(lengthRuns);
struct LengthClass {
    std::uint16_t base;
    std::uint8_t extraBits;
};
inline constexpr LengthClass lengthClasses[16]{{3, 0},  {2, 0},  {4, 0},   {5, 0},  {6, 0},  {7, 0},
                                               {8, 0},  {9, 0},  {10, 1},  {12, 2}, {16, 3}, {24, 4},
                                               {40, 5}, {72, 6}, {136, 7}, {264, 8}};

// The code for the high bits of a distance. The low bits follow without a code.
inline constexpr std::uint8_t distanceRuns[]{2, 20, 53, 230, 247, 151, 248};
inline constexpr PrefixCode<64, 8> distanceCode(distanceRuns);
static_assert(byteCode.isComplete() && lengthCode.isComplete() && distanceCode.isComplete());

}  // namespace varnock::imploded
