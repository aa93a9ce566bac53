/*
 * Checks the conversion between twips and device units, the rotation of coordinates in a frame,
 * and CZDrawContext, which measures, clips and draws. The first tests need no device and compare
 * plain values. The fixture's tests mostly draw into or measure for a white bitmap of 400 by 400
 * pixels, and look at where the ink landed or which device font is selected. A context may have a
 * parent that decides how wide text is, which lets the printer's widths be compared with what the
 * bitmap shows.
 */
#include "foundation/drawing/draw_context.h"

#include <gtest/gtest.h>

#include <numeric>

#include "foundation/drawing/font_manager.h"
#include "foundation/drawing/screen_units.h"
#include "foundation/printing/printer.h"
#include "support/fonts.h"
#include "support/ink.h"

namespace varnock {

TEST(TwipsMapping, ConvertsBothWays) {
    const TwipsMapping screen(96, 1440, 96, 1440);
    EXPECT_EQ(screen.toDevicePoint({1440, 15}), (POINT{96, 1}));
    EXPECT_EQ(screen.toLogicalPoint({96, 1}), (POINT{1440, 15}));
    // The last argument is an origin in twips that is added before scaling: (0 + 720) * 192 / 1440
    // is 96.
    const TwipsMapping moved(192, 1440, 192, 1440, {720, 0});
    // An unbounded coordinate is neither moved nor scaled, so it still means "no limit"
    // afterwards.
    EXPECT_EQ(moved.toDevicePoint({unboundedTwips, 720}), (POINT{unboundedTwips, 96}));
    EXPECT_EQ(moved.toDevicePoint({0, 0}), (POINT{96, 0}));
    EXPECT_EQ(moved.toLogicalPoint({96, 0}), (POINT{0, 0}));
    // A size ignores the origin: 720 twips give 96 pixels, where a point at 720 would land at 192.
    EXPECT_EQ(moved.scaleToDevice({720, 720}), (SIZE{96, 96}));
}

TEST(TwipsMapping, RoundingOfAdvancesDoesNotAddUp) {
    const TwipsMapping screen(96, 1440, 96, 1440);
    const std::vector<LONG> twips(30, 7);
    std::vector<LONG> device(30);
    const LONG start = 100;
    // With a start, each advance is the difference of two rounded positions, so the errors don't
    // pile up: 100 twips is pixel 7 and 100 + 30 * 7 = 310 twips is pixel 21, which leaves 14.
    screen.toDeviceWidthsX(twips, device, &start);
    EXPECT_EQ(std::accumulate(device.begin(), device.end(), 0), 14);
    // Without a start each advance is rounded alone. 7 twips are less than half a pixel of 15, so
    // each becomes 0.
    screen.toDeviceWidthsX(twips, device);
    EXPECT_EQ(std::accumulate(device.begin(), device.end(), 0), 0);
}

TEST(RotatedFrame, TurnsAndTurnsBack) {
    const RECT frame{100, 200, 400, 300};
    const RECT box{110, 220, 150, 240};
    EXPECT_EQ((RotatedFrame{frame, 90}.rotatePoint({110, 220})), (POINT{20, 490}));
    for (const WORD angle : {WORD{90}, WORD{270}}) {
        const RotatedFrame turned{frame, angle};
        EXPECT_EQ(turned.unrotatePoint(turned.rotatePoint({110, 220})), (POINT{110, 220}));
        EXPECT_EQ(turned.unrotateRect(turned.rotateRect(box)), box);
    }
    // At 45 degrees a point comes back unchanged, while a rectangle comes back empty.
    const RotatedFrame askew{frame, 45};
    EXPECT_EQ(askew.rotatePoint({1, 2}), (POINT{1, 2}));
    EXPECT_EQ(askew.rotateRect(box), RECT());
}

TEST(ScreenUnits, TellPixelsInTwips) {
    for (const auto& [pixels, twips] : {std::pair{0, 0}, {1, 15}, {5, 75}, {100, 1500}}) {
        EXPECT_EQ(pixelsToTwipsHeight(static_cast<WORD>(pixels)), twips);
    }
    // A negative number of pixels counts as 0.
    EXPECT_EQ(screenPixelsToTwips({2, -3}), (POINT{30, 0}));
    EXPECT_GT(getScreenGuiFont().metrics.height, 0);
}

// The members are built in the order of their declaration and destroyed in reverse. The font
// manager holds a pointer to the printer, so the printer must stay declared before it.
class DrawContextTest : public testing::Test {
protected:
    static void SetUpTestSuite() { pinFonts(); }

    LogicalFont* font(TextView name, LONG points = 10) {
        return fonts_.getFont(name, fontFamily::swiss, fontPitch::variable, {points * 20});
    }

    std::unique_ptr<Printer> printer_ = createDefaultPrinter();
    FontManager fonts_{printer_.get()};
    BitmapPtr paper_ = whitePaper(400, 400);
    CZDrawContext screen_{createBitmapContext(paper_)};
};

TEST_F(DrawContextTest, TellsThePaperInTwips) {
    // Without a device the size is one inch each way. The printer's page is 8.5 by 11 inches, and
    // the bitmap's 400 pixels of 15 twips make 6000.
    EXPECT_EQ(CZDrawContext().getPhysicalSize(), (SIZE{1440, 1440}));
    EXPECT_EQ(printer_->getDrawContext().getPhysicalSize(), (SIZE{12240, 15840}));
    EXPECT_EQ(screen_.getPageSize(), (SIZE{6000, 6000}));
}

TEST_F(DrawContextTest, ConvertsAlsoWhenTheDeviceTakesTwips) {
    const DeviceContextPtr device = createBitmapContext(paper_);
    setTwipsMapMode(*device, 100);
    CZDrawContext context(device, 2, 1);
    // The device converts twips itself, so only the zoom of 2 to 1 is applied here. With true the
    // result is in pixels: 720 * 2 / 15 = 96.
    EXPECT_EQ(context.toDevicePoint({720, 720}), (POINT{1440, 1440}));
    EXPECT_EQ(context.toDevicePoint({720, 720}, true), (POINT{96, 96}));
    EXPECT_EQ(context.toLogicalPoint({96, 96}, true), (POINT{720, 720}));
    context.fillRect({720, 720, 1440, 1440}, Brush::solid(black));
    EXPECT_EQ(inkBox(*paper_), (RECT{96, 96, 192, 192}));
    RECT box;
    // The clip box must come back in the caller's twips, without the zoom.
    context.intersectClipRect({0, 0, 1440, 720});
    ASSERT_TRUE(context.getClipBox(box));
    EXPECT_EQ(box, (RECT{0, 0, 1440, 720}));
}

// A line of text that is measured for a printer at 600 dots per inch must be as wide on a screen at 96, even
// if it is rotated.
TEST_F(DrawContextTest, DrawsTextAsWideAsThePrinterMeasuresIt) {
    screen_.setParent(&printer_->getDrawContext());
    const TextView texts[] = {
        u"Hamburgefonstiv, Hamburgefonstiv",
        u"\u0627\u0644\u0633\u0644\u0627\u0645 \u0639\u0644\u064A\u0643\u0645 \u0627\u0644\u0633\u0644"};
    const RECT all{0, 0, 6000, 6000};
    for (const TextView text : texts) {
        for (const WORD angle : {WORD{0}, WORD{90}}) {
            // Removes the text of the previous round, which inkBox would otherwise measure too.
            screen_.fillRect(all, Brush::solid(white));
            screen_.device()->setBackgroundMode(BackgroundMode::transparent);
            ASSERT_TRUE(screen_.selectFont(font(u"Arial", 12), angle));
            const LONG width = screen_.getTextExtent(text).cx;
            ASSERT_TRUE(printer_->getDrawContext().selectFont(font(u"Arial", 12)));
            EXPECT_EQ(printer_->getDrawContext().getTextExtent(text).cx, width);
            std::vector<LONG> advances(text.size());
            SIZE size;
            ASSERT_TRUE(screen_.getCharacterPositions(text, advances, size, true));
            EXPECT_EQ(std::accumulate(advances.begin(), advances.end(), 0), width);
            EXPECT_EQ(size.cx, width);

            // The baseline starts at pixel 40, 360 (600 / 15 and 5400 / 15). Upright text has its
            // left edge near 40. Turned by 90 degrees it runs upwards, so its bottom edge is near
            // 360 and its height is its length.
            ASSERT_TRUE(screen_.drawText({600, 5400}, 0, all, text, {}, textAlign::baseline));
            const RECT ink = inkBox(*paper_);
            const LONG length = angle ? ink.height() : ink.width();
            EXPECT_NEAR(length, screen_.mapping().scaleToDeviceX(width), 4) << angle;
            EXPECT_NEAR(angle ? ink.bottom : ink.left, angle ? 360 : 40, 3) << angle;
        }
    }
}

TEST_F(DrawContextTest, ForgetsADeletedParent) {
    {
        CZDrawContext parent(createScreenContext());
        screen_.setParent(&parent);
        EXPECT_EQ(parent.dependantCount(), 1u);
    }
    EXPECT_EQ(screen_.parent(), nullptr);
    EXPECT_GT(screen_.getTextExtent(u"text").cx, 0);
}

TEST_F(DrawContextTest, SelectsTheSameFontOnce) {
    LogicalFont* arial = font(u"Arial");
    ASSERT_TRUE(screen_.selectFont(arial));
    // Selecting returns the font that was selected before, so swapping in the stock font and
    // swapping back tells which font is in use.
    const DeviceFontPtr first = screen_.device()->select(stockFont(StockFont::system));
    screen_.device()->select(first);
    ASSERT_TRUE(screen_.selectFont(arial));
    EXPECT_EQ(screen_.device()->select(first), first);
    // A context of the printer itself uses the font that the printer has already created.
    CZDrawContext page(printer_->createContext(PrinterUse::measure));
    page.useCachedDeviceFonts(true);
    ASSERT_TRUE(page.selectFont(arial));
    EXPECT_EQ(page.device()->select(first), arial->getDeviceFont());
}

// A context keeps only some of the fonts that it has created, and must not confuse them.
TEST_F(DrawContextTest, SelectsTheRightOneOfManyFonts) {
    for (int turn = 0; turn < 2; ++turn) {
        for (LONG points = 5; points < 17; ++points) {
            // A new context has not created any font yet, so what it selects is the reference for
            // screen_, which has to find its way among 12 sizes. The second turn asks again for
            // fonts that may have been dropped meanwhile.
            CZDrawContext other{createBitmapContext(paper_)};
            for (CZDrawContext* context : {&screen_, &other})
                ASSERT_TRUE(context->selectFont(font(u"Arial", points), points % 3 == 0 ? 90 : 0));
            EXPECT_EQ(screen_.device()->font()->description(), other.device()->font()->description())
                << points;
        }
    }
}

}  // namespace varnock
