// Expands imploded data.
#include <algorithm>
#include <new>

#include "foundation/buffers/compression_entries.h"
#include "prefix_codes.h"

namespace varnock {
namespace {

using namespace imploded;

// Turns a stream of prefix-coded bytes and copies back into plain data, pulling input and pushing
// output through two callbacks. `run` checks the two header bytes, then decodes one item at a
// time. Bytes and copies alike go through `put` into a circular window, which is both the output
// buffer and the history that copies read from. The helpers report trouble only by setting
// `cutOff_` or `failed_`, which `run` tests between items.
class Exploder {
public:
    Exploder(CompressionRead* read, CompressionWrite* write, void* parameter)
        : read_(read), write_(write), parameter_(parameter) {}

    unsigned run() {
        const unsigned type = take(8);
        const unsigned lowBits = take(8);
        if (type > textCompression || lowBits < 4 || lowBits > 6) return badCompressedData;
        while (!cutOff_) {
            if (!take(1)) {
                put(static_cast<char>(type ? takeSymbol(byteCode) : take(8)));
            } else {
                const LengthClass& lengths = lengthClasses[takeSymbol(lengthCode)];
                const unsigned length = lengths.base + take(lengths.extraBits);
                if (length == endLength) break;
                // Copies of the shortest length have 2 low bits whatever the header says, so they
                // reach back at most 63 * 4 + 3 + 1 = 256 bytes.
                const unsigned low = length == minCopyLength ? lowBitsOfShortest : lowBits;
                const unsigned high = takeSymbol(distanceCode) << low;
                const unsigned distance = high + take(low) + 1;
                // Until the window has wrapped once, nothing lies before its start, and the part
                // not yet written is uninitialised.
                if (distance > position_ && !wrapped_) return badCompressedData;
                for (unsigned left = length; left; --left) {
                    // The difference may wrap below zero, which the modulo undoes: position 10 and
                    // distance 20 give 4086. Going byte by byte lets a copy longer than its
                    // distance repeat bytes it has just written.
                    put(window_[(position_ - distance) % windowSize]);
                }
            }
            if (failed_) return compressionAborted;
        }
        if (cutOff_) return badCompressedData;
        return flush() ? compressionDone : compressionAborted;
    }

private:
    // Reads until `count` bits are available. After the end of the data, the missing bits are 0, and `drop`
    // notices if they are used.
    void need(unsigned count) {
        while (available_ < count) {
            if (next_ == end_) {
                unsigned size = sizeof input_;
                next_ = 0;
                end_ = std::min<unsigned>(read_(input_, &size, parameter_), sizeof input_);
                if (!end_) return;
            }
            bits_ |= static_cast<unsigned>(static_cast<unsigned char>(input_[next_++])) << available_;
            available_ += 8;
        }
    }
    void drop(unsigned count) {
        if (count > available_) cutOff_ = true;
        available_ -= std::min(count, available_);
        bits_ >>= count;
    }
    unsigned take(unsigned count) {
        need(count);
        const unsigned value = bits_ & ((1u << count) - 1);
        drop(count);
        return value;
    }
    template <unsigned symbolCount, unsigned longest>
    unsigned takeSymbol(const PrefixCode<symbolCount, longest>& code) {
        need(longest);
        // The last code may be shorter than `longest`, so `drop` tests only the bits that the
        // match uses.
        const auto match = code.match(bits_);
        drop(match.length);
        return match.symbol;
    }

    void put(char byte) {
        window_[position_++] = byte;
        if (position_ < windowSize) return;
        // `flush` takes its size from `position_`, so it must run before the reset. The window
        // keeps its bytes for later copies.
        if (!flush()) failed_ = true;
        position_ = 0;
        wrapped_ = true;
    }
    bool flush() {
        unsigned size = position_;
        return !size || write_(window_, &size, parameter_) == position_;
    }

    CompressionRead* read_;
    CompressionWrite* write_;
    void* parameter_;
    unsigned bits_ = 0;
    unsigned available_ = 0;
    unsigned next_ = 0;
    unsigned end_ = 0;
    unsigned position_ = 0;
    bool wrapped_ = false;
    bool cutOff_ = false;
    bool failed_ = false;
    char input_[2048];
    char window_[windowSize];
};
static_assert(sizeof(Exploder) <= explodeWorkSize);

}  // namespace
}  // namespace varnock

extern "C" __attribute__((visibility("default"))) unsigned explode(CompressionRead* read,
                                                                   CompressionWrite* write, char* work,
                                                                   void* parameter) {
    // The object lives in the caller's work area, which must hold at least `sizeof(Exploder)`
    // bytes.
    return (new (work) varnock::Exploder(read, write, parameter))->run();
}
