// Measures drawing a listing straight into a PDF file, which is what an export costs without reading and
// layout.
#include <benchmark/benchmark.h>

#include "foundation/drawing/font_manager.h"
#include "foundation/printing/printer.h"
#include "platform/text/code_page.h"
#include "support/temp_folder.h"

namespace varnock {
namespace {

// Each iteration draws 18,000 pages of 55 rows with 5 cells, which makes 990,000 rows and
// 4,950,000 texts.
constexpr LONG pages = 18'000;
constexpr LONG rows = 55;
constexpr LONG cells = 5;

// The fixed start of `state` gives the same texts in every run, so that results can be compared.
// Unsigned arithmetic wraps without harm, and the division by 256 drops the low bits, which repeat
// soonest in such a generator. A round adds one text for each of the five columns, so 20,000
// rounds give exactly 100,000 texts and a column keeps its kind of text.
std::vector<CString> cellTexts() {
    std::vector<CString> texts;
    for (unsigned state = 1; texts.size() < 100'000;) {
        const auto number = [&](unsigned limit) {
            return std::to_string((state = state * 1103515245 + 12345) / 256 % limit);
        };
        for (const std::string& text :
             {number(1'000'000), "2024-" + number(12) + "-" + number(28), "Product " + number(500),
              number(20), number(10) + "," + number(1000) + "." + number(100)}) {
            texts.push_back(fromUtf8(text));
        }
    }
    return texts;
}

// Draws the pages. Argument: whether each page has a logo.
void listing(benchmark::State& state) {
    const std::vector<CString> texts = cellTexts();
    const TempFolder folder;
    const GlobalBlockPtr logo = Bitmap::create(300, 100)->toPacked();
    FontManager fonts;
    for (auto _ : state) {
        CZDrawContext context(createPrinterContext(builtInPrinter().name, {}, nullptr, PrinterUse::print));
        context.selectFont(fonts.getFont(u"Liberation Sans", fontFamily::swiss, fontPitch::variable, {200}));
        context.device()->setBackgroundMode(BackgroundMode::transparent);
        context.startDoc(u"Listing", folder.text("out.pdf"));
        // Runs on across pages, so that the list of texts is used 49.5 times in a document rather
        // than starting again on each page.
        std::size_t next = 0;
        for (LONG page = 0; page < pages; ++page) {
            context.startPage();
            if (state.range(0)) context.device()->stretchPacked({100, 0, 700, 200}, logo->bytes());
            for (LONG cell = 0; cell < rows * cells; ++cell) {
                // The remainder gives the column and the quotient the row: cell 7 is in column 2
                // of row 1, at x = 720 + 2 * 2100 = 4920 and y = 720 + 250 = 970.
                const POINT at{720 + cell % cells * 2100, 720 + cell / cells * 250};
                context.drawText(at, textOption::clipped, {at.x, at.y, at.x + 2000, at.y + 230},
                                 texts[next++ % texts.size()]);
            }
            context.endPage();
        }
        if (!context.endDoc(false)) state.SkipWithError("The file was not written.");
    }
    // Each iteration writes to the same path, so this is the size of one document, in units of a
    // million bytes.
    state.counters["MB"] = static_cast<double>(std::filesystem::file_size(folder.path("out.pdf"))) / 1e6;
}
BENCHMARK(listing)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace varnock
