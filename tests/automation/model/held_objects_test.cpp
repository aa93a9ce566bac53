// Objects that a host got from a collection, and that must stay the same when the collection changes.
#include "support/full_report.h"

namespace varnock {
namespace {

using namespace host;

class HeldObjects : public ModelTest {
protected:
    static void expectGone(const std::function<void()>& call) {
        EXPECT_EQ(failureOf(call).result, E_POINTER);
    }
};

TEST_F(HeldObjects, ATableIsTheSameInAnotherPlaceAndWithDataFromElsewhere) {
    Report report = newReport({"Orders", "Customers"});
    const auto tables = tablesOf(report);
    const auto orders = tables[1];
    const auto customers = tables[2];
    const auto columns = orders.Fields();
    const auto connection = orders.ConnectionProperties();
    EXPECT_EQ(failureOf([&] { connection.Add("Report", report); }).result, DISP_E_TYPEMISMATCH);
    tables.Delete(1);
    const std::string copy = folder.path("copy.db");
    std::filesystem::copy(database, copy);
    customers.Name("Buyers").Location(copy);
    EXPECT_EQ(tables[1].Name(), "Buyers");
    EXPECT_EQ(customers.Name(), "Buyers");
    EXPECT_EQ(customers.Location(), copy);
    EXPECT_EQ(customers.Fields().GetItemByName("Region").Name(), "{Buyers.Region}");

    tables.Add(database, "Orders");
    expectGone([&] { orders.Name(); });
    expectGone([&] { orders.Location(database); });
    expectGone([&] { orders.SetLogOnInfo("elsewhere"); });
    expectGone([&] { orders.Fields(); });
    expectGone([&] { columns.Count(); });
    expectGone([&] { connection.Count(); });
}

TEST_F(HeldObjects, ATableLinkIsTheOneBetweenItsTables) {
    Report report = newReport({"Orders", "Customers", "Orders"});
    const auto tables = tablesOf(report);
    const auto links = report.Database().Links();
    for (const int orders : {1, 3}) {
        links.Add(tables[orders], tables[2], columnOf(report, "CustomerId", orders),
                  columnOf(report, "Id", 2), qvJTEqual, qvLTLookupParallel, false, 0);
    }
    const auto first = links[1];
    const auto second = links[2];
    const std::string source = tables[3].Name();
    EXPECT_EQ(first.SourceTable().Name(), "Orders");
    tables.Delete(1);
    EXPECT_EQ(second.SourceTable().Name(), source);
    EXPECT_EQ(second.DestinationTable().Name(), "Customers");
    EXPECT_EQ(second.SourceFields()[1].Name(), "{" + source + ".CustomerId}");
    expectGone([&] { first.SourceTable(); });
    links.Delete(1);
    expectGone([&] { second.JoinType(); });
}

TEST_F(HeldObjects, AGroupOfACrossTabIsTheSameInAnotherPlace) {
    Report report = newReport({"Orders"});
    const auto groups = sectionOf(report, "RH").AddCrossTabObject(0, 0).RowGroups();
    const auto product = groups.Add("{Orders.Product}");
    const auto customer = groups.Add("{Orders.CustomerId}");
    groups.Delete(1);
    EXPECT_EQ(customer.SortDirection(qvDescendingOrder).Field().Name(), "{Orders.CustomerId}");
    EXPECT_EQ(groups[1].SortDirection(), qvDescendingOrder);
    groups.Add("{Orders.Product}");
    expectGone([&] { product.Field(); });
}

TEST_F(HeldObjects, ALinkOfASubreportIsTheSameInAnotherPlace) {
    Report report = newReport({"Customers"});
    const auto links = addSubreport(report, "D", "Orders").Links();
    const auto byId = links.Add("{Customers.Id}", "{Orders.CustomerId}");
    const auto byName = links.Add("{Customers.Name}", "{Orders.Product}");
    links.Delete(1);
    EXPECT_EQ(byName.MainReportField().Name(), "{Customers.Name}");
    links.Add("{Customers.Id}", "{Orders.CustomerId}");
    expectGone([&] { byId.MainReportField(); });
}

}  // namespace
}  // namespace varnock
