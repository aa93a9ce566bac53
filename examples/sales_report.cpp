// Makes a sales report of the database in sales.sql, exports it, and shows it again without the database.
//
//     g++ -std=c++20 sales_report.cpp $(pkg-config --cflags --libs varnock) -o sales_report
//     sqlite3 sales.db < sales.sql && ./sales_report sales.db .
//     SALES_USER=me SALES_PASSWORD=secret ./sales_report <ODBC data source> .
#include <varnock.h>

#include <filesystem>
#include <iostream>

using namespace varnock;
using namespace varnock::host;

namespace {

// Lengths are twips, 1440 to the inch; colours are 0xBBGGRR.
constexpr int pageWidth = 10080;
constexpr int navy = 0x5B3A1E, mist = 0xF7F0EA, grey = 0x707070, green = 0x3C7D1B;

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

// One band of the report, and the line of texts and fields in it.
struct Band {
    Band(Ref<IReport> report, const char* name, int height, int lineTop, Look lineLook = {})
        : section(report.call(&IReport::get_Sections).call(&ISections::get_Item, name)),
          top(lineTop),
          look(lineLook) {
        section.call(&ISection::put_Height, height);
    }

    // Another line of the same band.
    Band at(int lineTop, Look lineLook) const {
        Band other = *this;
        other.top = lineTop;
        other.look = lineLook;
        return other;
    }

    template <class Object>
    Ref<Object> place(Ref<Object> object, Column column) const {
        object.call(&Object::get_Font)
            .call(&IFontDisp::put_Size, look.size)
            .call(&IFontDisp::put_Bold, look.bold);
        return object.call(&Object::put_Width, column.width)
            .call(&Object::put_Height, look.size * 26)
            .call(&Object::put_HorAlignment, column.alignment)
            .call(&Object::put_TextColor, look.colour);
    }
    auto text(const char* words, Column column) const {
        return place(section.call(&ISection::AddTextObject, words, column.left, top), column);
    }
    auto field(const auto& shown, Column column) const {
        return place(section.call(&ISection::AddFieldObject, shown, column.left, top), column);
    }
    // The band decides which group it is the sum of.
    auto sum(const char* summed, Column column, QVSummaryType kind = qvSTSum) const {
        return place(section.call(&ISection::AddSummaryFieldObject, summed, kind, column.left, top), column);
    }
    void line(int y, int colour, Column column = whole) const {
        section.call(&ISection::AddLineObject, column.left, y, column.left + column.width, y)
            .call(&ILineObject::put_LineColor, colour)
            .call(&ILineObject::put_LineThickness, 10);
    }

    Ref<ISection> section;
    int top;
    Look look;
};

Ref<IFieldObject> decimals(Ref<IFieldObject> number, int places) {
    return number.call(&IFieldObject::put_DecimalPlaces, places);
}

void chooseData(Ref<IReport> report, const std::string& source) {
    const auto database = report.call(&IReport::get_Database);
    const auto tables = database.call(&IDatabase::get_Tables);
    for (const char* name : {"Customers", "Orders"}) {
        if (const char* user = std::getenv("SALES_USER")) {
            const char* password = std::getenv("SALES_PASSWORD");
            tables.call(&IDatabaseTables::Add, name, omitted, omitted, omitted, "qvdb_odbc.dll", source,
                        omitted, omitted, user, password ? password : "");
        } else {
            tables.call(&IDatabaseTables::Add, std::filesystem::absolute(source).string(), name);
        }
    }
    const auto table = [&](int number) { return tables.call(&IDatabaseTables::get_Item, number); };
    const auto column = [&](int number, const char* name) {
        return table(number)
            .call(&IDatabaseTable::get_Fields)
            .call(&IDatabaseFieldDefinitions::GetItemByName, name);
    };
    database.call(&IDatabase::get_Links)
        .call(&ITableLinks::Add, table(1), table(2), column(1, "Id"), column(2, "CustomerId"), qvJTEqual,
              qvLTLookupParallel);

    const auto year = report.call(&IReport::get_ParameterFields)
                          .call(&IParameterFieldDefinitions::Add, "Year", qvNumberField);
    report.call(&IReport::put_RecordSelectionFormula, "Year({Orders.Ordered}) = {?Year}");
    year.call(&IParameterFieldDefinition::AddCurrentValue, 2025);

    const auto formulas = report.call(&IReport::get_FormulaFields);
    formulas.call(&IFormulaFieldDefinitions::Add, "Amount", "{Orders.Quantity} * {Orders.Price}");
    formulas.call(&IFormulaFieldDefinitions::Add, "Title", "'Sales by region, ' + ToText({?Year}, '0')");
    formulas.call(&IFormulaFieldDefinitions::Add, "Quarter",
                  "'Q' + ToText(DatePart('q', {Orders.Ordered}), '0')");
    report.call(&IReport::AddGroup, 0, column(1, "Region"), qvGCAnyValue, qvAscendingOrder);
    report.call(&IReport::AddGroup, 1, column(1, "Name"), qvGCAnyValue, qvAscendingOrder);
    report.call(&IReport::get_RecordSortFields).call(&ISortFields::Add, column(2, "Id"), qvAscendingOrder);
}

// A footer: its sums, and their share of those `shareOf` levels down from the whole report.
void addTotals(const Band& footer, const char* label, int shareOf) {
    footer.text(label, product);
    decimals(footer.sum("{Orders.Quantity}", quantity), 0);
    const auto sum = footer.sum("{@Amount}", amount).call(&IFieldObject::get_Field);
    if (shareOf < 0) return;
    const auto percentage = footer.section.call(&ISection::AddSummaryFieldObject, sum, qvSTDPercentage,
                                                share.left, footer.top, shareOf);
    decimals(footer.place(percentage, share), 1);
}

// Without the titles that it would make of the names of its fields.
Ref<IGraphObject> addChart(const Band& band, QVGraphDataType data, Column column, int height) {
    const auto chart = band.section.call(&ISection::AddGraphObject, data, column.left, band.top);
    for (const auto font :
         {&IGraphObject::get_LegendFont, &IGraphObject::get_GroupLabelFont, &IGraphObject::get_DataLabelFont})
        chart.call(font).call(&IFontDisp::put_Size, 8.25);
    return chart.call(&IGraphObject::put_Width, column.width)
        .call(&IGraphObject::put_Height, height)
        .call(&IGraphObject::put_IsTitleByDefault, false)
        .call(&IGraphObject::put_IsGroupsTitleByDefault, false)
        .call(&IGraphObject::put_IsDataTitleByDefault, false);
}

// The first page: the year in three figures, two charts and a cross-tab.
void addOverview(Ref<IReport> report) {
    const Band page(report, "RH", 13100, 0, {24, true, navy});
    page.section.call(&ISection::put_NewPageAfter, true);
    page.field("{@Title}", whole);
    page.at(640, {10, false, grey})
        .text("The year at a glance. Each order is listed on the following pages.", whole);

    const auto tile = [&](int left, const char* label, const char* field, QVSummaryType summary) {
        page.section.call(&ISection::AddBoxObject, left, 1250, left + 3200, 2450)
            .call(&IBoxObject::put_FillColor, mist)
            .call(&IBoxObject::put_LineStyle, qvLSNoLine);
        const Column inside{left + 200, 2800};
        page.at(1400, {9, false, grey}).text(label, inside);
        decimals(page.at(1720, {20, true, navy}).sum(field, inside, summary), 0)
            .call(&IFieldObject::put_NegativeType, qvNotNegative);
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
    quarters.call(&IGraphObject::get_ConditionFields)
        .call(&IFieldDefinitions::Add, "{@Quarter}")
        .call(&IFieldDefinitions::Add, "{Customers.Region}");
    quarters.call(&IGraphObject::get_SummaryFields).call(&IObjectSummaryFieldDefinitions::Add, "{@Amount}");
    quarters.call(&IGraphObject::put_GraphType, qvStackedBarGraph)
        .call(&IGraphObject::put_BarSize, qvAverageBarSize)
        .call(&IGraphObject::put_DataAxisGridline, qvMajorGridlines)
        .call(&IGraphObject::put_LegendPosition, qvPlaceBottom);

    const auto regions = addChart(heading(2950, "Shares of the regions", right), qvGroupGraph, right, 4400);
    regions.call(&IGraphObject::get_ConditionFields).call(&IFieldDefinitions::Add, "{Customers.Region}");
    regions.call(&IGraphObject::get_SummaryFields)
        .call(&IObjectSummaryFieldDefinitions::Add, "Sum({@Amount}, {Customers.Region})");
    regions.call(&IGraphObject::put_GraphType, qvRegularDoughnutGraph)
        .call(&IGraphObject::put_LegendPosition, qvPlaceBottom);

    const int top = heading(8350, "Products by quarter", whole).top;
    const auto products = page.section.call(&ISection::AddCrossTabObject, 100, top);
    products.call(&ICrossTabObject::get_RowGroups).call(&ICrossTabGroups::Add, "{Orders.Product}");
    products.call(&ICrossTabObject::get_ColumnGroups).call(&ICrossTabGroups::Add, "{@Quarter}");
    products.call(&ICrossTabObject::get_SummaryFields)
        .call(&IObjectSummaryFieldDefinitions::Add, "{@Amount}");
    products.call(&ICrossTabObject::put_EnableShowGrid, false)
        .call(&ICrossTabObject::put_EnableSuppressRowGrandTotals, true)
        .call(&ICrossTabObject::put_ColumnGrandTotalColor, mist);
}

void layOut(Ref<IReport> report) {
    report.call(&IReport::put_ReportTitle, "Sales by region").call(&IReport::put_PaperSize, qvPaperLetter);
    report.call(&IReport::put_LeftMargin, 1080).call(&IReport::put_RightMargin, 1080);
    report.call(&IReport::put_TopMargin, 900).call(&IReport::put_BottomMargin, 720);

    const Band headings(report, "PH", 340, 50, {9, true, 0xFFFFFF});
    headings.section.call(&ISection::put_BackColor, navy);
    const std::pair<const char*, Column> columns[] = {
        {"Order", order}, {"Date", date},     {"Product", product}, {"Quantity", quantity},
        {"Price", price}, {"Amount", amount}, {"Share", share}};
    for (const auto& [name, column] : columns) headings.text(name, column);

    const Band region(report, "GH1", 580, 200, {13, true, navy});
    region.field("{Customers.Region}", wide);
    region.line(560, navy);
    Band(report, "GH2", 380, 110, {10, true}).field("{Customers.Name}", wide);
    report.call(&IReport::get_Areas).call(&IAreas::get_Item, "GH2").call(&IArea::put_KeepGroupTogether, true);

    const Band details(report, "D", 250, 10);
    decimals(details.field("{Orders.Id}", order), 0).call(&IFieldObject::put_ThousandsSeparators, false);
    details.field("{Orders.Ordered}", date);
    details.field("{Orders.Product}", product);
    decimals(details.field("{Orders.Quantity}", quantity), 0);
    details.field("{Orders.Price}", price);
    details.field("{@Amount}", amount)
        .call(&IFieldObject::put_ConditionFormula, qvColorConditionFormulaType,
              "If {@Amount} >= 5000 Then " + std::to_string(green) + " Else 0");

    addTotals(Band(report, "GF2", 320, 30, {9, true, grey}), "Customer total", 1);
    const Band regionTotal(report, "GF1", 360, 50, {10, true, navy});
    regionTotal.section.call(&ISection::put_BackColor, mist);
    addTotals(regionTotal, "Region total", 0);
    const Band total(report, "RF", 640, 320, {11, true, navy});
    total.line(260, navy);
    addTotals(total, "All regions", -1);

    const Band foot(report, "PF", 420, 180, {8, false, grey});
    foot.text("Amounts in US dollars; orders of 5,000 and more are green.", wide);
    foot.place(foot.section.call(&ISection::AddSpecialVarFieldObject, qvSVTPageNofM, 7980, foot.top),
               {7980, 2000, qvRightAlign});
}

void exportPdf(Ref<IReport> report, const std::string& file) {
    report.call(&IReport::get_ExportOptions)
        .call(&IExportOptions::put_FormatType, qvEFTPortableDocFormat)
        .call(&IExportOptions::put_DestinationType, qvEDTDiskFile)
        .call(&IExportOptions::put_DiskFileName, file);
    // No dialogs: neither for progress, nor for the options.
    report.call(&IReport::put_DisplayProgressDialog, false).call(&IReport::Export, false);
}

}  // namespace

int main(int argc, char** argv) try {
    if (argc != 3)
        throw std::runtime_error("usage: sales_report <database file or data source> <output folder>");
    const std::string database = argv[1], folder = argv[2];
    const auto application = createApplication();
    {
        const auto report = application.call(&IApplication::NewReport);
        chooseData(report, database);
        layOut(report);
        addOverview(report);
        exportPdf(report, folder + "/sales.pdf");
        report.call(&IReport::Save, folder + "/sales.rpt");
    }
    // The report was saved with its data, so it needs the database no more.
    const bool isFile = std::filesystem::exists(database);
    if (isFile) std::filesystem::rename(database, database + ".away");
    exportPdf(application.call(&IApplication::OpenReport, folder + "/sales.rpt"),
              folder + "/sales_again.pdf");
    if (isFile) std::filesystem::rename(database + ".away", database);

    std::cout << folder << "/sales.pdf        the report\n"
              << folder << "/sales.rpt        its definition, with the data\n"
              << folder << "/sales_again.pdf  the same pages from that file, without the database\n";
} catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
}
