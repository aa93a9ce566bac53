// Measures whole exports, from a database to a PDF, compared with the time that the sqlite3 program needs to
// sort the rows. Each figure is the best of three runs. Arguments: other numbers of rows.
#include <vector>

#include "road_report.h"

using namespace varnock;
using namespace varnock::road;

int main(int count, char** arguments) try {
    std::vector<int> sizes;
    for (int i = 1; i < count; ++i) sizes.push_back(std::stoi(arguments[i]));
    if (sizes.empty()) sizes = {30, 100000, 1000000};

    std::printf("%9s %-8s %7s %9s %9s %9s %7s\n", "rows", "report", "pages", "seconds", "x floor", "CPU",
                "MiB");
    for (const int rows : sizes) {
        const std::string database = ordersDatabase(rows);
        const Cost floor = measureFloor(database);
        std::printf("%9d %-8s %7s %9.2f\n", rows, "floor", "", floor.seconds);
        for (const std::string name : {"summary", "listing"}) {
            const std::string pdf = workFile(name + ".pdf");
            const Cost cost =
                measure([&] { exportTo(ordersReport(Application(), database, name == "listing"), pdf); });
            checkGrandTotal(pdf, database);
            std::printf("%9d %-8s %7d %9.2f %9.2f %9.2f %7.0f\n", rows, name.c_str(), pagesOf(pdf),
                        cost.seconds, cost.seconds / floor.seconds, cost.processorSeconds, cost.mebibytes);
        }
    }
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
