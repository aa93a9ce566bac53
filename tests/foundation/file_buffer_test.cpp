/*
 * Checks the layers that sit on top of a file: a buffer for mixed reading and writing, a writer
 * that reserves space ahead, and compressed sections with or without a cipher. All of them work on
 * CZMemoryFile, whose bytes can be attached before and detached afterwards to compare them with
 * the expected content. Compressed sections are written with compress or compressedStreamWrite,
 * then read back either whole through CZDecodeBuffer or in pieces through a CZFileBuffer on top of
 * the section.
 */
#include "foundation/buffers/file_buffer.h"

#include <gtest/gtest.h>

#include <random>

#include "foundation/buffers/decode_buffer.h"
#include "foundation/buffers/growing_writer.h"
#include "foundation/buffers/section_file.h"
#include "foundation/files/memory_files.h"
#include "support/text.h"

namespace varnock {
namespace {

using Bytes = std::vector<BYTE>;
using Origin = CZFileBase::Origin;

// The size is also the seed, so equal sizes give equal bytes and a failure can be repeated. Random
// bytes hardly shrink when compressed, so a large section stays large.
Bytes noise(std::size_t size) {
    std::mt19937 random(static_cast<unsigned>(size));
    Bytes bytes(size);
    for (BYTE& byte : bytes) byte = static_cast<BYTE>(random());
    return bytes;
}

// A buffered file must behave like a plain array, whatever is read, written and sought.
TEST(FileBuffer, BehavesLikeAnArray) {
    // The capacity seeds the generator too, which gives each capacity its own repeatable sequence
    // of steps.
    for (const std::uint32_t capacity : {0u, 1u, 64u, 1000u}) {
        SCOPED_TRACE(capacity);
        std::mt19937 random(capacity);
        // The limit is included: upTo(4) gives one of the five values 0 to 4.
        const auto upTo = [&](std::uint32_t limit) {
            return static_cast<std::uint32_t>(random() % (limit + 1));
        };
        CZMemoryFile file;
        CZFileBuffer buffer(&file, capacity);
        Bytes model;
        std::uint32_t position = 0;
        for (int step = 0; step < 20'000; ++step) {
            SCOPED_TRACE(step);
            // Four times out of five the count is at most 20, which often stays within a buffer.
            // Otherwise it may reach 2500, more than the largest capacity of 1000.
            const std::uint32_t count = upTo(upTo(4) ? 20 : 2500);
            switch (upTo(4)) {
                case 0: {
                    const Bytes data = noise(count);
                    ASSERT_EQ(buffer.write(data.data(), count), errors::none);
                    // The array grows only if the write passes its end: 20 bytes at position 90 of
                    // 100 make it 110 long, while at position 50 they just overwrite.
                    if (count && model.size() < position + count) model.resize(position + count);
                    std::copy(data.begin(), data.end(), model.begin() + position);
                    position += count;
                    break;
                }
                case 1:
                case 2: {
                    Bytes data(count);
                    std::uint32_t done = 0;
                    ASSERT_EQ(buffer.read(data.data(), count, done), errors::none);
                    const auto left = static_cast<std::uint32_t>(model.size()) - position;
                    // Reading past the end is no error. It delivers what is left: 20 bytes wanted
                    // at position 90 of 100 give 10.
                    ASSERT_EQ(done, std::min(count, left));
                    data.resize(done);
                    ASSERT_TRUE(std::equal(data.begin(), data.end(), model.begin() + position));
                    position += done;
                    break;
                }
                case 3: {
                    const auto length = static_cast<std::uint32_t>(model.size());
                    // The target lies between 0 and the length, so the position never passes the
                    // end and the subtraction for the rest in the read case can't wrap around.
                    const std::uint32_t target = upTo(length);
                    std::uint32_t reached = 0;
                    // Reaches the same target from the start, from the current position or from
                    // the end. The relative distance is computed with 64 bits, as it is negative
                    // when seeking backwards. From the end, the distance back is given as a
                    // positive number: for target 30 of 100 it is 70.
                    const ErrorNumber error =
                        upTo(1)   ? buffer.seek(target, Origin::begin, reached)
                        : upTo(1) ? buffer.seek(std::int64_t{target} - position, Origin::current, reached)
                                  : buffer.seek(length - target, Origin::end, reached);
                    ASSERT_EQ(error, errors::none);
                    ASSERT_EQ(reached, target);
                    position = target;
                    break;
                }
                default:
                    if (upTo(20) == 0) {
                        ASSERT_EQ(buffer.flush(), errors::none);
                        // The array follows the position that the buffer reports after a flush,
                        // instead of demanding that it stays.
                        position = buffer.getPosition();
                    }
            }
            ASSERT_EQ(buffer.getPosition(), position);
            ASSERT_EQ(buffer.getLength(), model.size());
        }
        // Only after closing must the file hold all that was written, so the whole content is
        // compared here and not after each step.
        ASSERT_EQ(buffer.close(), errors::none);
        EXPECT_TRUE(file.detach() == model);
    }
}

TEST(FileBuffer, CopiesIntoAnotherFile) {
    const Bytes data = noise(150'000);
    CZMemoryFile file;
    file.attach(data, 0);
    for (const std::uint32_t capacity : {0u, CZFileBuffer::defaultCapacity}) {
        CZMemoryFile target;
        CZFileBuffer buffer(&file, capacity);
        ASSERT_EQ(buffer.seekTo(10), errors::none);
        EXPECT_EQ(buffer.copyTo(target, 140'000), errors::none);
        EXPECT_EQ(buffer.getPosition(), 140'010u);
        // From 140010 only 9990 bytes are left. The call fails, but those bytes must have been
        // copied, as the next comparison covers the data to its end.
        EXPECT_EQ(buffer.copyTo(target, 10'000), errors::endOfFile);
        EXPECT_TRUE(target.detach() == Bytes(data.begin() + 10, data.end()));
    }
}

TEST(GrowingWriter, ReservesAheadAndCutsBack) {
    CZMemoryFile file;
    ASSERT_EQ(file.write("head", 4), errors::none);
    {
        // The first write reserves 100 bytes behind the 4 already there. 3 + 200 bytes don't fit
        // into them, so the file grows by one step, 104 + 4096 = 4200. finish cuts it back to the
        // bytes really written, 4 + 203 = 207.
        CZGrowingFileWriter writer(file, 16, {.initialReserve = 100, .step = 4096});
        ASSERT_EQ(writer.write("abc", 3), errors::none);
        EXPECT_EQ(file.getLength(), 104u);
        ASSERT_EQ(writer.write(noise(200).data(), 200), errors::none);
        EXPECT_EQ(file.getLength(), 4200u);
        EXPECT_EQ(writer.finish(), errors::none);
    }
    EXPECT_EQ(file.getLength(), 207u);
}

constexpr SectionCipher cipher{{1, 2, 3, 4}, {5, 6, 7, 8}};

TEST(CompressedSection, CanBeReadWholeAndInPieces) {
    for (const SectionCipher* used : {static_cast<const SectionCipher*>(nullptr), &cipher}) {
        for (const std::size_t size :
             {std::size_t{0}, std::size_t{1}, std::size_t{64512}, std::size_t{300'000}}) {
            SCOPED_TRACE(size);
            const Bytes data = noise(size);
            CZMemoryFile source;
            source.attach(data, 0);
            CZMemoryFile file;
            // Places the section at offset 4, so that code which takes the start of the file for
            // the start of the section fails.
            ASSERT_EQ(file.write("head", 4), errors::none);
            std::uint32_t packed = 0;
            ASSERT_EQ(CZZFileBufferCompressor::compress(source, file, used, packed), errors::none);
            EXPECT_EQ(file.getLength(), 4 + packed);

            CZMemoryFile copy;
            std::uint32_t expanded = 0;
            ASSERT_EQ(CZDecodeBuffer().compressedStreamRead(&file, 4, packed, copy, expanded, true, 0, used),
                      errors::none);
            EXPECT_EQ(expanded, size);
            EXPECT_TRUE(copy.detach() == data);
            // A section that is one byte short must be reported, even if nearly all of its data
            // could be expanded.
            EXPECT_EQ(
                CZDecodeBuffer().compressedStreamRead(&file, 4, packed - 1, copy, expanded, true, 0, used),
                errors::invalidRecord);

            // Seeks forwards and backwards, beyond what the buffer contains.
            CZZFileBufferCompressor section(file, 4, used);
            CZFileBuffer buffer(&section);
            for (const std::size_t start : {size / 2, size / 3, size, std::size_t{0}}) {
                ASSERT_EQ(buffer.seekTo(static_cast<std::uint32_t>(start)), errors::none);
                // One byte more than is left, so that the read has to notice the end of the
                // section. It also keeps the vector from being empty when start equals size.
                Bytes piece(size - start + 1);
                std::uint32_t done = 0;
                ASSERT_EQ(buffer.read(piece.data(), static_cast<std::uint32_t>(piece.size()), done),
                          errors::none);
                piece.resize(done);
                EXPECT_TRUE(piece == Bytes(data.begin() + static_cast<std::ptrdiff_t>(start), data.end()));
            }
        }
    }
}

// One byte above the limit is refused when compressing, and nothing is written to the target.
TEST(CompressedSection, HasALimitedLength) {
    CZMemoryFile source;
    source.attach(Bytes(CZZFileBufferCompressor::maxSectionLength + 1), 0);
    CZMemoryFile file;
    std::uint32_t packed = 0;
    EXPECT_EQ(CZZFileBufferCompressor::compress(source, file, nullptr, packed), errors::memoryFull);
    EXPECT_EQ(file.getLength(), 0u);
    // This way of writing accepts the length, which provides a section that is too long for the
    // reader. Seeking to its last byte still succeeds, and the error appears with the read.
    ASSERT_EQ(
        CZDecodeBuffer().compressedStreamWrite(&source, 0, source.getLength(), file, packed, false, nullptr),
        errors::none);
    CZZFileBufferCompressor section(file, 0, nullptr);
    std::uint32_t position = 0;
    EXPECT_EQ(section.seek(source.getLength() - 1, CZFileBase::Origin::begin, position), errors::none);
    BYTE last = 0;
    EXPECT_EQ(section.read(&last, 1, position), errors::invalidRecord);
}

TEST(CompressedSection, EndsWhenTheReaderIsCancelled) {
    // Answers that the user has cancelled whenever it is asked. Even a section of 100 bytes must
    // ask at least once before the read succeeds.
    struct Cancelled : CZDecodeBuffer {
        bool isCancelled() const override { return true; }
    };
    CZMemoryFile source;
    source.attach(Bytes(100), 0);
    CZMemoryFile file;
    CZMemoryFile copy;
    std::uint32_t length = 0;
    ASSERT_EQ(CZZFileBufferCompressor::compress(source, file, nullptr, length), errors::none);
    EXPECT_EQ(Cancelled().compressedStreamRead(&file, 0, length, copy, length, false, 0, nullptr),
              errors::userCancelled);
}

}  // namespace
}  // namespace varnock
