// Measures making pages from records that have already been read.
#include <benchmark/benchmark.h>

#include "allocation_count.h"
#include "peak_memory.h"
#include "support/paged_report.h"

namespace varnock {
namespace {

// Makes pages with five plain fields in each row, and a logo and "Page N of M" on each page. Arguments: the
// number of rows; whether the pages are drawn into a PDF file or only laid out.
void pagesOfAListing(benchmark::State& state) {
    PagedSales sales(static_cast<int>(state.range(0)));
    LONG left = 0;
    for (const char16_t* name :
         {u"Orders.Id", u"Orders.Region", u"Orders.City", u"Orders.Day", u"Orders.Amount"}) {
        sales.addField(sales.field(name), sales.details(), {left, 0, left + 1800, 250});
        left += 2000;
    }
    sales.addPicture(*Bitmap::create(300, 200), sales.pageHeader(), {0, 0, 900, 600});
    sales.addField(sales.special(QVSpecialVarType::pageNofM), sales.pageFooter(), {0, 0, 3000, 250});
    // Requests the last page, which reads all records before the measurement.
    const DWORD pages = sales.page(std::numeric_limits<LONG>::max())->pageNumber();

    const double peakBefore = peakMebibytes();
    const std::uint64_t allocatedBefore = allocations;
    for (auto _ : state) {
        sales.startAnew();
        if (state.range(1) != 0) {
            state.counters["file MiB"] =
                static_cast<double>(std::filesystem::file_size(sales.writePdf())) / (1 << 20);
        } else {
            sales.forEachPage([](const PFFormattedPage&) {});
        }
    }
    state.counters["pages"] = pages;
    state.counters["allocations/row"] = static_cast<double>(allocations - allocatedBefore) /
                                        static_cast<double>(state.iterations() * state.range(0));
    state.counters["more peak MiB"] = peakMebibytes() - peakBefore;
}
BENCHMARK(pagesOfAListing)->ArgsProduct({{1000000}, {0, 1}})->Unit(benchmark::kMillisecond)->UseRealTime();

// Makes pages whose rows have a caption, a short text that can grow, and a long text that wraps to three
// lines.
void pagesOfWrappedTexts(benchmark::State& state) {
    PagedSales sales(static_cast<int>(state.range(0)));
    sales.addText(u"Ordered in", sales.details(), {0, 0, 1400, 250});
    RDFieldDefinition& remark = sales.addFormula(
        u"Remark",
        u"'Order ' + ToText({Orders.Id}, 0) + ' was packed with care and sent to ' + {Orders.Region} + "
        u"', where it is expected within the next few days, weather permitting.'");
    sales.addField(sales.field(u"Orders.Region"), sales.details(), {1500, 0, 3000, 250})
        .formatToChange()
        .canGrow = true;
    sales.addField(remark, sales.details(), {3100, 0, 7000, 250}).formatToChange().canGrow = true;
    state.counters["pages"] = sales.page(std::numeric_limits<LONG>::max())->pageNumber();
    for (auto _ : state) {
        sales.startAnew();
        sales.writePdf();
    }
}
BENCHMARK(pagesOfWrappedTexts)->Arg(100000)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace varnock
