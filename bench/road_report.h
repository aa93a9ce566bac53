// The reports for benchmarks of whole exports from a database to a file, made as a host program makes them.
#pragma once

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>
#include <varnock.h>

#include <algorithm>
#include <chrono>
#include <filesystem>

#include "support/shell.h"

namespace varnock::road {

using namespace host;

// Returns the path of a file in the folder `road` of the build, where databases are kept for the next run.
inline std::string workFile(const std::string& name) {
    const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path() / "road";
    std::filesystem::create_directories(folder);
    return folder / name;
}

inline std::string ordersDatabase(int rows) {
    const std::string file = workFile("orders" + std::to_string(rows) + ".db");
    if (!std::filesystem::exists(file)) {
        runShell("rm -f '" + file + ".new' && sed 's/1000000  -- <<</" + std::to_string(rows) +
                 " --/' '" BENCH_SOURCES "/orders.sql' | sqlite3 '" + file + ".new'");
        std::filesystem::rename(file + ".new", file);
    }
    return file;
}

struct Cost {
    double seconds;
    double processorSeconds;  // of all threads
    double mebibytes;
};

inline Cost bestOf(const Cost& one, const Cost& other) {
    return {std::min(one.seconds, other.seconds), std::min(one.processorSeconds, other.processorSeconds),
            std::max(one.mebibytes, other.mebibytes)};
}

inline double secondsOf(const timeval& time) {
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e6;
}

// Returns the best times of some runs. Each is a process, so that its memory is measured separately.
template <class Work>
Cost measure(Work&& work, int runs = 3) {
    Cost best{1e300, 1e300, 0};
    for (int run = 0; run < runs; ++run) {
        std::fflush(stdout);
        const auto start = std::chrono::steady_clock::now();
        const pid_t child = ::fork();
        if (child == 0) {
            try {
                work();
            } catch (const std::exception& error) {
                std::fprintf(stderr, "%s\n", error.what());
                ::_exit(1);
            }
            ::_exit(0);
        }
        int status = 0;
        rusage usage{};
        if (::wait4(child, &status, 0, &usage) < 0 || status != 0) throw std::runtime_error("a run failed");
        const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
        const double busy = secondsOf(usage.ru_utime) + secondsOf(usage.ru_stime);
        best = bestOf(best, {time.count(), busy, usage.ru_maxrss / 1024.0});
    }
    return best;
}

// Measures the least that any report engine must do: fetch all rows in the order of the groups.
inline Cost measureFloor(const std::string& database) {
    return measure([&] {
        runShell("sqlite3 '" + database + "' 'SELECT * FROM Orders ORDER BY Region, Customer' >/dev/null");
    });
}

// Returns a report that is grouped by region and customer, with five totals at each level. This is the
// listing or, without details, the summary.
inline Report ordersReport(Application application, const std::string& database, bool withDetails) {
    const auto report = application.NewReport();
    report.PaperSize(qvPaperLetter).DisplayProgressDialog(false);
    const auto columns = report.Database().Tables().Add(database, "Orders").Item(1).Fields();
    const auto column = [&](const char* name) { return columns[name]; };
    report.AddGroup(0, column("Region"), qvGCAnyValue, qvAscendingOrder);
    report.AddGroup(1, column("Customer"), qvGCAnyValue, qvAscendingOrder);

    constexpr int line = 260, step = 1800;
    const auto section = [&](const char* name) { return report.Sections().Item(name); };
    const auto shape = [](const auto& object) {
        object.Font().Name("Liberation Sans").Size(10.0);
        object.Width(step - 60).Height(line - 20);
    };
    shape(section("PH").AddTextObject("Orders", 0, 0));
    shape(section("PF").AddSpecialVarFieldObject(qvSVTPageNumber, 5 * step, 0));
    int left = 0;
    for (const char* name : {"Id", "Ordered", "Product", "Quantity", "Amount"}) {
        if (withDetails) shape(section("D").AddFieldObject(column(name), left += step, 0));
    }
    shape(section("GF1").AddFieldObject(column("Region"), 0, 0));
    shape(section("GF2").AddFieldObject(column("Customer"), 0, 0));
    const std::pair<const char*, QVSummaryType> totals[] = {{"Id", qvSTCount},
                                                            {"Amount", qvSTAverage},
                                                            {"Amount", qvSTMaximum},
                                                            {"Quantity", qvSTSum},
                                                            {"Amount", qvSTSum}};
    for (const char* footer : {"GF2", "GF1", "RF"}) {
        left = 0;
        for (const auto& [name, operation] : totals) {
            shape(section(footer).AddSummaryFieldObject(column(name), operation, left += step, 0));
        }
    }
    for (const char* name : {"PH", "D", "GF2", "GF1", "RF", "PF"}) section(name).Height(line);
    for (const char* name : {"RH", "GH1", "GH2"}) section(name).Suppress(true);
    section("D").Suppress(!withDetails);
    return report;
}

inline int pagesOf(const std::string& pdf) {
    return std::stoi(runShell("qpdf --show-npages '" + pdf + "'"));
}

// Throws unless the last page has the database's own grand total.
inline void checkGrandTotal(const std::string& pdf, const std::string& database) {
    const std::string total = runShell(
        "sqlite3 '" + database +
        "' \"SELECT printf('%,d.%02d', sum(c) / 100, sum(c) % 100) FROM (SELECT CAST(round(Amount * 100) "
        "AS INTEGER) AS c FROM Orders)\" | tr -d '\\n'");
    const std::string last = std::to_string(pagesOf(pdf));
    const std::string text = runShell("pdftotext -layout -f " + last + " -l " + last + " '" + pdf + "' -");
    if (text.find(total) == std::string::npos)
        throw std::runtime_error(pdf + " lacks the grand total " + total);
}

inline void exportTo(Report report, const std::string& file,
                     QVExportFormatType format = qvEFTPortableDocFormat) {
    report.ExportOptions().FormatType(format).DestinationType(qvEDTDiskFile).DiskFileName(file);
    report.Export(false);
}

}  // namespace varnock::road
