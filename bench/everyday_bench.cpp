// The everyday work of a server: the demo's saved report (140 rows, two charts, a cross-tab, 4 pages of PDF),
// again and again on new data. Arguments: other numbers of reports. To count the instructions of one report,
// run this with 10 and with 30 reports, and divide the difference by 20:
//     valgrind --tool=callgrind build/release/bin/everyday_bench 10
#include <fstream>
#include <vector>

#include "road_report.h"

using namespace varnock;
using namespace varnock::road;

namespace {

// Returns a copy of the demo's database with other customers' names, so that nothing cached for one report is
// of use to the next.
std::string variantDatabase(int variant) {
    const std::string file = workFile("sales" + std::to_string(variant) + ".db");
    if (std::filesystem::exists(file)) return file;
    const std::string text = runShell("cat '" EXAMPLES "/sales.sql'");
    std::ofstream sql(file + ".sql");
    sql << text << "UPDATE Customers SET Name = ";
    // Builds each name from letters of three scripts.
    for (const int first : {0x41, 0x3B1, 0x4E00}) {
        for (int letter = 0; letter < 4; ++letter)
            sql << (first == 0x41 && letter == 0 ? "" : " || ") << "char(" << first << " + (Id * 7 + "
                << variant * 5 + letter * 3 << ") % 25)";
    }
    sql << ";\n";
    sql.close();
    runShell("sqlite3 -bail '" + file + ".new' <'" + file + ".sql'");
    std::filesystem::rename(file + ".new", file);
    return file;
}

long faultsOfPages() {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_minflt;
}

}  // namespace

int main(int argc, char** argv) try {
    constexpr int variants = 30;
    std::vector<int> counts;
    for (int i = 1; i < argc; ++i) counts.push_back(std::stoi(argv[i]));
    if (counts.empty()) counts = {1, 10, 200};

    std::vector<std::string> databases;
    for (int variant = 0; variant < variants; ++variant) databases.push_back(variantDatabase(variant));
    const std::string saved = workFile("sales.rpt");
    if (!std::filesystem::exists(saved)) {
        runShell("'" + std::filesystem::read_symlink("/proc/self/exe").parent_path().string() +
                 "/sales_report' '" + databases[0] + "' '" + workFile("") + "'");
    }

    const Application application;
    int made = 0;
    const auto makeReport = [&] {
        const auto report = application.OpenReport(saved).DisplayProgressDialog(false).DiscardSavedData();
        report.ParameterFields()["Year"].AddCurrentValue(2025);
        const auto tables = report.Database().Tables();
        for (int table = 1; table <= 2; ++table)
            tables.Item(table).Location(databases[static_cast<std::size_t>(made) % variants]);
        // Deletes the previous file, because replacing it would wait for the disk. Servers don't replace
        // files.
        const std::string pdf = workFile("everyday.pdf");
        std::filesystem::remove(pdf);
        exportTo(report, pdf);
        ++made;
    };
    for (const int count : counts) {
        const long faultsBefore = faultsOfPages();
        const auto start = std::chrono::steady_clock::now();
        for (int i = 0; i < count; ++i) makeReport();
        const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
        std::printf("%4d reports: %6.2f ms and %5ld page faults each\n", count, time.count() / count,
                    (faultsOfPages() - faultsBefore) / count);
    }
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
