// The whole road, from a database to a PDF, beside the time that the database's own program needs to sort the
// rows. Each figure is the best of three runs.
#include "road_report.h"

using namespace varnock;
using namespace varnock::road;

namespace {

// The number of pages. Throws unless the last one has the database's own grand total.
int checkPdf(const std::string& pdf, const std::string& database) {
    const std::string pages = outputOf("qpdf --show-npages '" + pdf + "' | tr -d '\\n'");
    const std::string total = outputOf(
        "sqlite3 '" + database +
        "' \"SELECT printf('%,d.%02d', sum(c) / 100, sum(c) % 100) FROM (SELECT CAST(round(Amount * 100) "
        "AS INTEGER) AS c FROM Orders)\" | tr -d '\\n'");
    const std::string text = outputOf("pdftotext -layout -f " + pages + " -l " + pages + " '" + pdf + "' -");
    if (text.find(total) == std::string::npos)
        throw std::runtime_error(pdf + " lacks the grand total " + total);
    return std::stoi(pages);
}

}  // namespace

int main() try {
    std::printf("%9s %-8s %7s %9s %9s %7s\n", "rows", "report", "pages", "seconds", "x floor", "MiB");
    for (const int rows : {100000, 1000000}) {
        const std::string database = ordersDatabase(rows);
        const Cost floor = measureFloor(database);
        std::printf("%9d %-8s %7s %9.2f\n", rows, "floor", "", floor.seconds);
        for (const std::string name : {"summary", "listing"}) {
            const std::string pdf = workFile(name + ".pdf");
            const Cost cost = measure(
                [&] { exportTo(ordersReport(createApplication(), database, name == "listing"), pdf); });
            std::printf("%9d %-8s %7d %9.2f %9.2f %7.0f\n", rows, name.c_str(), checkPdf(pdf, database),
                        cost.seconds, cost.seconds / floor.seconds, cost.mebibytes);
        }
    }
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
