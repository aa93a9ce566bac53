#include "platform/fonts/font_catalogue.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "platform/drawing/device_context.h"
#include "platform/fonts/scaled_font.h"
#include "support/changed_variable.h"
#include "support/file_size_limit.h"
#include "support/ink.h"
#include "support/temp_folder.h"
#include "support/text.h"
#include "support/without_descriptors.h"

namespace varnock {

class FontCatalogueTest : public testing::Test {
protected:
    static void useDefaultFonts() {
        FontCatalogue::useFolders(
            {"/usr/share/fonts/truetype/liberation", "/usr/share/fonts/truetype/dejavu"});
    }
    static void TearDownTestSuite() { useDefaultFonts(); }
};

TEST_F(FontCatalogueTest, LettersThatAFontLacksComeFromAPlainFont) {
    FontCatalogue::useFolders({"/usr/share/fonts/opentype/urw-base35"});
    const BYTE number = FontCatalogue::fallbackFor(U'ж');
    ASSERT_NE(number, 0);
    EXPECT_EQ(FontCatalogue::fallback(number).family(), u"Nimbus Sans");

    LOGFONTW unknown;
    for (const LONG weight : {400, 700}) {
        unknown.lfWeight = weight;
        const FontMatch match = FontCatalogue::match(unknown);
        EXPECT_EQ(match.family, u"Nimbus Sans");
        EXPECT_EQ(match.face->weight(), weight);
    }
}

TEST_F(FontCatalogueTest, NewReportsInEastAsiaHaveNarrowDigits) {
    useDefaultFonts();
    LOGFONTW font;
    font.lfHeight = -2048;
    font.lfPitchAndFamily = fontFamily::roman;
    for (const auto& [name, family] : {std::pair(u"宋体", u"Liberation Serif"),
                                       {u"新細明體", u"Liberation Serif"},
                                       {u"ＭＳ Ｐゴシック", u"Liberation Sans"},
                                       {u"바탕", u"Liberation Serif"}}) {
        font.setFaceName(name);
        const FontMatch match = FontCatalogue::match(font);
        EXPECT_EQ(match.family, family) << narrow(name);
        const ScaledFont scaled = scaleFont(font, match, 1, 1);
        EXPECT_EQ(scaled.toDevice(scaled.face->plainGlyph(u'0').advance), 1024) << narrow(name);
    }
}

TEST_F(FontCatalogueTest, SymbolsOfMissingSymbolFontsComeFromOtherFonts) {
    useDefaultFonts();
    for (const auto& [name, letter, symbol] : {std::tuple(u"Wingdings", u'\u00FE', U'☑'),
                                               {u"Wingdings", u'\uF0FE', U'☑'},
                                               {u"Wingdings 2", u'£', U'□'},
                                               {u"Symbol", u'\u00B7', U'•'},
                                               {u"Symbol", u'7', U'7'},
                                               {u"Arial", u'o', U'o'}}) {
        LOGFONTW font;
        font.setFaceName(name);
        const FontMatch match = FontCatalogue::match(font);
        font.setFaceName(match.family);
        const FontFace& plain = *FontCatalogue::match(font).face;
        EXPECT_EQ(match.face->glyph(letter), plain.glyph(symbol)) << narrow(name);
        EXPECT_NE(match.face->glyph(letter), 0) << narrow(name);
    }
}

TEST_F(FontCatalogueTest, LettersFromAFallbackFontAreAsWideForEveryMissingFont) {
    LOGFONTW font;
    font.lfHeight = -2048;
    const auto widthIn = [&](const char16_t* name) {
        font.setFaceName(name);
        const ScaledFont scaled = scaleFont(font, FontCatalogue::match(font), 1, 1);
        const ScaledFont lending =
            scaled.withFace(FontCatalogue::fallback(FontCatalogue::fallbackFor(U'\u2713')));
        return lending.toDevice(lending.face->plainGlyph(u'm').advance);
    };
    EXPECT_EQ(widthIn(u"Segoe UI"), widthIn(u"Arial"));
}

TEST_F(FontCatalogueTest, DigitsTakeNoMoreRoomThanThoseOfTheWantedFont) {
    FontCatalogue::useFolders({"/usr/share/fonts/truetype/dejavu"});
    LOGFONTW font;
    font.lfHeight = -2048;
    for (const auto& [name, width] : {std::pair(u"Arial", 1139),
                                      {u"Times New Roman", 1024},
                                      {u"Verdana", 1303},
                                      {u"Georgia", 1122},
                                      {u"Tahoma", 1118},
                                      {u"Consolas", 1126}}) {
        font.setFaceName(name);
        const ScaledFont scaled = scaleFont(font, FontCatalogue::match(font), 1, 1);
        EXPECT_EQ(scaled.toDevice(scaled.face->plainGlyph(u'0').advance), width) << narrow(name);
    }
}

TEST_F(FontCatalogueTest, WebFontsAreIgnored) {
    const TempFolder folder;
    std::filesystem::copy("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf", folder.path("a.ttf"));
    std::filesystem::copy("/usr/share/fonts/truetype/dejavu/DejaVuSans-Bold.ttf", folder.path("b.woff2"));
    FontCatalogue::useFolders({folder.path()});
    LOGFONTW font;
    font.setFaceName(u"DejaVu Sans");
    const FontFace* const plain = FontCatalogue::match(font).face;
    font.lfWeight = boldWeight;
    EXPECT_NE(plain, nullptr);
    EXPECT_EQ(FontCatalogue::match(font).face, plain);
}

TEST_F(FontCatalogueTest, AFontThatCouldNotBeReadIsTriedAgain) {
    if (WithoutDescriptors::misleadsSanitizers) GTEST_SKIP();
    const TempFolder folder;
    std::filesystem::copy("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf", folder.path("plain.ttf"));
    FontCatalogue::useFolders({folder.path()});
    LOGFONTW font;
    font.setFaceName(u"DejaVu Sans");
    EXPECT_TRUE(FontCatalogue::has(u"DejaVu Sans"));
    {
        const WithoutDescriptors moment;
        EXPECT_EQ(FontCatalogue::match(font).face, nullptr);
        EXPECT_EQ(FontCatalogue::fallbackFor(U'ж'), 0);
    }
    EXPECT_NE(FontCatalogue::match(font).face, nullptr);
    EXPECT_NE(FontCatalogue::fallbackFor(U'ж'), 0);
}

TEST_F(FontCatalogueTest, AFontThatHasGoneIsReplaced) {
    const TempFolder folder;
    for (const char* file : {"DejaVuSans.ttf", "DejaVuSerif.ttf"})
        std::filesystem::copy("/usr/share/fonts/truetype/dejavu/" + std::string(file), folder.path());
    FontCatalogue::useFolders({folder.path()});
    EXPECT_TRUE(FontCatalogue::has(u"DejaVu Serif"));
    std::filesystem::remove(folder.path("DejaVuSerif.ttf"));
    LOGFONTW font;
    font.setFaceName(u"DejaVu Serif");
    const FontMatch match = FontCatalogue::match(font);
    EXPECT_NE(match.face, nullptr);
    EXPECT_EQ(match.family, u"DejaVu Sans");
}

TEST_F(FontCatalogueTest, ADamagedFontIsReplacedUntilItIsWhole) {
    struct Case {
        std::string file;
        TextView family;
        void (*damage)(std::string&);
    };
    const Case cases[] = {
        {"truetype/liberation/LiberationSans-Regular.ttf", u"Liberation Sans",
         [](std::string& font) { font.resize(font.size() / 2); }},
        {"opentype/urw-base35/NimbusSans-Regular.otf", u"Nimbus Sans",
         [](std::string& font) { font.replace(font.find("NimbusSans-Regular") - 9, 64, 64, '\0'); }},
    };
    for (const auto& [file, family, damage] : cases) {
        const TempFolder folder;
        std::filesystem::copy("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf", folder.path());
        std::filesystem::copy("/usr/share/fonts/" + file, folder.path("font"));
        const std::string whole = folder.read("font");
        FontCatalogue::useFolders({folder.path()});
        EXPECT_TRUE(FontCatalogue::has(family));
        std::string damaged = whole;
        damage(damaged);
        folder.write("font", damaged);
        LOGFONTW font;
        font.setFaceName(family);
        EXPECT_EQ(FontCatalogue::match(font).family, u"DejaVu Sans");
        folder.write("font", whole);
        EXPECT_EQ(FontCatalogue::match(font).family, family);
    }
}

TEST_F(FontCatalogueTest, AFontOutlivesItsFile) {
    const TempFolder folder;
    std::filesystem::copy("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf", folder.path());
    FontCatalogue::useFolders({folder.path()});
    LOGFONTW font;
    font.lfHeight = -50;
    const auto inkOf = [&](TextView text) {
        const BitmapPtr paper = whitePaper(100, 100);
        const DeviceContextPtr context = createBitmapContext(paper);
        context->select(DeviceFont::create(font));
        context->textOut({0, 0}, 0, nullptr, text);
        return inkBox(*paper);
    };
    EXPECT_NE(inkOf(u"A"), RECT{});
    folder.write("DejaVuSans.ttf", {});
    EXPECT_NE(inkOf(u"ж"), RECT{});
}

TEST_F(FontCatalogueTest, FontsAreReadWithoutWritingLargeFiles) {
    const TempFolder folder;
    std::filesystem::copy("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf", folder.path());
    FontCatalogue::useFolders({folder.path()});
    const auto find = [] {
        const FileSizeLimit limit(1000);
        std::signal(SIGXFSZ, SIG_DFL);  // ends the process if it writes more
        ::_exit(FontCatalogue::fallbackFor(U'ж') == 0);
    };
    // Runs in a process of its own, because the limit would also apply to the tests' output, which may be a
    // long file.
    EXPECT_EXIT(find(), testing::ExitedWithCode(0), "");
}

TEST_F(FontCatalogueTest, FontsThatTheUserHasExcludedAreIgnored) {
    const TempFolder folder;
    std::filesystem::create_directory(folder.path("fontconfig"));
    folder.write("fontconfig/fonts.conf",
                 "<fontconfig><selectfont><rejectfont><glob>/usr/share/fonts/truetype/dejavu/*</glob>"
                 "</rejectfont></selectfont></fontconfig>");
    const ChangedVariable settings("XDG_CONFIG_HOME", folder.path());
    FontCatalogue::useFolders({});
    EXPECT_FALSE(FontCatalogue::has(u"DejaVu Sans"));
    EXPECT_TRUE(FontCatalogue::has(u"Liberation Sans"));
}

TEST_F(FontCatalogueTest, FontsThatTheFirstSearchMissedAreFoundByTheNext) {
    const TempFolder folder;
    std::filesystem::create_directory(folder.path("fonts"));
    folder.write("fonts.conf", "<fontconfig><dir>" + folder.path("fonts") + "</dir></fontconfig>");
    const ChangedVariable configuration("FONTCONFIG_FILE", folder.path("fonts.conf"));
    FontCatalogue::useFolders({});
    LOGFONTW font;
    EXPECT_EQ(FontCatalogue::match(font).face, nullptr);
    for (const auto& [name, file] :
         {std::pair(u"DejaVu Sans", "DejaVuSans.ttf"), std::pair(u"DejaVu Serif", "DejaVuSerif.ttf")}) {
        std::filesystem::copy("/usr/share/fonts/truetype/dejavu/" + std::string(file), folder.path("fonts"));
        usleep(1'100'000);
        font.setFaceName(name);
        EXPECT_EQ(FontCatalogue::match(font).family, name);
    }
    if (!WithoutDescriptors::misleadsSanitizers) {
        usleep(1'100'000);
        const WithoutDescriptors moment;
        EXPECT_EQ(FontCatalogue::match(font).family, u"DejaVu Serif");
    }
}

}  // namespace varnock
