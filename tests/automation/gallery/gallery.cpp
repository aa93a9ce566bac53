#include "automation/gallery/gallery.h"

#include "automation/report/hosted_report.h"
#include "model/report/report_definition.h"

namespace varnock {

using namespace host;

namespace {

constexpr int navy = 0x5B3A1E, mist = 0xF7F0EA, lineWidth = 10080;

struct Place {
    int left, width;
    host::QVAlignment alignment = qvLeftAlign;
    int top = 30;
};

// A section whose objects share a font.
struct Band {
    Band(Report report, const char* name, int height, double fontSize = 10, bool isBold = false)
        : section(report.Sections().Item(name)), size(fontSize), bold(isBold) {
        section.Height(height);
    }

    template <class Object>
    Object fit(Object object, Place place) const {
        object.Font().Size(size).Bold(bold);
        return object.Width(place.width).Height(size * 25).HorAlignment(place.alignment);
    }
    auto text(const char* words, Place place) const {
        return fit(section.AddTextObject(words, place.left, place.top), place);
    }
    auto field(const auto& shown, Place place) const {
        return fit(section.AddFieldObject(shown, place.left, place.top), place);
    }
    auto whole(const auto& shown, Place place) const {
        return field(shown, place).DecimalPlaces(0).ThousandsSeparators(false);
    }
    auto sum(const char* summed, Place place) const {
        return fit(section.AddSummaryFieldObject(summed, qvSTSum, place.left, place.top), place);
    }
    auto special(host::QVSpecialVarType kind, Place place) const {
        return fit(section.AddSpecialVarFieldObject(kind, place.left, place.top), place);
    }
    void headings(std::initializer_list<std::pair<const char*, Place>> columns, int top = 30) const {
        for (auto [words, place] : columns) text(words, {place.left, place.width, place.alignment, top});
        rule(top + 280);
    }
    void rule(int y) const { section.AddLineObject(0, y, lineWidth, y).LineColor(navy); }

    Section section;
    double size;
    bool bold;
};

void addFormula(Report report, const char* name, const char* text) {
    report.FormulaFields().Add(name, text);
}

Area groupBy(Report report, DatabaseFieldDefinition field) {
    report.AddGroup(0, field, qvGCAnyValue, qvAscendingOrder);
    return report.Areas().Item("GH1");
}

void sortBy(Report report, DatabaseFieldDefinition field) {
    report.RecordSortFields().Add(field, qvAscendingOrder);
}

void join(Report report, DatabaseFieldDefinition from, int fromTable, DatabaseFieldDefinition to) {
    const auto tables = report.Database().Tables();
    report.Database().Links().Add(tables.Item(fromTable), tables.Item(fromTable + 1), from, to, qvJTEqual,
                                  qvLTLookupParallel, false, 0);
}

// Returns a bitmap file that shows a ring, 96 pixels wide.
std::string logoFile() {
    constexpr DWORD side = 96, headers = 54, bytes = side * side * 3;
    std::string file = "BM";
    for (const DWORD word :
         {headers + bytes, 0u, headers, 40u, side, side, 0x180001u, 0u, bytes, 6000u, 6000u, 0u, 0u})
        file.append(reinterpret_cast<const char*>(&word), sizeof word);
    for (DWORD pixel = 0; pixel < side * side; ++pixel) {
        const double distance = std::hypot(pixel % side - 47.5, pixel / side - 47.5);
        file += distance > 26 && distance < 46 ? "\x5B\x3A\x1E" : "\xFF\xFF\xFF";
    }
    return file;
}

// Returns the SQL that writes an amount as the pages show it.
std::string money(const std::string& value) {
    return "printf('%,d.%02d', round(100 * (" + value + ")) / 100, round(100 * (" + value + ")) % 100)";
}

}  // namespace

Gallery::Gallery() {
    runSqliteFile(database, PROJECT_SOURCES "/tests/automation/gallery/gallery.sql");
}

Report Gallery::titled(const char* title, std::initializer_list<const char*> tables) const {
    const auto report = newReport(tables);
    report.ReportTitle(title).PaperSize(qvPaperLetter);
    report.LeftMargin(1080).RightMargin(1080);
    report.TopMargin(900).BottomMargin(720);
    Band(report, "RH", 700, 18, true).special(qvSVTReportTitle, {0, 9000}).TextColor(navy);
    Band(report, "PF", 300, 8).special(qvSVTPageNofM, {8080, 2000, qvRightAlign});
    return report;
}

Report Gallery::invoices() const {
    const auto report = titled("Invoices", {"Customers", "Orders", "Notes"});
    join(report, columnOf(report, "Id"), 1, columnOf(report, "CustomerId", 2));
    join(report, columnOf(report, "Product", 2), 2, columnOf(report, "Product", 3));
    report.RecordSelectionFormula("{Orders.Ordered} >= Date(2025, 7, 1) And {Customers.Id} <= 4");
    groupBy(report, columnOf(report, "Id"));
    sortBy(report, columnOf(report, "Id", 2));
    addFormula(report, "Amount", "{Orders.Quantity} * {Orders.Price}");
    addFormula(report, "Address",
               "{Customers.Name} + Chr(10) + {Customers.Street} + Chr(10) + {Customers.Town}");
    addFormula(report, "Words", "'In words: ' + ToWords(Sum({@Amount}, {Customers.Id}))");
    for (const char* unused : {"RH", "PH", "RF"}) sectionOf(report, unused).Suppress(true);

    const Place item{0, 5400}, count{5600, 1200, qvRightAlign}, price{6900, 1400, qvRightAlign};
    const Place amount{8400, 1680, qvRightAlign};
    Band(report, "GH1", 3100, 24, true).text("Invoice", {0, 4000}).TextColor(navy);
    folder.write("logo.bmp", logoFile());
    sectionOf(report, "GH1").AddPictureObject(folder.path("logo.bmp"), 9100, 0);
    Band(report, "GH1", 3100, 11).field("{@Address}", {0, 4500, qvLeftAlign, 1200}).CanGrow(true);
    Band(report, "GH1", 3100, 10, true)
        .headings({{"Item", item}, {"Quantity", count}, {"Price", price}, {"Amount", amount}}, 2740);

    const Band details(report, "D", 620);
    details.field("{Orders.Product}", item);
    details.whole("{Orders.Quantity}", count);
    details.field("{Orders.Price}", price);
    details.field("{@Amount}", amount);
    Band(report, "D", 620, 8).field("{Notes.Note}", {200, 5200, qvLeftAlign, 300}).CanGrow(true);

    const Band total(report, "GF1", 900, 11, true);
    total.rule(10);
    total.text("Total", {6900, 1400, qvRightAlign, 90});
    total.sum("{@Amount}", {8400, 1680, qvRightAlign, 90});
    Band(report, "GF1", 900, 9).field("{@Words}", {0, lineWidth, qvRightAlign, 480});
    total.section.ConditionFormula(qvSectionAreaEnableNewPageAfterConditionFormulaType, "Not OnLastRecord");
    return report;
}

Report Gallery::labels() const {
    const auto report = newReport({"Customers"});
    sortBy(report, columnOf(report, "Id"));
    // Changes the model directly, because no member makes labels: they come from report files alone.
    RDReportDefinition& definition = *dynamic_cast<HostedReport&>(*report.as<IReport>()).reportDefinition();
    definition.reportKind = ReportKind::label;
    DetailColumnLayout& layout = definition.detailColumnLayout;
    layout.detailWidth = 3600;
    layout.detailHeight = 1440;
    layout.horizontalGap = 180;
    layout.direction = ColumnDirection::acrossThenDown;
    Band(report, "D", 1440, 11, true).field("{Customers.Name}", {200, 3200, qvLeftAlign, 240});
    const Band label(report, "D", 1440);
    label.field("{Customers.Street}", {200, 3200, qvLeftAlign, 560});
    label.field("{Customers.Town}", {200, 3200, qvLeftAlign, 820});
    return report;
}

Report Gallery::topFive() const {
    const auto report = titled("Top five customers", {"Customers", "Orders"});
    join(report, columnOf(report, "Id"), 1, columnOf(report, "CustomerId", 2));
    addFormula(report, "Amount", "{Orders.Quantity} * {Orders.Price}");
    const auto group = groupBy(report, columnOf(report, "Name"));
    for (const char* unused : {"GH1", "D"}) sectionOf(report, unused).Suppress(true);

    const Place name{0, 5000}, amount{6400, 2000, qvRightAlign}, share{8580, 1500, qvRightAlign};
    Band(report, "PH", 360, 10, true).headings({{"Customer", name}, {"Sales", amount}, {"Share", share}});
    const Band footer(report, "GF1", 320);
    footer.field(report.GroupNameFields().Item(1), name);
    const auto sum = footer.sum("{@Amount}", amount).Field();
    footer.fit(footer.section.AddSummaryFieldObject(sum, qvSTDPercentage, share.left, share.top, 0), share)
        .DecimalPlaces(1);
    group.TopOrBottomNGroupSortOrder(qvTopNGroups)
        .TopOrBottomNSortField(sum)
        .NumberOfTopOrBottomNGroups(5)
        .DiscardOtherGroups(false);

    const auto pie = sectionOf(report, "RF").AddGraphObject(qvGroupGraph, 0, 400);
    pie.ConditionFields().Add("{Customers.Name}");
    pie.SummaryFields().Add(sum);
    pie.GraphType(qvRegularPieGraph).Title("Shares of all sales");
    pie.Width(lineWidth).Height(5600);
    return report;
}

Report Gallery::ledger() const {
    const auto report = titled("Ledger", {"Ledger"});
    groupBy(report, columnOf(report, "Account")).RepeatGroupHeader(true);
    sortBy(report, columnOf(report, "Id"));
    const auto balance = report.RunningTotalFields()
                             .Add("Balance")
                             .SetSummarizedField("{Ledger.Amount}")
                             .SummaryType(qvSTSum)
                             .ResetGroupNumber(1);
    for (const char* unused : {"RH", "PH", "RF"}) sectionOf(report, unused).Suppress(true);

    const Place day{0, 1400}, entry{1600, 4000}, amount{6400, 1700, qvRightAlign},
        sum{8380, 1700, qvRightAlign};
    Band(report, "GH1", 960, 16, true).field("{Ledger.Account}", {0, 6000}).TextColor(navy);
    Band(report, "GH1", 960, 10, true)
        .headings({{"Date", day}, {"Entry", entry}, {"Amount", amount}, {"Balance", sum}}, 600);
    const Band details(report, "D", 290);
    details.field("{Ledger.Booked}", day);
    details.field("{Ledger.Entry}", entry);
    details.field("{Ledger.Amount}", amount);
    details.field(balance, sum);
    details.section.ConditionFormula(
        qvSectionAreaBackgroundColorConditionFormulaType,
        "If RecordNumber Mod 2 = 0 Then " + std::to_string(mist) + " Else NoColor");
    const Band footer(report, "GF1", 400, 10, true);
    footer.rule(10);
    footer.text("Closing balance", entry);
    footer.sum("{Ledger.Amount}", sum);
    footer.section.ResetPageNumberAfter(true).ConditionFormula(
        qvSectionAreaEnableNewPageAfterConditionFormulaType, "Not OnLastRecord");
    return report;
}

Report Gallery::monthsByProduct() const {
    const auto report = titled("Quantities by product and month", {"Orders"});
    report.RecordSelectionFormula("Year({Orders.Ordered}) = 2024");
    sectionOf(report, "D").Suppress(true);
    const auto grid = sectionOf(report, "RF").AddCrossTabObject(0, 0);
    grid.RowGroups().Add("{Orders.Product}");
    grid.ColumnGroups().Add("{Orders.Ordered}").Condition(qvGCMonthly);
    grid.SummaryFields().Add("{Orders.Quantity}");
    grid.EnableRepeatRowLabels(true);
    return report;
}

Report Gallery::masterAndDetail() const {
    const auto report = titled("Customers and their large orders", {"Customers"});
    sortBy(report, columnOf(report, "Id"));
    const Band customer(report, "D", 800, 12, true);
    customer.field("{Customers.Name}", {0, 6000, qvLeftAlign, 140}).TextColor(navy);
    const auto object = customer.section.AddSubreportObject("Orders", 400, 500);
    object.Width(9600).Height(260);

    const auto inner = object.OpenSubreport();
    tablesOf(inner).Add(database, "Orders");
    inner.RecordSelectionFormula("{Orders.Quantity} > 30");
    sortBy(inner, columnOf(inner, "Id"));
    object.Links().Add("{Customers.Id}", "{Orders.CustomerId}");
    for (const char* unused : {"RH", "RF"}) sectionOf(inner, unused).Suppress(true);
    const Band order(inner, "D", 280);
    order.whole("{Orders.Id}", {0, 1000});
    order.field("{Orders.Product}", {1400, 4000});
    order.whole("{Orders.Quantity}", {5600, 1200, qvRightAlign});
    return report;
}

Report Gallery::staff() const {
    const auto report = titled("Who works for whom", {"Staff"});
    groupBy(report, columnOf(report, "Id"))
        .SetInstanceIDField("{Staff.Id}")
        .SetParentIDField("{Staff.Boss}")
        .EnableHierarchicalGroupSorting(true)
        .GroupIndent(400);
    for (const char* unused : {"D", "GF1"}) sectionOf(report, unused).Suppress(true);
    const Band person(report, "GH1", 320);
    person.field("{Staff.Name}", {0, 3000});
    person.sum("{Staff.Salary}", {3200, 1500, qvRightAlign})
        .Field()
        .as<SummaryFieldDefinition>()
        .HierarchicalSummaryType(qvSummaryAcrossHierarchy);
    return report;
}

Report Gallery::scripts() const {
    const auto report = titled("المخزون · 在庫一覧", {"Goods"});
    sortBy(report, columnOf(report, "Id"));
    const Place japanese{0, 4000}, stock{4400, 1200, qvRightAlign}, arabic{6080, 4000, qvRightAlign};
    Band(report, "PH", 380, 10, true).headings({{"品名", japanese}, {"Stock", stock}, {"الصنف", arabic}});
    const Band details(report, "D", 400, 12);
    details.field("{Goods.Japanese}", japanese).CanGrow(true);
    details.whole("{Goods.Stock}", stock);
    details.field("{Goods.Arabic}", arabic);
    return report;
}

Report Gallery::noRows() const {
    const auto report = titled("Orders of more than a thousand", {"Orders"});
    report.RecordSelectionFormula("{Orders.Quantity} > 1000");
    groupBy(report, columnOf(report, "Product"));
    const Place product{0, 4000}, count{5600, 1200, qvRightAlign};
    Band(report, "PH", 360, 10, true).headings({{"Product", product}, {"Quantity", count}});
    Band(report, "D", 280).whole("{Orders.Quantity}", count);
    Band(report, "GF1", 280).sum("{Orders.Quantity}", count);
    Band(report, "RF", 400)
        .text("No order is that large.", product)
        .ConditionFormula(qvEnableSuppressConditionFormulaType, "Not IsNull({Orders.Id})");
    return report;
}

const std::vector<Gallery::Sample>& Gallery::samples() {
    const std::string sales = " FROM Customers c JOIN Orders o ON c.Id = CustomerId ";
    const std::string invoiced = sales + "WHERE Ordered >= '2025-07' AND c.Id <= 4 ";
    const std::string amount = "sum(Quantity * Price)";
    const auto dollars = [](const std::string& value) {
        return "iif(" + value + " < 0, '($' || " + money("-" + value) + " || ')', '$' || " + money(value) +
               ")";
    };
    static const std::vector<Sample> all = {
        {"invoices", &Gallery::invoices,
         "SELECT Line FROM (SELECT c.Id, 0 AS Place, Street AS Line" + invoiced +
             "UNION SELECT c.Id, o.Id, printf('%s|%d|%.2f|', Product, Quantity, Price) || " +
             money("Quantity * Price") + invoiced + "UNION SELECT c.Id, 1e9, 'Total|' || " + money(amount) +
             invoiced + "GROUP BY c.Id) ORDER BY Id, Place",
         3},
        {"labels", &Gallery::labels, "SELECT group_concat(Street, '|') FROM Customers GROUP BY (Id - 1) / 3",
         1},
        {"top_five", &Gallery::topFive,
         "WITH Ranked AS (SELECT Name, " + amount + " AS Sales, row_number() OVER (ORDER BY " + amount +
             " DESC) AS Place" + sales + "GROUP BY Name) SELECT iif(Place > 5, 'Others', Name), " +
             money("sum(Sales)") +
             ", printf('%.1f%%', 100 * sum(Sales) / (SELECT sum(Sales) FROM Ranked)) FROM Ranked GROUP BY "
             "min(Place, 6)",
         1},
        {"ledger", &Gallery::ledger,
         "WITH Lines AS (SELECT *, sum(Amount) OVER Run AS Balance, row_number() OVER Run AS Place, "
         "count(*) OVER (PARTITION BY Account) AS Size FROM Ledger WINDOW Run AS (PARTITION BY Account ORDER "
         "BY Id)) "
         "SELECT printf('%d/%d/2025|%s|', strftime('%m', Booked), strftime('%d', Booked), Entry) || " +
             dollars("Amount") + " || '|' || " + dollars("Balance") +
             " || iif(Place = Size, char(10) || iif(Size > 40, 'Page 2 of 2', 'Page 1 of 1'), '') FROM Lines "
             "ORDER BY Account, Id",
         5},
        {"months_by_product", &Gallery::monthsByProduct,
         "WITH Cells AS (SELECT Name, Month, (SELECT total(Quantity) FROM Orders WHERE Product = Name AND "
         "substr(Ordered, 1, 7) = Month) AS Sum FROM (SELECT DISTINCT Product AS Name FROM Orders), "
         "(SELECT DISTINCT substr(Ordered, 1, 7) AS Month FROM Orders WHERE Ordered < '2025-01') ORDER BY "
         "Month) "
         "SELECT Name, group_concat(printf('%.2f', Sum), '|') FROM Cells GROUP BY (substr(Month, 6) - 1) / "
         "4, Name",
         4},
        {"master_and_detail", &Gallery::masterAndDetail,
         "SELECT Line FROM (SELECT Id, 0 AS Place, Name AS Line FROM Customers UNION SELECT CustomerId, Id, "
         "printf('%d|%s|%d', Id, Product, Quantity) FROM Orders WHERE Quantity > 30) ORDER BY Id, Place",
         3},
        {"staff", &Gallery::staff,
         "WITH RECURSIVE Tree AS (SELECT *, Id AS Path FROM Staff WHERE Boss IS NULL UNION ALL "
         "SELECT Staff.*, Path || Staff.Id FROM Staff JOIN Tree ON Staff.Boss = Tree.Id) SELECT Name, '$' "
         "|| " +
             money("SELECT sum(Salary) FROM Tree Below WHERE Below.Path LIKE Tree.Path || '%'") +
             " FROM Tree ORDER BY Path || ''",
         1},
        {"scripts", &Gallery::scripts, "SELECT Japanese, Stock, Arabic FROM Goods WHERE Id <> 3 ORDER BY Id",
         1},
        {"no_rows", &Gallery::noRows,
         "SELECT 'Product|Quantity' UNION ALL SELECT 'No order is that large.' UNION ALL SELECT 'Page 1 of "
         "1'",
         1},
        {"check_list", &Gallery::checkList,
         "WITH RECURSIVE Checks(N) AS (SELECT 1 UNION ALL SELECT N + 1 FROM Checks WHERE N < 150) "
         "SELECT 'Check ' || N || iif(N % 50 = 0, '|Harbour & Pine', '') FROM Checks",
         3},
        {"framed_labels", &Gallery::framedLabels,
         "SELECT group_concat(Street, '|') FROM Customers GROUP BY (Id - 1) / 3", 1},
        {"letters", &Gallery::letters,
         "SELECT Line FROM (SELECT Id, 1 AS Place, Name || '|Our reference|' || Id || '.00' AS Line FROM "
         "Customers UNION SELECT Id, 2, Street FROM Customers UNION SELECT Id, 3, Town FROM Customers UNION "
         "SELECT Id, 4, Region FROM Customers UNION SELECT Id, 5, 'Yours sincerely' FROM Customers) "
         "WHERE Id <= 2 ORDER BY Id, Place",
         2},
        {"dates_and_numbers", &Gallery::datesAndNumbers,
         "WITH Prices AS (SELECT DISTINCT Price AS Shown FROM Orders WHERE Id <= 10008 ORDER BY 1) "
         "SELECT ltrim(strftime('%m/', Ordered), '0') || ltrim(strftime('%d/2024|-', Ordered), '0') || "
         "printf('%,d.00', Price * 100000) || iif(Quantity > 40, '|True|', '|False|') || "
         "group_concat(printf('%.2f', iif(Price = Shown, Quantity, 0)), '|') FROM Orders, Prices WHERE Id <= "
         "10008 GROUP BY Id",
         2},
    };
    return all;
}

}  // namespace varnock
