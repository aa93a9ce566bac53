// Tests that every report must pass, whatever its design.
#include "designs.h"

#include <numeric>
#include <random>

#include "support/ink.h"
#include "support/outside_readers.h"

namespace varnock {
namespace {

class EveryDesign : public testing::TestWithParam<designs::Design> {
protected:
    EveryDesign() {
        sales.setContentSize({9000, 7200});
        GetParam().apply(sales);
    }

    designs::Sales sales{300};
};

TEST_P(EveryDesign, HasTheSamePagesInWhateverOrderTheyAreAskedFor) {
    const std::vector<std::string> texts = sales.texts();
    ASSERT_GT(texts.size(), 2u);
    // Reads the page data only after all pages, because the data contains the number of pages.
    std::vector<std::vector<BYTE>> data;
    for (DWORD number = 1; number <= texts.size(); ++number) data.push_back(sales.pageData(number));

    std::vector<DWORD> order(texts.size());
    std::iota(order.rbegin(), order.rend(), 1);
    for (unsigned round = 0; round < 3; ++round) {
        sales.startAnew();
        for (const DWORD number : order)
            ASSERT_EQ(textOfPage(*sales.page(number)), texts[number - 1]) << number;
        for (const DWORD number : order) ASSERT_TRUE(sales.pageData(number) == data[number - 1]) << number;
        std::ranges::shuffle(order, std::mt19937(round));
    }
    EXPECT_EQ(sales.page(5000)->pageNumber(), texts.size());
}

TEST_P(EveryDesign, LooksInAPdfFileAsOnABitmap) {
    constexpr LONG dots = 100;
    constexpr LONG square = 10;
    const std::string file = sales.writePdf();
    EXPECT_EQ(faultsOfPdf(file), "");
    std::istringstream read(runShell("pdftoppm -gray -r 100 -f 1 -l 1 -W 650 -H 530 " + file));
    std::string kind;
    LONG width = 0, height = 0, white = 0;
    ASSERT_TRUE((read >> kind >> width >> height >> white).ignore());

    const BitmapPtr own = whitePaper(width, height);
    const DeviceInfo device{{dots, dots}, {width, height}, {width, height}, {0, 0}, 32, 1};
    const DeviceContextPtr like(new DeviceContext(device, std::make_unique<PdfTarget>(device)));
    CZDrawContext context(createBitmapContext(own, like.get()));
    sales.page(1)->drawObjects(context, {360, 360});
    ASSERT_NE(inkBox(*own), RECT());

    // Compares the average grey of small squares. Thin lines and the edges of letters may differ a little
    // there, but a missing or misplaced object differs more.
    std::vector<int> sums(static_cast<std::size_t>(width / square + 1) * (height / square + 1));
    for (LONG y = 0; y < height; ++y) {
        for (LONG x = 0; x < width; ++x) {
            const COLORREF pixel = own->pixel(x, y);
            const int grey = (30 * redOf(pixel) + 59 * greenOf(pixel) + 11 * blueOf(pixel)) / 100;
            sums[y / square * (width / square + 1) + x / square] += read.get() - grey;
        }
    }
    EXPECT_LT(std::max(std::ranges::max(sums), -std::ranges::min(sums)) / (square * square), 80);
}

TEST_P(EveryDesign, GetsPagesOrAnErrorOnAnyPaper) {
    sales.query("DELETE FROM Orders WHERE Id > 6");
    for (const SIZE size : {SIZE{0, 0}, {9000, 1}, {1, 7200}, {40, 130}, {700, 700}, {2500, 1300}}) {
        sales.setContentSize(size);
        if (sales.report().checkReport()) continue;
        ExportPageJobContext& job = sales.startAnew();
        PagePtr page;
        DWORD number = 20000;
        if (job.getPage(number, page)) continue;
        ASSERT_TRUE(page->isLastPage()) << size.cx << " by " << size.cy;
        EXPECT_FALSE(sales.pageData(number).empty());
    }
}

INSTANTIATE_TEST_SUITE_P(, EveryDesign, testing::ValuesIn(designs::all),
                         [](const auto& tested) { return tested.param.name; });

}  // namespace
}  // namespace varnock
