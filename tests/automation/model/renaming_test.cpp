// Formulas, queries and objects that refer to something by its name, and must follow when it is renamed.
#include "support/ledger_report.h"

namespace varnock {
namespace {

using namespace host;

class RenamedParts : public LedgerTest {
protected:
    RenamedParts() {
        report = newReport({"Customers", "Orders"});
        linkTables(report);
    }
    // Renames the column in the database, and maps it to its new name as a host does.
    void renameColumn(const std::string& table, const std::string& from, const std::string& to) {
        runSqlite(database, "ALTER TABLE " + table + " RENAME \"" + from + "\" TO \"" + to + '"');
        report.FieldMappingType(qvEventFieldMapping);
        const auto listener = report.FieldMapping([&](Value& ofReport, const Value& ofDatabase, bool&) {
            const auto names = ofDatabase.as<std::vector<FieldMappingData>>();
            for (const FieldMappingData& field : ofReport.as<std::vector<FieldMappingData>>()) {
                const std::string wanted = field.FieldName() == from ? to : field.FieldName();
                const auto found =
                    std::ranges::find(names, wanted, [](const auto& one) { return one.FieldName(); });
                field.MappingToFieldIndex(static_cast<short>(found - names.begin()));
            }
        });
        report.Database().Verify();
    }
};

TEST_F(RenamedParts, AColumnLeavesThoseOfOtherTablesAlone) {
    runSqlite(database, "ALTER TABLE Orders RENAME Product TO Name");
    report = newReport({"Customers", "Orders"});
    linkTables(report);
    addFormula(report, "Both", "{Customers.Name} + '/' + { ORDERS.name } + '/' + {Customers.Region}");
    report.RecordSelectionFormula("{Customers.Name} < 'M' and {orders.Name} > 'C'");
    put("D", "{@Both}").Width(9000);
    const auto heading = sectionOf(report, "PH").AddTextObject("Name", 0, 0);
    put("PF", "{Customers.Name}");
    const auto before = printedRows(report);
    EXPECT_GT(before.size(), 20u);

    renameColumn("Orders", "Name", "Title");
    EXPECT_EQ(report.FormulaFields().Item(1).Text(),
              "{Customers.Name} + '/' + { ORDERS.Title} + '/' + {Customers.Region}");
    EXPECT_EQ(printedRows(report), before)
        << "the heading \"Name\" belongs to Customers.Name, so it must stay";
    renameColumn("Customers", "Name", "Who");
    EXPECT_EQ(heading.Text(), "Who");
    renameColumn("Customers", "Who", "Name");
    renameColumn("Orders", "Title", "Name");
    EXPECT_EQ(printedRows(report), before);
}

TEST_F(RenamedParts, ATableIsFoundUnderEachSpelling) {
    addFormula(report, "Amount", "{ORDERS.Quantity} * { Orders .Price}");
    report.RecordSelectionFormula("{orders.Quantity} > 20");
    put("D", "{@Amount}");
    // The inner query reads the database's own table Orders, whatever the report calls its table.
    report.SQLExpressionFields().Add(
        "Text", "'Orders.Id ' || Orders.Id || (SELECT min(Orders.Id) FROM Orders) || \"Orders\".\"Price\"");
    put("D", "{%Text}");
    const auto before = printedRows(report);
    const auto table = tablesOf(report).Item(2);
    const struct {
        const char* name;
        const char* result;
    } cases[] = {{"Bills", "Bills"}, {"My Bills", "My Bills"},  {"a.b", "a_b"},      {"@x", "_x"},
                 {"?x", "_x"},       {"Ord}ers\n", "Ord_ers_"}, {"Orders", "Orders"}};
    for (const auto& [name, result] : cases) {
        table.Name(name);
        EXPECT_EQ(table.Name(), result);
        EXPECT_TRUE(report.FormulaFields().Item(1).Check().Bool) << name;
        EXPECT_EQ(printedRows(report), before) << name;
    }
}

TEST_F(RenamedParts, AHostsOwnConditionsFollowTheirTable) {
    report = newReport({"Orders"});
    put("D", "{Orders.Id}");
    report.SQLQueryString(report.SQLQueryString() +
                          " WHERE Orders.Quantity > 20 ORDER BY \"Orders\".\"Quantity\", Orders.Id");
    const auto before = printedRows(report);
    EXPECT_EQ(before,
              sqlRows("SELECT printf('%,d.00', Id) FROM Orders WHERE Quantity > 20 ORDER BY Quantity, Id"));
    tablesOf(report).Item(1).Name("Bills");
    EXPECT_EQ(printedRows(report.DiscardSavedData()), before);
}

TEST_F(RenamedParts, AnAlertIsRenamedInAllFormulas) {
    const auto alert = report.ReportAlerts().Add("Late", "", true, "{Orders.Quantity} > 40", "");
    put("D", "{Orders.Id}");
    const char* const asking = "IsAlertTriggered('late') and {Orders.Price} > 20 // 'Late'";
    const std::pair<const char*, std::function<void(const char*)>> places[] = {
        {"records", [&](const char* text) { report.RecordSelectionFormula(text); }},
        {"groups", [&](const char* text) { report.GroupSelectionFormula(text); }},
        {"section", [&](const char* text) {
             sectionOf(report, "D").ConditionFormula(qvSectionAreaEnableSuppressConditionFormulaType, text);
         }}};
    const auto all = printedRows(report);
    for (const auto& [place, put] : places) {
        put(asking);
        const auto before = printedRows(report);
        EXPECT_NE(before, all) << place;
        for (const char* name : {"Over \"due\"", "Late"}) {
            alert.Name(name);
            EXPECT_EQ(printedRows(report), before) << place << ": " << name;
        }
        put("");
    }
}

}  // namespace
}  // namespace varnock
