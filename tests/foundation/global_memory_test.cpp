#include "foundation/drawing/global_memory.h"

#include <gtest/gtest.h>

#include <random>

#include "platform/drawing/placeable_metafile.h"
#include "support/ink.h"
#include "support/temp_folder.h"
#include "support/text.h"

namespace varnock {

namespace {

// Returns a packed bitmap with 256 grey tones.
GlobalBlockPtr greyBitmap(LONG width, LONG height, BYTE (*pixel)(LONG x, LONG y),
                          LONG pixelsPerMetre = 3780) {
    BITMAPINFOHEADER header;
    header.biWidth = width;
    header.biHeight = height;
    header.biBitCount = 8;
    header.biXPelsPerMeter = header.biYPelsPerMeter = pixelsPerMetre;
    const std::size_t rowBytes = (static_cast<std::size_t>(width) + 3) / 4 * 4;
    GlobalBlockPtr block =
        GlobalBlock::allocate(sizeof header + 1024 + rowBytes * static_cast<std::size_t>(height));
    std::memcpy(block->data(), &header, sizeof header);
    for (std::size_t i = 0; i < 1024; ++i)
        block->data()[sizeof header + i] = static_cast<BYTE>(i % 4 < 3 ? i / 4 : 0);
    BYTE* row = block->data() + sizeof header + 1024;
    for (LONG y = 0; y < height; ++y, row += rowBytes) {
        for (LONG x = 0; x < width; ++x) row[x] = pixel(x, y);
    }
    return block;
}

}  // namespace

TEST(GlobalMemory, MeasuresBitmapsInTwips) {
    const auto blank = [](LONG, LONG) { return BYTE{0}; };
    CZGlobalMemory bitmap(greyBitmap(96, 48, blank));
    EXPECT_EQ(bitmap.getSizeInTwips(), (SIZE{1440, 720}));
    bitmap.attach(greyBitmap(96, 48, blank, 0));  // has no resolution, so the screen's applies
    EXPECT_EQ(bitmap.getSizeInTwips(), (SIZE{1440, 720}));
    bitmap.attach(greyBitmap(300, 600, blank, 11811));
    EXPECT_EQ(bitmap.getSizeInTwips(), (SIZE{1440, 2880}));
    EXPECT_EQ(bitmap.getBitCount(), 8);
    EXPECT_EQ(CZGlobalMemory().getSizeInTwips(), SIZE());
    EXPECT_FALSE(CZGlobalMemory().duplicate());
}

TEST(GlobalMemory, KnowsWhichBitmapsAreValid) {
    const struct {
        WORD bits;
        DWORD compression;
        bool valid;
    } cases[] = {{8, 1, true},   {4, 1, false}, {4, 2, true}, {16, 3, true},
                 {24, 3, false}, {7, 0, false}, {1, 0, true}};
    for (const auto& c : cases) {
        const GlobalBlockPtr block = greyBitmap(8, 8, [](LONG, LONG) { return BYTE{0}; });
        BITMAPINFOHEADER header;
        std::memcpy(&header, block->data(), sizeof header);
        header.biBitCount = c.bits;
        header.biCompression = c.compression;
        std::memcpy(block->data(), &header, sizeof header);
        EXPECT_EQ(isValidDib(block.get()), c.valid) << c.bits << " " << c.compression;
    }
    EXPECT_FALSE(isValidDib(nullptr));
}

TEST(GlobalMemory, CompressesOnlyWhatGetsShorter) {
    const auto noise = [](LONG x, LONG y) {
        static std::mt19937 random(1);
        return static_cast<BYTE>(random() + static_cast<unsigned>(x + y));
    };
    const struct {
        BYTE (*pixel)(LONG, LONG);
        bool shorter;
    } cases[] = {
        {[](LONG, LONG) { return BYTE{7}; }, true},
        {[](LONG x, LONG y) { return static_cast<BYTE>(x % 100 < 7 + y ? x : 3); }, true},
        {[](LONG x, LONG) { return static_cast<BYTE>(x < 150 ? 0 : x / 2); }, true},
        {noise, false},
    };
    for (const auto& c : cases) {
        CZGlobalMemory bitmap(greyBitmap(301, 5, c.pixel));
        const BitmapPtr before = Bitmap::fromPacked(bitmap.block()->bytes());
        const std::size_t size = bitmap.block()->size();
        ASSERT_EQ(bitmap.compressRle8(), errors::none);
        EXPECT_EQ(bitmap.block()->size() < size, c.shorter);
        const BitmapPtr after = Bitmap::fromPacked(bitmap.block()->bytes());
        ASSERT_TRUE(after);
        for (LONG y = 0; y < 5; ++y)
            EXPECT_TRUE(std::equal(before->row(y), before->row(y) + 301, after->row(y)));
    }
    EXPECT_EQ(CZGlobalMemory().compressRle8(), errors::invalidFileHandle);
}

TEST(GlobalMemory, DrawsAndRestoresTheStretchMode) {
    const BitmapPtr paper = whitePaper(40, 40);
    const DeviceContextPtr context = createBitmapContext(paper);
    const CZGlobalMemory bitmap(greyBitmap(2, 2, [](LONG, LONG) { return BYTE{0}; }));
    EXPECT_TRUE(bitmap.draw(*context, {10, 10, 30, 20}));
    EXPECT_EQ(inkBox(*paper), (RECT{10, 10, 30, 20}));
    EXPECT_TRUE(bitmap.draw(*context, {30, 30, 30, 40}));
    EXPECT_FALSE(CZGlobalMemory().draw(*context, {0, 0, 9, 9}));
    EXPECT_EQ(context->setStretchMode(StretchMode::blackOnWhite), StretchMode::blackOnWhite);
}

TEST(GlobalMemory, LoadsPictureFiles) {
    const TempFolder folder;
    whitePaper(30, 20)->writePng(folder.path("p.png").c_str());
    CZGlobalMemory picture;
    ASSERT_EQ(picture.loadPictureFile(folder.text("p.png")), errors::none);
    EXPECT_EQ(picture.getSizeInTwips(), (SIZE{450, 300}));
    EXPECT_EQ(picture.loadPictureFile(folder.text("none.png")), errors::fileNotFound);
    EXPECT_EQ(picture.loadPictureFile(folder.text("none/p.png")), errors::invalidDirectory);
    EXPECT_EQ(picture.loadPictureFile(folder.write("text.png", "text")), unrecognizedBitmap);
    EXPECT_TRUE(picture.block());
}

TEST(PlaceableMetafile, TakesTheSizeOfItsHeader) {
    const auto picture = [](WORD unitsPerInch) {
        const WORD words[] = {0xCDD7, 0x9AC6, 0,     0, 0, 1440, 720, unitsPerInch,
                              0,      0,      0,  // the header ends here, and an empty picture follows
                              1,      9,      0x300, 0, 0, 0,    0,   0,
                              0,      3,      0,     0};
        const auto* bytes = reinterpret_cast<const BYTE*>(words);
        return std::vector<BYTE>(bytes, bytes + sizeof words);
    };
    const std::vector<BYTE> sound = picture(1440);
    const MetafilePtr metafile = placeableMetafileToEnhanced(sound);
    ASSERT_TRUE(metafile);
    EXPECT_EQ(metafile->frame(), (RECT{0, 0, 2540, 1270}));
    EXPECT_FALSE(placeableMetafileToEnhanced(picture(0)));
    EXPECT_FALSE(placeableMetafileToEnhanced(std::span(sound).first(22)));
    EXPECT_FALSE(placeableMetafileToEnhanced(std::span(sound).subspan(22)));
}

}  // namespace varnock
