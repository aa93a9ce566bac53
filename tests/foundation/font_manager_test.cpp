/*
 * Checks the font manager, which gives out one shared LogicalFont for each combination of name and
 * style and measures it for a printer. Most tests ask for a font and compare its pointer, its
 * metrics or its style. The others send fonts through descriptions, records and an old archive,
 * and expect to arrive at the same font or the same style again. Sizes are in twips, 20 to a
 * point, except in old formats that store points.
 */
#include "foundation/drawing/font_manager.h"

#include <gtest/gtest.h>

#include "foundation/archives/archive_values.h"
#include "foundation/drawing/font_description.h"
#include "foundation/files/memory_files.h"
#include "foundation/printing/printer.h"
#include "foundation/records/record_stream.h"
#include "support/fonts.h"
#include "support/text.h"

namespace varnock {

class FontManagerTest : public testing::Test {
protected:
    static void SetUpTestSuite() { pinFonts(); }

    std::unique_ptr<Printer> printer_ = createDefaultPrinter();
    FontManager fonts_{printer_.get()};
};

TEST_F(FontManagerTest, EqualRequestsGiveOneFont) {
    LogicalFont* arial = fonts_.getFont(u"Arial", fontFamily::swiss, fontPitch::variable, {200});
    ASSERT_TRUE(arial);
    // Family and pitch don't tell fonts apart. The second request gets the existing font, which
    // keeps the family it was created with.
    EXPECT_EQ(fonts_.getFont(u"Arial", fontFamily::roman, fontPitch::fixed, {200}), arial);
    EXPECT_EQ(arial->getFamily(), fontFamily::swiss);
    // Each style differs from {200} in a single field: the size, the italic value, underline,
    // strikeout or the weight.
    const FontStyle others[] = {{220}, {200, 1}, {200, 2}, {200, 0, 1}, {200, 0, 0, 1}, {200, 0, 0, 0, 700}};
    for (const FontStyle& style : others) EXPECT_NE(fonts_.getFont(u"Arial", 0, 0, style), arial);
    // Names are compared with regard to case.
    EXPECT_NE(fonts_.getFont(u"ARIAL", 0, 0, {200}), arial);
}

TEST_F(FontManagerTest, MeasuresForThePrinterAndKeepsTheWantedName) {
    // The font's size of 10 points is 83 device units. It reaches 75 units above the baseline and 18 below
    // it.
    LogicalFont* arial = fonts_.getFont(u"Arial", fontFamily::swiss, fontPitch::variable, {200});
    // The printer has 600 units per inch, so a unit is 2.4 twips: 75 * 2.4 = 180, 18 * 2.4 = 43.2,
    // rounded to 43, and the height is their sum.
    EXPECT_EQ(arial->ascent(), 180);
    EXPECT_EQ(arial->descent(), 43);
    EXPECT_EQ(arial->height(), 223);
    EXPECT_GT(arial->averageWidth(), 0);
    LOGFONTW description;
    arial->toLogFont(description, false);
    EXPECT_EQ(description.faceName(), u"Arial");
    EXPECT_EQ(description.lfHeight, 223);
    // With true the description names the typeface that is really used, with false the one that
    // was asked for.
    arial->toLogFont(description, true);
    EXPECT_EQ(description.faceName(), u"Liberation Sans");
    // A negative height means the size of the characters without the internal leading, here in
    // device units.
    EXPECT_EQ(arial->getDeviceFont()->description().lfHeight, -83);
    EXPECT_EQ(arial->getDeviceFont()->description().faceName(), u"Arial");
}

TEST_F(FontManagerTest, MeasuresAgainForAnotherPrinter) {
    FontManager later;
    const LogicalFontPtr font = later.getFont(u"Arial", 0, 0, {200});
    ASSERT_TRUE(font);
    // Without a printer a font can be requested but not measured. Setting one later updates the
    // same object, so pointers given out before stay usable.
    EXPECT_EQ(font->height(), 0);
    EXPECT_FALSE(font->getDeviceFont());
    later.setPrinter(printer_.get());
    EXPECT_EQ(font->height(), 223);
    EXPECT_TRUE(font->getDeviceFont());
}

TEST_F(FontManagerTest, ReadsDescriptions) {
    LogicalFont* base =
        fonts_.getFont(u"Courier New", fontFamily::modern, fontPitch::fixed, {240, 1, 0, 0, 700});
    FontDescription description;
    ASSERT_TRUE(base->toFontDescription(description));
    EXPECT_EQ(description.mask, 0xA000000Fu);
    EXPECT_EQ(description.pitchAndFamily, 0x31u);
    EXPECT_EQ(description.effects, fontGroup::italic);
    EXPECT_EQ(fonts_.getFontForDescription(description), base);
    // Without the bit for the typeface a description can't stand for a font on its own, and the
    // result is null.
    description.mask &= ~fontGroup::face;
    EXPECT_FALSE(fonts_.getFontForDescription(description));

    FontDescription change;
    // Only fields named in the mask are taken over. Strikeout is set in the effects but not in the
    // mask, so it is ignored; typeface, italic and weight come from the base font.
    change.mask = fontGroup::size | fontGroup::underline;
    change.size = 300;
    change.effects = fontGroup::underline | fontGroup::strikeout;
    const LogicalFont* changed = fonts_.getFontForFontRecord(change, *base);
    EXPECT_EQ(changed->getFaceName().view(), u"Courier New");
    EXPECT_EQ(changed->style(), (FontStyle{300, 1, 1, 0, 700}));
}

TEST_F(FontManagerTest, FontsAreSavedAndLoaded) {
    constexpr WORD version = TslvStream::reportVersion;
    TslvStream stream(std::make_unique<CZMemoryFile>(), version);
    const LogicalFontPtr written =
        fonts_.getFont(u"Arial", fontFamily::swiss, fontPitch::variable, {250, 0, 1, 0, 700});
    ASSERT_EQ(FontManager::writeFontRecord(stream, *written), errors::none);
    // An older record ends before the size in twips.
    ASSERT_EQ(stream.beginRecord(8, version, LengthWidth::one), errors::none);
    ASSERT_EQ(stream.writeString(u"Old"), errors::none);
    for (int i = 0; i < 3; ++i) ASSERT_EQ(stream.writePackedInt15(0), errors::none);
    // The first value is the size in whole points, which becomes 12 * 20 = 240 twips. The font
    // written above has 250 twips, or 12.5 points, which such a record could not express.
    for (const int value : {12, 1, 0, 0, 400}) ASSERT_EQ(stream.writeInt16(value), errors::none);
    ASSERT_EQ(stream.endRecord(), errors::none);
    ASSERT_EQ(stream.rewind(), errors::none);

    LogicalFontPtr font;
    ASSERT_EQ(fonts_.readFontRecord(stream, font), errors::none);
    // An equal font already exists in this manager, so reading must return that object and not a
    // second one.
    EXPECT_EQ(font, written);
    ASSERT_EQ(fonts_.readFontRecord(stream, font), errors::none);
    EXPECT_EQ(font->getFaceName().view(), u"Old");
    EXPECT_EQ(font->style(), (FontStyle{240, 1, 0, 0, 400}));
}

// Reads the font manager of a report file in the oldest format, here with one typeface and one font.
TEST_F(FontManagerTest, ReadsOldArchives) {
    std::vector<BYTE> bytes;
    // Appends 16-bit values with the low byte first, as the archive stores them.
    const auto words = [&](std::initializer_list<int> values) {
        for (const int value : values) {
            bytes.push_back(static_cast<BYTE>(value));
            bytes.push_back(static_cast<BYTE>(value >> 8));
        }
    };
    // The tag 0xFFFF announces a class that is new to the archive; its schema number, the length
    // of its name and the name follow. Each class occurs once here, so no reference to an earlier
    // class is needed.
    const auto newObject = [&](std::string_view name) {
        words({0xFFFF, 0, static_cast<int>(name.size())});
        bytes.insert(bytes.end(), name.begin(), name.end());
        words({0x500});
    };
    newObject("FontManager");
    words({0, 1, 0});
    newObject("TypeFace");
    bytes.insert(bytes.end(), {5, 'A', 'r', 'i', 'a', 'l'});
    words({0x20, 0x02, 0, 0, 1, 0});
    newObject("LogicalFont");
    // The archive numbers classes and objects together from 1: FontManager's class and object are
    // 1 and 2, TypeFace's are 3 and 4. The last value is the size in points, so 12 is found as 240
    // twips below.
    words({4, 1, 0, 0, 700, 12});  // 4 is the number of the typeface

    CMemFile file(0);
    file.attach(std::move(bytes), 0);
    CArchive archive(file, CArchive::Mode::load);
    const std::unique_ptr<FontManager> manager(takeArchiveObject<FontManager>(archive, ObjectOwner::one));
    manager->setPrinter(printer_.get());
    // Passes 0 for family and pitch, so the values checked next must come from the typeface in the
    // archive.
    const LogicalFont* font = manager->getFont(u"Arial", 0, 0, {240, 1, 0, 0, 700});
    EXPECT_EQ(font->getFamily(), fontFamily::swiss);
    EXPECT_EQ(font->getPitch(), fontPitch::variable);
    EXPECT_GT(font->height(), 0);
}

}  // namespace varnock
