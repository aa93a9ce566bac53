#include "platform/com/stock_objects.h"

#include <gtest/gtest.h>

namespace varnock {
namespace {

TEST(StockObjects, AFontsWeightAndBoldnessAreOneThing) {
    CountedPtr<IFontDisp> font;
    ASSERT_EQ(varnockCreateFont(u"Arial", font.out()), S_OK);
    std::int16_t weight = 0;
    VARIANT_BOOL bold = 0;
    font->put_Bold(variantBool(true));
    font->get_Weight(&weight);
    EXPECT_EQ(weight, 700);
    font->put_Weight(300);
    font->get_Bold(&bold);
    EXPECT_FALSE(bold);
}

TEST(StockObjects, OnlyPicturesBecomePictures) {
    CountedPtr<IPictureDisp> picture;
    EXPECT_EQ(varnockCreatePicture("BM no bitmap", 12, picture.out()), E_INVALIDARG);
    EXPECT_EQ(varnockLoadPicture(u"/no/such.png", picture.out()), STG_E_FILENOTFOUND);
    EXPECT_FALSE(picture);
}

TEST(StockObjects, ColoursAreRgbOrThoseOfTheDesktop) {
    const std::pair<COLORREF, std::optional<COLORREF>> cases[] = {
        {0x123456, 0x123456}, {0x80000005, 0xFFFFFF}, {0x8000001F, {}}, {0x01000001, {}}, {0xFFFFFFFF, {}}};
    for (const auto& [given, expected] : cases) {
        COLORREF rgb = 0;
        EXPECT_EQ(succeeded(translateOleColor(given, rgb)) ? std::optional(rgb) : std::nullopt, expected)
            << given;
    }
}

}  // namespace
}  // namespace varnock
