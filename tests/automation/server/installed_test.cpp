// The examples, as users build and run them: against a library that was installed and then moved, with an
// empty environment.
#include <ranges>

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
    void install() const {
        runShell("cmake --install " PROJECT_BUILD " --prefix " + folder.path("first"));
        std::filesystem::rename(folder.path("first"), prefix);
    }

    // Compiles a C++ host to the program "host".
    void compile(const std::string& source) const {
        runShell("export PKG_CONFIG_PATH=" + prefix +
                 "/lib/varnock; " HOST_COMPILER " -std=c++20 -Wall -Wextra -Werror " + source +
                 " $(pkg-config --cflags --libs varnock) -o " + folder.path("host"));
    }

    // Writes all code samples of a document in this language to one file.
    void writeSnippets(const std::string& document, const std::string& name,
                       const std::string& language = "cpp") const {
        folder.write("snippets.py", R"(
import re, sys, textwrap
pieces = re.findall(rf'^ *```{sys.argv[2]}\n(.*?)^ *```', open(sys.argv[1]).read(), re.M | re.S)
print('\n'.join(map(textwrap.dedent, pieces))))");
        folder.write(name, runShell(PYTHON_HOST " " + folder.path("snippets.py") + " " PROJECT_IN_SHELL "/" +
                                    document + " " + language));
    }
    std::vector<std::string> rowsOfHost(const std::string& program) const {
        std::filesystem::remove(folder.path("orders.pdf"));
        runShell("cd " + folder.path() + " && " EMPTY_ENVIRONMENT + program + " sales.db");
        return rowsOfText(textOfPdf(folder.path("orders.pdf"), "-layout"));
    }
    void runHostOfReadme(const std::string& program) const {
        const std::vector<std::string> rows = rowsOfHost(program);
        EXPECT_THAT(rows,
                    testing::IsSupersetOf(sqlRows("SELECT Product, printf('%.2f', Quantity), "
                                                  "printf('%.2f', Price) FROM Orders;"
                                                  "SELECT printf('%,d.00', sum(Quantity)) FROM Orders")));
        EXPECT_THAT(rows, testing::IsSupersetOf({"Orders", "Product|Quantity|Price", "Page 3 of 3"}));
    }

    static std::string money(const std::string& cents) {
        return "printf('%,d.%02d', " + cents + " / 100, " + cents + " % 100)";
    }
    // Returns the rows of SQL queries on the view Sales, which has the orders of the period.
    std::vector<std::string> salesRows(const std::string& period, const std::string& queries) const {
        return sqlRows(
            "CREATE TEMP VIEW Sales AS SELECT Region, Name, Orders.*, CAST(round(Quantity * Price * 100) AS "
            "INTEGER) AS Cents, ltrim(strftime('%m/', Ordered), '0') || ltrim(strftime('%d/%Y', Ordered), "
            "'0') "
            "AS Day FROM Customers JOIN Orders ON Customers.Id = CustomerId WHERE Ordered " +
            period + ";" + queries);
    }

    // Returns the rows that the demo's report must show for the year.
    std::vector<std::string> expectedRows(const std::string& year) const {
        const auto totals = [&](const std::string& label, const std::string& base) {
            return "'" + label + "|' || printf('%,d', sum(Quantity)) || '|' || " + money("sum(Cents)") +
                   (base.empty() ? ""
                                 : " || printf('|%.1f%%', 100.0 * sum(Cents) / (SELECT sum(Cents) FROM Sales "
                                   "b WHERE " +
                                       base + "))");
        };
        return salesRows("LIKE '" + year + "%'",
                         "SELECT Id, Day, Product, Quantity, printf('%.2f', Price), " + money("Cents") +
                             " FROM Sales;"
                             "SELECT " +
                             totals("Customer total", "b.Region = a.Region") +
                             " FROM Sales a GROUP BY Region, Name;"
                             "SELECT " +
                             totals("Region total", "1") +
                             " FROM Sales a GROUP BY Region;"
                             "SELECT " +
                             totals("All regions", "") + " FROM Sales;");
    }

    // Returns the rows with numbers, without the overview on the first page.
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
    std::string python = "env -i PYTHONPATH=" + prefix + "/lib/varnock " PYTHON_HOST " ";
};

TEST_F(HostTest, PythonHostsGetWhatTheyExpect) {
    runShell("env -i PYTHONPATH=" PROJECT_BUILD "/bin " PYTHON_HOST " " PROJECT_IN_SHELL
             "/tests/automation/server/python_host.py " +
             database);
}

TEST_F(InstalledLibrary, IsFoundByCMake) {
    install();
    writeSnippets("README.md", "host.cpp");
    folder.write("CMakeLists.txt", R"(
        cmake_minimum_required(VERSION 3.25)
        project(host CXX)
        find_package(Varnock 9 REQUIRED)
        add_executable(host host.cpp)
        target_link_libraries(host PRIVATE Varnock::varnock)
        install(TARGETS host DESTINATION bin))");
    runShell("cd " + folder.path() +
             " && export CXX='" HOST_COMPILER "' && cmake -B built -DCMAKE_PREFIX_PATH=" + prefix +
             " && cmake --build built && cmake --install built --prefix installed");
    runHostOfReadme("built/host");
    runHostOfReadme("installed/bin/host");
}

TEST_F(InstalledLibrary, IsFoundInUsrWithoutTheFolderOfPkgConfig) {
    runShell("DESTDIR=" + folder.path("root") + " cmake --install " PROJECT_BUILD " --prefix /usr");
    const std::string found = folder.path("root/usr/lib/pkgconfig");
    const std::string flags = runShell("PKG_CONFIG_PATH=" + found + " pkg-config --libs varnock");
    EXPECT_THAT(flags, HasSubstr(":/usr/lib/varnock "));
    EXPECT_THAT(flags, HasSubstr("-L" + found)) << "hosts can be built before the files are in /usr";
}

TEST_F(InstalledLibrary, NamesAMissingModuleAndNotTheReportAsTheCause) {
    install();
    // Python finds the library through a link, too.
    std::filesystem::create_symlink(prefix + "/lib/varnock/varnock.py", folder.path("varnock.py"));
    folder.write("save.py", "from varnock import *\nApplication().NewReport().Save('empty.rpt')");
    folder.write("open.py", "from varnock import *\nApplication().OpenReport('empty.rpt')");
    const std::string start = "cd " + folder.path() + " && env -i " PYTHON_HOST " ";
    runShell(start + "save.py && " + start + "open.py");
    std::filesystem::remove(prefix + "/lib/varnock/query_engine.so");
    EXPECT_THAT(tryShell(start + "open.py").text, HasSubstr("query_engine.so\" can't be loaded"));
}

TEST_F(InstalledLibrary, ItsHeadersGiveNoWarningWithEitherCompiler) {
    install();
    writeSnippets("README.md", "host.cpp");
    writeSnippets("docs/viewers.md", "viewer.cpp");
    // The headers of Qt, X11 and ODBC define these macros, and a host may include them first.
    const std::string macros = " -Dslots= -DBool=int -DBOOL=int ";
    // Some systems have clang++ on the path only with its version number, but in this folder under its plain
    // name.
    const std::string path = "export PATH=$PATH:/usr/lib/llvm-19/bin; ";
    for (const std::string compiler : {"g++", "clang++"}) {
        if (!tryShell(path + "command -v " + compiler).succeeded)
            GTEST_SKIP() << compiler << " isn't installed";
        runShell(path + compiler + " -std=c++20 -Wall -Wextra -Werror -fsyntax-only " + macros +
                 folder.path("host.cpp") + " " + folder.path("viewer.cpp") + " $(PKG_CONFIG_PATH=" + prefix +
                 "/lib/varnock pkg-config --cflags varnock)");
    }
}

TEST_F(InstalledLibrary, ServesThreadsUntilTheProcessHasEnded) {
    install();
    folder.write("host.cpp", R"(
        #include <varnock.h>
        #include <atomic>
        #include <cstdio>
        #include <thread>
        std::atomic<bool> isEnding;
        struct Worker {
            std::thread thread;
            ~Worker() {
                isEnding = true;
                isEnding.notify_all();
                thread.join();
            }
        } worker;
        void makeReport(const char* database) {
            using namespace varnock::host;
            const Report report = Application().NewReport();
            report.Database().Tables().Add(database, "Orders");
            report.RecordSelectionFormula("Length({Orders.Product}) > 0");
            const Section details = report.Sections().Item("D");
            details.AddFieldObject("{Orders.Product}", 0, 0);
            details.AddFieldObject("{Orders.Price}", 3000, 0);
            report.ExportOptions().FormatType(qvEFTPortableDocFormat).DestinationType(qvEDTDiskFile);
            report.ExportOptions().DiskFileName("orders.pdf");
            report.Export(false);
            report.Save("orders.rpt");
        }
        int main(int, char** argv) {
            makeReport(argv[1]);
            worker.thread = std::thread([database = argv[1]] {
                isEnding.wait(false);
                std::remove("orders.pdf");
                makeReport(database);
            });
        })");
    compile(folder.path("host.cpp"));
    EXPECT_THAT(rowsOfHost("./host"), testing::UnorderedElementsAreArray(
                                          sqlRows("SELECT Product, printf('%.2f', Price) FROM Orders")));
}

TEST_F(InstalledLibrary, ServesTheExamples) {
    install();
    writeSnippets("README.md", "readme.cpp");
    compile(folder.path("readme.cpp"));
    runHostOfReadme("./host");
    writeSnippets("README.md", "first.py", "python");
    runHostOfReadme(python + "first.py");

    // A host may have functions with the same names as functions in the libraries. The libraries must still
    // call their own.
    const std::string libraries = prefix + "/lib/varnock/*.so";
    folder.write(
        "names.cpp",
        "#include <cstdlib>\nextern \"C\" {\n" +
            runShell("nm -D --defined-only " + libraries +
                     " | awk '$2 == \"T\" && $3 !~ /^(_Z|varnock|D[Ll][Ll])/ {print $3}' | sort -u | "
                     "sed 's/.*/void &() { std::abort(); }/'") +
            "\n}\n");
    compile(PROJECT_IN_SHELL "/examples/sales_report.cpp " + folder.path("names.cpp") + " -rdynamic");
    runShell(EMPTY_ENVIRONMENT + folder.path("host") + " " + database + " " + folder.path());

    const std::string text = textOfPdf(folder.path("sales.pdf"));
    EXPECT_THAT(figuresOf(folder.path("sales.pdf")),
                testing::UnorderedElementsAreArray(expectedRows("2025")));
    EXPECT_THAT(rowsOfText(text), Contains("株式会社さくら食品"));
    const auto pages = std::ranges::count(text, '\f');
    EXPECT_THAT(text, HasSubstr("Page 2 of " + std::to_string(pages)));
    EXPECT_THAT(textOfPdf(folder.path("sales.pdf"), "-l 1"),
                testing::AllOf(HasSubstr("Asia Pacific"), HasSubstr("Q4"), HasSubstr("Total")));
    EXPECT_EQ(textOfPdf(folder.path("sales_again.pdf")), text) << "the saved data must give the same pages";

    const std::string exportReport =
        python + PROJECT_IN_SHELL "/examples/export_report.py " + folder.path("sales.rpt") + " " + pdf;
    runShell(exportReport + " Year=2024");
    EXPECT_THAT(figuresOf(pdf), testing::UnorderedElementsAreArray(expectedRows("2024")));
    EXPECT_THAT(tryShell(exportReport + " Month=1").text, HasSubstr("Invalid Name."));

    // The same report must have the same pages when its data is on a server.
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
    for (const char* former : {"sales.pdf", "sales_again.pdf"}) std::filesystem::remove(folder.path(former));
    const ShellAnswer refused = tryShell(onServer("wrong;one"));
    EXPECT_FALSE(refused.succeeded);
    EXPECT_THAT(refused.text,
                testing::AllOf(HasSubstr("password authentication failed"), Not(HasSubstr("wrong;one"))));
    runShell(onServer(server.password));
    server.run("DROP TABLE \"Orders\", \"Customers\" CASCADE");
    EXPECT_EQ(textOfPdf(folder.path("sales.pdf")), text);
    EXPECT_EQ(textOfPdf(folder.path("sales_again.pdf")), text);
}

TEST_F(InstalledLibrary, RunsWhatItsGuideShows) {
    install();
    std::filesystem::create_directories(folder.path("build/demo"));
    std::filesystem::copy(database, folder.path("build/demo/sales.db"));
    for (const std::string page : {"guide", "recipes", "surprises"}) {
        writeSnippets("docs/" + page + ".md", "page.py", "python");
        runShell("cd " + folder.path() + " && " + python + "page.py");
    }
    const std::string totals = "SELECT " + money("sum(Cents)") + " FROM Sales";
    const std::vector<std::string> ofAll = rowsOfText(textOfPdf(folder.path("formats.pdf"), "-layout"));
    EXPECT_THAT(ofAll, testing::IsSupersetOf(salesRows("LIKE '2025%'", totals + " GROUP BY Name;" + totals)));
    const std::string customer = textOfPdf(folder.path("customer2.pdf"), "-layout");
    EXPECT_THAT(rowsOfText(customer),
                testing::IsSupersetOf(salesRows("LIKE '2025%'", totals + " WHERE CustomerId = 2")));

    // Hosts can be built with the checks that the standard library has for its containers.
    compile("-D_GLIBCXX_DEBUG " PROJECT_IN_SHELL "/examples/service.cpp");
    std::filesystem::remove(folder.path("customer2.pdf"));
    runShell("cd " + folder.path() + " && " EMPTY_ENVIRONMENT "./host sales.rpt 1 2 3");
    EXPECT_EQ(textOfPdf(folder.path("customer2.pdf"), "-layout"), customer);

    compile(PROJECT_IN_SHELL "/examples/own_rows.cpp");
    runShell(EMPTY_ENVIRONMENT + folder.path("host") + " " + pdf);
    EXPECT_THAT(rowsOfText(textOfPdf(pdf, "-layout")),
                testing::ElementsAre("Taken|Metal|Found", "2/27/2026 8:00:00AM|Iron|14.25",
                                     "2/27/2026 9:00:00AM|Zinc", "2/27/2026 1:30:00PM|Iron|16.00", "15.13"));
}

TEST_F(InstalledLibrary, EachCustomerGetsALetterAndAnInvoice) {
    install();
    compile("-D_GLIBCXX_DEBUG " PROJECT_IN_SHELL "/examples/letter.cpp");
    runShell(EMPTY_ENVIRONMENT + folder.path("host") + " " + database + " " + pdf);
    EXPECT_EQ(faultsOfPdf(pdf), "");
    const std::string letters = textOfPdf(pdf);
    EXPECT_THAT(rowsOfText(letters.substr(0, letters.find('\f'))),
                testing::ElementsAre(
                    "Millbrook", "Fine foods, wholesale", "Café São Bento", "Rua das Flores 112",
                    "01016-030 São Paulo, Brazil", "January 9, 2026", "Dear customer,",
                    "Thank you for a good year. In 2025 you sent us 3 orders, which came to",
                    "8,795.90 US dollars. This is what our books say. If yours say otherwise,",
                    "please tell us by the end of January.", "Date|Product|US dollars",
                    "3/8/2025|Wildflower honey, 6 kg|1,071.00", "9/24/2025|Wildflower honey, 6 kg|2,570.40",
                    "11/18/2025|Arabica beans, 5 kg|5,154.50", "8,795.90", "With kind regards,", "Ines Falk",
                    "Customer accounts", "Millbrook Foods Ltd.", "7 Canal Row", "Boston, MA 02110",
                    "+1 617 555 0142", "orders@millbrook.example"));
    const auto countOf = [](const std::string& text, const std::string& words) {
        return std::to_string(std::ranges::distance(std::views::split(text, words)) - 1);
    };
    EXPECT_THAT(salesRows("LIKE '2025%'",
                          "SELECT count(*), sum(Sum >= 1500000) FROM "
                          "(SELECT sum(Cents) AS Sum FROM Sales GROUP BY Name)"),
                testing::ElementsAre(countOf(letters, "\f") + "|" + countOf(letters, "largest customers")));

    runShell(python + PROJECT_IN_SHELL "/examples/invoices.py " + database + " " + pdf);
    EXPECT_EQ(faultsOfPdf(pdf), "");
    const std::string invoices = textOfPdf(pdf);
    const std::string lines = "SELECT Day, Product, Quantity, printf('%.2f', Price), " + money("Cents") +
                              " FROM Sales; SELECT 'Please pay', " +
                              money("CAST(round(sum(Cents) * 1.06) AS INTEGER)") +
                              " FROM Sales GROUP BY Name";
    EXPECT_THAT(rowsOfText(invoices),
                testing::IsSupersetOf(salesRows("BETWEEN '2025-01-01' AND '2025-03-31'", lines)));
    EXPECT_EQ(countOf(invoices, "\f"), countOf(invoices, "Invoice 2025-1-"));
}

}  // namespace
}  // namespace varnock
