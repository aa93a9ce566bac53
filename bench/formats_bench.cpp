// Compares the listing of road_bench in other formats with the PDF. Each figure is the best of ten runs.
// Argument: another number of rows.
#include "road_report.h"

using namespace varnock;
using namespace varnock::road;

int main(int count, char** arguments) try {
    const int rows = count > 1 ? std::stoi(arguments[1]) : 100000;
    const std::string database = ordersDatabase(rows);
    struct Format {
        const char* name;
        QVExportFormatType type;
        Cost cost{1e300, 1e300, 0};
    };
    Format formats[] = {{"PDF", qvEFTPortableDocFormat},
                        {"text", qvEFTText},
                        {"HTML", qvEFTHTML40},
                        {"separated values", qvEFTCommaSeparatedValues},
                        {"XML", qvEFTXML},
                        {"workbook", qvEFTExcel97}};
    const auto fileOf = [](const Format& format) { return workFile(std::string(format.name) + ".out"); };
    // Runs every format in each round, because the machine's speed varies over time.
    for (int round = 0; round < 10; ++round) {
        for (Format& format : formats) {
            const auto work = [&] {
                std::filesystem::remove(fileOf(format));
                exportTo(ordersReport(Application(), database, true), fileOf(format), format.type);
            };
            format.cost = bestOf(format.cost, measure(work, 1));
        }
    }
    checkGrandTotal(fileOf(formats[0]), database);
    std::printf("%9s %-18s %9s %9s %9s %7s %9s\n", "rows", "format", "seconds", "x PDF", "CPU", "MiB",
                "file MiB");
    for (const Format& format : formats) {
        const Cost& cost = format.cost;
        std::printf("%9d %-18s %9.2f %9.2f %9.2f %7.0f %9.1f\n", rows, format.name, cost.seconds,
                    cost.seconds / formats[0].cost.seconds, cost.processorSeconds, cost.mebibytes,
                    static_cast<double>(std::filesystem::file_size(fileOf(format))) / (1 << 20));
    }
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
