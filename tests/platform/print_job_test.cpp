/*
 * Checks which paper size device settings yield and how the built-in printer turns a job into a
 * PDF file. A job runs from startJob through pairs of startPage and endPage to endJob, and its
 * file appears only with that last call. A job that is aborted or can't start must leave the
 * folder as it was.
 */
#include "platform/printing/print_device.h"

#include <gtest/gtest.h>

#include "support/fonts.h"
#include "support/temp_folder.h"
#include "support/text.h"

namespace varnock {

namespace {

DEVMODEW settingsOf(DWORD fields, int paper, int width = 0, int orientation = DEVMODEW::portrait) {
    DEVMODEW settings;
    settings.dmFields = fields;
    settings.dmPaperSize = static_cast<std::int16_t>(paper);
    settings.dmPaperWidth = static_cast<std::int16_t>(width);
    settings.dmOrientation = static_cast<std::int16_t>(orientation);
    return settings;
}

}  // namespace

TEST(PrintDevices, HaveThePaperSizeOfTheirSettings) {
    using namespace pageField;
    // A value counts only if its bit is in dmFields, so paper 9 without the bit gives the default
    // of 12240 x 15840 twips, 8.5 x 11 inches. A width of 2100 tenths of a millimetre gives 2100 *
    // 5.67 = 11907 twips and leaves the default height.
    const struct {
        DEVMODEW settings;
        SIZE paper;
    } cases[] = {
        {settingsOf(0, 9), {12240, 15840}},
        {settingsOf(paperSize, 9), {11907, 16839}},
        {settingsOf(paperSize, 5), {12240, 20160}},
        {settingsOf(paperSize, 27), {6237, 12474}},
        {settingsOf(paperSize, 66), {23814, 33679}},
        {settingsOf(paperSize, 300), {12240, 15840}},
        {settingsOf(paperSize | orientation, 9, 0, DEVMODEW::landscape), {16839, 11907}},
        {settingsOf(paperWidth, 0, 2100), {11907, 15840}},
    };
    for (const auto& c : cases) EXPECT_EQ(paperSizeInTwips(&c.settings), c.paper) << c.settings.dmPaperSize;
}

class PrintJobTest : public testing::Test {
protected:
    static void SetUpTestSuite() { pinFonts(); }

    void printPage() {
        ASSERT_TRUE(context_->startPage());
        context_->textOut({600, 600}, 0, nullptr, u"Printed");
        EXPECT_TRUE(context_->endPage());
    }

    TempFolder folder_;
    DeviceContextPtr context_ = createPrinterContext(builtInPrinter().name, {}, nullptr, PrinterUse::print);
};

TEST_F(PrintJobTest, WritesAFileOfAllPages) {
    // The default paper at 600 dots per inch: 8.5 * 600 = 5100 and 11 * 600 = 6600. The PDF states
    // the same size in points, 612 x 792.
    EXPECT_EQ(context_->device().physicalSize, (SIZE{5100, 6600}));
    ASSERT_TRUE(context_->startJob(u"Title", folder_.text("out.pdf")));
    printPage();
    printPage();
    EXPECT_FALSE(std::filesystem::exists(folder_.path("out.pdf")));
    ASSERT_TRUE(context_->endJob());
    const std::string file = folder_.read("out.pdf");
    EXPECT_TRUE(file.starts_with("%PDF-"));
    EXPECT_NE(file.find("/Count 2"), std::string::npos);
    EXPECT_NE(file.find("0 0 612 792"), std::string::npos);
    EXPECT_NE(file.find("Liberation"), std::string::npos);
}

TEST_F(PrintJobTest, LeavesNothingOfAJobThatFails) {
    folder_.write("out.pdf", "old");
    ASSERT_TRUE(context_->startJob(u"Title", folder_.text("out.pdf")));
    printPage();
    EXPECT_TRUE(context_->abortJob());
    EXPECT_EQ(folder_.read("out.pdf"), "old");
    EXPECT_FALSE(context_->startJob(u"Title", folder_.text("missing/out.pdf")));
    EXPECT_FALSE(context_->startJob(u"Title", {}));
    EXPECT_FALSE(context_->startPage());
    EXPECT_FALSE(context_->endJob());
    // Only the old out.pdf may be left, so a temporary file of the aborted job would be noticed
    // here.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder_.path()), {}), 1);
    EXPECT_FALSE(createPrinterContext(u"Elsewhere", {}, nullptr, PrinterUse::print));
}

}  // namespace varnock
