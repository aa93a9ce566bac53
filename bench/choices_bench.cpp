// The time and memory that the two reports of road_bench take with other options, such as a total page count.
// Argument: another number of rows.
#include <functional>

#include "road_report.h"

using namespace varnock;
using namespace varnock::road;

// Makes a report in each of seven ways, exports it to the same PDF, checks the PDF's total and
// prints the cost, first without details and then with them. The ways are functions that start
// from `plain` and change the report it returns, except the last, which opens a file. The way
// before it writes that file, so their order in the list matters.
int main(int count, char** arguments) try {
    const std::string database = ordersDatabase(count > 1 ? std::stoi(arguments[1]) : 1000000);
    const std::string pdf = workFile("choice.pdf");
    const std::string saved = workFile("choice.rpt");

    using Choice = std::function<Report(bool withDetails)>;
    const Choice plain = [&](bool withDetails) { return ordersReport(Application(), database, withDetails); };
    // Deletes the averages, because a report with an average can't be grouped on the server.
    const Choice withoutAverages = [&](bool withDetails) {
        const auto report = plain(withDetails);
        // Each section loses one object, so no deletion shifts the place of another. The places
        // fit the layout that `ordersReport` builds and must change with it.
        for (const auto& [footer, place] : {std::pair("GF2", 3), {"GF1", 3}, {"RF", 2}}) {
            const auto section = report.Sections().Item(footer);
            section.DeleteObject(section.ReportObjects().Item(place));
        }
        return report;
    };
    const Choice withStatistics = [&](bool withDetails) {
        const auto report = plain(withDetails);
        for (const char* footer : {"GF2", "GF1", "RF"}) {
            // The pack holds either nothing or the name of a second field, so that one lambda
            // serves both loops below. They add 4 + 3 summaries to each of three footers, 21 in
            // all.
            const auto add = [&](QVSummaryType operation, auto... second) {
                report.Sections().Item(footer).AddSummaryFieldObject("{Orders.Amount}", operation, 0, 260,
                                                                     second...);
            };
            for (const auto operation :
                 {qvSTSampleVariance, qvSTSampleStandardDeviation, qvSTPopVariance, qvSTPopStandardDeviation})
                add(operation);
            for (const auto operation : {qvSTDCorrelation, qvSTDCovariance, qvSTDWeightedAvg})
                add(operation, "{Orders.Quantity}");
        }
        return report;
    };
    // Compare this with `withoutAverages` rather than `plain`: both lack the averages, so the
    // grouping is what differs.
    const Choice groupedByServer = [&](bool withDetails) {
        return withoutAverages(withDetails).PerformGroupingOnServer(true);
    };
    const Choice withPageCount = [&](bool withDetails) {
        const auto report = plain(withDetails);
        report.Sections().Item("PF").AddSpecialVarFieldObject(qvSVTTotalPageCount, 0, 0);
        return report;
    };
    // Reads the records before saving and returns the report for the export, so the cost includes
    // the saving.
    const Choice savingData = [&](bool withDetails) { return plain(withDetails).ReadRecords().Save(saved); };
    // Ignores the flag, because `savingData` has just written the file with or without details in
    // the same pass of the outer loop.
    const Choice fromSavedData = [&](bool) { return Application().OpenReport(saved); };
    const std::pair<const char*, Choice> choices[] = {{"as it is", plain},
                                                      {"without averages", withoutAverages},
                                                      {"and grouped on the server", groupedByServer},
                                                      {"with seven statistics", withStatistics},
                                                      {"total page count", withPageCount},
                                                      {"also saved with data", savingData},
                                                      {"from that saved data", fromSavedData}};

    std::printf("%-8s %-26s %9s %9s %7s\n", "report", "choice", "seconds", "CPU", "MiB");
    for (const std::string report : {"summary", "listing"}) {
        for (const auto& [name, choose] : choices) {
            const Cost cost = measure([&] { exportTo(choose(report == "listing"), pdf); });
            checkGrandTotal(pdf, database);
            std::printf("%-8s %-26s %9.2f %9.2f %7.0f\n", report.c_str(), name, cost.seconds,
                        cost.processorSeconds, cost.mebibytes);
        }
        // A width of 27 spans the three columns above, 9 + 1 + 9 + 1 + 7, and so puts the size
        // under MiB.
        std::printf("%-8s %-26s %27.0f\n", report.c_str(), "the saved file",
                    static_cast<double>(std::filesystem::file_size(saved)) / (1 << 20));
    }
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
