// Measures how fast the library computes the widths of all words on a page, and of all their letters.
#include <benchmark/benchmark.h>

#include "foundation/drawing/draw_context.h"
#include "foundation/drawing/font_manager.h"
#include "foundation/printing/printer.h"

namespace varnock {
namespace {

constexpr std::size_t wordsOfAPage = 3000;

std::vector<CString> page(TextView letters) {
    std::vector<CString> words;
    unsigned state = 1;
    while (words.size() < wordsOfAPage) {
        CString word;
        for (unsigned length = 2 + words.size() % 9; length > 0; --length) {
            state = state * 1103515245 + 12345;
            word += letters[state / 65536 % letters.size()];
        }
        words.push_back(word + u" ");
    }
    return words;
}

class Page {
public:
    explicit Page(TextView letters) : words_(page(letters)) {
        context_.selectFont(
            fonts_.getFont(u"Times New Roman", fontFamily::roman, fontPitch::variable, {220}));
        measure();  // reads the fonts before the measurement
    }
    LONG measure() {
        LONG width = 0;
        for (const CString& word : words_) width += context_.getTextExtent(word).cx;
        return width;
    }
    LONG measureLetters() {
        LONG width = 0;
        std::array<LONG, 16> advances;
        SIZE size;
        for (const CString& word : words_) {
            context_.getCharacterPositions(word, advances, size, true);
            width += size.cx;
        }
        return width;
    }

private:
    std::unique_ptr<Printer> printer_ = createDefaultPrinter();
    FontManager fonts_{printer_.get()};
    CZDrawContext& context_ = printer_->getDrawContext();
    std::vector<CString> words_;
};

constexpr TextView latin =
    u"abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789,.-\u00E4\u00E9\u00F1";
constexpr TextView arabic =
    u"\u0627\u0628\u062A\u062B\u062C\u062D\u062E\u062F\u0631\u0633\u0634\u0635\u0639\u0641\u0644\u0645";

void measurePage(benchmark::State& state, TextView letters) {
    Page text(letters);
    for (auto _ : state) benchmark::DoNotOptimize(text.measure());
}
void measureLetters(benchmark::State& state, TextView letters) {
    Page text(letters);
    for (auto _ : state) benchmark::DoNotOptimize(text.measureLetters());
}
BENCHMARK_CAPTURE(measurePage, latin, latin)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(measurePage, arabic, arabic)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(measureLetters, latin, latin)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace varnock
