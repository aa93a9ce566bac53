// A table that is divided among servers as docs/database-speed.md says. In this test, the servers are
// databases of a single one.
#include <regex>

#include "host_commands.h"
#include "support/host_report.h"
#include "support/sql_databases.h"

namespace varnock {
namespace {

using host::omitted;
using testing::HasSubstr;
using testing::Not;

TEST_F(HostTest, EachServerTotalsItsPartOfADividedTable) {
    using Server = PostgresCluster;
    const Server& server = sharedPostgresCluster();
    const std::string password = std::regex_replace(Server::password, std::regex("'"), "''");
    std::string division = runShell("sed -n '/^## More rows/,${/^```sql/,/^```/{/^```/!p}}' " PROJECT_IN_SHELL
                                    "/docs/database-speed.md");
    division = std::regex_replace(division, std::regex("host '(\\w+)', dbname 'shop'"),
                                  "host '" + server.socketFolder() + "', dbname '$1'");
    division = std::regex_replace(division, std::regex("'secret'"), "'" + password + "'");
    std::string setUp;
    for (const std::string name : {"north", "south", "shop"})
        setUp +=
            "CREATE DATABASE " + name + ";\n\\connect " + name + "\n" +
            (name == "shop" ? division
                            : "CREATE TABLE orders (customer integer, product integer, amount numeric);\n");
    server.run(setUp +
               "INSERT INTO orders SELECT 100 * (n % 90) + 1, n % 7, n FROM "
               "generate_series(1, 900) n;");

    // Prints a report with the sums by this column, and returns the server's plan for the query.
    const auto planFor = [&](const std::string& column) {
        const host::Report report = newReport({});
        tablesOf(report).Add("orders", omitted, omitted, omitted, "qvdb_odbc.dll", Server::dataSource,
                             omitted, "shop", Server::user, Server::password);
        report.AddGroup(0, columnOf(report, column.c_str()), host::qvGCAnyValue, host::qvAscendingOrder);
        show(report, "GF1", {("Sum({orders.amount}, {orders." + column + "})").c_str()});
        sectionOf(report, "D").Parent().HideForDrillDown(true);
        report.PerformGroupingOnServer(true);
        EXPECT_EQ(printedRows(report),
                  rowsOfText(server.run("\\connect shop\nSELECT to_char(sum(amount), 'FM999,990.00') FROM "
                                        "orders GROUP BY " +
                                        column + " ORDER BY " + column)));
        return server.run("\\connect shop\nEXPLAIN VERBOSE " + report.SQLQueryString());
    };
    const std::string grouped = "Remote SQL: SELECT customer, sum(amount) FROM public.orders GROUP BY 1";
    const std::string parts = planFor("customer");
    EXPECT_NE(parts.find(grouped), parts.rfind(grouped)) << parts;
    EXPECT_THAT(planFor("product"), Not(HasSubstr("FROM public.orders GROUP BY")));
}

}  // namespace
}  // namespace varnock
