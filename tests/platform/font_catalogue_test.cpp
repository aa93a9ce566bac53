#include "platform/fonts/font_catalogue.h"

#include <gtest/gtest.h>

#include "support/temp_folder.h"
#include "support/text.h"
#include "support/without_descriptors.h"

namespace varnock {

class FontCatalogueTest : public testing::Test {
protected:
    static void TearDownTestSuite() {
        FontCatalogue::useFolders(
            {"/usr/share/fonts/truetype/liberation", "/usr/share/fonts/truetype/dejavu"});
    }
};

TEST_F(FontCatalogueTest, LettersThatAFontLacksComeFromAPlainOne) {
    FontCatalogue::useFolders({"/usr/share/fonts/opentype/urw-base35"});
    const BYTE number = FontCatalogue::fallbackFor(U'ж');
    ASSERT_NE(number, 0);
    EXPECT_EQ(FontCatalogue::fallback(number).family(), u"Nimbus Sans");
}

TEST_F(FontCatalogueTest, AFontThatCouldNotBeReadIsTriedAgain) {
    const TempFolder folder;
    std::filesystem::copy("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf", folder.path("plain.ttf"));
    FontCatalogue::useFolders({folder.path()});
    LOGFONTW font;
    font.setFaceName(u"DejaVu Sans");
    {
        const WithoutDescriptors moment;
        EXPECT_EQ(FontCatalogue::match(font).face, nullptr);
        EXPECT_EQ(FontCatalogue::fallbackFor(U'ж'), 0);
    }
    EXPECT_NE(FontCatalogue::match(font).face, nullptr);
    EXPECT_NE(FontCatalogue::fallbackFor(U'ж'), 0);
}

}  // namespace varnock
