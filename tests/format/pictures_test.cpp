// Pictures from databases, and their colours in page data.
#include "designs.h"
#include "format/pages/formatted_page.h"
#include "format/pictures/formatted_picture.h"
#include "format/pictures/octree_quantizer.h"
#include "format/pictures/picture_blob.h"
#include "format/sections/formatted_section.h"
#include "platform/drawing/jpeg_files.h"
#include "support/ink.h"
#include "support/photograph.h"

namespace varnock {
namespace {

using BlobOfTest = std::vector<BYTE>;

BlobOfTest packedFlag() {
    const GlobalBlockPtr packed = designs::flag()->toPacked();
    return {packed->bytes().begin(), packed->bytes().end()};
}

// Returns the picture inside an OLE object, as desktop databases store it. Paint programs store only their
// own file.
BlobOfTest inOleField(const BlobOfTest& picture, bool isOfPaintProgram = false) {
    BlobOfTest blob{0x15, 0x1C, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 16, 0};
    const auto number = [&](std::size_t value) {
        for (int byte = 0; byte < 4; ++byte) blob.push_back(static_cast<BYTE>(value >> 8 * byte));
    };
    const auto sized = [&](const BlobOfTest& bytes) {
        number(bytes.size());
        blob.insert(blob.end(), bytes.begin(), bytes.end());
    };
    for (const DWORD value : {0x501, 2}) number(value);
    for (const BlobOfTest& part : {BlobOfTest{'X', 0}, {}, {}}) sized(part);
    sized(isOfPaintProgram ? picture : BlobOfTest{1, 2, 3});
    if (isOfPaintProgram) return blob;
    for (const DWORD value : {0x501, 5}) number(value);
    sized({'D', 'I', 'B', 0});
    for (const DWORD value : {794, 529}) number(value);
    sized(picture);
    return blob;
}

RDBlobFieldObject& addPhotograph(const designs::Sales& sales, const BlobOfTest& blob) {
    std::string hex;
    for (const BYTE byte : blob) hex += {"0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
    sales.query("CREATE TABLE Photos (Photo BLOB); INSERT INTO Photos VALUES (NULL), (x'0102'), (x'" + hex +
                "')");
    sales.addTable(sales.data().folder.text("sales.db"), u"Photos");
    return sales.add(std::make_unique<RDBlobFieldObject>(&sales.details(), &sales.field(u"Photos.Photo")),
                     sales.details(), {300, 0, 1200, 600});
}

TEST(Pictures, AreFoundInBlobsUnlessTheseAreCutShort) {
    for (const BlobOfTest& blob : {packedFlag(), inOleField(packedFlag()), inOleField(packedFlag(), true)}) {
        const PictureObject found = pictureBlobToHandle(blob);
        ASSERT_TRUE(found);
        EXPECT_EQ(Bitmap::fromPacked(found.picture.bitmap->bytes())->pixel(29, 19),
                  designs::flag()->pixel(29, 19));
        for (std::size_t size = 0; size < 120; ++size)
            EXPECT_FALSE(pictureBlobToHandle(BlobOfTest(blob.begin(), blob.begin() + size))) << size;
    }
}

TEST(Pictures, AreNoLongerThanPaper) {
    const WORD words[] = {0xCDD7, 0x9AC6, 0,     0, 0, 1440, 720, 1, 0, 0, 0,  // one unit per inch
                          1,      9,      0x300, 0, 0, 0,    0,   0, 0, 3, 0, 0};
    const auto* bytes = reinterpret_cast<const BYTE*>(words);
    EXPECT_EQ(pictureBlobToHandle({bytes, sizeof words}).size, (SIZE{200 * 1440, 100 * 1440}));
}

TEST(Pictures, OfRecordsAreDrawnInTheirFrames) {
    const struct {
        BlobOfTest blob;
        RECT ink;
    } cases[] = {
        {packedFlag(), {300, 1200, 1200, 1800}},
        // The photograph is red on the left half. With the orientation 6, it is turned: higher than wide, and
        // red at the top.
        {photograph(1), {300, 1200, 750, 1800}},
        {photograph(6), {600, 1200, 900, 1500}},
    };
    for (const auto& one : cases) {
        designs::Sales sales(1);
        addPhotograph(sales, one.blob);

        const BitmapPtr paper = whitePaper(200, 200);
        CZDrawContext context(createBitmapContext(paper));
        sales.page(1)->drawObjects(context, {});
        const RECT ink = context.toLogicalRect(inkBox(*paper));
        EXPECT_TRUE(isNear(ink, one.ink, 20))
            << ink.left << " " << ink.top << " " << ink.right << " " << ink.bottom;

        // A record without a picture is blank, so its details are suppressed.
        sales.details().ownOptions().suppressIfBlank = true;
        sales.startAnew();
        EXPECT_EQ(sales.page(1)->computeBottom(), 600);
    }
}

// The pictures have 1200 by 600 pixels, but their frame is so small that print shows only 188 by 125.
TEST(Pictures, OfRecordsKeepOnlyThePixelsThatPrintShows) {
    const BitmapPtr shades = Bitmap::create(1200, 600), code = Bitmap::create(1200, 600);
    for (LONG i = 0; i < 1200 * 600; ++i) {
        shades->row(i / 1200)[i % 1200] = 0xFF000000 | static_cast<DWORD>(i % 1200 / 5 << 8 | i / 1200 / 3);
        code->row(i / 1200)[i % 1200] = i / 7 % 2 ? 0xFFFFFFFF : 0xFF000000;
    }
    const auto packed = [](const Bitmap& bitmap) {
        const GlobalBlockPtr block = bitmap.toPacked();
        return BlobOfTest{block->bytes().begin(), block->bytes().end()};
    };
    const struct {
        const char* name;
        BlobOfTest blob;
        SIZE kept;
        bool hasOwnSize = false;
        bool keepsColours = false;
    } cases[] = {{"bitmap", packed(*shades), {200, 120}},
                 {"photograph", encodeJpeg(*shades), {200, 150}},
                 {"code", packed(*code), {1200, 600}},
                 {"of its own size", encodeJpeg(*shades), {1200, 600}, true},
                 {"with all colours", encodeJpeg(*shades), {1200, 600}, false, true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        designs::Sales sales(1);
        RDBlobFieldObject& object = addPhotograph(sales, c.blob);
        object.formatToChange().canGrow = c.hasOwnSize;
        sales.report().keepImageColourDepth = c.keepsColours;
        std::vector<SIZE> kept;
        const auto page = sales.page(1);
        for (const auto& section : page->sections()) {
            for (const auto& shown : section->objects()) {
                if (&shown->reportObject() != &object) continue;
                const auto& picture = static_cast<const PFFormattedPictureObject&>(*shown);
                if (!picture.hasImage()) continue;
                const auto layout = readPackedBitmap(picture.getImageHandle()->bytes());
                kept.push_back({layout->width, layout->height});
            }
        }
        EXPECT_EQ(kept, std::vector{c.kept});
    }
}

TEST(Pictures, KeepTheirLookWithFewColours) {
    const BitmapPtr shades = Bitmap::create(96, 96);
    for (LONG y = 0; y < 96; ++y) {
        for (LONG x = 0; x < 96; ++x) shades->row(y)[x] = 0xFF000000 | x * 2 << 16 | y * 2 << 8 | (x + y);
    }
    const BitmapPtr reduced = Bitmap::fromPacked(reduceTo8Bit(*shades)->bytes());
    int worst = 0;
    for (LONG index = 0; index < 96 * 96; ++index) {
        const COLORREF was = shades->pixel(index % 96, index / 96),
                       is = reduced->pixel(index % 96, index / 96);
        for (const int shift : {0, 8, 16})
            worst =
                std::max(worst, std::abs(static_cast<BYTE>(was >> shift) - static_cast<BYTE>(is >> shift)));
    }
    EXPECT_LT(worst, 24);
}

}  // namespace
}  // namespace varnock
