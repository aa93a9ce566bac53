// The report that a law is tried with, and functions that compare what reports show.
#pragma once

#include <filesystem>
#include <random>

#include "reports/shown.h"
#include "support/temp_folder.h"

namespace varnock::reports {

// A report that is made from a design, with its database and the functions that laws use.
class Trial {
public:
    // What a report shows, record by record and on its pages.
    struct Print {
        Figures records, pages;
    };

    Trial(const Design& described, const std::string& in)
        : design(described), folder(in), answers(folder.path("rows.db"), described) {}

    AddTable tables() const;
    host::Report report() const;  // makes it by the calls of a host
    // Moves the database away until this object is destroyed.
    class Away {
    public:
        explicit Away(const Trial& trial, const std::string& file = "rows.db")
            : file_(trial.folder.path(file)) {
            std::filesystem::rename(file_, file_ + ".away");
        }
        ~Away() { std::filesystem::rename(file_ + ".away", file_); }

    private:
        std::string file_;
    };

    // Sets the parameters that have no value, because discarding the records discards values, too.
    static void giveParameters(host::Report to);
    std::string exported(host::Report what, host::QVExportFormatType format) const;
    Print print(host::Report what);

    void begin() {
        history.clear();
        random_.seed(static_cast<unsigned>(design.chance));
    }
    // Returns what a new report shows.
    const Print& expected() {
        if (!expected_) expected_ = print(report());
        return *expected_;
    }
    int below(std::size_t count) { return static_cast<int>(random_() % count); }

    const Design& design;
    const TempFolder folder;
    const Answers answers;
    std::string history;  // the steps of the current law, which a failure prints

private:
    std::mt19937 random_;
    std::optional<Print> expected_;
};

// Throws an error if the figures differ. `what` says between which two things, and begins the message.
void expectSame(const std::string& what, const Figures& shown, const Figures& expected);
void expectSame(const std::string& what, const Trial::Print& shown, const Trial::Print& expected);
// Removes the figures that depend on the order of reading.
Figures withoutCounts(const Design& design, Figures figures);
void expectSameButCounts(const Design& design, const std::string& what, const Trial::Print& shown,
                         const Trial::Print& expected);

host::Report reopened(const Trial& trial, host::Report what);
void forReportAndSubreports(host::Report report, const std::function<void(host::Report)>& visit);

}  // namespace varnock::reports
