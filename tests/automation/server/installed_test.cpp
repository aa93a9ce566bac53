// The examples, as a stranger builds and runs them: against a library that was installed and then moved, with
// an empty environment.
#include "host_commands.h"
#include "support/host_report.h"
#include "support/sanitizer_options.h"
#include "support/sql_databases.h"

namespace varnock {
namespace {

using testing::Contains;
using testing::HasSubstr;
using testing::Not;

class InstalledLibrary : public HostTest {
protected:
    static void run(const std::string& command) {
        const ReaderAnswer answer = askReader(command);
        ASSERT_TRUE(answer.succeeded) << command << '\n' << answer.text;
    }

    void install() const {
        run("cmake --install " PROJECT_BUILD " --prefix " + folder.path("first"));
        std::filesystem::rename(folder.path("first"), prefix);
    }

    void writeHostOfReadme(const std::string& name) const {
        folder.write(name, runShell("sed -n '/^```cpp/,/^```/{/^```/!p}' " PROJECT_SOURCES "/README.md"));
    }
    void runHostOfReadme(const std::string& program) const {
        run("cd " + folder.path() + " && " EMPTY_ENVIRONMENT + program + " sales.db");
        EXPECT_THAT(
            rowsOfText(textOfPdf(folder.path("orders.pdf"))),
            testing::UnorderedElementsAreArray(sqlRows("SELECT Product, printf('%.0f', Price) FROM Orders")));
    }

    // The rows of the demo's report, as SQLite computes them.
    std::vector<std::string> expectedRows(const std::string& year) const {
        const std::string money = "printf('%,d.%02d', sum(Cents) / 100, sum(Cents) % 100)";
        const auto totals = [&](const std::string& label, const std::string& base) {
            return "'" + label + "|' || printf('%,d', sum(Quantity)) || '|' || " + money +
                   (base.empty() ? ""
                                 : " || printf('|%.1f%%', 100.0 * sum(Cents) / (SELECT sum(Cents) FROM Sales "
                                   "b WHERE " +
                                       base + "))");
        };
        return sqlRows(
            "CREATE TEMP VIEW Sales AS SELECT Region, Name, Orders.*, CAST(round(Quantity * Price * 100) AS "
            "INTEGER) "
            "AS Cents FROM Customers JOIN Orders ON Customers.Id = CustomerId WHERE Ordered LIKE '" +
            year +
            "%';"
            "SELECT Id || printf('|%d/%d/%d|', strftime('%m', Ordered), strftime('%d', Ordered), "
            "strftime('%Y', Ordered))"
            " || Product || printf('|%d|%.2f|', Quantity, Price) || " +
            money +
            " FROM Sales GROUP BY Id;"
            "SELECT " +
            totals("Customer total", "b.Region = a.Region") +
            " FROM Sales a GROUP BY Region, Name;"
            "SELECT " +
            totals("Region total", "1") +
            " FROM Sales a GROUP BY Region;"
            "SELECT " +
            totals("All regions", "") + " FROM Sales;");
    }

    // Those with figures, behind the overview.
    static std::vector<std::string> figuresOf(const std::string& file) {
        EXPECT_EQ(faultsOfPdf(file), "");
        std::vector<std::string> rows = rowsOfText(textOfPdf(file, "-layout -f 2"));
        std::erase_if(rows, [](const std::string& row) {
            return !std::isdigit(static_cast<BYTE>(row[0])) && row.find(" total|") == row.npos &&
                   !row.starts_with("All");
        });
        return rows;
    }

    std::string prefix = folder.path("moved");
};

TEST_F(HostTest, PythonHostsGetWhatTheyExpect) {
    const ReaderAnswer answer = askReader("env -i PYTHONPATH=" PROJECT_BUILD "/bin " PYTHON_HOST
                                          " " PROJECT_SOURCES "/tests/automation/server/python_host.py " +
                                          database + " 2>&1");
    EXPECT_TRUE(answer.succeeded) << answer.text;
}

TEST_F(InstalledLibrary, IsFoundByCMake) {
    install();
    writeHostOfReadme("host.cpp");
    folder.write("CMakeLists.txt", R"(
        cmake_minimum_required(VERSION 3.25)
        project(host CXX)
        find_package(Varnock 9 REQUIRED)
        add_executable(host host.cpp)
        target_link_libraries(host PRIVATE Varnock::varnock))");
    run("cd " + folder.path() + " && export CXX='" HOST_COMPILER "' && cmake -B built -DCMAKE_PREFIX_PATH=" +
        prefix + " && cmake --build built");
    runHostOfReadme("built/host");
}

TEST_F(InstalledLibrary, ItsHeadersGiveNoWarningWithEitherCompiler) {
    install();
    writeHostOfReadme("host.cpp");
    for (const std::string compiler : {"g++", "clang++-19"}) {
        if (!askReader("command -v " + compiler).succeeded) GTEST_SKIP() << compiler << " isn't installed";
        run(compiler + " -std=c++20 -Wall -Wextra -Werror -fsyntax-only " + folder.path("host.cpp") +
            " $(PKG_CONFIG_PATH=" + prefix + "/lib/pkgconfig pkg-config --cflags varnock)");
    }
}

TEST_F(InstalledLibrary, ServesTheExamples) {
    install();
    const auto compile = [&](const std::string& source) {
        run("export PKG_CONFIG_PATH=" + prefix +
            "/lib/pkgconfig; " HOST_COMPILER " -std=c++20 -Wall -Wextra -Werror " + source +
            " $(pkg-config --cflags --libs varnock) -o " + folder.path("host"));
    };
    writeHostOfReadme("readme.cpp");
    compile(folder.path("readme.cpp"));
    runHostOfReadme("./host");

    compile(PROJECT_SOURCES "/examples/sales_report.cpp");
    run(EMPTY_ENVIRONMENT + folder.path("host") + " " + database + " " + folder.path());
    if (HasFatalFailure()) return;

    const std::string text = textOfPdf(folder.path("sales.pdf"));
    EXPECT_THAT(figuresOf(folder.path("sales.pdf")),
                testing::UnorderedElementsAreArray(expectedRows("2025")));
    EXPECT_THAT(rowsOfText(text), Contains("株式会社さくら食品"));
    const auto pages = std::ranges::count(text, '\f');
    EXPECT_THAT(text, HasSubstr("Page 2 of " + std::to_string(pages)));
    EXPECT_THAT(textOfPdf(folder.path("sales.pdf"), "-l 1"),
                testing::AllOf(HasSubstr("Asia Pacific"), HasSubstr("Q4"), HasSubstr("Total")));
    EXPECT_EQ(textOfPdf(folder.path("sales_again.pdf")), text) << "the saved data gives the same pages";

    const std::string python =
        "env -i PYTHONPATH=" + prefix + "/lib/varnock " PYTHON_HOST " " PROJECT_SOURCES "/examples/";
    const std::string exportReport = python + "export_report.py " + folder.path("sales.rpt") + " " + pdf;
    run(exportReport + " Year=2024");
    EXPECT_THAT(figuresOf(pdf), testing::UnorderedElementsAreArray(expectedRows("2024")));
    EXPECT_THAT(askReader(exportReport + " Month=1").text, HasSubstr("Invalid Name."));
    run(python + "table_report.py " + database + " " + pdf);
    const std::string total =
        "printf('%,d', sum(Quantity * Price)) || substr(printf('%.2f', sum(Quantity * Price)), -3) FROM "
        "Orders";
    EXPECT_THAT(rowsOfText(textOfPdf(pdf)),
                testing::IsSupersetOf(sqlRows("SELECT 'Total|' || " + total +
                                              " GROUP BY Product; SELECT 'All products|' || " + total)));

    // The same report on a server.
    const PostgresCluster& server = sharedPostgresCluster();
    const std::string quoteNames =
        R"(sed -E '/^PRAGMA/d; s/\b(Customers|Orders|Id|Name|Region|CustomerId|Ordered|Product|Quantity|Price)\b/"&"/g')";
    server.run(runShell("sqlite3 " + database + " .dump | " + quoteNames));
    const auto onServer = [&](const std::string& password) {
        folder.write("password", password);
        return EMPTY_ENVIRONMENT "ODBCINI=" + server.odbcIni() + " SALES_USER=" + server.user +
               " SALES_PASSWORD=\"$(cat " + folder.path("password") + ")\" " + folder.path("host") + " " +
               server.dataSource + " " + folder.path();
    };
    std::filesystem::remove(folder.path("sales.pdf"));
    const ReaderAnswer refused = askReader(onServer("wrong;one"));
    EXPECT_FALSE(refused.succeeded);
    EXPECT_THAT(refused.text,
                testing::AllOf(HasSubstr("password authentication failed"), Not(HasSubstr("wrong;one"))));
    run(onServer(server.password));
    EXPECT_EQ(textOfPdf(folder.path("sales.pdf")), text);
    EXPECT_EQ(textOfPdf(folder.path("sales_again.pdf")), text);
}

}  // namespace
}  // namespace varnock
