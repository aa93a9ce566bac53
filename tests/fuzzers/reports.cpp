// Opens altered report files as a server would, and exports and saves them.
#include <varnock.h>

#include "support/altered_files.h"
#include "support/sql_databases.h"
#include "support/temp_folder.h"

namespace varnock {
namespace {

using namespace host;

// Ignores errors, which are a sound answer to a damaged file. Only crashes, hangs and huge allocations are
// faults.
template <class Step>
void attempt(Step&& step) {
    try {
        step();
    } catch (const Error&) {
    }
}

// Returns the folder for the altered report, with the database that the reports refer to.
const TempFolder& reportFolder() {
    static const TempFolder folder;
    static const std::string made =
        runSqliteFile(folder.path("sales.db"), PROJECT_SOURCES "/examples/sales.sql") +
        runSqliteFile(folder.path("sales.db"), PROJECT_SOURCES "/tests/automation/gallery/gallery.sql");
    return folder;
}

void use(const TempFolder& folder, const Report& report) {
    const auto exportAs = [&](QVExportFormatType format) {
        attempt([&] {
            report.ExportOptions()
                .FormatType(format)
                .DestinationType(qvEDTDiskFile)
                .DiskFileName(folder.path("out"))
                .HTMLFileName(folder.path("out"));
            report.Export(false);
        });
    };
    report.DisplayProgressDialog(false);
    exportAs(qvEFTPortableDocFormat);
    attempt([&] { report.Save(folder.path("saved.rpt")); });
    report.DiscardSavedData();
    exportAs(qvEFTExcel97);
    exportAs(qvEFTHTML40);
}

}  // namespace
}  // namespace varnock

using namespace varnock;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static const Application application;
    const TempFolder& folder = reportFolder();
    folder.write("altered.rpt", {reinterpret_cast<const char*>(data), size});
    attempt([&] { use(folder, application.OpenReport(folder.path("altered.rpt"))); });
    return 0;
}

extern "C" std::size_t LLVMFuzzerMutate(std::uint8_t* data, std::size_t size, std::size_t maxSize);

extern "C" std::size_t LLVMFuzzerCustomMutator(std::uint8_t* data, std::size_t size, std::size_t maxSize,
                                               unsigned seed) {
    const TempFolder folder;
    std::mt19937 random(seed);
    const auto alterBytes = [](std::string& bytes) {
        const std::size_t length = bytes.size();
        bytes.resize(length + 100);
        bytes.resize(LLVMFuzzerMutate(reinterpret_cast<std::uint8_t*>(bytes.data()), length, bytes.size()));
    };
    // Changes a stream of a compound file. The oldest reports aren't compound files, so any of their bytes
    // may change.
    if (failed(alterFile(folder.write("altered.rpt", {reinterpret_cast<const char*>(data), size}), random,
                         alterBytes)))
        return LLVMFuzzerMutate(data, size, maxSize);
    const std::string altered = folder.read("altered.rpt");
    if (altered.size() > maxSize) return size;
    std::ranges::copy(altered, data);
    return altered.size();
}
