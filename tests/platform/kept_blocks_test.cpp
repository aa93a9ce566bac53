#include "platform/memory/kept_blocks.h"

#include <gtest/gtest.h>
#include <malloc.h>

#include <thread>

#include "platform/base/types.h"

namespace varnock {

TEST(KeptBlocks, AreNeverGivenToTwoThreadsAtOnce) {
    const auto work = [](BYTE mark) {
        for (std::size_t round = 0; round < 45; ++round) {
            // The sizes range from too small to too large for the block to be kept.
            const std::size_t size = (std::size_t{8} << 10 << round % 9) + round;
            const KeptVector<BYTE> first(size, mark);
            const KeptVector<BYTE> second(size, mark);
            std::this_thread::yield();
            ASSERT_EQ(first, second);
            ASSERT_EQ(first.back(), mark);
        }
    };
    std::vector<std::jthread> threads;
    for (const BYTE mark : {1, 2, 3, 4}) threads.emplace_back(work, mark);
}

TEST(KeptBlocks, AreKeptWithinABound) {
    const auto memoryInUse = [] {
        const auto info = ::mallinfo2();
        return info.uordblks + info.hblkhd;
    };
    const std::size_t before = memoryInUse();
    for (const std::size_t size : {16 << 10, 100 << 10, 1 << 20}) {
        std::vector<KeptVector<BYTE>> many;
        for (std::size_t total = 0; total < 32 << 20; total += size) many.emplace_back(size);
    }
    EXPECT_LT(memoryInUse(), before + (16 << 20));
}

TEST(KeptBlocks, AreEmptyOnceTheirBytesHaveMoved) {
    KeptBytes bytes(100);
    EXPECT_EQ(KeptBytes(std::move(bytes)).size(), 100);
    EXPECT_EQ(bytes.size(), 0);
}

}  // namespace varnock
