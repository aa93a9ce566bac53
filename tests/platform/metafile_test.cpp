#include "platform/drawing/metafile.h"

#include <gtest/gtest.h>

#include <fstream>
#include <random>

#include "platform/base/byte_order.h"
#include "support/fonts.h"
#include "support/ink.h"

namespace varnock {

namespace {

// Writes Windows metafiles word by word.
class WindowsPicture {
public:
    WindowsPicture() { words_ = {1, 9, 0x300, 0, 0, 8, 100, 0, 0}; }
    WindowsPicture& add(WORD function, std::initializer_list<int> arguments) {
        words_.insert(words_.end(), {static_cast<WORD>(arguments.size() + 3), 0, function});
        for (const int argument : arguments) words_.push_back(static_cast<WORD>(argument));
        return *this;
    }
    std::vector<BYTE> bytes() {
        add(0, {});
        std::vector<BYTE> result(words_.size() * 2);
        std::memcpy(result.data(), words_.data(), result.size());
        return result;
    }

private:
    std::vector<WORD> words_;
};

// Returns a picture of 1000 by 1000 units with a black box in the lower right quarter and a letter in the
// upper left one.
std::vector<BYTE> boxAndLetter() {
    return WindowsPicture()
        .add(0x020B, {0, 0})
        .add(0x020C, {1000, 1000})
        .add(0x02FC, {0, 0xFFFF, 0xFF, 0})  // white brush
        .add(0x012D, {0})
        .add(0x02FB, {-400, 0, 0, 0, 400, 0, 0, 0, 0x2200, 'A' | 'r' << 8, 'i' | 'a' << 8, 'l'})
        .add(0x012D, {1})
        .add(0x01F0, {0})
        .add(0x02FC, {0, 0, 0, 0})  // black brush, which takes the number of the deleted one
        .add(0x012D, {0})
        .add(0x0521, {1, 'H', 0, 100})
        .add(0x041B, {1000, 1000, 500, 500})
        .bytes();
}

}  // namespace

class MetafileTest : public testing::Test {
protected:
    static void SetUpTestSuite() { pinFonts(); }

    BitmapPtr paper_ = whitePaper(200, 200);
    DeviceContextPtr context_ = createBitmapContext(paper_);
};

TEST_F(MetafileTest, PlaysWindowsPicturesInTheirWindow) {
    const MetafilePtr picture = Metafile::fromBits(boxAndLetter());
    ASSERT_TRUE(picture);
    EXPECT_EQ(picture->form(), Metafile::Form::windows);
    const int states = context_->save();
    EXPECT_TRUE(picture->play(*context_, {20, 20, 120, 120}));
    EXPECT_EQ(context_->save(), states + 1);
    EXPECT_TRUE(isNear(inkBox(*paper_), {33, 28, 120, 120}, 2));
    EXPECT_EQ(paper_->pixel(80, 80), black);
    EXPECT_EQ(paper_->pixel(60, 100), white);
}

TEST_F(MetafileTest, ConvertsWindowsPicturesToTheirSize) {
    const MetafilePtr picture = convertToEnhancedMetafile(boxAndLetter(), {2540, 1270});
    ASSERT_TRUE(picture);
    EXPECT_EQ(picture->form(), Metafile::Form::enhanced);
    EXPECT_EQ(picture->frame(), (RECT{0, 0, 2540, 1270}));
    EXPECT_TRUE(picture->play(*context_, {20, 20, 120, 120}));
    EXPECT_TRUE(isNear(inkBox(*paper_), {33, 28, 120, 120}, 2));
    EXPECT_EQ(paper_->pixel(80, 80), black);
    EXPECT_EQ(paper_->pixel(60, 100), white);
    // If no size is given, a unit is a pixel of the screen.
    EXPECT_EQ(convertToEnhancedMetafile(boxAndLetter(), {})->frame(), (RECT{0, 0, 26458, 26458}));
    EXPECT_FALSE(convertToEnhancedMetafile(picture->bits(), {100, 100}));
}

TEST_F(MetafileTest, ReadsNarrowTextsInTheCharacterSetOfTheirFont) {
    const std::pair<int, std::u16string_view> letters[] = {
        {0, u"\u00CF"}, {204, u"\u041F"}, {161, u"\u039F"}};
    for (const auto& [charSet, letter] : letters) {
        const std::vector<BYTE> picture =
            WindowsPicture()
                .add(0x020C, {1000, 1000})
                .add(0x02FB, {-400, 0, 0, 0, 400, 0, charSet << 8, 0, 0, 'A' | 'r' << 8, 'i' | 'a' << 8, 'l'})
                .add(0x012D, {0})
                .add(0x0521, {1, 0xCF, 0, 100})
                .bytes();
        const MetafilePtr wide = convertToEnhancedMetafile(picture, {2540, 2540});
        ASSERT_TRUE(wide);
        const std::string bits(wide->bits().begin(), wide->bits().end());
        EXPECT_NE(
            bits.find(std::string{static_cast<char>(letter[0]), static_cast<char>(letter[0] >> 8), 0, 0}),
            bits.npos)
            << charSet;
    }
}

TEST_F(MetafileTest, RecordedDrawingsLookAsDrawn) {
    const auto draw = [](DeviceContext& context) {
        LOGFONTW font;
        font.setFaceName(u"Times New Roman");
        font.lfHeight = -24;
        font.lfWeight = boldWeight;
        font.lfEscapement = 300;
        context.setBackgroundMode(BackgroundMode::transparent);
        context.select(DeviceFont::create(font));
        context.textOut({20, 90}, 0, nullptr, u"Turned");
        context.select(Brush::hatched(Hatch::cross, rgb(200, 0, 0)));
        context.ellipse({100, 20, 180, 90});
        Pen pen;
        pen.width = 5;
        pen.style = PenStyle::dash;
        context.select(pen);
        context.intersectClip(RECT{0, 0, 150, 200});
        const POINT line[] = {{10, 110}, {60, 190}, {190, 120}};
        context.polyline(line);
        const BitmapPtr picture = whitePaper(2, 2);
        picture->row(0)[0] = 0xFF0000FF;
        context.stretchBitmap({110, 110, 150, 150}, *picture, {0, 0, 2, 2});
    };
    MetafileRecorder recorder({0, 0, 5292, 5292});  // 200 by 200 pixels
    draw(recorder.context());
    const MetafilePtr picture = recorder.close();
    ASSERT_TRUE(picture);
    EXPECT_FALSE(recorder.close());
    picture->play(*context_, {0, 0, 200, 200});

    const BitmapPtr direct = whitePaper(200, 200);
    draw(*createBitmapContext(direct));
    int different = 0;
    for (LONG y = 0; y < 200; ++y) {
        for (LONG x = 0; x < 200; ++x) {
            different += std::abs(greenOf(direct->pixel(x, y)) - greenOf(paper_->pixel(x, y))) > 100;
        }
    }
    EXPECT_LT(different, 200);
}

TEST_F(MetafileTest, PicturesStayInsideTheirClipAndState) {
    // The picture restores more states than it has saved and replaces the clip, which must not affect the
    // device context.
    const std::vector<BYTE> bits = WindowsPicture()
                                       .add(0x0127, {-1})
                                       .add(0x0127, {1})
                                       .add(0x001E, {})
                                       .add(0x020C, {10, 10})
                                       .add(0x02FC, {0, 0, 0, 0})
                                       .add(0x012D, {0})
                                       .add(0x041B, {1000, 1000, -1000, -1000})
                                       .bytes();
    context_->intersectClip(RECT{50, 50, 60, 60});
    context_->setTextColour(77);
    context_->save();
    context_->setTextColour(78);
    Metafile::fromBits(bits)->play(*context_, {0, 0, 100, 100});
    EXPECT_EQ(context_->textColour(), 78u);
    EXPECT_EQ(inkBox(*paper_), (RECT{50, 50, 60, 60}));
}

TEST_F(MetafileTest, SurvivesDamagedPictures) {
    const std::vector<BYTE> windows = boxAndLetter();
    MetafileRecorder recorder;
    LOGFONTW font;
    recorder.context().select(DeviceFont::create(font));
    recorder.context().textOut({10, 10}, 0, nullptr, u"some text");
    recorder.context().intersectClip(RECT{0, 0, 50, 50});
    recorder.context().rectangle({5, 5, 40, 40});
    recorder.context().stretchBitmap({1, 1, 9, 9}, *whitePaper(4, 4), {0, 0, 4, 4});
    const MetafilePtr recorded = recorder.close();
    const std::vector<BYTE> enhanced(recorded->bits().begin(), recorded->bits().end());

    std::mt19937 random(5);
    for (const std::vector<BYTE>& good : {windows, enhanced}) {
        constexpr std::size_t lastCommand = 20;
        for (std::size_t length = 0; length + lastCommand < good.size(); length += 7) {
            const MetafilePtr cut = Metafile::fromBits(std::span(good).first(length));
            EXPECT_FALSE(cut && cut->play(*context_, {0, 0, 100, 100}));
        }
        for (int round = 0; round < 1500; ++round) {
            std::vector<BYTE> bad = good;
            for (int i = 0; i < 3; ++i)
                bad[random() % bad.size()] = static_cast<BYTE>(random() % 4 ? random() : 0xFF);
            if (const MetafilePtr picture = Metafile::fromBits(bad))
                picture->play(*context_, {0, 0, 100, 100});
            convertToEnhancedMetafile(bad, {100, 100});
        }
    }
    // Extreme coordinates must cause neither overflow nor endless drawing: a hatched arc billions of pixels
    // away, a hatched chord across the whole range, and a frame wider than the largest number.
    for (const char* name : {"distant_arc.emf", "hatched_distant_chord.emf", "endless_frame.emf"}) {
        std::ifstream file(std::string(PROJECT_SOURCES "/tests/fuzzers/pictures/") + name, std::ios::binary);
        const std::vector<BYTE> bits{std::istreambuf_iterator<char>(file), {}};
        ASSERT_FALSE(bits.empty());
        if (const MetafilePtr picture = Metafile::fromBits(bits))
            picture->play(*createBitmapContext(whitePaper(100, 100)), {0, 0, 100, 100});
    }
}

}  // namespace varnock
