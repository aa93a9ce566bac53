// The listing of road_bench in other formats, beside the PDF. Each figure is the best of three runs.
// Argument: another number of rows.
#include "road_report.h"

using namespace varnock;
using namespace varnock::road;

int main(int count, char** arguments) try {
    const int rows = count > 1 ? std::stoi(arguments[1]) : 100000;
    const std::string database = ordersDatabase(rows);
    constexpr std::pair<const char*, QVExportFormatType> formats[] = {
        {"PDF", qvEFTPortableDocFormat},
        {"text", qvEFTText},
        {"HTML", qvEFTHTML40},
        {"separated values", qvEFTCommaSeparatedValues},
        {"XML", qvEFTXML},
        {"workbook", qvEFTExcel97}};
    std::printf("%9s %-18s %9s %9s %9s %7s %9s\n", "rows", "format", "seconds", "x PDF", "CPU", "MiB",
                "file MiB");
    double pdfSeconds = 0;
    for (const auto& [name, format] : formats) {
        const std::string file = workFile("listing.out");
        const Cost cost = measure([&] {
            std::filesystem::remove(file);
            exportTo(ordersReport(Application(), database, true), file, format);
        });
        if (format == qvEFTPortableDocFormat) {
            checkGrandTotal(file, database);
            pdfSeconds = cost.seconds;
        }
        std::printf("%9d %-18s %9.2f %9.2f %9.2f %7.0f %9.1f\n", rows, name, cost.seconds,
                    cost.seconds / pdfSeconds, cost.processorSeconds, cost.mebibytes,
                    static_cast<double>(std::filesystem::file_size(file)) / (1 << 20));
    }
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
