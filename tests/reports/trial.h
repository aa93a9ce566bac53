// What all laws use: a described report that they print, and functions that compare what it shows.
#pragma once

#include <filesystem>
#include <random>

#include "reports/shown.h"
#include "support/temp_folder.h"

namespace varnock::reports {

// A described report with its rows, and what laws do with it.
class Trial {
public:
    // What is seen of a report: what it shows record by record, and on its pages.
    struct Print {
        Figures records, pages;
    };

    Trial(const Design& described, const std::string& in)
        : design(described), folder(in), answers(folder.path("rows.db"), described) {}

    AddTable tables() const;
    host::Report report() const;  // as a host would make it
    // While it lives, the database is gone.
    class Away {
    public:
        explicit Away(const Trial& trial) : file_(trial.folder.path("rows.db")) {
            std::filesystem::rename(file_, file_ + ".away");
        }
        ~Away() { std::filesystem::rename(file_ + ".away", file_); }

    private:
        std::string file_;
    };

    // They go with the records.
    static void giveParameters(host::Report to);
    std::string exported(host::Report what, host::QVExportFormatType format) const;
    Print print(host::Report what);

    void begin() {
        history.clear();
        random_.seed(static_cast<unsigned>(design.chance));
    }
    // As it is printed at first.
    const Print& expected() {
        if (!expected_) expected_ = print(report());
        return *expected_;
    }
    int below(std::size_t count) { return static_cast<int>(random_() % count); }

    const Design& design;
    const TempFolder folder;
    const Answers answers;
    std::string history;  // what a law has done until now

private:
    std::mt19937 random_;
    std::optional<Print> expected_;
};

void expectSame(const char* what, const Figures& shown, const Figures& expected);
void expectSame(const char* what, const Trial::Print& shown, const Trial::Print& expected);
// Without the figures that the order of reading decides.
Figures withoutCounts(const Design& design, Figures figures);
void expectSameButCounts(const Design& design, const char* what, const Trial::Print& shown,
                         const Trial::Print& expected);

host::Report reopened(const Trial& trial, host::Report what);
void forReportAndSubreports(host::Report report, const std::function<void(host::Report)>& visit);

}  // namespace varnock::reports
