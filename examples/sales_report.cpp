// Makes a sales report of the database in sales.sql, exports it, and shows it again without the database.
//
//     g++ -std=c++20 examples/sales_report.cpp $(pkg-config --cflags --libs varnock) -o sales_report
//     ./sales_report build/demo/sales.db build/demo
//     SALES_USER=me SALES_PASSWORD=secret ./sales_report <ODBC data source> build/demo
#include <varnock.h>

#include <filesystem>
#include <iostream>

using namespace varnock::host;

namespace {

// Lengths are twips, 1440 to the inch; colours are 0xBBGGRR.
constexpr int pageWidth = 10080;
constexpr int navy = 0x5B3A1E, mist = 0xF7F0EA, grey = 0x666666, green = 0x3C7D1B;

struct Column {
    int left, width;
    QVAlignment alignment = qvLeftAlign;
};
constexpr Column whole{0, pageWidth}, wide{100, 5000}, order{400, 900}, date{1400, 1300}, product{2800, 2900};
constexpr Column quantity{5700, 900, qvRightAlign}, price{6600, 1100, qvRightAlign};
constexpr Column amount{7700, 1400, qvRightAlign}, share{9100, 880, qvRightAlign};

struct Look {
    double size = 9;
    bool bold = false;
    int colour = 0;
};

// A section of the report, and the line where its next texts and fields are added.
struct Band {
    Band(Report report, const char* name, int height, int lineTop, Look lineLook = {})
        : section(report.Sections().Item(name)), top(lineTop), look(lineLook) {
        section.Height(height);
    }

    // Returns another line of the same section.
    Band at(int lineTop, Look lineLook) const {
        Band other = *this;
        other.top = lineTop;
        other.look = lineLook;
        return other;
    }

    template <class Object>
    Object place(Object object, Column column) const {
        object.Font().Size(look.size).Bold(look.bold);
        return object.Width(column.width)
            .Height(look.size * 26)
            .HorAlignment(column.alignment)
            .TextColor(look.colour);
    }
    auto text(const char* words, Column column) const {
        return place(section.AddTextObject(words, column.left, top), column);
    }
    auto field(const auto& shown, Column column) const {
        return place(section.AddFieldObject(shown, column.left, top), column);
    }
    // Adds a sum. It includes the records of the section's group, or in the report footer all records.
    auto sum(const char* summed, Column column, QVSummaryType kind = qvSTSum) const {
        return place(section.AddSummaryFieldObject(summed, kind, column.left, top), column);
    }
    void line(int y, int colour, Column column = whole) const {
        section.AddLineObject(column.left, y, column.left + column.width, y)
            .LineColor(colour)
            .LineThickness(10);
    }

    Section section;
    int top;
    Look look;
};

FieldObject decimals(FieldObject number, int places) {
    return number.DecimalPlaces(places);
}

void chooseData(Report report, const std::string& source) {
    const auto database = report.Database();
    const auto tables = database.Tables();
    for (const char* name : {"Customers", "Orders"}) {
        if (const char* user = std::getenv("SALES_USER")) {
            const char* password = std::getenv("SALES_PASSWORD");
            tables.Add(name, omitted, omitted, omitted, "qvdb_odbc.dll", source, omitted, omitted, user,
                       password ? password : "");
        } else {
            tables.Add(std::filesystem::absolute(source).string(), name);
        }
    }
    database.Links().Add(tables[1], tables[2], "{Customers.Id}", "{Orders.CustomerId}");

    const auto year = report.ParameterFields().Add("Year", qvNumberField);
    report.RecordSelectionFormula("Year({Orders.Ordered}) = {?Year}");
    year.SetCurrentValue(2025);

    const auto formulas = report.FormulaFields();
    formulas.Add("Amount", "{Orders.Quantity} * {Orders.Price}");
    formulas.Add("Title", "'Sales by region, ' + ToText({?Year}, '0')");
    formulas.Add("Quarter", "'Q' + ToText(DatePart('q', {Orders.Ordered}), '0')");
    report.AddGroup(0, "{Customers.Region}", qvGCAnyValue, qvAscendingOrder);
    report.AddGroup(1, "{Customers.Name}", qvGCAnyValue, qvAscendingOrder);
    report.RecordSortFields().Add("{Orders.Id}", qvAscendingOrder);
}

// Adds sums to a footer, and their percentage of the sums at group level `shareOf`: 0 is the whole report,
// and -1 adds no percentage.
void addTotals(const Band& footer, const char* label, int shareOf) {
    footer.text(label, product);
    decimals(footer.sum("{Orders.Quantity}", quantity), 0);
    const auto sum = footer.sum("{@Amount}", amount).Field();
    if (shareOf < 0) return;
    const auto percentage =
        footer.section.AddSummaryFieldObject(sum, qvSTDPercentage, share.left, footer.top, shareOf);
    decimals(footer.place(percentage, share), 1);
}

// Adds a chart without the titles that it would make of the names of its fields.
GraphObject addChart(const Band& band, QVGraphDataType data, Column column, int height) {
    const auto chart = band.section.AddGraphObject(data, column.left, band.top);
    for (const FontDisp& font : {chart.LegendFont(), chart.GroupLabelFont(), chart.DataLabelFont()})
        font.Size(8.25);
    return chart.Width(column.width)
        .Height(height)
        .IsTitleByDefault(false)
        .IsGroupsTitleByDefault(false)
        .IsDataTitleByDefault(false);
}

// Fills the first page: the year in three figures, two charts and a cross-tab.
void addOverview(Report report) {
    const Band page(report, "RH", 13100, 0, {24, true, navy});
    page.section.NewPageAfter(true);
    page.field("{@Title}", whole);
    page.at(640, {10, false, grey})
        .text("The year at a glance. Each order is listed on the following pages.", whole);

    const auto tile = [&](int left, const char* label, const char* field, QVSummaryType summary) {
        page.section.AddBoxObject(left, 1250, left + 3200, 2450).FillColor(mist).LineStyle(qvLSNoLine);
        const Column inside{left + 200, 2800};
        page.at(1400, {9, false, grey}).text(label, inside);
        decimals(page.at(1720, {20, true, navy}).sum(field, inside, summary), 0).NegativeType(qvNotNegative);
    };
    tile(0, "Sales in US dollars", "{@Amount}", qvSTSum);
    tile(3440, "Orders", "{Orders.Id}", qvSTCount);
    tile(6880, "Average order", "{@Amount}", qvSTAverage);

    const auto heading = [&](int top, const char* words, Column column) {
        page.at(top, {12, true, navy}).text(words, column);
        page.line(top + 360, navy, column);
        return page.at(top + 480, {});
    };
    constexpr Column left{0, 5000}, right{5300, 4780};
    const auto quarters = addChart(heading(2950, "Sales by quarter", left), qvDetailGraph, left, 4400);
    quarters.ConditionFields().Add("{@Quarter}").Add("{Customers.Region}");
    quarters.SummaryFields().Add("{@Amount}");
    quarters.GraphType(qvStackedBarGraph)
        .BarSize(qvAverageBarSize)
        .DataAxisGridline(qvMajorGridlines)
        .LegendPosition(qvPlaceBottom);

    const auto regions = addChart(heading(2950, "Shares of the regions", right), qvGroupGraph, right, 4400);
    regions.ConditionFields().Add("{Customers.Region}");
    regions.SummaryFields().Add("Sum({@Amount}, {Customers.Region})");
    regions.GraphType(qvRegularDoughnutGraph).LegendPosition(qvPlaceBottom);

    const int top = heading(8350, "Products by quarter", whole).top;
    const auto products = page.section.AddCrossTabObject(100, top);
    products.RowGroups().Add("{Orders.Product}");
    products.ColumnGroups().Add("{@Quarter}");
    products.SummaryFields().Add("{@Amount}");
    products.EnableShowGrid(false).EnableSuppressRowGrandTotals(true).ColumnGrandTotalColor(mist);
}

void layOut(Report report) {
    report.ReportTitle("Sales by region").PaperSize(qvPaperLetter);
    report.LeftMargin(1080).RightMargin(1080);
    report.TopMargin(900).BottomMargin(720);

    const Band headings(report, "PH", 340, 50, {9, true, 0xFFFFFF});
    headings.section.BackColor(navy);
    const std::pair<const char*, Column> columns[] = {
        {"Order", order}, {"Date", date},     {"Product", product}, {"Quantity", quantity},
        {"Price", price}, {"Amount", amount}, {"Share", share}};
    for (const auto& [name, column] : columns) headings.text(name, column);

    const Band region(report, "GH1", 580, 200, {13, true, navy});
    region.field("{Customers.Region}", wide);
    region.line(560, navy);
    Band(report, "GH2", 380, 110, {10, true}).field("{Customers.Name}", wide);
    report.Areas().Item("GH2").KeepGroupTogether(true);

    const Band details(report, "D", 250, 10);
    decimals(details.field("{Orders.Id}", order), 0).ThousandsSeparators(false);
    details.field("{Orders.Ordered}", date);
    details.field("{Orders.Product}", product);
    decimals(details.field("{Orders.Quantity}", quantity), 0);
    details.field("{Orders.Price}", price);
    details.field("{@Amount}", amount)
        .ConditionFormula(qvColorConditionFormulaType,
                          "If {@Amount} >= 5000 Then " + std::to_string(green) + " Else 0");

    addTotals(Band(report, "GF2", 320, 30, {9, true, grey}), "Customer total", 1);
    const Band regionTotal(report, "GF1", 360, 50, {10, true, navy});
    regionTotal.section.BackColor(mist);
    addTotals(regionTotal, "Region total", 0);
    const Band total(report, "RF", 640, 320, {11, true, navy});
    total.line(260, navy);
    addTotals(total, "All regions", -1);

    const Band foot(report, "PF", 420, 180, {8, false, grey});
    foot.text("Amounts in US dollars; orders of 5,000 and more are green.", wide);
    foot.place(foot.section.AddSpecialVarFieldObject(qvSVTPageNofM, 7980, foot.top),
               {7980, 2000, qvRightAlign});
}

void exportPdf(Report report, const std::string& file) {
    report.ExportOptions()
        .FormatType(qvEFTPortableDocFormat)
        .DestinationType(qvEDTDiskFile)
        .DiskFileName(file);
    // Shows no dialogs, neither for the progress nor for the options.
    report.DisplayProgressDialog(false).Export(false);
}

}  // namespace

int main(int argc, char** argv) try {
    if (argc != 3)
        throw std::runtime_error("usage: sales_report <database file or data source> <output folder>");
    const std::string database = argv[1], folder = argv[2];
    const Application application;
    {
        const auto report = application.NewReport();
        chooseData(report, database);
        layOut(report);
        addOverview(report);
        exportPdf(report, folder + "/sales.pdf");
        report.Save(folder + "/sales.rpt");
    }
    // Needs no database, because the report was saved with its data.
    exportPdf(application.OpenReport(folder + "/sales.rpt"), folder + "/sales_again.pdf");

    std::cout << folder << "/sales.pdf        the report\n"
              << folder << "/sales.rpt        its definition, with the data\n"
              << folder << "/sales_again.pdf  the same pages from that file, without the database\n";
} catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
}
