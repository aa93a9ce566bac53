#include "platform/pdf/pdf_target.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <csignal>

#include "platform/drawing/jpeg_files.h"
#include "platform/fonts/font_catalogue.h"
#include "platform/text/code_page.h"
#include "support/ink.h"
#include "support/outside_readers.h"
#include "support/temp_folder.h"

namespace varnock {

using testing::HasSubstr;

class PdfTargetTest : public testing::Test {
protected:
    static constexpr DeviceInfo paper{{300, 300}, {1200, 1200}, {1200, 1200}, {0, 0}, 32, 1};

    static void SetUpTestSuite() {
        FontCatalogue::useFolders({"/usr/share/fonts/truetype/liberation", "/usr/share/fonts/truetype/dejavu",
                                   "/usr/share/fonts/truetype/inter-vf",
                                   "/usr/share/fonts/opentype/cantarell",
                                   "/usr/share/fonts/opentype/urw-base35"});
    }
    static void TearDownTestSuite() {
        FontCatalogue::useFolders(
            {"/usr/share/fonts/truetype/liberation", "/usr/share/fonts/truetype/dejavu"});
    }

    static LOGFONTW fontOf(TextView family, LONG size = 50) {
        LOGFONTW font;
        font.lfHeight = -size;
        font.setFaceName(family);
        return font;
    }
    static void write(DeviceContext& context, const LOGFONTW& font, POINT at, TextView text,
                      const RECT* box = nullptr) {
        context.select(DeviceFont::create(font));
        context.setBackgroundMode(BackgroundMode::transparent);
        context.textOut(at, box ? textOption::clipped : 0, box, text);
    }
    static BitmapPtr logo(bool transparent = false) {
        const BitmapPtr bitmap = Bitmap::create(4, 2);
        for (LONG x = 0; x < 4; ++x) {
            bitmap->row(0)[x] = x < 2 ? 0xFFC00000 : 0x80004000;
            bitmap->row(1)[x] = x < 1 ? 0xFF0000C0 : 0;
        }
        return transparent ? Bitmap::fromPacked(bitmap->toPacked(32)->bytes(), true) : bitmap;
    }

    void print(int pages, const std::function<void(DeviceContext&)>& draw) {
        ASSERT_TRUE(context_->startJob(u"Übersicht", folder_.text("out.pdf")));
        for (int page = 0; page < pages; ++page) {
            ASSERT_TRUE(context_->startPage());
            const int saved = context_->save();
            draw(*context_);
            context_->restore(saved);
            ASSERT_TRUE(context_->endPage());
        }
        ASSERT_TRUE(context_->endJob());
        EXPECT_EQ(faultsOfPdf(file_), "");
        EXPECT_EQ(complaintsAboutPdf(file_), "");
    }

    // Returns the greatest difference in a colour between a PDF reader's picture of the page and our own,
    // averaged over squares of ten by ten pixels.
    int differenceFromBitmap(const std::function<void(DeviceContext&)>& draw) {
        print(1, draw);
        const BitmapPtr own = whitePaper(1200, 1200);
        draw(*createBitmapContext(own, context_.get()));
        EXPECT_NE(inkBox(*own), RECT());
        const std::string picture = runShell("pdftoppm -r 300 " + file_);
        const std::string head = "P6\n1200 1200\n255\n";
        if (!picture.starts_with(head)) return 255;
        std::vector<int> sums(120 * 120 * 3);
        for (LONG i = 0; i < 1200 * 1200 * 3; ++i) {
            const LONG x = i / 3 % 1200, y = i / 3 / 1200;
            sums[(y / 10 * 120 + x / 10) * 3 + i % 3] += static_cast<BYTE>(picture[head.size() + i]) -
                                                         static_cast<BYTE>(own->pixel(x, y) >> i % 3 * 8);
        }
        return std::max(std::ranges::max(sums), -std::ranges::min(sums)) / 100;
    }

    TempFolder folder_;
    const std::string file_ = folder_.path("out.pdf");
    DeviceContextPtr context_{new DeviceContext(paper, std::make_unique<PdfTarget>(paper))};
};

TEST_F(PdfTargetTest, TextStaysSearchableInEveryScriptAndKindOfFont) {
    const struct {
        TextView family;
        TextView text;
        const char* found;
    } cases[] = {
        {u"Arial", u"Grüße (a\\b) Ελλάδα Россия", "Grüße (a\\b) Ελλάδα Россия"},
        {u"Arial", u"a\u0301\u0323x", "a\u0301\u0323x"},  // one cluster of three glyphs
        {u"Arial", u"שלום", "שלום"},
        {u"Arial", u"x ☃ مرحبا", "مرحبا"},          // Arial lacks the Arabic letters
        {u"Arial", u"أهلاً السلام", "أهلاً السلام"},  // ligatures of two letters, with a mark and without
        {u"Arial", u"مَرْحَبًا", "مَرْحَبًا"},
        {u"Arial", u"\u0E01\u0E02", "\u0E01\u0E02"},  // no installed font has these letters
        {u"Nimbus Roman", u"Compact outlines", "Compact outlines"},
        {u"Cantarell", u"Compact outlines, which vary on newer systems", "Compact outlines, which vary"},
    };
    for (const auto& c : cases) {
        print(1, [&](DeviceContext& context) { write(context, fontOf(c.family), {100, 100}, c.text); });
        EXPECT_THAT(textOfPdf(file_), HasSubstr(c.found));
        EXPECT_THAT(runShell("pdffonts " + file_), HasSubstr("yes yes yes"));
        EXPECT_LT(folder_.read("out.pdf").size(), 40'000U);
    }
    EXPECT_THAT(runShell("pdfinfo " + file_), HasSubstr("Übersicht"));
}

TEST_F(PdfTargetTest, WordsWithMarksStayWhole) {
    const std::pair<TextView, const char*> cases[] = {
        {u"бра\u0301тья", "<0301>"},
        {u"مَرْحَبًا", "<064E>"},
        {u"رَبِّ", "<0628>"},
        {u"e\u0323\u0301e", "<0301>"},
        {u"J\u0301a", "<0301>"},  // the font has another form of the mark above capitals
        {u"ນ້ຳ", "<0ECD>"}};       // a vowel that is drawn as a mark and a letter
    for (const auto& [word, mark] : cases) {
        print(1, [&](DeviceContext& context) { write(context, fontOf(u"Arial"), {100, 100}, word); });
        const std::string found = textOfPdf(file_, "");
        EXPECT_EQ(found.find_first_not_of("\n\f", found.find_first_of(" \n")), std::string::npos) << found;
        const std::string file = runShell("qpdf --qdf " + file_ + " -");
        EXPECT_NE(file.find(mark), std::string::npos)
            << "some PDF readers need the text of each single glyph";
    }
}

TEST_F(PdfTargetTest, BlanksStayBlanksBehindInvisibleCharacters) {
    for (const TextView text : {u"Donau\u00ADdampf ab", u"\u2764\uFE0F ab", u"1\u00A0234 ab"}) {
        print(1, [&](DeviceContext& context) { write(context, fontOf(u"DejaVu Sans"), {100, 100}, text); });
        EXPECT_THAT(runShell("qpdf --qdf " + file_ + " -"), HasSubstr("<0020>")) << narrow(text);
    }
}

TEST_F(PdfTargetTest, WordsFromRightToLeftShareAFontWithTheirBlanks) {
    print(1, [&](DeviceContext& context) { write(context, fontOf(u"Arial"), {100, 100}, u"שלום עולם"); });
    EXPECT_THAT(textOfPdf(file_), HasSubstr("שלום עולם"));
    const std::string file = runShell("qpdf --qdf " + file_ + " -");
    EXPECT_EQ(file.find(" Tf"), file.rfind(" Tf"))
        << "some PDF readers reverse the text of each font separately";
}

TEST_F(PdfTargetTest, AFamilyInstalledInTwoFormatsUsesTheFilesThatPdfCanEmbed) {
    FontCatalogue::useFolders({"/usr/share/fonts/X11/Type1", "/usr/share/fonts/opentype/urw-base35"});
    print(1, [&](DeviceContext& context) { write(context, fontOf(u"Nimbus Roman"), {100, 100}, u"Text"); });
    EXPECT_THAT(runShell("pdffonts " + file_), HasSubstr("NimbusRoman-Regular"));
    SetUpTestSuite();
}

TEST_F(PdfTargetTest, PdfReadersShowWhatIsDrawnOnABitmap) {
    const std::pair<const char*, std::function<void(DeviceContext&)>> cases[] = {
        {"texts",
         [](DeviceContext& context) {
             write(context, fontOf(u"Times New Roman"), {50, 50},
                   u"A long line, whose letters must not drift: iiiillll");
             write(context, fontOf(u"Nimbus Roman", 80), {50, 150}, u"Compact");
             LOGFONTW variable = fontOf(FontCatalogue::has(u"Inter") ? u"Inter" : u"Inter Variable", 80);
             variable.lfWeight = boldWeight;
             write(context, variable, {450, 150}, u"Variable");
             write(context, fontOf(u"Arial", 80), {50, 250}, u"مَرْحَبًا a\u0301\u0323 ☃");
             const RECT box{50, 400, 333, 450};
             write(context, fontOf(u"Arial", 80), {50, 400}, u"Cut off here", &box);
             context.textOut({50, 500}, 0, nullptr, u"wide", std::array<LONG, 4>{100, 100, 100, 100});
             LOGFONTW font = fontOf(u"Arial", 80);
             font.lfEscapement = 300;
             font.lfWidth = 60;
             font.lfUnderline = true;
             context.setTextColour(rgb(200, 0, 0));
             write(context, font, {100, 1000}, u"Turned");
         }},
        {"texts in letters that were shown before, also across the edges of a clip",
         [](DeviceContext& context) {
             const auto writeAll = [&] {
                 write(context, fontOf(u"Arial", 80), {100, 100}, u"jab (\\) Грek");
                 write(context, fontOf(u"Times New Roman", 80), {100, 300}, u"jab (\\) Грek");
                 context.setTextAlignment(textAlign::right);
                 write(context, fontOf(u"Arial", 80), {1100, 500}, u"Грek f");
                 context.setTextAlignment(textAlign::left);
             };
             writeAll();
             context.setViewportOrigin({0, 600});
             context.intersectClip(RECT{102, 100, 1090, 560});
             writeAll();
         }},
        {"shapes",
         [](DeviceContext& context) {
             context.select(Pen{PenStyle::dashDot, 9, rgb(0, 0, 200)});
             context.select(Brush::hatched(Hatch::diagonalCross, rgb(0, 120, 0)));
             context.ellipse({100, 100, 600, 500});
             context.select(Pen{PenStyle::solid, 30, black, LineCap::round, LineJoin::bevel});
             context.select(Brush::solid(rgb(250, 200, 0)));
             context.polygon(
                 std::array<POINT, 5>{{{700, 100}, {1100, 500}, {700, 300}, {1100, 100}, {900, 600}}});
         }},
        {"clips",
         [](DeviceContext& context) {
             const int saved = context.save();
             context.intersectClip(RECT{100, 100, 600, 600});
             context.fillRect({200, 200, 300, 300}, Brush::solid(rgb(200, 0, 0)));
             context.fillRect({400, 0, 900, 200}, Brush::solid(rgb(0, 0, 200)));
             context.excludeClip({300, 400, 400, 500});
             context.beginPath();
             context.ellipse({0, 300, 700, 900});
             context.endPath();
             context.clipToPath();
             context.fillRect({0, 0, 1200, 1200}, Brush::solid(black));
             context.restore(saved);
             context.fillRect({800, 800, 900, 900}, Brush::solid(rgb(0, 0, 200)));
         }},
        {"pictures",
         [](DeviceContext& context) {
             context.fillRect({0, 600, 1200, 1200}, Brush::solid(rgb(250, 200, 100)));
             context.stretchBitmap({100, 100, 500, 300}, *logo(), {0, 0, 4, 2});
             context.stretchBitmap({1000, 100, 600, 300}, *logo(), {0, 0, 2, 2});
             context.stretchBitmap({100, 700, 500, 900}, *logo(true), {0, 0, 4, 2});
             context.stretchBitmap({600, 500, 1000, 900}, *logo(), {0, 0, 4, 2}, rasterOperation::sourceOr);
         }},
    };
    for (const auto& [name, draw] : cases) EXPECT_LT(differenceFromBitmap(draw), 64) << name;
}

TEST_F(PdfTargetTest, LongJobsHaveEveryPageAndEachPictureOnce) {
    int page = 0;
    print(700, [&](DeviceContext& context) {
        context.stretchBitmap({0, 0, 40, 20}, *logo(), {0, 0, 4, 2});
        const RECT box{0, 0, 1200, 1100};
        const CString text = fromUtf8("Page " + std::to_string(++page));
        for (LONG y = 100; y < 1200; y += 50) write(context, fontOf(u"Arial", 40), {100, y}, text, &box);
    });
    const std::string last = textOfPdf(file_, "-f 700 -l 700");
    EXPECT_EQ(std::ranges::count(last, 'P'), 20) << "the file must not contain text outside the clip";
    EXPECT_THAT(last, HasSubstr("Page 700"));
    const std::string file = folder_.read("out.pdf");
    EXPECT_EQ(file.find("/Image"), file.rfind("/Image"));
}

TEST_F(PdfTargetTest, PicturesGetTheFormThatSuitsThem) {
    const BitmapPtr shades = Bitmap::create(600, 300), code = Bitmap::create(600, 300);
    for (LONG i = 0; i < 600 * 300; ++i) {
        const LONG x = i % 600, y = i / 600;
        shades->row(y)[x] = 0xFF0000FF | static_cast<DWORD>(x / 3 << 16 | y / 2 << 8);
        code->row(y)[x] = (x / 20 * 7 + y / 20 * 5) % 3 == 0 ? 0xFF800000 : 0xFFFFFFFF;
    }
    const DecodedPicture photograph = decodePicture(encodeJpeg(*shades));
    EXPECT_LT(differenceFromBitmap([&](DeviceContext& context) {
                  context.setStretchMode(StretchMode::halftone);
                  context.stretchPicture({0, 0, 600, 300}, photograph.bitmap, photograph.jpeg);
                  context.stretchPicture({800, 0, 1000, 100}, photograph.bitmap, photograph.jpeg);
                  context.stretchPicture({0, 400, 200, 500}, shades->toPacked());
                  context.stretchPicture({800, 400, 1000, 500}, code->toPacked());
                  context.stretchPicture({800, 600, 900, 650}, code->toPacked());
              }),
              64);
    // Photographs remain JPEG. Pictures lose pixels that paper can't show, but codes such as bar codes keep
    // them all and are stored once for all sizes.
    EXPECT_EQ(runShell("pdfimages -list " + file_ + " | tail -n +3 | awk '{print $4, $5, $8, $9, $10, $11}'"),
              "600 300 8 jpeg yes 3\n200 100 8 jpeg yes 4\n200 100 8 image yes 5\n600 300 1 image no 6\n"
              "600 300 1 image no 6\n");
}

TEST_F(PdfTargetTest, WhatAClipHidesIsNotInTheFile) {
    const RECT box{300, 300, 600, 600};
    const struct {
        TextView text;
        POINT at;
        LONG turn;
        const char* found;
        const char* hidden;
    } texts[] = {{u"Only this and no word of the rest", {310, 400}, 0, "Only this and", "word"},
                 {u"Nothing before these words", {100, 400}, 0, "before these", "Nothing"},
                 {u"Up to the top and not beyond it", {400, 590}, 900, "Up to the top", "not"},
                 {u"שלום לכולם ולא יותר מזה", {310, 400}, 0, "יותר", "שלום"}};
    for (const auto& c : texts) {
        print(1, [&](DeviceContext& context) {
            LOGFONTW font = fontOf(u"Arial");
            font.lfEscapement = c.turn;
            context.intersectClip(box);
            write(context, font, c.at, c.text);
        });
        EXPECT_THAT(textOfPdf(file_), AllOf(HasSubstr(c.found), Not(HasSubstr(c.hidden))));
    }

    const BitmapPtr picture = Bitmap::create(400, 300);
    for (LONG i = 0; i < 400 * 300; ++i)
        picture->row(i / 400)[i % 400] = 0xFF000000 | static_cast<DWORD>(i * 37);
    const DecodedPicture photograph = decodePicture(encodeJpeg(*picture));
    EXPECT_LT(differenceFromBitmap([&](DeviceContext& context) {
                  context.setStretchMode(StretchMode::halftone);
                  context.intersectClip(box);
                  context.stretchPicture({200, 500, 600, 800}, photograph.bitmap, photograph.jpeg);
                  context.stretchPicture({700, 250, 300, 550}, picture->toPacked());
              }),
              64);
    EXPECT_EQ(runShell("pdfimages -list " + file_ + " | tail -n +3 | awk '{print $4, $5, $9}'"),
              "301 101 jpeg\n301 251 image\n");
}

TEST_F(PdfTargetTest, AFullDiskFailsTheJobAndLeavesTheOlderFile) {
    folder_.write("out.pdf", "old");
    rlimit former;
    ::getrlimit(RLIMIT_FSIZE, &former);
    const rlimit small{1000, former.rlim_max};
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    ASSERT_TRUE(context_->startJob({}, folder_.text("out.pdf")) && context_->startPage());
    write(*context_, fontOf(u"Arial"), {100, 100}, u"Too much");
    ::setrlimit(RLIMIT_FSIZE, &small);
    const bool ended = context_->endJob();
    ::setrlimit(RLIMIT_FSIZE, &former);
    std::signal(SIGXFSZ, handler);
    EXPECT_FALSE(ended);
    EXPECT_EQ(folder_.read("out.pdf"), "old");
}

}  // namespace varnock
