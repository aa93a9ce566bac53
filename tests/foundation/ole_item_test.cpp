#include "foundation/document/ole_item.h"

#include <gmock/gmock.h>

#include "platform/storage/whole_streams.h"
#include "platform/text/numbered_name.h"
#include "support/note_document.h"
#include "support/shown_messages.h"
#include "support/temp_folder.h"
#include "support/text.h"

namespace varnock {
namespace {

using Bytes = std::vector<BYTE>;

constexpr DWORD newElement = stgm::create | stgm::readWrite | stgm::shareExclusive;

void append(Bytes& bytes, std::initializer_list<DWORD> words) {
    for (const DWORD word : words) {
        bytes.resize(bytes.size() + 4);
        storeLittle(&bytes[bytes.size() - 4], word);
    }
}

// Returns a packed bitmap of 2 by 1 pixels at 96 dots per inch.
Bytes packedBitmap() {
    Bytes bytes;
    append(bytes, {40, 2, 1, 1 | 24 << 16, 0, 8, 3780, 3780, 0, 0, 0xFF0000FF, 0x0000FF00});
    return bytes;
}

Bytes pictureStream(const Bytes& data, LONG width, LONG height) {
    Bytes bytes;
    append(bytes, {0xFFFFFFFF, 8, 4, 1, 0xFFFFFFFF, 0, 0, static_cast<DWORD>(width),
                   static_cast<DWORD>(height), static_cast<DWORD>(data.size())});
    bytes.insert(bytes.end(), data.begin(), data.end());
    return bytes;
}

// Returns the stream that makes an object a link to `file`, which updates itself.
Bytes linkStream(TextView file) {
    Bytes moniker;
    append(moniker, {0x00000303, 0, 0x000000C0, 0x46000000});
    moniker.insert(moniker.end(), {0, 0});
    append(moniker, {1});
    moniker.push_back(0);
    moniker.insert(moniker.end(), {0xFF, 0xFF, 0xAD, 0xDE});
    append(moniker, {0, 0, 0, 0, 0});
    append(moniker, {static_cast<DWORD>(6 + 2 * file.size()), static_cast<DWORD>(2 * file.size())});
    moniker.insert(moniker.end(), {3, 0});
    for (const char16_t unit : file) {
        moniker.push_back(static_cast<BYTE>(unit));
        moniker.push_back(static_cast<BYTE>(unit >> 8));
    }

    Bytes bytes;
    append(bytes, {0x02000001, 1, 1, 0, 0, 0, static_cast<DWORD>(moniker.size())});
    bytes.insert(bytes.end(), moniker.begin(), moniker.end());
    return bytes;
}

class OleItem : public testing::Test {
protected:
    TempFolder folder;
    CountedPtr<NoteDocument> document{new NoteDocument};

    void SetUp() override { ASSERT_TRUE(document->newDocument()); }

    CZOleItem& add() {
        document->pictures.push_back(std::make_unique<CZOleItem>(document.get()));
        return *document->pictures.back();
    }
    // Stores an object as another program would have done.
    void putObject(DWORD number, const std::vector<std::pair<CString, Bytes>>& streams) {
        CountedPtr<IStorage> place;
        ASSERT_EQ(document->rootStorage()->CreateStorage(numberedName(u"Embedding ", number), newElement,
                                                         place.out()),
                  S_OK);
        for (const auto& [name, bytes] : streams) ASSERT_EQ(writeElement(*place, name, bytes), S_OK);
    }
};

TEST_F(OleItem, PicturesAreStoredWithTheReport) {
    const GlobalBlockPtr bitmap = GlobalBlock::copyOf(packedBitmap());
    add();
    CZOleItem& second = add();
    document->pictures.erase(document->pictures.begin());
    ASSERT_TRUE(second.createFromDib(bitmap, std::make_shared<JpegSource>()));
    EXPECT_EQ(second.kind(), ItemKind::picture);
    EXPECT_EQ(second.picture().extent.cx, 53);  // 30 twips
    EXPECT_EQ(second.picture().extent.cy, 26);
    EXPECT_FALSE(second.createFromDib(GlobalBlock::copyOf(Bytes(50))));

    const CString path = folder.text("report");
    ASSERT_TRUE(document->saveDocument(path, 0));
    document->SetPathName(path);
    ASSERT_TRUE(document->saveDocument(path, 0)) << "the report must be saved over its own file";
    const CountedPtr<NoteDocument> read(new NoteDocument);
    ASSERT_EQ(read->openDocument(path, AccessMode::edit, false), errors::none);
    const CZOleItem& picture = *read->pictures.at(0);
    EXPECT_EQ(picture.itemNumber(), 2u);
    EXPECT_EQ(picture.kind(), ItemKind::picture);
    EXPECT_EQ(picture.drawAspect(), DrawAspect::content);
    EXPECT_EQ(picture.picture().extent.cx, 53);
    ASSERT_TRUE(picture.picture().bitmap);
    EXPECT_TRUE(std::ranges::equal(picture.picture().bitmap->bytes(), bitmap->bytes()));
    EXPECT_TRUE(picture.picture().jpeg);
    EXPECT_EQ(CZOleItem(read.get()).itemNumber(), 3u);
}

TEST_F(OleItem, PicturesOfOtherProgramsAreShown) {
    const Bytes bitmap = packedBitmap();
    Bytes bitmapFile{'B', 'M'};
    append(bitmapFile, {static_cast<DWORD>(14 + bitmap.size()), 0, 54});
    bitmapFile.insert(bitmapFile.end(), bitmap.begin(), bitmap.end());
    // The header of the oldest bitmaps: 12 bytes, two dots by one, 24 bits each.
    Bytes oldestFile{'B', 'M'};
    append(oldestFile, {34, 0, 26, 12, 0x0001'0002, 0x0018'0001, 0, 0});
    MetafileRecorder recorder({0, 0, 700, 500});
    recorder.context().fillRect({0, 0, 10, 10}, {});
    const MetafilePtr drawing = recorder.close();

    // A picture without any data is valid, because damaged objects of old reports were saved like that.
    const struct {
        DWORD classNumber;
        Bytes contents;
        SIZE extent;
    } cases[] = {{0x316, bitmapFile, {53, 26}},
                 {0x316, oldestFile, {53, 26}},
                 {0x319, {drawing->bits().begin(), drawing->bits().end()}, {700, 500}},
                 {0x316, {}, {}}};
    const CString path = folder.text("report");
    for (const auto& [classNumber, contents, extent] : cases) {
        const DWORD number = document->nextItemNumber();
        putObject(number + 1, {{u"CONTENTS", contents}});
        CountedPtr<IStorage> place;
        const DWORD mode = stgm::readWrite | stgm::shareExclusive;
        ASSERT_EQ(
            document->rootStorage()->OpenStorage(numberedName(u"Embedding ", number + 1), mode, place.out()),
            S_OK);
        ASSERT_EQ(place->SetClass({classNumber, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}}), S_OK);
        place.reset();
        CZOleItem& item = add();
        ASSERT_EQ(item.loadObject(), errors::none);
        EXPECT_EQ(item.kind(), ItemKind::picture);
        EXPECT_EQ(item.picture().extent, extent);
    }
    ASSERT_TRUE(document->saveDocument(path, 0));
    const CountedPtr<NoteDocument> read(new NoteDocument);
    ASSERT_EQ(read->openDocument(path, AccessMode::edit, false), errors::none);
    for (std::size_t i = 0; i < std::size(cases); ++i) {
        EXPECT_EQ(read->pictures.at(i)->picture().extent, cases[i].extent);
    }
}

TEST_F(OleItem, ARemovedPictureCanReturnAfterASave) {
    ASSERT_TRUE(add().createFromDib(GlobalBlock::copyOf(packedBitmap())));
    ASSERT_TRUE(add().createFromDib(GlobalBlock::copyOf(packedBitmap())));
    const CString path = folder.text("report");
    ASSERT_TRUE(document->saveDocument(path, 0));
    document->SetPathName(path);
    std::unique_ptr<CZOleItem> away = std::move(document->pictures.front());
    document->pictures.erase(document->pictures.begin());
    const ShownMessages shown;
    ASSERT_TRUE(document->saveDocument(path, 0));
    EXPECT_TRUE(shown.texts.empty());
    document->pictures.push_back(std::move(away));
    ASSERT_TRUE(document->saveDocument(path, 0));
    const CountedPtr<NoteDocument> read(new NoteDocument);
    ASSERT_EQ(read->openDocument(path, AccessMode::edit, false), errors::none);
    EXPECT_TRUE(read->pictures.at(1)->picture().bitmap);
}

TEST_F(OleItem, ObjectsOfOtherProgramsStayWhole) {
    const CString source = folder.write("source.doc", "x");
    const Bytes own{1, 2, 3};
    const Bytes link = linkStream(source);
    putObject(
        1, {{u"\001Ole", link}, {u"\002OlePres000", pictureStream(packedBitmap(), 700, 500)}, {u"Own", own}});
    putObject(2, {{u"Own", own}});
    CZOleItem& linked = add();
    ASSERT_EQ(linked.loadObject(), errors::none);
    ASSERT_EQ(add().loadObject(), errors::none);

    const CString path = folder.text("report");
    ASSERT_TRUE(document->saveDocument(path, 0));
    const CountedPtr<NoteDocument> read(new NoteDocument);
    ASSERT_EQ(read->openDocument(path, AccessMode::edit, false), errors::none);
    EXPECT_EQ(read->pictures.at(1)->kind(), ItemKind::embedded);
    CountedPtr<IStorage> place;
    read->pictures[0]->handsOffStorage();
    ASSERT_EQ(
        read->rootStorage()->OpenStorage(u"Embedding 1", stgm::read | stgm::shareExclusive, place.out()),
        S_OK);
    EXPECT_EQ(readElement(*place, u"Own"), own);
    EXPECT_EQ(readElement(*place, u"\001Ole"), link);

    CZOleItem& item = *read->pictures.at(0);
    EXPECT_EQ(item.kind(), ItemKind::link);
    EXPECT_TRUE(item.picture().bitmap);
    CString name;
    EXPECT_TRUE(item.getLinkSource(name));
    EXPECT_EQ(name, source);
    EXPECT_TRUE(CZOleLinkInfo::monikerSourceExists(item.linkSource()->moniker));
    std::filesystem::remove(folder.path("source.doc"));
    EXPECT_FALSE(CZOleLinkInfo::monikerSourceExists(item.linkSource()->moniker));
    EXPECT_FALSE(CZOleLinkInfo(*read, true).updateLink(item));
    EXPECT_TRUE(item.picture().bitmap) << "the last picture must stay";
}

TEST_F(OleItem, DamagedObjectsDoNoHarm) {
    const Bytes link = linkStream(u"source");
    const Bytes picture = pictureStream(packedBitmap(), 700, 500);
    const auto load = [&](const Bytes& damagedLink, const Bytes& damagedPicture) {
        CZOleItem item(document.get());
        putObject(item.itemNumber(), {{u"\001Ole", damagedLink}, {u"\002OlePres000", damagedPicture}});
        EXPECT_EQ(item.loadObject(), errors::none) << "damaged data may only lose the link and the picture";
        item.destroyStorage();
    };
    for (std::size_t size = 0; size < std::max(link.size(), picture.size()); ++size) {
        Bytes shortLink = link;
        Bytes shortPicture = picture;
        shortLink.resize(std::min(size, link.size()));
        shortPicture.resize(std::min(size, picture.size()));
        load(shortLink, shortPicture);
        for (const BYTE wrong : {0x00, 0x7F, 0xFF}) {
            Bytes badLink = link;
            Bytes badPicture = picture;
            if (size < link.size()) badLink[size] = wrong;
            if (size < picture.size()) badPicture[size] = wrong;
            load(badLink, badPicture);
        }
    }
}

TEST_F(OleItem, PictureFilesThatNobodyReadsAreRefused) {
    CZOleItem& item = add();
    EXPECT_NE(item.createFromPictureFile(folder.text("none.png")), errors::none);
    EXPECT_NE(item.createFromPictureFile(folder.write("text.png", "no picture")), errors::none);
    EXPECT_EQ(item.kind(), ItemKind::none);
}

}  // namespace
}  // namespace varnock
