// A fixture for tests of the numbers that reports print after changes, failures and refreshes.
#pragma once

#include "support/full_report.h"

namespace varnock {

class Figures : public ModelTest {
protected:
    void groupBy(const char* column, int number = 0) const {
        report.AddGroup(number, columnOf(report, column), host::qvGCAnyValue, host::qvAscendingOrder);
    }
    void sortBy(const char* column) const {
        report.RecordSortFields().Add(columnOf(report, column), host::qvAscendingOrder);
    }
    // Makes a report of the customers, with a subreport of each customer's orders in the given section.
    host::Report customersWithOrders(const char* section, const char* link = "{Customers.Id}") {
        report = newReport({"Customers"});
        addFormula(report, "Key", "{Customers.Id} * 1");
        groupBy("Id");
        const auto object = addSubreport(report, section, "Orders");
        object.Links().Add(link, "{Orders.CustomerId}");
        return object.OpenSubreport();
    }

    // Makes the next run format its pages again instead of showing those of the last run.
    void forgetPages() const { report.TopMargin(report.TopMargin()); }

    // Makes the first page, which reads only the subreports on that page.
    void readFirstPage() const {
        report.PageEngine()
            .CreatePageGenerator(host::arrayOf())
            .Pages()
            .Item(1)
            .RenderHTML(false, host::qvPlainPageStyle, host::qvToolbarRefreshButton, "",
                        host::qvUISafeArrayType);
    }

    // Adds `number` to a variable that the report shares with its subreports, each time the section is
    // printed.
    static void addUp(host::Report subreport, const char* section, const std::string& number) {
        const std::string text = "WhilePrintingRecords; Shared NumberVar all := all + " + number + "; ''";
        addFormula(subreport, "Add", text.c_str());
        show(subreport, section, {"{@Add}"});
    }
    void showWhatIsAddedUp() const {
        addFormula(report, "All", "WhilePrintingRecords; Shared NumberVar all");
        showPlainly(report, "RF", {"{@All}"});
    }

    // Checks that printing fails when it reads an order that meets the condition, then repairs the table.
    void failAt(const std::string& condition) const {
        // For such an order, the view calculates the absolute value of the smallest integer, which is an
        // error in SQLite.
        runSqlite(database,
                  "ALTER TABLE Orders RENAME TO Kept; CREATE VIEW Orders AS SELECT * FROM Kept WHERE "
                  "abs(-9223372036854775807 - (" +
                      condition + "))");
        EXPECT_THAT(failureOf([&] { exportTo(report, pdf); }).text, testing::HasSubstr("overflow"));
        runSqlite(database, "DROP VIEW Orders; ALTER TABLE Kept RENAME TO Orders");
    }

    // Makes and prints a report of the first customers and, in subreports, their orders. Then changes all
    // customers and orders in the database, so that rows from before and after the change differ.
    std::vector<std::string> printedBeforeAChange() {
        showPlainly(customersWithOrders("D"), "D", {"{Orders.Id}"});
        showPlainly(report, "GH1", {"{Customers.Name}"});
        report.RecordSelectionFormula(firstCustomers);
        std::vector<std::string> rows = printedRows(report);
        runSqlite(database, "UPDATE Customers SET Name = Name || '+'; UPDATE Orders SET Id = Id + 1000");
        return rows;
    }

    static constexpr const char* firstCustomers = "{Customers.Id} <= 8";
    host::Report report = newReport({"Orders"});
};

}  // namespace varnock
