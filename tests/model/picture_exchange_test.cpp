// Pictures that are given to an outside component and read back.
#include "fields/format_component.h"
#include "model/objects/ole_object.h"
#include "model/objects/picture_exchange_interfaces.h"
#include "support/fonts.h"
#include "support/stored_report.h"

namespace varnock {
namespace {

class CropObject final : public OutsideObject<IOutsideCrop> {
    PROPERTY(LONG, Left)
    PROPERTY(LONG, Top)
    PROPERTY(LONG, Right)
    PROPERTY(LONG, Bottom)
};

class PictureSide final : public OutsideObject<IOutsidePicture> {
    PROPERTY(IOutsideCrop*, Crop)
    PROPERTY(LONG, NaturalWidth)
    PROPERTY(LONG, NaturalHeight)
};

class ImageSide final : public OutsideObject<IOutsideImage> {
    PROPERTY(host::OutsideImageKind, Kind)
    PROPERTY(IOutsideImageData*, Data)
    PROPERTY(double, HorizontalScale)
    PROPERTY(double, VerticalScale)
};

class ImageData final : public OutsideObject<IOutsideImageData> {
public:
    ImageData() {
        constexpr DWORD mode = stgm::create | stgm::readWrite | stgm::shareExclusive;
        EXPECT_EQ(StgCreateDocfile({}, mode | stgm::deleteOnRelease, storage_.out()), S_OK);
        EXPECT_EQ(storage_->CreateStream(u"Image", mode, stream_.out()), S_OK);
    }
    std::vector<BYTE> bytes() const {
        ElementInfo info;
        EXPECT_EQ(stream_->Stat(&info), S_OK);
        std::vector<BYTE> bytes(info.size);
        EXPECT_EQ(stream_->Seek(0, SeekOrigin::begin, nullptr), S_OK);
        EXPECT_EQ(stream_->Read(bytes.data(), static_cast<ULONG>(bytes.size()), nullptr), S_OK);
        EXPECT_EQ(stream_->Seek(0, SeekOrigin::begin, nullptr), S_OK);
        return bytes;
    }

protected:
    IUnknown* findInterface(const IID& id) override {
        return id == IStream::iid ? stream_.get() : OutsideObject::findInterface(id);
    }

private:
    CountedPtr<IStorage> storage_;
    CountedPtr<IStream> stream_;
};

// A component's object with all interfaces that a picture needs.
class OutsidePictureStandIn final : public OutsidePlacedObject {
public:
    CountedPtr<PictureSide> picture{new PictureSide};
    CountedPtr<ImageSide> image{new ImageSide};

protected:
    IUnknown* findInterface(const IID& id) override {
        if (id == IOutsidePicture::iid) return static_cast<IOutsidePicture*>(picture.get());
        if (id == IOutsideImage::iid) return static_cast<IOutsideImage*>(image.get());
        return OutsidePlacedObject::findInterface(id);
    }
};

template <class Object>
ClassRegistration registerObject(const CoclassDescription& description) {
    return registerClass(description.id, {}, [](const IID& id, void** out) {
        return CountedPtr<CCmdTarget>(new Object)->externalQueryInterface(id, out);
    });
}

class PictureExchange : public testing::Test {
protected:
    static void SetUpTestSuite() { pinFonts(); }
    PictureExchange() { EXPECT_TRUE(document->newDocument()); }

    RDOleObject& addPicture(GlobalBlockPtr bitmap) {
        RDSection& details = *document->report().getSection(AreaPairKind::details, 0, 0, true);
        auto item = std::make_unique<RDOleItem>(document.get());
        if (bitmap) {
            EXPECT_TRUE(item->createFromDib(std::move(bitmap)));
        }
        auto made = std::make_unique<RDOleObject>(&details, std::move(item));
        RDOleObject& object = *made;
        document->report().insertObject(std::move(made), details, {0, 0, 720, 720});
        return object;
    }

    FormatComponent formats;
    ClassRegistration crops = registerObject<CropObject>(describeOutsideCrop);
    ClassRegistration images = registerObject<ImageData>(describeOutsideImageData);
    CountedPtr<StoredReport> document{new StoredReport};
    CountedPtr<OutsidePictureStandIn> outside{new OutsidePictureStandIn};
};

TEST_F(PictureExchange, TakesThePictureAndItsCrop) {
    const GlobalBlockPtr bitmap = Bitmap::create(96, 48)->toPacked();
    RDOleObject& object = addPicture(bitmap);
    object.setCropAndScale({.left = 100, .top = -20});
    ASSERT_EQ(object.exportToExchange(outside.get()), S_OK);
    EXPECT_EQ(outside->picture->calls, "Crop=object NaturalWidth=1440 NaturalHeight=720 ");
    const auto& data = static_cast<ImageData&>(
        *std::any_cast<CountedPtr<IOutsideImageData>>(outside->image->values.at("Data")));
    EXPECT_TRUE(std::ranges::equal(data.bytes(), bitmap->bytes()));

    RDOleObject& other = addPicture(Bitmap::create(2, 2)->toPacked());
    outside->image->values["VerticalScale"] = 0.5;
    outside->image->refused = {"HorizontalScale"};
    ASSERT_EQ(other.importFromExchange(outside.get(), true), S_OK);
    EXPECT_EQ(other.crop().left, 100);
    EXPECT_EQ(other.crop().top, -20);
    EXPECT_EQ(other.getWidth(), 1440);
    EXPECT_EQ(other.getHeight(), 360);
    ASSERT_TRUE(other.item()->picture().bitmap);
    EXPECT_TRUE(std::ranges::equal(other.item()->picture().bitmap->bytes(), bitmap->bytes()));
    EXPECT_EQ(other.item()->owner(), &other);
}

TEST_F(PictureExchange, IsRefusedForOtherObjects) {
    RDOleObject& object = addPicture(nullptr);
    clearCurrentError();
    EXPECT_EQ(object.exportToExchange(outside.get()), E_NOTIMPL);
    EXPECT_EQ(getCurrentError()->code(), ErrorNumber(31941));
    EXPECT_EQ(object.exportToExchange(nullptr), E_INVALIDARG);
    EXPECT_EQ(object.importFromExchange(nullptr, false), E_INVALIDARG);
}

}  // namespace
}  // namespace varnock
