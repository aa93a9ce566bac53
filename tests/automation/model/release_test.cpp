// Operations that must allocate no memory, or the same amount each time.
#include "support/counted_memory.h"
#include "support/full_report.h"

namespace varnock {
namespace {

// Services release reports when memory is full, so the release must not allocate any.
TEST_F(ModelTest, ReportsAreReleasedWithoutAnyAllocation) {
    host::Report made = fullReport();
    addFormula(made, "Seen", "global numberVar ordersSeen := ordersSeen + 1");
    show(made, "GH1", {"{@Seen}"});
    // Links the subreport by a column that nothing else uses.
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

TEST_F(ModelTest, ParametersNeedNoMoreMemoryForTheLastOfManyValues) {
    const host::Report made = newReport({"Orders"});
    const auto ids = addParameter(made, "Ids", host::qvNumberField).EnableMultipleValues(true);
    made.RecordSelectionFormula("{Orders.Id} = {?Ids}");
    const auto allocationsFor = [&](int id) {
        const AllocationCount count;
        ids.AddCurrentValue(id);
        return count.get();
    };
    const int first = allocationsFor(0);
    for (int id = 1; id < 300; ++id) ids.AddCurrentValue(id);
    EXPECT_LT(allocationsFor(300), first + 30);
}

}  // namespace
}  // namespace varnock
