// Implodes data: compares each position with earlier ones that begin alike, and uses the longest copy unless
// the next byte begins a longer one.
#include <algorithm>
#include <bit>
#include <cstring>
#include <new>

#include "foundation/buffers/compression_entries.h"
#include "prefix_codes.h"

namespace varnock {
namespace {

using namespace imploded;

// Compresses a stream into prefix-coded bytes and copies, using callbacks for input and output.
// `fill` keeps a sliding text buffer supplied, `advance` enters each position it passes into hash
// chains, and `findCopy` follows a chain to the longest earlier match. `run` looks one position
// ahead before it settles on a copy, and the put methods pack the result into `output_`.
// `findCopy` must run before `advance` enters the current position, or that position would match
// itself.
class Imploder {
public:
    Imploder(CompressionRead* read, CompressionWrite* write, void* parameter, unsigned type,
             unsigned dictionarySize)
        : read_(read),
          write_(write),
          parameter_(parameter),
          coded_(type == textCompression),
          lowBits_(static_cast<unsigned>(std::countr_zero(dictionarySize)) - 6),
          dictionarySize_(dictionarySize) {
        std::fill(std::begin(newest_), std::end(newest_), nowhere);
        std::fill(std::begin(older_), std::end(older_), nowhere);
    }

    unsigned run() {
        put(coded_, 8);
        put(lowBits_, 8);
        fill();
        Copy copy = findCopy();
        while (position_ < end_) {
            advance(1);
            const Copy next = findCopy();
            // `copy` starts at `position_ - 1` and `next` at `position_`. If they have lengths 5
            // and 6, one byte is written alone and the longer copy becomes the candidate. If both
            // have length 5, the first is written and the other 4 bytes it covers are passed over.
            if (copy.length < minWorthwhileLength || next.length > copy.length) {
                putByte(text_[position_ - 1]);
                copy = next;
            } else {
                putCopy(copy);
                advance(copy.length - 1);
                copy = findCopy();
            }
            if (failed_) return compressionAborted;
        }
        putLength(endLength);
        // With 3 bits pending this makes 10, so one byte goes out and the 2 zero bits left are
        // dropped. With none pending, 7 is too few to add a byte.
        put(0, 7);  // completes the last byte
        return flush() ? compressionDone : compressionAborted;
    }

private:
    // The format also has copies of two bytes, which save next to nothing.
    static constexpr unsigned minWorthwhileLength = 3;
    // One less than the format could express, because 519 marks the end of the data.
    static constexpr unsigned maxCopyLength = endLength - 1;
    // Positions stay at or below 12288, so they fit 16 bits and cannot be mistaken for `nowhere`.
    static constexpr unsigned textSize = 3 * windowSize;
    static constexpr unsigned hashSize = 4096;
    static constexpr unsigned maxComparisons = 64;
    static constexpr std::uint16_t nowhere = 0xFFFF;

    struct Copy {
        unsigned length = 0;
        unsigned distance = 0;
    };

    unsigned hashAt(unsigned place) const {
        const unsigned three = static_cast<unsigned char>(text_[place]) |
                               static_cast<unsigned char>(text_[place + 1]) << 8 |
                               static_cast<unsigned char>(text_[place + 2]) << 16;
        // Keeps the top 12 bits of the 32-bit product, so the result is below `hashSize`; the two
        // must change together. Different bytes can share a hash, which `findCopy` settles by
        // comparing the text.
        return three * 2654435761u >> 20;
    }

    // Reads more data. Keeps the dictionary before `position_`, and at least enough for the longest copy
    // after it.
    void fill() {
        if (end_ - position_ > maxCopyLength || atEnd_) return;
        // Moving by exactly one window leaves at least `windowSize` bytes before `position_`,
        // enough for the largest dictionary. It also leaves `place % windowSize` unchanged, so
        // entries of `older_` stay at their index and only their values need adjusting: position
        // 8200 becomes 4104, still index 8.
        if (position_ >= 2 * windowSize) {
            std::memmove(text_, text_ + windowSize, end_ - windowSize);
            const auto move = [](std::uint16_t& place) {
                const bool passed = place == nowhere || place < windowSize;
                place = passed ? nowhere : static_cast<std::uint16_t>(place - windowSize);
            };
            std::for_each(std::begin(newest_), std::end(newest_), move);
            std::for_each(std::begin(older_), std::end(older_), move);
            position_ -= windowSize;
            end_ -= windowSize;
        }
        while (end_ < textSize && !atEnd_) {
            unsigned size = textSize - end_;
            const unsigned done = std::min(read_(text_ + end_, &size, parameter_), textSize - end_);
            end_ += done;
            atEnd_ = done == 0;
        }
    }

    void advance(unsigned count) {
        for (; count; --count, ++position_) {
            // `hashAt` reads three bytes. `fill` keeps at least 519 bytes ahead until the input
            // ends, and the longest advance is 517, whose last position needs bytes up to 516 + 3
            // = 519. So only the last two bytes of the data are left out.
            if (position_ + minWorthwhileLength <= end_) {
                std::uint16_t& newest = newest_[hashAt(position_)];
                older_[position_ % windowSize] = newest;
                newest = static_cast<std::uint16_t>(position_);
            }
        }
        fill();
    }

    Copy findCopy() const {
        Copy best;
        const unsigned longest = std::min(end_ - position_, maxCopyLength);
        if (longest < minWorthwhileLength) return best;
        unsigned place = newest_[hashAt(position_)];
        for (unsigned left = maxComparisons; left && place != nowhere; --left) {
            const unsigned distance = position_ - place;
            // Chains run from newer to older positions, so the rest would be too far away as well.
            if (distance > dictionarySize_) break;
            const auto differing =
                std::mismatch(text_ + position_, text_ + position_ + longest, text_ + place);
            // The match may run past `position_` into the bytes being matched, as in a run of one
            // byte with distance 1; the decoder repeats such bytes as it writes them.
            const auto length = static_cast<unsigned>(differing.first - (text_ + position_));
            // Among equal lengths the nearest copy is kept, since it is met first.
            if (length > best.length) best = {length, distance};
            if (length == longest) break;
            // The end of a chain, `nowhere`, is larger than any position, so the test below stops
            // there too.
            const unsigned older = older_[place % windowSize];
            // Stops if a newer position has overwritten this entry of `older_`.
            if (older >= place) break;
            place = older;
        }
        return best.length < minWorthwhileLength ? Copy{} : best;
    }

    void put(unsigned value, unsigned count) {
        // At most 7 bits are pending and codes have at most 13, so 32 bits suffice. `value` must
        // have no bits beyond `count`, or they would spoil what follows.
        bits_ |= value << pending_;
        for (pending_ += count; pending_ >= 8; pending_ -= 8, bits_ >>= 8) {
            output_[filled_++] = static_cast<char>(bits_);
            if (filled_ == sizeof output_ && !flush()) failed_ = true;
        }
    }
    template <class Code>
    void putSymbol(const Code& code, unsigned symbol) {
        put(code.code(symbol).bits, code.code(symbol).length);
    }
    void putByte(char byte) {
        put(0, 1);
        if (coded_) {
            putSymbol(byteCode, static_cast<unsigned char>(byte));
        } else {
            put(static_cast<unsigned char>(byte), 8);
        }
    }
    void putLength(unsigned length) {
        unsigned symbol = 15;
        while (lengthClasses[symbol].base > length) --symbol;
        // The first two classes are out of order, with bases 3 and 2, so for length 3 the search
        // stops at class 1. For other lengths it is right: 100 gives class 13 with base 72, and 28
        // as extra bits.
        if (length == lengthClasses[0].base) symbol = 0;
        put(1, 1);
        putSymbol(lengthCode, symbol);
        put(length - lengthClasses[symbol].base, lengthClasses[symbol].extraBits);
    }
    void putCopy(const Copy& copy) {
        putLength(copy.length);
        // Distances are stored less one. With 4 low bits, distance 100 becomes 99: high part 6,
        // low part 3.
        const unsigned distance = copy.distance - 1;
        putSymbol(distanceCode, distance >> lowBits_);
        put(distance & ((1u << lowBits_) - 1), lowBits_);
    }
    bool flush() {
        unsigned size = filled_;
        const bool written = !filled_ || write_(output_, &size, parameter_) == filled_;
        // Emptied even after a failed write, so that `put` stays within `output_` until `run`
        // notices `failed_`.
        filled_ = 0;
        return written;
    }

    CompressionRead* read_;
    CompressionWrite* write_;
    void* parameter_;
    bool coded_;
    unsigned lowBits_;
    unsigned dictionarySize_;
    bool atEnd_ = false;
    bool failed_ = false;
    unsigned position_ = 0;
    unsigned end_ = 0;
    unsigned bits_ = 0;
    unsigned pending_ = 0;
    unsigned filled_ = 0;
    char output_[2048];
    char text_[textSize];
    // The newest position of each hash, and for each position the previous one with the same hash.
    std::uint16_t newest_[hashSize];
    std::uint16_t older_[windowSize];
};
static_assert(sizeof(Imploder) <= implodeWorkSize);

}  // namespace
}  // namespace varnock

extern "C" __attribute__((visibility("default"))) unsigned implode(CompressionRead* read,
                                                                   CompressionWrite* write, char* work,
                                                                   void* parameter, const unsigned* type,
                                                                   const unsigned* dictionarySize) {
    // Both values are checked before the object is built, because the constructor derives
    // `lowBits_` from the size: 1024 gives 10 - 6 = 4, and 4096 gives 6.
    if (*type > varnock::textCompression) return varnock::badCompressionType;
    if (*dictionarySize != 1024 && *dictionarySize != 2048 && *dictionarySize != 4096) {
        return varnock::badDictionarySize;
    }
    return (new (work) varnock::Imploder(read, write, parameter, *type, *dictionarySize))->run();
}
