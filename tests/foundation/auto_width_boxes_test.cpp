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
    combo.setAutoWidth(true);
    checkFollowsWidest(combo, &ComboBox::droppedWidth);
}

TEST(AutoWidthBoxes, makeRoomForAScrollBar) {
    CZAutoWidthComboBox combo;
    const RECT low{100, 50, 110, 70}, high{100, 50, 110, 87}, moved{101, 50, 111, 87}, wide{0, 0, 2000, 20};
    combo.addString(u"an item that is wider than ten pixels");
    EXPECT_EQ(combo.placeList(low, 20), low);
    EXPECT_EQ(combo.droppedWidth(), 0);
    combo.setAutoWidth(true);
    EXPECT_EQ(combo.placeList(wide, 20), wide);
    EXPECT_EQ(combo.placeList(low, 20), high);
    int closed = 0;
    combo.onListClosed = [&] { ++closed; };
    for (int round = 1; round <= 2; ++round) {
        EXPECT_EQ(combo.placeList(high, 20), moved);
        EXPECT_EQ(combo.placeList(moved, 20), moved) << "an open list must be moved only once";
        combo.listClosed();
        EXPECT_EQ(closed, round);
    }
}

}  // namespace
}  // namespace varnock
