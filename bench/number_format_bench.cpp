// Compares two ways to format amounts of money: as reports show them, with separators and a currency symbol,
// and as plain numbers by the C library.
#include <benchmark/benchmark.h>

#include <cstdio>
#include <random>

#include "allocation_count.h"
#include "fields/formats/field_format.h"
#include "fields/values/value_formatter.h"

namespace varnock {
namespace {

// Formats the same million amounts in both benchmarks and reports the speed and the allocations
// per amount. The amounts are built once, on first use, and each benchmark fetches them before it
// reads the allocation counter, so that building them isn't counted. `finish` then divides by the
// iterations times a million.
constexpr std::size_t amountCount = 1'000'000;

const std::vector<double>& amounts() {
    static const std::vector<double> result = [] {
        std::mt19937 random(1);
        // Whole cents from -1,000,000.00 to 100,000,000.00, so about one amount in a hundred is
        // negative. The fixed seed gives every run the same amounts.
        std::uniform_int_distribution<std::int64_t> cents(-100'000'000, 10'000'000'000);
        std::vector<double> values(amountCount);
        for (double& value : values) value = static_cast<double>(cents(random));
        return values;
    }();
    return result;
}

void finish(benchmark::State& state, std::uint64_t before) {
    const auto count = static_cast<double>(state.iterations()) * amountCount;
    state.SetItemsProcessed(static_cast<std::int64_t>(count));
    state.counters["allocations_per_amount"] = static_cast<double>(allocations - before) / count;
}

void plainNumbers(benchmark::State& state) {
    char text[64];
    const std::vector<double>& values = amounts();
    const std::uint64_t before = allocations;
    for ([[maybe_unused]] auto _ : state) {
        for (const double value : values) {
            // The stored 123456 becomes 1234.56. The longest text has 12 characters, well within
            // the buffer.
            std::snprintf(text, sizeof text, "%.2f", value / 100);
            benchmark::DoNotOptimize(text);
        }
    }
    finish(state, before);
}

void formattedAmounts(benchmark::State& state) {
    RDFieldFormat format;
    format.currency().currencySymbolType = CurrencySymbolType::floatingSymbol;
    const std::vector<double>& values = amounts();
    // The formatter and the box are reused for all amounts, so their construction isn't part of
    // the count.
    ValueFormatter formatter;
    ValueBox box;
    const std::uint64_t before = allocations;
    for ([[maybe_unused]] auto _ : state) {
        for (const double& value : values) {
            // Takes the amount in cents, without the division that `plainNumbers` needs.
            if (formatter.formatStoredValue(ValueType::currency, &value, format, box)) {
                return state.SkipWithError("An amount could not be written.");
            }
            const CString text = formatter.getFormattedText();
            benchmark::DoNotOptimize(text.c_str());
        }
    }
    finish(state, before);
}

BENCHMARK(plainNumbers)->Unit(benchmark::kMillisecond);
BENCHMARK(formattedAmounts)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace varnock
