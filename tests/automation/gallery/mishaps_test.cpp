// Damaged report files, a full disk, several threads at once, and many repetitions.
#include <chrono>
#include <iostream>
#include <random>
#include <thread>

#include "automation/gallery/gallery.h"
#include "support/altered_files.h"
#include "support/file_size_limit.h"

namespace varnock {
namespace {

using namespace host;

unsigned numberFromEnvironment(const char* name, unsigned otherwise) {
    const char* const text = std::getenv(name);
    return text ? static_cast<unsigned>(std::stoul(text)) : otherwise;
}

void alterBytes(std::string& bytes, std::mt19937& random) {
    for (unsigned left = 1 + random() % 3; left > 0 && !bytes.empty(); --left) {
        const std::size_t at = random() % bytes.size();
        switch (random() % 16) {
            case 0:
                bytes.erase(at, 1 + random() % 40);
                break;
            case 1:
                bytes.insert(at, bytes.substr(random() % bytes.size(), 1 + random() % 40));
                break;
            case 2:
            case 3:
                std::fill_n(&bytes[at], std::min<std::size_t>(4, bytes.size() - at),
                            "\0\x7F\x80\xFF"[random() % 4]);
                break;
            default:
                bytes[at] ^= static_cast<char>(random() % 2 ? 1u << random() % 8 : random());
        }
    }
}

std::ptrdiff_t entriesOf(const std::string& folder) {
    return std::distance(std::filesystem::directory_iterator(folder), {});
}

class Mishaps : public Gallery {
protected:
    Mishaps() {
        std::filesystem::create_directory(temporaries);
        setenv("TMPDIR", temporaries.c_str(), 1);
    }
    ~Mishaps() override { unsetenv("TMPDIR"); }

    // Saves all sample reports with their data, and returns the names of the files.
    std::vector<std::string> savedSamples() const {
        std::vector<std::string> files;
        for (const Sample& sample : samples()) {
            files.push_back(std::string(sample.name) + ".rpt");
            const auto report = (this->*sample.make)();
            exportTo(report, pdf);
            report.Save(folder.path(files.back()));
        }
        return files;
    }
    Report open(const std::string& name) const { return application.OpenReport(folder.path(name)); }

    std::string temporaries = folder.path("temporaries");
};

// For a longer run: FIRST_SEED=1000 SEEDS=20000 [MORE_FILES=<folder>] automation_tests
// --gtest_filter='*Altered*'
TEST_F(Mishaps, AnAlteredFileGivesAnErrorOrPages) {
    std::vector<std::string> files = savedSamples();
    if (const char* const more = std::getenv("MORE_FILES")) {
        for (const auto& file : std::filesystem::directory_iterator(more)) {
            files.push_back(file.path().filename());
            std::filesystem::copy(file, folder.path(files.back()));
        }
    }
    const unsigned first = numberFromEnvironment("FIRST_SEED", 0),
                   count = numberFromEnvironment("SEEDS", 150);
    unsigned exported = 0;
    for (unsigned seed = first; seed < first + count; ++seed) {
        if (first > 0) std::cerr << "seed " << seed << '\n';
        std::mt19937 random(seed);
        const CString altered = folder.write("altered.rpt", folder.read(files[seed % files.size()]));
        ASSERT_EQ(alterFile(altered, random, [&](std::string& bytes) { alterBytes(bytes, random); }), S_OK);
        const auto start = std::chrono::steady_clock::now();
        const HostFailure failure = failureOf([&] {
            const auto report = open("altered.rpt");
            if (seed % 5 == 0) report.DiscardSavedData();
            exportTo(report, pdf);
            const QVExportFormatType others[] = {qvEFTExcel97, qvEFTXML, qvEFTHTML40, qvEFTText};
            report.ExportOptions().HTMLFileName(folder.path("other"));
            exportTo(report, folder.path("other"), others[random() % std::size(others)]);
            report.Save(folder.path("again.rpt"));
        });
        exported += succeeded(failure.result);
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(60)) << seed;
    }
    // If fewer files could be exported, the checksums would have stopped most of the changes. If all could,
    // no change would have had an effect.
    EXPECT_GT(exported, count / 10);
    EXPECT_LT(exported, count);
    EXPECT_EQ(entriesOf(temporaries), 0);
}

// The fuzzers start from these files, some of which once failed. The sanitizer also finds their hidden memory
// errors.
TEST_F(Mishaps, TheSavedFilesOfTheFuzzersCanBeExported) {
    for (const auto& file : std::filesystem::directory_iterator(PROJECT_SOURCES "/tests/fuzzers/reports")) {
        std::filesystem::remove(pdf);
        exportTo(application.OpenReport(file.path().native()), pdf);
        EXPECT_EQ(faultsOfPdf(pdf), "") << file.path();
    }
}

TEST_F(Mishaps, AFullDiskGivesAnErrorAndLeavesOlderFilesWhole) {
    runSqlite(database,
              "WITH RECURSIVE Numbers(N) AS (SELECT 1 UNION ALL SELECT N + 1 FROM Numbers WHERE N < 4000) "
              "INSERT INTO Orders SELECT N, 1, '2025-01-01', hex(randomblob(7)), N, 1 FROM Numbers");
    const auto report = newReport({"Orders"});
    show(report, "D", {"{Orders.Product}", "{Orders.Quantity}"});
    const std::function<void()> steps[] = {
        [&] { report.ReadRecords(); }, [&] { exportTo(report, folder.path("old")); },
        [&] { exportTo(report, folder.path("old"), qvEFTCommaSeparatedValues); },
        [&] { report.Save(folder.path("old")); }};
    for (const auto& step : steps) {
        folder.write("old", "older");
        const auto entries = entriesOf(folder.path());
        {
            const FileSizeLimit limit(20'000);
            // The message must not end with a line break, because its last line gives the reason.
            EXPECT_THAT(failureOf(step).text, testing::MatchesRegex("(.|\n)*[^\n]")) << &step - steps;
        }
        EXPECT_EQ(folder.read("old"), "older");
        EXPECT_EQ(entriesOf(folder.path()), entries);
        step();
    }
    EXPECT_EQ(printedRows(report).size(), 4140u);
}

TEST_F(Mishaps, ThreadsThatOpenTheSameFilesAtOnceGetTheSamePages) {
    const std::vector<std::string> files = savedSamples();
    std::array<std::string, 3> texts;
    {
        std::vector<std::jthread> threads;
        for (std::string& text : texts) {
            threads.emplace_back([&, out = folder.path("own" + std::to_string(threads.size()))] {
                for (const std::string& file : files) {
                    const HostFailure failure = failureOf([&] {
                        const auto report = open(file).DiscardSavedData();
                        report.ExportOptions().HTMLFileName(out);
                        exportTo(report, out, qvEFTHTML40);
                        exportTo(report, out);
                    });
                    EXPECT_EQ(failure.text, "") << file;
                    text += textOfPdf(out);
                }
            });
        }
    }
    EXPECT_THAT(texts, testing::Each(texts[0]));
}

// Counts open files, threads and temporary files. Memory leaks are found by the sanitizer. For a longer run:
// ROUNDS=1000.
TEST_F(Mishaps, RoundsOfOpeningAndExportingLeaveNothingBehind) {
    const std::vector<std::string> files = savedSamples();
    const auto left = [&] {
        return std::array{entriesOf("/proc/self/fd"), entriesOf("/proc/self/task"), entriesOf(temporaries)};
    };
    const auto before = left();
    for (unsigned round = 0; round < numberFromEnvironment("ROUNDS", 2 * files.size()); ++round) {
        const auto report = open(files[round % files.size()]);
        if (round / files.size() % 2) report.DiscardSavedData();
        exportTo(report, pdf);
    }
    EXPECT_EQ(left(), before);
}

}  // namespace
}  // namespace varnock
