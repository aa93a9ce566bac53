// Pictures in a report, from files and from database fields: their size, their looks, and how they are saved.
#include <gmock/gmock.h>

#include "foundation/buffers/compression_module.h"
#include "foundation/drawing/draw_context.h"
#include "model/objects/blob_field_object.h"
#include "model/objects/ole_object.h"
#include "support/fonts.h"
#include "support/ink.h"
#include "support/memory_stream.h"
#include "support/stored_report.h"
#include "support/temp_folder.h"
#include "support/without_descriptors.h"

namespace varnock {
namespace {

using testing::Contains;
using testing::Not;

// Makes a bitmap of one inch by one inch, the left half red and the right half green.
GlobalBlockPtr halves() {
    const BitmapPtr bitmap = Bitmap::create(96, 96);
    for (LONG y = 0; y < 96; ++y) {
        for (LONG x = 0; x < 96; ++x) bitmap->row(y)[x] = x < 48 ? 0xFFFF0000 : 0xFF00FF00;
    }
    return bitmap->toPacked();
}

class Pictures : public testing::Test {
protected:
    static void SetUpTestSuite() { pinFonts(); }
    Pictures() { EXPECT_TRUE(document->newDocument()); }

    static RDSection& details(const StoredReport& of) {
        return *of.report().getSection(AreaPairKind::details, 0, 0, true);
    }
    RDOleObject& addPicture() {
        auto item = std::make_unique<RDOleItem>(document.get());
        EXPECT_TRUE(item->createFromDib(halves()));
        auto made = std::make_unique<RDOleObject>(&details(*document), std::move(item));
        RDOleObject& object = *made;
        document->report().insertObject(std::move(made), details(*document), {0, 0, 1440, 1440});
        return object;
    }
    RDBlobFieldObject& addPictureField() {
        auto made =
            std::make_unique<RDBlobFieldObject>(&details(*document), &document->field(u"Orders.City"));
        RDBlobFieldObject& object = *made;
        document->report().insertObject(std::move(made), details(*document), {0, 0, 1440, 1440});
        return object;
    }

    CountedPtr<StoredReport> document{new StoredReport};
};

TEST_F(Pictures, FollowTheirCropAndScale) {
    RDBlobFieldObject& object = addPictureField();
    document->changes.clear();
    PictureCrop crop{.left = 440, .horizontalScale = 500};
    object.setCropAndScale(crop);
    EXPECT_EQ(object.getWidth(), 500);
    EXPECT_EQ(object.getHeight(), 1440);
    EXPECT_THAT(document->changes, Contains(1003u));
    document->changes.clear();
    // This crop and scale give the same width as before, so no change is announced.
    crop = {.left = 940, .horizontalScale = 1000};
    object.setCropAndScale(crop);
    EXPECT_TRUE(document->changes.empty());

    object.setCropAndScale({});
    object.setSize({720, 2880});
    EXPECT_EQ(object.crop().horizontalScale, 500);
    EXPECT_EQ(object.crop().verticalScale, 2000);

    // If a host resizes the picture while its section is formatted, this applies only until the section is
    // done.
    details(*document).beginFormatEvent();
    object.setSize({1440, 1440});
    EXPECT_EQ(object.crop().horizontalScale, 1000);
    details(*document).resume();
    EXPECT_EQ(object.getWidth(), 720);
    EXPECT_EQ(object.crop().horizontalScale, 500);
}

TEST_F(Pictures, ShowThePartThatIsLeft) {
    RDOleObject& object = addPicture();
    object.setCropAndScale({.left = 720});
    EXPECT_EQ(object.getWidth(), 720);
    const BitmapPtr drawn = whitePaper(96, 96);
    CZDrawContext context(createBitmapContext(drawn));
    object.drawOffset(context, 0, 0);
    EXPECT_EQ(drawn->pixel(10, 10), 0x00FF00u);
    EXPECT_EQ(drawn->pixel(40, 90), 0x00FF00u);
    // The paper stays white to the right of the object, which is 48 pixels wide.
    EXPECT_EQ(drawn->pixel(60, 10), 0xFFFFFFu);
}

TEST_F(Pictures, GrowWithTheirItem) {
    RDOleObject& object = addPicture();
    document->changes.clear();
    object.item()->OnChange(ItemChange::changed, 0);
    EXPECT_THAT(document->changes, Contains(1004u));
    EXPECT_THAT(document->changes, Not(Contains(1003u)));
    object.setTop(200);
    object.item()->createStatic({.extent = {2540, 5080}, .bitmap = halves()});
    object.item()->OnChange(ItemChange::changed, 0);
    EXPECT_EQ(object.getHeight(), 2880);
    EXPECT_GE(details(*document).getHeight(), 3080);
    EXPECT_EQ(object.crop().verticalScale, PictureCrop::naturalScale);
    EXPECT_THAT(document->changes, Contains(1003u));
}

TEST_F(Pictures, ComeBackFromTheFile) {
    const TempFolder folder;
    const CString path = folder.text("report");
    addPicture().setCropAndScale({.left = -100, .bottom = 40});
    RDBlobFieldObject& field = addPictureField();
    field.setImageData(halves());
    const DWORD number = field.blobNumber();
    ASSERT_TRUE(document->saveDocument(path, 0));
    document->closeDocument();

    const CountedPtr<StoredReport> opened(new StoredReport);
    ASSERT_EQ(opened->openReport(path, AccessMode::edit, false), errors::none);
    const auto& objects = details(*opened).objects();
    ASSERT_EQ(objects.size(), 2u);
    ASSERT_TRUE(objects[0]->isOleObject() && objects[1]->isBlobFieldObject());
    const auto& picture = static_cast<const RDOleObject&>(*objects[0]);
    EXPECT_EQ(picture.crop().left, -100);
    EXPECT_EQ(picture.item()->kind(), ItemKind::picture);
    SIZE size;
    EXPECT_TRUE(picture.getNaturalSize(size));
    EXPECT_NEAR(size.cx, 1440, 1);
    auto& loaded = static_cast<RDBlobFieldObject&>(*objects[1]);
    EXPECT_EQ(loaded.blobNumber(), number);
    EXPECT_EQ(loaded.getFieldDefinition(), &opened->field(u"Orders.City"));
    ASSERT_TRUE(loaded.imageData());
    const GlobalBlockPtr expected = halves();
    EXPECT_TRUE(std::ranges::equal(loaded.imageData()->bytes(), expected->bytes()));

    // Deleting a picture also deletes its data in the file.
    const auto hasStream = [&] {
        return opened->openBinaryData(number, stgm::read | stgm::shareExclusive, u"BLOB") != nullptr;
    };
    EXPECT_TRUE(hasStream());
    opened->fieldsOf().deleteField(*loaded.getFieldDefinition());
    EXPECT_EQ(objects.size(), 1u);
    EXPECT_FALSE(hasStream());
    opened->report().deleteObject(*objects[0], false);
    EXPECT_TRUE(opened->items().empty());
}

TEST_F(Pictures, FailToLoadInsteadOfVanishingWithoutFileDescriptors) {
    if (WithoutDescriptors::misleadsSanitizers) GTEST_SKIP();
    const TempFolder folder;
    ASSERT_TRUE(document->saveDocument(folder.text("report"), 0));
    RDBlobFieldObject& field = addPictureField();
    field.setImageData(halves());
    TslvStream stream = memoryStream();
    ASSERT_EQ(field.save(stream), errors::none);
    const std::vector<BYTE> bytes = bytesOfStream(stream);
    const auto load = [&](std::unique_ptr<RDReportObject>& object) {
        TslvStream stored = streamOverBytes(bytes);
        stored.setDocument(document.get());
        return RDReportObject::readObject(stored, details(*document), object);
    };
    std::unique_ptr<RDReportObject> object;
    unloadCompressionLibrary();
    {
        const WithoutDescriptors moment;
        EXPECT_EQ(load(object), errors::tooManyOpenFiles);
    }
    ASSERT_EQ(load(object), errors::none);
    EXPECT_TRUE(static_cast<RDBlobFieldObject&>(*object).imageData());
}

TEST_F(Pictures, DescribeThemselvesInFormattedPages) {
    RDBlobFieldObject& object = addPictureField();
    object.setPosition({100, -200});
    TslvStream stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
    ASSERT_EQ(object.writeGeometry(stream), errors::none);
    ASSERT_EQ(stream.rewind(), errors::none);
    POINT position{};
    SIZE size{};
    CString texts[3];
    ASSERT_EQ(loadRecord(stream, RecordKind{.tag = 41, .version = 0x0550},
                         [&](RecordFields& record) {
                             record.packedPair(position.x, position.y);
                             record.packedPair(size.cx, size.cy);
                             RECT unused{};
                             record.packedRect(unused);
                             for (CString& text : texts) record.string(text);
                         }),
              errors::none);
    EXPECT_EQ(position.x, 100);
    EXPECT_EQ(position.y, 0);
    EXPECT_EQ(size.cy, 1240);
    EXPECT_EQ(texts[0], u"Orders.City");
    EXPECT_EQ(texts[2], u"OrdersCity1");
}

TEST_F(Pictures, ShowWhatHostsGiveOnlyWhileTheSectionIsFormatted) {
    RDOleObject& object = addPicture();
    const GlobalBlockPtr hosts = GlobalBlock::allocate(1);
    details(*document).beginFormatEvent();
    object.setTemporaryPicture({.bitmap = hosts});
    EXPECT_TRUE(object.hasTemporaryState());
    EXPECT_EQ(object.shownPicture().bitmap, hosts);
    details(*document).resume();
    EXPECT_FALSE(object.hasTemporaryState());
    EXPECT_EQ(object.shownPicture().bitmap, object.item()->picture().bitmap);
}

}  // namespace
}  // namespace varnock
