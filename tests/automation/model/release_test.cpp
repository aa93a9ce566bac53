// A report that ends tells nobody, and so needs no memory: services release reports because it is full.
#include "support/counted_memory.h"
#include "support/full_report.h"

namespace varnock {
namespace {

TEST_F(ModelTest, ReportsAreReleasedWithoutAnyAllocation) {
    host::Report made = fullReport();
    addFormula(made, "Seen", "global numberVar ordersSeen := ordersSeen + 1");
    show(made, "GH1", {"{@Seen}"});
    // Nothing else uses that column.
    addSubreport(made, "GF1", "Linked").Links().Add("{Customers.Id}", "{Orders.CustomerId}");
    printedRows(made);
    host::Report saved = reopened(made);
    printedRows(saved);
    for (host::Report* report : {&made, &saved}) {
        const AllocationCount count;
        *report = nullptr;
        EXPECT_EQ(count.get(), 0);
    }
}

}  // namespace
}  // namespace varnock
