// Sample reports as a new user makes them, with mostly default settings.
#include "automation/gallery/gallery.h"

namespace varnock {

// Makes a report whose only section fills three pages. Its texts are 222 twips apart, but 223 high, so they
// overlap. A page must still end between two of them.
host::Report Gallery::checkList() const {
    const auto report = newReport({"Customers"});
    report.RecordSelectionFormula("{Customers.Id} = 1");
    for (const char* empty : {"RH", "PH"}) sectionOf(report, empty).Suppress(true);
    const auto details = sectionOf(report, "D");
    for (int line = 0; line < 150; ++line) {
        const std::string words = "Check " + std::to_string(line + 1);
        details.AddTextObject(words, 0, line * 222);
        if (line % 50 == 49) details.AddFieldObject("{Customers.Name}", 5000, line * 222);
    }
    return report;
}

host::Report Gallery::framedLabels() const {
    const auto report = labels();
    const auto header = sectionOf(report, "PH"), footer = sectionOf(report, "PF");
    header.Height(300);
    footer.Height(300);
    header.AddBoxObject(100, 100, 11200, 200, footer);
    header.AddLineObject(3690, 100, 3690, 200, footer);
    return report;
}

// Makes letters with an address of four lines and a reference beside its first line.
host::Report Gallery::letters() const {
    const auto report = newReport({"Customers"});
    report.RecordSelectionFormula("{Customers.Id} <= 2");
    const auto letter = sectionOf(report, "D").NewPageAfter(true);
    int top = 600;
    for (const char* field :
         {"{Customers.Name}", "{Customers.Street}", "{Customers.Town}", "{Customers.Region}"})
        letter.AddFieldObject(field, 0, top += 240);
    letter.AddTextObject("Our reference", 6500, 840);
    letter.AddFieldObject("{Customers.Id}", 8200, 840);
    letter.AddTextObject(
        "Dear customer,\n\nour new price list is out.\nPlease find it enclosed.\n\nYours sincerely", 0, 2600);
    sectionOf(report, "RF").Suppress(true);
    return report;
}

host::Report Gallery::datesAndNumbers() const {
    const auto report = newReport({"Orders"});
    report.RecordSelectionFormula("{Orders.Id} <= 10008");
    sectionOf(report, "D").Suppress(true);
    const auto formulas = report.FormulaFields();
    formulas.Add("Large", "{Orders.Price} * -100000");
    formulas.Add("Many", "{Orders.Quantity} > 40");
    const auto grid = sectionOf(report, "RH").AddCrossTabObject(0, 0);
    for (const char* row : {"{Orders.Ordered}", "{@Large}", "{@Many}"}) grid.RowGroups().Add(row);
    grid.ColumnGroups().Add("{Orders.Price}");
    grid.SummaryFields().Add("{Orders.Quantity}");
    return report;
}

}  // namespace varnock
