// What hosts see of subreports on pages and outside them.
#include "support/full_report.h"

namespace varnock {
namespace {

using namespace host;

class HostSubreports : public ModelTest {};

TEST_F(HostSubreports, AreEverywhereWhereOnlyAFormulaShowsThem) {
    for (const std::string place : {"object", "section", "area"}) {
        SCOPED_TRACE(place);
        const Report report = newReport({"Customers"});
        report.RecordSelectionFormula("{Customers.Id} <= 4");
        const auto object = addSubreport(report, "D", "Inner");
        const Report inner = object.OpenSubreport();
        const std::string count = "WhilePrintingRecords; Shared NumberVar n";
        addFormula(inner, "Count", (count + " := n + 1; 'Shown ' + ToText(n, 0)").c_str());
        show(inner, "RF", {"{@Count}"});
        addFormula(report, "Counted", (count + "; 'Sum ' + ToText(n, 0)").c_str());
        show(report, "RF", {"{@Counted}"});

        const auto suppress = [&](auto hidden) {
            hidden.Suppress(true).ConditionFormula("Suppress", "{Customers.Id} > 2");
        };
        if (place == "object") suppress(object);
        if (place == "section") suppress(sectionOf(report, "D"));
        if (place == "area") suppress(areaOf(report, "D"));

        const std::string file = folder.path("values");
        exportTo(report, file, qvEFTCommaSeparatedValues);
        EXPECT_EQ(rowsOfText(runShell("tr -d '\"\r' <" + file)), printedRows(report));
        EXPECT_EQ(report.GetNextRows(4, 1).result.as<std::vector<Value>>().back().as<std::string>(), "Sum 2");
    }
}

}  // namespace
}  // namespace varnock
