// Objects in damaged files: whichever byte is wrong, reading gives an error or a sound object.
#include "model/objects/blob_field_object.h"
#include "model/objects/drawing_object.h"
#include "model/objects/link_formulas.h"
#include "model/objects/ole_object.h"
#include "model/objects/subreport_object.h"
#include "support/fonts.h"
#include "support/memory_stream.h"
#include "support/shown_messages.h"
#include "support/stored_report.h"

namespace varnock {
namespace {

using Bytes = std::vector<BYTE>;

class DamagedFiles : public testing::Test {
protected:
    static void SetUpTestSuite() { pinFonts(); }
    DamagedFiles() { EXPECT_TRUE(document->newDocument()); }

    RDSection& details() const { return *document->report().getSection(AreaPairKind::details, 0, 0, true); }
    // Returns the record that a file has for the object, and deletes the object, as closing the report does.
    Bytes stored(std::unique_ptr<RDReportObject> object) const {
        TslvStream stream = memoryStream();
        EXPECT_EQ(object->save(stream), errors::none);
        object.reset();
        return bytesOfStream(stream);
    }
    ErrorNumber load(const Bytes& bytes) const {
        TslvStream stream = streamOverBytes(bytes);
        stream.setDocument(document.get());
        std::unique_ptr<RDReportObject> object;
        const ErrorNumber error = RDReportObject::readObject(stream, details(), object);
        EXPECT_EQ(object == nullptr, bool(error));
        // Uses the object, because damage may show only then.
        if (object) {
            object->setSize({720, 720});
            object->getBorderRect();
            EXPECT_EQ(object->finishReading(), errors::none);
            EXPECT_TRUE(object->getRect().right >= object->getRect().left);
        }
        return error;
    }
    void expectSoundness(const Bytes& bytes) const {
        ASSERT_EQ(load(bytes), errors::none);
        for (std::size_t i = 0; i < bytes.size(); ++i) {
            load(Bytes(bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(i))).ignore();
            for (const BYTE change : {0x01, 0x80, 0xFF}) {
                Bytes altered = bytes;
                altered[i] ^= change;
                load(altered).ignore();
            }
        }
    }

    CountedPtr<StoredReport> document{new StoredReport};
    ShownMessages messages;
};

TEST_F(DamagedFiles, GiveSoundLinesAndBoxesOrAnError) {
    const DrawingShape shape{.start = {100, 50}, .endSection = &details(), .end = {100, 200}};
    expectSoundness(stored(std::make_unique<RDLineObject>(&details(), shape)));
    auto box = std::make_unique<RDBoxObject>(&details(), shape);
    auto links = std::make_unique<RDObjectLinkFormulas>(box.get());
    links->setText(0, u"{Orders.City}");
    links->setText(1, u"plain");
    box->setLinkFormulas(std::move(links));
    expectSoundness(stored(std::move(box)));
}

TEST_F(DamagedFiles, GiveSoundSubreportsOrAnError) {
    LOGFONTW font;
    font.lfHeight = 200;
    auto object = std::make_unique<RDSubreportObject>(
        &details(), document->report().getFontCache()->getFontForLogFont(font), 0, 1);
    object->ensureLinks().addLink(nullptr, &document->field(u"Orders.City"), nullptr);
    expectSoundness(stored(std::move(object)));
}

TEST_F(DamagedFiles, GiveSoundPictureFieldsOrAnError) {
    expectSoundness(
        stored(std::make_unique<RDBlobFieldObject>(&details(), &document->field(u"Orders.City"))));
}

TEST_F(DamagedFiles, GiveSoundPicturesOrAnError) {
    auto item = std::make_unique<RDOleItem>(document.get());
    ASSERT_TRUE(item->createFromDib(Bitmap::create(2, 2)->toPacked()));
    expectSoundness(stored(std::make_unique<RDOleObject>(&details(), std::move(item))));
}

}  // namespace
}  // namespace varnock
