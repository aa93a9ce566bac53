#include "platform/memory/global_blocks.h"

#include <gtest/gtest.h>

#include <set>

namespace varnock {

TEST(GlobalBlocks, KeepTheirExactSizeAndContent) {
    const BYTE content[] = {1, 2, 3};
    GlobalBlockPtr block = GlobalBlock::copyOf(content);
    ASSERT_TRUE(block->resize(5));
    EXPECT_EQ(block->size(), 5u);
    ASSERT_TRUE(block->resize(2));
    ASSERT_TRUE(block->resize(4));
    EXPECT_TRUE(std::ranges::equal(block->bytes(), std::initializer_list<BYTE>{1, 2, 0, 0}));
    EXPECT_FALSE(GlobalBlock::allocate(std::size_t{1} << 62));
    EXPECT_FALSE(block->resize(std::size_t{1} << 62));
    EXPECT_EQ(block->size(), 4u);
}

TEST(HandleTable, AnswersOnlyOpenHandlesOfTheRightKind) {
    HandleTable& table = HandleTable::instance();
    GlobalBlockPtr block = GlobalBlock::allocate(8);
    const Handle handle = table.open(block);
    ASSERT_GT(handle, 0);
    EXPECT_EQ(table.find<GlobalBlock>(handle), block);
    EXPECT_FALSE(table.find(handle, HandleKind::bitmap));
    EXPECT_EQ(table.take<GlobalBlock>(handle), block);

    std::set<Handle> later;
    for (int i = 0; i < 5000; ++i) {
        const Handle next = table.open(block);
        ASSERT_GT(next, 0);
        EXPECT_TRUE(later.insert(next).second);
        EXPECT_TRUE(table.close(next));
    }
    for (const Handle wrong : {handle, 0, -1, 0x7FFFFFFF}) {
        EXPECT_FALSE(table.find<GlobalBlock>(wrong));
        EXPECT_FALSE(table.close(wrong));
    }
    EXPECT_EQ(table.open({}), 0);
}

}  // namespace varnock
