#include "platform/drawing/device_context.h"

#include <gtest/gtest.h>

#include <numbers>
#include <numeric>

#include "support/fonts.h"
#include "support/ink.h"

namespace varnock {

namespace {

DeviceFontPtr makeFont(TextView face, LONG height, LONG escapement = 0, LONG weight = 0) {
    LOGFONTW font;
    font.setFaceName(face);
    font.lfHeight = height;
    font.lfEscapement = escapement;
    font.lfWeight = weight;
    return DeviceFont::create(font);
}

}  // namespace

class DeviceContextTest : public testing::Test {
protected:
    static void SetUpTestSuite() { pinFonts(); }

    BitmapPtr paper_ = whitePaper(200, 100);
    DeviceContextPtr context_ = createBitmapContext(paper_);
};

TEST_F(DeviceContextTest, MapsLogicalUnitsInEveryMode) {
    const struct {
        MappingMode mode;
        POINT logical;
        POINT device;
    } cases[] = {
        {MappingMode::text, {10, 20}, {10, 20}},
        {MappingMode::twips, {1440, -720}, {96, 48}},
        {MappingMode::lowMetric, {254, -254}, {96, 96}},
        {MappingMode::highEnglish, {500, -1000}, {48, 96}},
    };
    for (const auto& c : cases) {
        context_->setMapping(c.mode);
        EXPECT_EQ(context_->toDevice(c.logical), c.device);
        EXPECT_EQ(context_->toLogical(c.device), c.logical);
    }
    context_->setMapping(MappingMode::anisotropic);
    context_->setWindowExtent({100, 100});
    context_->setViewportExtent({200, 50});
    context_->setWindowOrigin({10, 10});
    EXPECT_EQ(context_->toDevice(POINT{110, 110}), (POINT{200, 50}));
    context_->setMapping(MappingMode::isotropic);
    context_->setWindowExtent({100, 100});
    context_->setViewportExtent({200, 50});
    EXPECT_EQ(context_->toDevice(POINT{110, 110}), (POINT{50, 50}));
}

TEST_F(DeviceContextTest, RestoresSavedStatesAlsoSeveralAtOnce) {
    context_->setTextColour(1);
    EXPECT_EQ(context_->save(), 1);
    context_->setTextColour(2);
    EXPECT_EQ(context_->save(), 2);
    context_->setTextColour(3);
    EXPECT_FALSE(context_->restore(3));
    EXPECT_FALSE(context_->restore(0));
    ASSERT_TRUE(context_->restore(1));
    EXPECT_EQ(context_->textColour(), 1u);
    EXPECT_FALSE(context_->restore());
}

TEST_F(DeviceContextTest, DrawsAreasAndLinesOnWholePixels) {
    context_->fillRect({10, 20, 30, 40}, Brush::solid(black));
    EXPECT_EQ(inkBox(*paper_), (RECT{10, 20, 30, 40}));
    context_->fillRect({0, 0, 200, 100}, Brush::solid(white));
    context_->moveTo({5, 50});
    context_->lineTo({100, 50});
    EXPECT_EQ(inkBox(*paper_), (RECT{5, 50, 100, 51}));
    context_->fillRect({0, 0, 200, 100}, Brush::solid(white));
    context_->rectangle({5, 5, 25, 15});
    EXPECT_EQ(inkBox(*paper_), (RECT{5, 5, 25, 15}));
    EXPECT_EQ(paper_->pixel(10, 10), white);
}

TEST_F(DeviceContextTest, DrawsInsideItsClipOnly) {
    context_->intersectClip(RECT{20, 20, 60, 60});
    context_->excludeClip({20, 20, 40, 60});
    EXPECT_EQ(context_->clipBox(), (RECT{40, 20, 60, 60}));
    context_->fillRect({0, 0, 200, 100}, Brush::solid(black));
    EXPECT_EQ(inkBox(*paper_), (RECT{40, 20, 60, 60}));
    context_->selectClip(std::nullopt);
    EXPECT_EQ(context_->clipBox(), (RECT{0, 0, 200, 100}));
    context_->excludeClip({20, 0, 200, 100});
    context_->fillRect({0, 0, 200, 100}, Brush::solid(black));
    EXPECT_EQ(inkBox(*paper_), (RECT{0, 0, 60, 100})) << "only the excluded area must stay white";
}

TEST_F(DeviceContextTest, StretchesAndMirrorsPictures) {
    const BitmapPtr half = whitePaper(2, 1);
    half->row(0)[0] = 0xFF000000;
    const GlobalBlockPtr packed = half->toPacked();
    EXPECT_TRUE(context_->stretchPacked({10, 10, 30, 20}, packed->bytes()));
    EXPECT_EQ(inkBox(*paper_), (RECT{10, 10, 20, 20}));
    EXPECT_TRUE(context_->stretchPacked({30, 10, 10, 20}, packed->bytes()));
    EXPECT_EQ(inkBox(*paper_), (RECT{20, 10, 30, 20}));
    EXPECT_FALSE(context_->stretchPacked({0, 0, 9, 9}, packed->bytes().first(40)));
}

TEST_F(DeviceContextTest, MeasuresFontsByTheirWindowsMetrics) {
    // At this size, the font's units are pixels: 1854 above the baseline, 434 below it, and a line gap of 67.
    context_->select(makeFont(u"Arial", -2048));
    const TextMetrics metrics = context_->textMetrics();
    EXPECT_EQ(metrics.ascent, 1854);
    EXPECT_EQ(metrics.descent, 434);
    EXPECT_EQ(metrics.internalLeading, 240);
    EXPECT_EQ(metrics.externalLeading, 67);
    EXPECT_EQ(context_->textFace().view(), u"Liberation Sans");
    context_->select(makeFont(u"Arial", 2288));
    EXPECT_EQ(context_->textMetrics().height, 2288);
    EXPECT_EQ(context_->textMetrics().internalLeading, 240);
}

TEST_F(DeviceContextTest, WidthsOfTheTwoPartsOfATextAddUp) {
    context_->select(makeFont(u"Times New Roman", -13));
    // Latin, Arabic with a vowel mark, Hebrew between Latin letters, and an emoji of two UTF-16 units.
    const TextView texts[] = {u"Voluntary AVAILABILITY, fi",
                              u"\u0627\u0644\u0633\u064E\u0644\u0627\u0645 \u0639\u0644\u064A",
                              u"abc \u05D0\u05D1\u05D2 def", u"a\U0001F600b"};
    for (const TextView text : texts) {
        std::vector<LONG> positions(text.size());
        const SIZE size = context_->characterPositions(text, positions);
        EXPECT_EQ(size, context_->textExtent(text));
        EXPECT_EQ(positions.back(), size.cx);
        EXPECT_GT(size.cx, 0);
        EXPECT_TRUE(std::is_sorted(positions.begin(), positions.end()));
    }
    const TextView plain = texts[0];
    EXPECT_EQ(context_->textExtent(plain.substr(0, 9)).cx + context_->textExtent(plain.substr(9)).cx,
              context_->textExtent(plain).cx);
}

TEST_F(DeviceContextTest, DrawsTextWhereItsAlignmentSays) {
    context_->select(makeFont(u"Arial", -20));
    context_->setBackgroundMode(BackgroundMode::transparent);
    const TextView text = u"HH";
    const LONG width = context_->textExtent(text).cx;
    const struct {
        DWORD alignment;
        RECT ink;
    } cases[] = {
        {textAlign::left | textAlign::baseline, {100, 36, 100 + width, 50}},
        {textAlign::right | textAlign::baseline, {100 - width, 36, 100, 50}},
        {textAlign::centre | textAlign::baseline, {100 - width / 2, 36, 100 + width / 2, 50}},
        {textAlign::top, {100, 54, 100 + width, 68}},
    };
    for (const auto& c : cases) {
        context_->fillRect({0, 0, 200, 100}, Brush::solid(white));
        context_->setTextAlignment(c.alignment);
        ASSERT_TRUE(context_->textOut({100, 50}, 0, nullptr, text));
        EXPECT_TRUE(isNear(inkBox(*paper_), c.ink, 2)) << c.alignment;
    }
    // A text turned by 90 degrees runs upwards.
    context_->fillRect({0, 0, 200, 100}, Brush::solid(white));
    context_->select(makeFont(u"Arial", -20, 900));
    context_->setTextAlignment(textAlign::baseline);
    ASSERT_TRUE(context_->textOut({100, 80}, 0, nullptr, text));
    EXPECT_TRUE(isNear(inkBox(*paper_), {86, 80 - width, 100, 80}, 2));
}

TEST_F(DeviceContextTest, TakesTheReadingDirectionFromTheFirstLetterUnlessTold) {
    const auto drawn = [&](TextView text, DWORD options) {
        context_->fillRect({0, 0, 200, 100}, Brush::solid(white));
        context_->textOut({10, 50}, options, nullptr, text);
        return std::vector(paper_->row(0), paper_->row(0) + 200 * 100);
    };
    context_->select(makeFont(u"Arial", -20));
    const TextView hebrew = u"1. \u05D0\u05D1 (Bank).";
    EXPECT_EQ(drawn(hebrew, 0), drawn(hebrew, textOption::rightToLeft));
    EXPECT_NE(drawn(hebrew, 0), drawn(hebrew, textOption::tellsOrder));
    EXPECT_EQ(drawn(u"(Bank) \u05D0.", 0), drawn(u"(Bank) \u05D0.", textOption::tellsOrder));
}

TEST_F(DeviceContextTest, DrawsTextInTheWidthsThatAreGiven) {
    context_->select(makeFont(u"Arial", -20));
    context_->setTextAlignment(textAlign::baseline);
    const LONG advances[] = {50, 60, 14};
    ASSERT_TRUE(context_->textOut({10, 50}, 0, nullptr, u"H H", advances));
    EXPECT_TRUE(isNear(inkBox(*paper_), {12, 36, 134, 50}, 2));
    // In a right-to-left script, the first letter is the rightmost one, but keeps its width.
    context_->fillRect({0, 0, 200, 100}, Brush::solid(white));
    ASSERT_TRUE(context_->textOut({10, 50}, 0, nullptr, u"\u05D7 \u05D7", advances));
    const RECT ink = inkBox(*paper_);
    EXPECT_TRUE(isNear({ink.left, 0, ink.right, 0}, {11, 0, 97, 0}, 4)) << ink.left << " " << ink.right;
}

TEST_F(DeviceContextTest, MeasuresALetterWithThousandsOfAccentsQuickly) {
    CString text = u"a";
    for (int i = 0; i < 32'000; ++i) text += u"\u0301\u0316";
    context_->select(makeFont(u"Arial", -20));
    const std::clock_t start = std::clock();
    EXPECT_GT(context_->textExtent(text).cx, 0);
    EXPECT_LT(std::clock() - start, 5 * CLOCKS_PER_SEC);
}

TEST_F(DeviceContextTest, DrawsRoundThingsRound) {
    context_->select(Brush::solid(black));
    context_->ellipse({0, 0, 100, 100});
    context_->pie({100, 0, 200, 100}, {200, 50}, {200, 50});
    int dark = 0;
    for (LONG y = 0; y < 100; ++y)
        for (LONG x = 0; x < 200; ++x) dark += greenOf(paper_->pixel(x, y)) < 128;
    EXPECT_NEAR(dark, 2 * 50 * 50 * std::numbers::pi, 500);
}

TEST_F(DeviceContextTest, SurvivesAbsurdGeometry) {
    constexpr LONG far = std::numeric_limits<LONG>::max();
    context_->select(makeFont(u"Arial", -far));
    const CString endless(100'000, u'W');
    EXPECT_GT(context_->textExtent(endless).cx, 0);
    context_->textOut({0, 0}, 0, nullptr, u"far", std::vector{far, far, far});
    context_->setMapping(MappingMode::anisotropic);
    context_->setWindowExtent({1, 1});
    context_->setViewportExtent({far, -far});
    const RECT all{-far, -far, far, far};
    Pen dots;
    dots.style = PenStyle::dot;
    context_->select(dots);
    context_->rectangle(all);
    context_->ellipse(all);
    context_->roundRect(all, {far, far});
    context_->pie(all, {far, 0}, {0, far});
    context_->fillRect(all, Brush::hatched(Hatch::diagonalCross, black));
    context_->intersectClip(all);
    context_->select(makeFont(u"Arial", far));
    context_->textOut({far, far}, textOption::clipped | textOption::opaque, &all, u"far");
    context_->textOut({0, 0}, 0, nullptr, u"far");
    context_->setWorldTransform({1e30, 0, 0, 1e30, 0, 0});
    context_->setWorldTransform({0, 0, 0, 0, 0, 0});
    EXPECT_EQ(context_->worldTransform(), Transform());

    LOGFONTW flat;
    flat.lfHeight = -2;
    flat.lfWidth = 1500;
    context_->setMapping(MappingMode::text);
    context_->selectClip({});
    context_->select(DeviceFont::create(flat));
    context_->textOut({0, 0}, 0, nullptr, u"50%");

    // Drawing must still work after the absurd values above, on the same bitmap and on others.
    for (const BitmapPtr& sheet : {paper_, whitePaper(50, 50)}) {
        const DeviceContextPtr sound = sheet == paper_ ? std::move(context_) : createBitmapContext(sheet);
        sound->fillRect({0, 0, 200, 100}, Brush::solid(white));
        sound->select(makeFont(u"Arial", -20));
        sound->textOut({0, 0}, 0, nullptr, u"H");
        EXPECT_NE(inkBox(*sheet), RECT());
    }
}

}  // namespace varnock
