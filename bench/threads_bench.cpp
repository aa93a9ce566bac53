// Compares several threads, each with its own reports, with a single thread that runs as many reports as each
// of them.
#include <thread>
#include <vector>

#include "road_report.h"

using namespace varnock;
using namespace varnock::road;

int main() try {
    constexpr int reportsEach = 10;
    const std::string database = ordersDatabase(20000);
    double alone = 0;
    for (const int count : {1, 8}) {
        const Cost cost = measure([&] {
            const Application application;
            std::vector<std::jthread> threads;
            for (int number = 0; number < count; ++number) {
                threads.emplace_back([&, pdf = workFile("thread" + std::to_string(number) + ".pdf")] {
                    for (int i = 0; i < reportsEach; ++i)
                        exportTo(ordersReport(application, database, true), pdf);
                });
            }
        });
        const double rate = count * reportsEach / cost.seconds;
        if (count == 1) alone = rate;
        std::printf("%d threads: %5.1f listings of 20,000 rows a second, %.1f times one thread\n", count,
                    rate, rate / alone);
    }
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
