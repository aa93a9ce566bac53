#include "model/objects/picture_crop.h"

#include <gtest/gtest.h>

#include "foundation/files/memory_files.h"
#include "model/objects/lengths.h"

namespace varnock {
namespace {

void expectCuts(const PictureCrop& crop, LONG left, LONG right) {
    EXPECT_EQ(crop.left, left);
    EXPECT_EQ(crop.right, right);
}

TEST(PictureCrop, MapsBetweenThePictureAndThePartShown) {
    PictureCrop crop{100, -50, 200, 0, 500, 2000};
    const SIZE shown = crop.mapPointToPicture({1440, 1440});
    EXPECT_EQ(shown.cx, 570);
    EXPECT_EQ(shown.cy, 2980);
    const SIZE natural = crop.mapPointFromPicture(shown);
    EXPECT_EQ(natural.cx, 1440);
    EXPECT_EQ(natural.cy, 1440);
    const RECT full = crop.getFullRect({1000, 1000, 1570, 3980}, {1440, 1440});
    EXPECT_EQ(full.left, 950);
    EXPECT_EQ(full.right, 1670);
    EXPECT_EQ(full.top, 1099);

    crop.horizontalScale = 0;
    EXPECT_EQ(crop.mapPointFromPicture({720, 720}).cx, 1020);
    crop.horizontalScale = 2'000'000'000;
    EXPECT_EQ(crop.mapPointToPicture({1440, 1440}).cx, maxLength);
}

TEST(PictureCrop, KeepsABitOfThePictureVisible) {
    PictureCrop crop{.left = 600, .right = 500};
    crop.clampCrop({1000, 1000});
    expectCuts(crop, 600, 220);
    crop = {.left = 5000, .right = 2000000000};
    crop.clampCrop({1000, 1000});
    expectCuts(crop, 820, 0);
    crop = {.left = 1200, .right = -500};
    crop.clampCrop({1000, 1000});
    expectCuts(crop, 820, -500);
    crop = {.left = 10, .right = -20};
    crop.clampCrop({150, 1000});
    expectCuts(crop, 0, -20);
}

TEST(PictureCrop, ScalesThePartShownToASize) {
    PictureCrop crop;
    crop.computeScales({1440, 1440}, {720, 2880});
    EXPECT_EQ(crop.horizontalScale, 500);
    EXPECT_EQ(crop.verticalScale, 2000);
    // Keeps the scales, because a picture without a size can't be scaled to anything.
    crop.computeScales({0, 0}, {0, 0});
    EXPECT_EQ(crop.horizontalScale, 500);
}

TEST(PictureCrop, KeepsItsMarginsInRecords) {
    PictureCrop crop{-100, 20, -1, 4, 800, 900};
    TslvStream stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
    ASSERT_EQ(saveFields(stream, crop), errors::none);
    // Records of older versions end after the scales, and have lost the signs of the margins.
    ASSERT_EQ(saveRecord(stream, RecordKind{.tag = 9, .width = LengthWidth::one},
                         [&](RecordFields& record) {
                             RECT cuts{-100, 20, -1, 4};
                             record.packedRect(cuts);
                             record.int32(crop.horizontalScale);
                             record.int32(crop.verticalScale);
                         }),
              errors::none);
    ASSERT_EQ(stream.rewind(), errors::none);
    PictureCrop loaded;
    ASSERT_EQ(loadFields(stream, loaded), errors::none);
    expectCuts(loaded, -100, -1);
    EXPECT_EQ(loaded.verticalScale, 900);
    ASSERT_EQ(loadFields(stream, loaded), errors::none);
    expectCuts(loaded, 0, 0);
    EXPECT_EQ(loaded.top, 20);
}

}  // namespace
}  // namespace varnock
