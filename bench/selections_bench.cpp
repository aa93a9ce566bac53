// Measures record selections by days and texts, from one table and from two linked tables, compared with the
// time that the sqlite3 program needs to print the same rows without an index. Argument: another number of
// sales.
#include "road_report.h"

using namespace varnock;
using namespace varnock::road;

namespace {

// The same selection in two languages: `formula` is for the report and `condition` for SQL. Both
// must select the same rows, because `main` looks for SQL's count in the report's page. An empty
// formula therefore goes with the condition 1, which is true for every row.
struct Selection {
    const char* name;
    const char* formula;
    const char* condition;
};

// Returns a database with this many sales, 30 for each product. The sales of a product are scattered, and
// indexed by product.
std::string salesDatabase(int sales) {
    const std::string count = std::to_string(sales);
    const std::string file = workFile("sales" + count + ".db");
    if (std::filesystem::exists(file)) return file;
    // Builds the database under another name and renames it at the end, so that an interrupted
    // build isn't taken for a finished one by the test above. A million sales have 1,000,000 / 30
    // = 33,333 products; sale 1 belongs to product 7920 and sale 2 to product 15839. The days run
    // from 2020-01-01 through 1827 days to 2024-12-31, and the regions from R0 to R99. An existing
    // file is used as it is, so changes to these statements need the old files deleted.
    runShell("rm -f '" + file + ".new' && sqlite3 -bail '" + file + ".new' \"" +
             "CREATE TABLE Products (Id INTEGER PRIMARY KEY, Name VARCHAR(40));"
             "CREATE TABLE Sales (Product INTEGER, Region VARCHAR(20), Day DATE, Amount REAL);"
             "INSERT INTO Products SELECT value, 'Product ' || value FROM generate_series(1, " +
             count +
             " / 30);"
             "INSERT INTO Sales SELECT value * 7919 % (" +
             count +
             " / 30) + 1, 'R' || (value * 31 % 100), date('2020-01-01', (value * 37 % 1827) || ' days'), "
             "value % 1000 / 4.0 FROM generate_series(1, " +
             count + "); CREATE INDEX ByProduct ON Sales (Product); ANALYZE;\"");
    std::filesystem::rename(file + ".new", file);
    return file;
}

// Returns a report whose only page shows the number of sales and their sum.
Report totalsReport(const std::string& database, bool isLinked, const Selection& selection) {
    const auto report = Application().NewReport();
    report.DisplayProgressDialog(false);
    const auto tables = report.Database().Tables();
    tables.Add(database, "Sales");
    const auto section = [&](const char* name) { return report.Sections().Item(name); };
    // Without details, only the totals in the footer are left to print.
    section("D").Suppress(true);
    if (isLinked) {
        tables.Add(database, "Products");
        // The tables are numbered from 1 in the order in which they were added, so Sales must come
        // first. `Id` is the primary key of Products, so a sale has one product at most and the
        // link doesn't multiply the rows.
        report.Database().Links().Add(tables[1], tables[2], "{Sales.Product}", "{Products.Id}", qvJTEqual,
                                      qvLTLookupParallel, false, true);
        // Uses a field of the second table, as the SQL query does when it prints `Name`.
        section("RF").AddSummaryFieldObject("{Products.Name}", qvSTMaximum, 6000, 0);
    }
    // This count is the number that `main` searches for in the PDF.
    section("RF").AddSummaryFieldObject("{Sales.Amount}", qvSTCount, 0, 0);
    section("RF").AddSummaryFieldObject("{Sales.Amount}", qvSTSum, 3000, 0);
    report.RecordSelectionFormula(selection.formula);
    return report;
}

}  // namespace

int main(int count, char** arguments) try {
    const std::string database = salesDatabase(count > 1 ? std::stoi(arguments[1]) : 1'000'000);
    // With a million sales, the month selects about 17,000 rows and the year about 200,000. The
    // text R7 is one region of a hundred, while `startsWith` also takes R70 to R79. The last two
    // and "all days" select every row, so they show the cost of the test itself.
    const Selection selections[] = {
        {"a month", "{Sales.Day} in Date(2024, 5, 1) to Date(2024, 5, 31)",
         "Day BETWEEN '2024-05-01' AND '2024-05-31'"},
        {"a year", "{Sales.Day} in #2024-01-01# to #2024-12-31#",
         "Day BETWEEN '2024-01-01' AND '2024-12-31'"},
        {"all days", "{Sales.Day} >= Date(2020, 1, 1)", "Day >= '2020-01-01'"},
        {"a text", "{Sales.Region} = 'R7'", "Region = 'R7'"},
        {"ten texts", "{Sales.Region} startsWith 'R7'", "Region LIKE 'R7%'"},
        {"everything", "", "1"},
        {"all texts", "{Sales.Region} > 'Q'", "Region > 'Q'"},
    };
    // All selections write to this one file, so each result must be checked before the next
    // export.
    const std::string pdf = workFile("selection.pdf");
    std::printf("%-6s %-9s %8s %10s %10s %8s\n", "tables", "selection", "records", "client CPU", "report CPU",
                "x client");
    for (const bool isLinked : {false, true}) {
        // `NOT INDEXED` keeps sqlite3 from using the index on Sales. The pieces of the query end
        // with a space because they are joined without separators.
        const std::string from = std::string("FROM Sales NOT INDEXED ") +
                                 (isLinked ? "JOIN Products ON Products.Id = Sales.Product " : "") + "WHERE ";
        const std::string columns = isLinked ? "Amount, Name " : "Amount ";
        for (const Selection& selection : selections) {
            // `into` stands behind the closing quote, so the shell takes it as a redirection or a
            // pipe and not as SQL.
            const auto ask = [&](const std::string& wanted, const char* into) {
                return runShell("sqlite3 '" + database + "' \"SELECT " + wanted + from + selection.condition +
                                "\"" + into);
            };
            // The work runs in a child process, which discards the returned text; only the cost
            // comes back.
            const Cost client = measure([&] { ask(columns, " >/dev/null"); });
            const Cost report = measure([&] { exportTo(totalsReport(database, isLinked, selection), pdf); });
            // The count gets commas, such as 1,000,000, to look as it does in the report. The
            // newline is removed because the search needs the bare number.
            const std::string records = ask("printf('%,d', count(Amount)) ", " | tr -d '\\n'");
            if (runShell("pdftotext -layout '" + pdf + "' -").find(records) == std::string::npos)
                throw std::runtime_error(pdf + " hasn't counted " + records);
            // Compares processor time, which includes all threads, so a report that spreads its
            // work over several threads gains nothing here.
            std::printf("%-6s %-9s %8s %10.2f %10.2f %8.2f\n", isLinked ? "two" : "one", selection.name,
                        records.c_str(), client.processorSeconds, report.processorSeconds,
                        report.processorSeconds / client.processorSeconds);
        }
    }
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
