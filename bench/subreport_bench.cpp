// Measures exporting customers, each with a linked subreport of its ten orders, from a database to a PDF.
// Arguments: other numbers of customers.
#include <vector>

#include "road_report.h"

using namespace varnock;
using namespace varnock::road;

namespace {

constexpr int ordersPerCustomer = 10;

// Returns a database in which the orders of a customer are scattered. Each order names its customer by a
// number and by a text.
std::string customersDatabase(int customers, bool isIndexed) {
    const std::string count = std::to_string(customers);
    const std::string file = workFile("customers" + count + (isIndexed ? "_indexed.db" : ".db"));
    runShell(
        "rm -f '" + file + "' && sqlite3 '" + file + "' \"" +
        "CREATE TABLE Customers (Number INTEGER, Code VARCHAR(10));"
        "CREATE TABLE Orders (Number INTEGER, Code VARCHAR(10), Id INTEGER, Amount REAL);"
        "INSERT INTO Customers SELECT value, 'C-' || value FROM generate_series(1, " +
        count +
        ");"
        "INSERT INTO Orders SELECT Number, Code, Number * 100 + value, value / 4.0 FROM generate_series(1, " +
        std::to_string(ordersPerCustomer) + ") CROSS JOIN Customers;" +
        (isIndexed ? "CREATE INDEX ByNumber ON Orders (Number); CREATE INDEX ByCode ON Orders (Code);" : "") +
        "\"");
    return file;
}

// Adds the table to the report and the columns to its details section, and returns that section.
Section listColumns(Report report, const std::string& database, const std::string& table,
                    std::initializer_list<const char*> columns) {
    report.Database().Tables().Add(database, table);
    const auto sections = report.Sections();
    for (const char* name : {"RH", "RF"}) sections.Item(name).Suppress(true);
    const auto details = sections.Item("D");
    int left = 0;
    for (const char* column : columns) {
        details.AddFieldObject("{" + table + "." + column + "}", left, 0);
        left += 2000;
    }
    return details;
}

Report customersReport(const std::string& database, const std::string& key) {
    const auto report = Application().NewReport();
    report.DisplayProgressDialog(false);
    const auto orders =
        listColumns(report, database, "Customers", {"Code"}).AddSubreportObject("Orders", 2000, 0);
    orders.Width(6000);
    listColumns(orders.OpenSubreport(), database, "Orders", {"Id", "Amount"});
    orders.Links().Add("{Customers." + key + "}", "{Orders." + key + "}");
    return report;
}

void checkOrderCount(const std::string& pdf, int customers) {
    const std::string lines = runShell("pdftotext -layout '" + pdf + "' - | grep -c '[0-9]\\.[0-9][0-9]$'");
    if (std::stoi(lines) != customers * ordersPerCustomer)
        throw std::runtime_error(pdf + " has the wrong orders");
}

}  // namespace

int main(int count, char** arguments) try {
    std::vector<int> sizes;
    for (int i = 1; i < count; ++i) sizes.push_back(std::stoi(arguments[i]));
    if (sizes.empty()) sizes = {2000, 20000};

    const std::string pdf = workFile("subreports.pdf");
    std::printf("%10s %-7s %-6s %7s %9s %9s %7s\n", "subreports", "link", "index", "pages", "seconds", "CPU",
                "MiB");
    for (const int customers : sizes) {
        for (const bool isIndexed : {true, false}) {
            const std::string database = customersDatabase(customers, isIndexed);
            for (const std::string key : {"Number", "Code"}) {
                const Cost cost = measure([&] { exportTo(customersReport(database, key), pdf); });
                checkOrderCount(pdf, customers);
                std::printf("%10d %-7s %-6s %7d %9.2f %9.2f %7.0f\n", customers,
                            key == "Code" ? "text" : "number", isIndexed ? "yes" : "no", pagesOf(pdf),
                            cost.seconds, cost.processorSeconds, cost.mebibytes);
            }
        }
    }
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
