#include "platform/drawing/picture_decoder.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <random>

#include "platform/base/byte_order.h"
#include "platform/drawing/bitmap.h"
#include "platform/drawing/png_encoding.h"
#include "support/ink.h"
#include "support/photograph.h"
#include "support/temp_folder.h"

namespace varnock {

namespace {

std::vector<BYTE> bytesOf(const std::string& content) {
    return {content.begin(), content.end()};
}

// Returns a red pixel to the left of a white one.
BitmapPtr redAndWhite() {
    BitmapPtr bitmap = whitePaper(2, 1);
    bitmap->row(0)[0] = 0xFFFF0000;
    return bitmap;
}

std::vector<BYTE> bitmapFile() {
    const GlobalBlockPtr packed = redAndWhite()->toPacked(24, 11811);
    std::vector<BYTE> file{'B', 'M', 0, 0, 0, 0, 0, 0, 0, 0, 54, 0, 0, 0};
    file.insert(file.end(), packed->bytes().begin(), packed->bytes().end());
    return file;
}

// Returns a file with a header of 124 bytes, which describes colour spaces, and a gap in front of the pixels.
std::vector<BYTE> newerBitmapFile() {
    std::vector<BYTE> file = bitmapFile();
    file[10] = 14 + 124 + 2;
    file[14] = 124;
    file.insert(file.begin() + 14 + 40, 124 - 40 + 2, BYTE{9});
    return file;
}

// Returns a file with the oldest header, which has 12 bytes, and three bytes per colour.
std::vector<BYTE> oldestBitmapFile() {
    return {'B', 'M', 0, 0, 0, 0, 0, 0, 0, 0, 32,  0,   0,   0,   12,   0, 0, 0,
            2,   0,   1, 0, 1, 0, 1, 0, 0, 0, 255, 255, 255, 255, 0x40, 0, 0, 0};
}

// Returns a bitmap with 32 bits per pixel, the last eight for the opacity. The right pixel is transparent. If
// `coverOfRed` is 0, all pixels have an opacity of 0, as in files that don't use it.
std::vector<BYTE> coveringBitmapFile(BYTE coverOfRed) {
    std::vector<BYTE> file = newerBitmapFile();
    file[28] = 32;
    file[30] = static_cast<BYTE>(BitmapCompression::bitFields);
    const DWORD masks[] = {0xFF0000, 0xFF00, 0xFF, 0xFF000000};
    for (std::size_t i = 0; i < 4; ++i) storeLittle(&file[54 + 4 * i], masks[i]);
    file.resize(14 + 124 + 2);
    const BYTE right = coverOfRed ? 0 : 255;
    file.insert(file.end(), {0, 0, 255, coverOfRed, right, right, right, 0});
    return file;
}

// Inserts `part`, a chunk that begins with its name, in front of the pixels.
std::vector<BYTE> pngFile(std::string part = {}) {
    const TempFolder folder;
    redAndWhite()->writePng(folder.path("p.png").c_str());
    std::string file = folder.read("p.png");
    constexpr std::size_t behindHead = 33;
    if (!part.empty()) {
        BYTE length[4], sum[4];
        storeBig(length, static_cast<DWORD>(part.size() - 4));
        storeBig(sum, static_cast<DWORD>(::crc32(0, bytesOf(part).data(), static_cast<uInt>(part.size()))));
        file.insert(behindHead, std::string(length, length + 4) + part + std::string(sum, sum + 4));
    }
    return bytesOf(file);
}

// Returns a picture with a fax's resolution, which is half as high down as across.
std::vector<BYTE> faxInPngFile() {
    return pngFile({"pHYs\0\0\x1F\x5F\0\0\x0F\x12\x01", 13});
}

// Returns a picture with a note of the camera's orientation.
std::vector<BYTE> turnedPngFile(char orientation) {
    std::string notes("eXIfII\x2A\0\x08\0\0\0\x01\0\x12\x01\x03\0\x01\0\0\0_\0\0\0\0\0\0\0", 30);
    notes[notes.find('_')] = orientation;
    return pngFile(notes);
}

// Returns two uncompressed pixels at 300 dots per inch. A scan has one bit per pixel, and its left pixel is
// black.
std::vector<BYTE> tiffFile(unsigned orientation = 1, bool isScan = false) {
    std::vector<BYTE> file{'I', 'I', 42, 0, 8, 0, 0, 0};
    const auto put16 = [&](unsigned value) {
        file.push_back(static_cast<BYTE>(value));
        file.push_back(static_cast<BYTE>(value >> 8));
    };
    const auto put32 = [&](unsigned value) {
        put16(value & 0xFFFF);
        put16(value >> 16);
    };
    const unsigned fields[][4] = {{256, 3, 1, 2},
                                  {257, 3, 1, 1},
                                  {258, 3, 1, isScan ? 1U : 8U},
                                  {259, 3, 1, 1},
                                  {262, 3, 1, isScan ? 0U : 2U},
                                  {273, 4, 1, 182},
                                  {274, 3, 1, orientation},
                                  {277, 3, 1, isScan ? 1U : 3U},
                                  {278, 3, 1, 1},
                                  {279, 4, 1, isScan ? 1U : 6U},
                                  {282, 5, 1, 174},
                                  {283, 5, 1, 174},
                                  {296, 3, 1, 2}};
    put16(std::size(fields));
    for (const auto& field : fields) {
        put16(field[0]);
        put16(field[1]);
        put32(field[2]);
        put32(field[3]);
    }
    put32(0);
    file.resize(174);
    put32(300);
    put32(1);
    if (isScan) {
        file.push_back(0x80);
    } else {
        file.insert(file.end(), {255, 0, 0, 255, 255, 255});
    }
    return file;
}

}  // namespace

TEST(PictureDecoder, ShowsColoursOfPngFilesAsDarkAsTheyAre) {
    constexpr char halfRed[] =
        "\x89\x50\x4E\x47\x0D\x0A\x1A\x0A\x00\x00\x00\x0D\x49\x48\x44\x52\x00\x00\x00\x01\x00\x00\x00\x01"
        "\x08\x06\x00\x00\x00\x1F\x15\xC4\x89\x00\x00\x00\x0D\x49\x44\x41\x54\x78\xDA\x63\xF8\xCF\xC0\xD0"
        "\x00\x00\x04\x81\x01\x80\xF3\x0B\xDC\xA0\x00\x00\x00\x00\x49\x45\x4E\x44\xAE\x42\x60\x82";
    // A grey with 16 bits must not be taken for linear light, which would make it lighter.
    constexpr char grey[] =
        "\x89\x50\x4E\x47\x0D\x0A\x1A\x0A\x00\x00\x00\x0D\x49\x48\x44\x52\x00\x00\x00\x01\x00\x00\x00\x01"
        "\x10\x00\x00\x00\x00\x6A\xEE\x47\x16\x00\x00\x00\x0B\x49\x44\x41\x54\x78\xDA\x63\xA8\xAF\x07\x00"
        "\x01\x80\x00\xFF\xA4\xD0\xD3\x7B\x00\x00\x00\x00\x49\x45\x4E\x44\xAE\x42\x60\x82";
    const std::pair<std::string, COLORREF> cases[] = {{{halfRed, sizeof halfRed - 1}, rgb(255, 127, 127)},
                                                      {{grey, sizeof grey - 1}, rgb(127, 127, 127)}};
    for (const auto& [file, colour] : cases) {
        const DecodedPicture picture = decodePicture(bytesOf(file));
        ASSERT_TRUE(picture.bitmap);
        EXPECT_EQ(Bitmap::fromPacked(picture.bitmap->bytes())->pixel(0, 0), colour);
    }
}

TEST(PictureDecoder, ReadsInterlacedPngFilesOf16BitsLineByLine) {
    constexpr char stripes[] =
        "\x89\x50\x4E\x47\x0D\x0A\x1A\x0A\x00\x00\x00\x0D\x49\x48\x44\x52\x00\x00\x00\x02\x00\x00\x00\x04"
        "\x10\x00\x00\x00\x01\xA6\x13\x5D\x30\x00\x00\x00\x0F\x49\x44\x41\x54\x78\xDA\x63\xF8\xFF\x9F\x01"
        "\x8E\xE0\x00\x00\x7F\x96\x07\xF9\x49\xDF\x3E\x98\x00\x00\x00\x00\x49\x45\x4E\x44\xAE\x42\x60\x82";
    const DecodedPicture picture = decodePicture(bytesOf({stripes, sizeof stripes - 1}));
    ASSERT_TRUE(picture.bitmap);
    const BitmapPtr bitmap = Bitmap::fromPacked(picture.bitmap->bytes());
    for (LONG y = 0; y < 4; ++y) {
        for (LONG x = 0; x < 2; ++x) EXPECT_EQ(bitmap->pixel(x, y), y % 2 ? rgb(0, 0, 0) : white) << x << y;
    }
}

TEST(PictureDecoder, TurnsPhotographsUpright) {
    const struct {
        std::vector<BYTE> file;
        SIZE size;
        POINT red;
        POINT white;
    } cases[] = {{photograph(0), {16, 8}, {0, 0}, {15, 0}},  {photograph(3), {16, 8}, {15, 0}, {0, 0}},
                 {photograph(6), {8, 16}, {0, 0}, {0, 15}},  {photograph(8), {8, 16}, {0, 15}, {0, 0}},
                 {photograph(9), {16, 8}, {0, 0}, {15, 0}},  {tiffFile(3), {2, 1}, {1, 0}, {0, 0}},
                 {tiffFile(6), {1, 2}, {0, 0}, {0, 1}},      {tiffFile(8), {1, 2}, {0, 1}, {0, 0}},
                 {turnedPngFile(3), {2, 1}, {1, 0}, {0, 0}}, {turnedPngFile(8), {1, 2}, {0, 1}, {0, 0}}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const DecodedPicture picture = decodePicture(c.file);
        ASSERT_TRUE(picture.bitmap);
        const BitmapPtr bitmap = Bitmap::fromPacked(picture.bitmap->bytes());
        EXPECT_EQ((SIZE{bitmap->width(), bitmap->height()}), c.size);
        EXPECT_EQ(bitmap->pixel(c.red.x, c.red.y), rgb(255, 0, 0));
        EXPECT_EQ(bitmap->pixel(c.white.x, c.white.y), white);
    }
}

TEST(PictureDecoder, ReducesPhotographsIfFewerPixelsAreEnough) {
    const struct {
        char orientation;
        SIZE enough;
        SIZE size;
    } cases[] = {{0, {8, 4}, {8, 4}}, {0, {9, 4}, {16, 8}}, {0, {1, 1}, {2, 1}}, {6, {3, 2}, {2, 4}}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const DecodedPicture picture = decodePicture(photograph(c.orientation), c.enough);
        ASSERT_TRUE(picture.bitmap);
        const BitmapPtr bitmap = Bitmap::fromPacked(picture.bitmap->bytes());
        EXPECT_EQ((SIZE{bitmap->width(), bitmap->height()}), c.size);
        EXPECT_EQ(bitmap->pixel(0, 0), rgb(255, 0, 0));
        // The JPEG file isn't kept, because it has more pixels than the reduced picture.
        EXPECT_TRUE(picture.jpeg->file.empty());
    }
}

TEST(PictureDecoder, ReadsEveryForm) {
    std::vector<BYTE> unmarked = inkedJpegFile();
    unmarked.erase(unmarked.begin() + 2, unmarked.begin() + 18);
    constexpr char metric[] = "\xFF\xE0\0\x10JFIF\0\1\1\2\0\x76\0\x76\0";  // 118 dots per centimetre
    std::vector<BYTE> scanned = inkedJpegFile();
    scanned.insert(scanned.begin() + 2, metric, metric + sizeof metric);
    const struct {
        const char* name;
        std::vector<BYTE> file;
        SIZE pixelsPerMetre;
    } cases[] = {{"bitmap", bitmapFile(), {11811, 11811}},
                 {"newer bitmap", newerBitmapFile(), {11811, 11811}},
                 {"oldest bitmap", oldestBitmapFile(), {0, 0}},
                 {"bitmap that covers a part", coveringBitmapFile(255), {11811, 11811}},
                 {"bitmap that tells of no cover", coveringBitmapFile(0), {11811, 11811}},
                 {"png", pngFile(), {0, 0}},
                 {"fax in a png", faxInPngFile(), {8031, 3858}},
                 {"jpeg in inks", inkedJpegFile(), {0, 0}},
                 {"jpeg in inks without their mark", unmarked, {0, 0}},
                 {"jpeg with dots per centimetre", scanned, {11800, 11800}},
                 {"tiff", tiffFile(), {11811, 11811}}};
    for (const auto& c : cases) {
        const DecodedPicture picture = decodePicture(c.file);
        ASSERT_TRUE(picture.bitmap) << c.name;
        BITMAPINFOHEADER header;
        std::memcpy(&header, picture.bitmap->data(), sizeof header);
        EXPECT_EQ(header.biSize, sizeof header) << c.name;
        EXPECT_EQ((SIZE{header.biXPelsPerMeter, header.biYPelsPerMeter}), c.pixelsPerMetre) << c.name;
        const BitmapPtr bitmap = Bitmap::fromPacked(picture.bitmap->bytes());
        ASSERT_TRUE(bitmap) << c.name;
        EXPECT_EQ(bitmap->pixel(0, 0), rgb(255, 0, 0)) << c.name;
        EXPECT_EQ(bitmap->pixel(bitmap->width() - 1, 0), white) << c.name;
    }
}

TEST(PictureDecoder, KeepsScansInOneBitAPixel) {
    const GlobalBlockPtr scan = decodePicture(tiffFile(1, true)).bitmap;
    ASSERT_TRUE(scan);
    EXPECT_EQ(readPackedBitmap(scan->bytes())->bitCount, 1);
    const BitmapPtr bitmap = Bitmap::fromPacked(scan->bytes());
    EXPECT_EQ(bitmap->pixel(0, 0), black);
    EXPECT_EQ(bitmap->pixel(1, 0), white);
}

TEST(PictureDecoder, NamesItsFailures) {
    const TempFolder folder;
    EXPECT_EQ(decodePictureFile(folder.text("none.png")).failure, PictureFailure::fileNotFound);
    EXPECT_EQ(decodePictureFile(folder.text("none/none.png")).failure, PictureFailure::pathNotFound);
    EXPECT_EQ(decodePictureFile(folder.write("a.png", "text")).failure, PictureFailure::unknownFormat);
    std::vector<BYTE> huge = pngFile();
    huge[18] = 0x40;  // 16386 pixels wide and high, but only a few bytes long
    huge[22] = 0x40;
    // Corrects the checksum, because a wrong one would have the file rejected before its size matters.
    storeBig(&huge[29], static_cast<DWORD>(::crc32(0, &huge[12], 17)));
    EXPECT_EQ(decodePicture(huge).failure, PictureFailure::damaged);
    // A height of 32768 pixels is too large even if only a small picture is wanted.
    std::vector<BYTE> high = inkedJpegFile();
    constexpr BYTE frame[] = {0xFF, 0xC0};
    *(std::ranges::search(high, frame).begin() + 5) = 0x80;
    EXPECT_EQ(decodePicture(high, {1, 1}).failure, PictureFailure::tooLarge);
}

TEST(PictureDecoder, SurvivesDamagedFiles) {
    std::mt19937 random(3);
    for (const std::vector<BYTE>& good : {bitmapFile(), coveringBitmapFile(255), turnedPngFile(6), tiffFile(),
                                          tiffFile(1, true), inkedJpegFile(), photograph(6)}) {
        for (int round = 0; round < 2000; ++round) {
            std::vector<BYTE> bad = good;
            for (int i = 0; i < 2; ++i) bad[random() % bad.size()] = static_cast<BYTE>(random());
            if (round % 4 == 0) bad.resize(random() % bad.size());
            const DecodedPicture picture = decodePicture(bad, {round % 3, 1});
            if (picture.bitmap) Bitmap::fromPacked(picture.bitmap->bytes());
        }
    }
    // A photograph with 200,000 Exif segments must not take minutes.
    std::vector<BYTE> many = photograph(6);
    const std::vector<BYTE> part(many.begin() + 2, many.begin() + 38);
    std::vector<BYTE> parts;
    for (int i = 0; i < 200'000; ++i) parts.insert(parts.end(), part.begin(), part.end());
    many.insert(many.begin() + 2, parts.begin(), parts.end());
    EXPECT_TRUE(decodePicture(many).bitmap);
}

TEST(PngFiles, HaveTheSameDotsInAsFewBitsAsTheirColoursNeed) {
    constexpr std::size_t bitsPlace = 24, kindPlace = 25;
    constexpr BYTE fullColours = 2, table = 3;
    const struct {
        int colours;
        BYTE bits;
        BYTE kind;
    } cases[] = {{1, 1, table},  {2, 1, table},   {3, 2, table},         {16, 4, table},
                 {17, 8, table}, {256, 8, table}, {257, 8, fullColours}, {5000, 8, fullColours}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.colours);
        const BitmapPtr bitmap = Bitmap::create(101, 70);
        for (LONG i = 0; i < 101 * 70; ++i) {
            // Puts random bits above a colour's 24 bits, which must be ignored.
            bitmap->row(i / 101)[i % 101] =
                static_cast<DWORD>(i / 3 * 7 % c.colours) * 0x01050301 ^ static_cast<DWORD>(i) << 24;
        }
        const std::vector<BYTE> file = encodePng(*bitmap);
        EXPECT_EQ(file.at(bitsPlace), c.bits);
        EXPECT_EQ(file.at(kindPlace), c.kind);
        const BitmapPtr read = Bitmap::fromPacked(decodePicture(file).bitmap->bytes());
        int differences = 0;
        for (LONG i = 0; i < 101 * 70; ++i)
            differences += read->pixel(i % 101, i / 101) != bitmap->pixel(i % 101, i / 101);
        EXPECT_EQ(differences, 0);
    }
}

// Each bitmap has 4 by 2 pixels: the left half of the top row is black, everything else is white.
TEST(PackedBitmaps, ReadEveryDepthAndCompression) {
    struct Case {
        WORD bits;
        DWORD compression;
        std::vector<BYTE> behind;  // the masks, colours and pixels after the header
    };
    const std::vector<BYTE> blackAndWhite{0, 0, 0, 0, 255, 255, 255, 0};
    const auto with = [&](std::vector<BYTE> pixels) {
        std::vector<BYTE> all = blackAndWhite;
        all.insert(all.end(), pixels.begin(), pixels.end());
        return all;
    };
    const std::vector<Case> cases = {
        {1, 0, with({0xF0, 0, 0, 0, 0x30, 0, 0, 0})},
        {4, 0, with({0x11, 0x11, 0, 0, 0x00, 0x11, 0, 0})},
        {8, 0, with({1, 1, 1, 1, 0, 0, 1, 1})},
        {8, 1, with({4, 1, 0, 0, 2, 0, 2, 1, 0, 1})},
        {8, 1, with({0, 4, 1, 1, 1, 1, 0, 0, 2, 0, 2, 1, 0, 1})},
        {4, 2, with({4, 0x11, 0, 0, 0, 4, 0x00, 0x11, 0, 1})},
        {16, 0, {0xFF, 0x7F, 0xFF, 0x7F, 0xFF, 0x7F, 0xFF, 0x7F, 0, 0, 0, 0, 0xFF, 0x7F, 0xFF, 0x7F}},
        {16, 3, {0x00, 0xF8, 0,    0,    0xE0, 0x07, 0, 0, 0x1F, 0, 0,    0,    0xFF, 0xFF,
                 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0, 0, 0,    0, 0xFF, 0xFF, 0xFF, 0xFF}},
    };
    for (const Case& c : cases) {
        BITMAPINFOHEADER header;
        header.biWidth = 4;
        header.biHeight = 2;
        header.biBitCount = c.bits;
        header.biCompression = c.compression;
        header.biClrUsed = c.bits <= 8 ? 2 : 0;
        std::vector<BYTE> packed(sizeof header);
        std::memcpy(packed.data(), &header, sizeof header);
        packed.insert(packed.end(), c.behind.begin(), c.behind.end());
        const BitmapPtr bitmap = Bitmap::fromPacked(packed);
        ASSERT_TRUE(bitmap) << c.bits << " " << c.compression;
        EXPECT_EQ(inkBox(*bitmap), (RECT{0, 0, 2, 1})) << c.bits << " " << c.compression;
    }
}

TEST(PackedBitmaps, KeepRunsInsideTheirRows) {
    BITMAPINFOHEADER header;
    header.biWidth = header.biHeight = 4;
    header.biBitCount = 8;
    header.biCompression = 1;
    header.biClrUsed = 1;
    std::vector<BYTE> packed(sizeof header + 4);
    std::memcpy(packed.data(), &header, sizeof header);
    // Moves to the right until the position would exceed the largest number, then draws a pixel.
    for (int i = 0; i <= 0x7FFFFFFF / 255; ++i) packed.insert(packed.end(), {0, 2, 255, 0});
    packed.insert(packed.end(), {1, 0, 0, 1});
    const BitmapPtr bitmap = Bitmap::fromPacked(packed);
    ASSERT_TRUE(bitmap);
    EXPECT_EQ(inkBox(*bitmap), (RECT{0, 0, 4, 4}));
}

}  // namespace varnock
