#include "foundation/controls/auto_width_boxes.h"

#include <gtest/gtest.h>

namespace varnock {
namespace {

template <class Box, class Base>
void checkFollowsWidest(Box& box, LONG (Base::*width)() const noexcept) {
    const TextView shortText = u"kurz", middle = u"a longer item", longest = u"the longest item of them all";
    box.addString(longest);
    box.addString(shortText);
    box.insertString(0, middle);
    EXPECT_EQ((box.*width)(), itemWidth(longest, {}));
    EXPECT_FALSE(box.deleteString(3));
    EXPECT_TRUE(box.deleteString(1));
    EXPECT_EQ((box.*width)(), itemWidth(middle, {}));
    LOGFONTW large;
    large.lfHeight = -40;
    box.setFont(DeviceFont::create(large));
    EXPECT_GT((box.*width)(), 2 * itemWidth(middle, {}));
    box.resetContent();
    EXPECT_EQ((box.*width)(), 0);
}

TEST(AutoWidthBoxes, followTheirWidestItem) {
    CZExtentListBox list;
    checkFollowsWidest(list, &ListBox::horizontalExtent);
    CZAutoWidthComboBox combo;
    checkFollowsWidest(combo, &ComboBox::droppedWidth);
}

TEST(AutoWidthBoxes, makeRoomForAScrollBar) {
    CZAutoWidthComboBox combo;
    EXPECT_EQ(combo.listSize({10, 20}, 20), (SIZE{10, 20}));
    combo.addString(u"an item that is wider than ten pixels");
    EXPECT_EQ(combo.listSize({10, 20}, 20), (SIZE{10, 37}));
    EXPECT_EQ(combo.listSize({10, 40}, 20), (SIZE{10, 40}));
    EXPECT_EQ(combo.listSize({2000, 20}, 20), (SIZE{2000, 20}));
}

}  // namespace
}  // namespace varnock
