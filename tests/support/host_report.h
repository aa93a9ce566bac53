// The basic fixture for tests that use the library as C++ hosts do, with a copy of the demo's database. It
// exports reports and compares their text with the results of SQL.
#pragma once

#include <gmock/gmock.h>
#include <varnock.h>

#include "support/outside_readers.h"
#include "support/sql_databases.h"
#include "support/temp_folder.h"

namespace varnock {

// Returns the HRESULT that hosts get for this error number of the engine.
constexpr HRESULT resultOfError(LONG number) {
    return makeResult(0x80040000u | static_cast<DWORD>(number + 0x200));
}

struct HostFailure {
    HRESULT result = S_OK;
    std::string text;
};

template <class Calls>
HostFailure failureOf(Calls&& calls) {
    try {
        calls();
        return {};
    } catch (const host::Error& error) {
        return {error.result, error.what()};
    }
}

// Returns the lines of a page's text without empty ones. Gaps between columns become "|".
inline std::vector<std::string> rowsOfText(const std::string& text) {
    std::vector<std::string> rows(1);
    std::size_t blanks = 0;
    for (const char c : text) {
        if (c == '\n' || c == '\f') {
            if (!rows.back().empty()) rows.emplace_back();
        } else if (c != ' ') {
            if (!rows.back().empty() && blanks > 0) rows.back() += blanks > 1 ? '|' : ' ';
            rows.back() += c;
        }
        blanks = c == ' ' ? blanks + 1 : 0;
    }
    if (rows.back().empty()) rows.pop_back();
    return rows;
}

class HostTest : public testing::Test {
protected:
    HostTest() {
        // Makes the database once and copies it for each test, because running the script takes longer than
        // most tests.
        static const std::string sales = [] {
            const TempFolder once;
            runSqliteFile(once.path("sales.db"), PROJECT_SOURCES "/examples/sales.sql");
            return once.read("sales.db");
        }();
        folder.write("sales.db", sales);
    }

    host::Report newReport(std::initializer_list<const char*> tableNames) const {
        const auto made = application.NewReport().DisplayProgressDialog(false);
        for (const char* name : tableNames) tablesOf(made).Add(database, name);
        return made;
    }
    static host::DatabaseTables tablesOf(host::Report of) { return of.Database().Tables(); }
    static host::DatabaseFieldDefinition columnOf(host::Report of, const char* name, int table = 1) {
        return tablesOf(of)[table].Fields()[name];
    }
    static host::Section sectionOf(host::Report of, const char* name) { return of.Sections().Item(name); }
    // Places the fields side by side.
    static void show(host::Report in, const char* section, std::initializer_list<const char*> fields) {
        int left = -2600;
        for (const char* field : fields) {
            sectionOf(in, section).AddFieldObject(field, left += 2600, 0).Width(2200);
        }
    }
    // Returns a report of four pages, with all orders by product and the sums of their quantities.
    host::Report ordersByProduct() const {
        const auto made = newReport({"Orders"});
        made.AddGroup(0, columnOf(made, "Product"), host::qvGCAnyValue, host::qvAscendingOrder);
        show(made, "D", {"{Orders.Id}", "{Orders.Quantity}"});
        show(made, "GF1", {"{Orders.Product}", "Sum({Orders.Quantity}, {Orders.Product})"});
        sectionOf(made, "D").Height(300);
        return made;
    }

    static void exportTo(host::Report what, const std::string& file,
                         host::QVExportFormatType format = host::qvEFTPortableDocFormat) {
        what.ExportOptions().FormatType(format).DestinationType(host::qvEDTDiskFile).DiskFileName(file);
        what.Export(false);
        // Checks only files that exist, because a cancelled export may leave none.
        const bool isPdf = format == host::qvEFTPortableDocFormat && std::filesystem::exists(file);
        EXPECT_EQ(isPdf ? faultsOfPdf(file) : "", "");
    }
    // Exports the report to `pdf` and returns its text as rows. Deletes the former file first: a cancelled
    // export throws nothing and leaves that file, whose rows would be returned.
    std::vector<std::string> printedRows(host::Report what) const {
        std::filesystem::remove(pdf);
        exportTo(what, pdf);
        return rowsOfText(textOfPdf(pdf));
    }
    std::vector<std::string> sqlRows(const std::string& sql) const {
        return rowsOfText(runSqlite(database, sql));
    }

    TempFolder folder;
    std::string database = folder.path("sales.db");
    std::string pdf = folder.path("report.pdf");
    host::Application application;
};

}  // namespace varnock
