// Reports for tests. Together, they have every kind of object and every way to break a page.
#pragma once

#include "fields/definitions/running_total_field.h"
#include "model/grids/cross_tab_object.h"
#include "model/objects/blob_field_object.h"
#include "model/objects/drawing_object.h"
#include "support/paged_report.h"

namespace varnock::designs {

using Sales = PagedSales<>;

constexpr LONG rowHeight = 240;
// Returns the place of a field with one line in the given column.
constexpr RECT column(LONG index, LONG width = 1500) {
    return {index * width, 0, (index + 1) * width - 100, rowHeight};
}

inline const CString mixedScripts =
    u"Grüße aus Köln, مرحبا بالعالم الجميل and שלום עולם; สวัสดีชาวโลก\tafter a tab. Ελλάδα и Россия. ";

inline BitmapPtr flag() {
    const BitmapPtr bitmap = Bitmap::create(30, 20);
    for (LONG y = 0; y < 20; ++y) {
        for (LONG x = 0; x < 30; ++x)
            bitmap->row(y)[x] = x < 10 ? 0xFF0050A0 : y < 10 ? 0xFFE0C000 : 0xFFC02020;
    }
    return bitmap;
}

inline RDGroupAreaPair& groupBy(const PageDesigner& report, const CString& name) {
    RDGroupAreaPair& group = report.report().addGroup(report.field(name));
    report.clear(report.header(group.getLevel()));
    report.clear(report.footer(group.getLevel()));
    return group;
}

// Groups the orders as a hierarchy, in which the parent of an order has half its number.
template <class Sales>
RDGroupAreaPair& groupAsHierarchy(const Sales& sales) {
    sales.query("UPDATE Orders SET Amount = nullif(Id / 2, 0)");
    RDGroupAreaPair& group = groupBy(sales, u"Orders.Id");
    RDGroupOptions options = group.groupOptions();
    options.enableHierarchicalGroupSorting = true;
    options.setInstanceIdField(&sales.field(u"Orders.Id"));
    options.setParentIdField(&sales.field(u"Orders.Amount"));
    group.setGroupOptions(options);
    return group;
}

inline RDCrossTabObject& addCrossTab(const PageDesigner& report, RDSection& in,
                                     const std::vector<CString>& rows, const std::vector<CString>& columns,
                                     POINT corner = {100, 100}) {
    RDCrossTabObject& crossTab =
        report.add(RDCrossTabObject::create(in), in, {corner.x, corner.y, corner.x + 100, corner.y + 100});
    for (const CString& name : rows) EXPECT_EQ(crossTab.addRow(report.field(name)), errors::none);
    for (const CString& name : columns) EXPECT_EQ(crossTab.addColumn(report.field(name)), errors::none);
    EXPECT_EQ(
        crossTab.addSummary({.field = &report.field(u"Orders.Amount"), .operation = QVSummaryType::sum}),
        errors::none);
    in.setHeight(std::max(in.getHeight(), crossTab.getRect().bottom));
    return crossTab;
}

inline void listing(Sales& sales) {
    groupBy(sales, u"Orders.Region").repeatGroupHeader = true;
    sales.addPicture(*flag(), sales.pageHeader(), {0, 0, 900, 600});
    sales.addText(u"Orders by region", sales.pageHeader(), {1200, 100, 6000, 500})
        .setFont(sales.font(320, 700));
    sales.addField(sales.field(u"Orders.Region"), sales.header(1), column(0));
    sales.header(1).ownOptions().backColor = 0xF0E0D0;
    LONG index = 0;
    for (const char16_t* name : {u"Orders.Id", u"Orders.City", u"Orders.Day", u"Orders.Amount"})
        sales.addField(sales.field(name), sales.details(), column(index++));
    RDFieldDefinition* running = nullptr;
    RunningTotalSettings settings;
    settings.name = u"SoFar";
    settings.field = &sales.field(u"Orders.Amount");
    EXPECT_EQ(sales.fields().getOrCreateRunningTotalField(settings, running), errors::none);
    sales.addField(*running, sales.details(), column(4));
    sales.addField(sales.total(1), sales.footer(1), {4500, 60, 5900, 300}).borderToChange().topLineStyle =
        QVLineStyle::single;
    sales.footer(1).setHeight(480);
    sales.addField(sales.special(QVSpecialVarType::pageNofM), sales.pageFooter(), {0, 60, 3000, 300});

    const DrawingShape box{.start = {0, 0}, .endSection = &sales.footer(1), .end = {7600, 400}};
    sales.header(1).addObject(std::make_unique<RDBoxObject>(&sales.header(1), box));
    const DrawingShape line{.start = {1450, 0}, .endSection = &sales.details(), .end = {1450, rowHeight}};
    sales.details().addObject(std::make_unique<RDLineObject>(&sales.details(), line));
}

inline void groupsKeptTogether(Sales& sales) {
    groupBy(sales, u"Orders.City").keepGroupTogether = true;
    sales.addField(sales.field(u"Orders.City"), sales.header(1), column(0));
    sales.addField(sales.field(u"Orders.Note"), sales.details(), column(1));
    sales.details().ownOptions().suppressIfBlank = true;
    sales.addField(sales.total(1), sales.footer(1), column(2));
    sales.addText(u"The end", sales.footer(0), column(0));
    sales.footer(0).ownOptions().printAtBottomOfPage = true;
}

inline void columns(Sales& sales) {
    groupBy(sales, u"Orders.Region");
    sales.report().reportKind = ReportKind::multiColumn;
    DetailColumnLayout& layout = sales.report().detailColumnLayout;
    layout.detailWidth = 3000;
    layout.horizontalGap = 300;
    layout.groupsFormatted = true;
    sales.addText(u"In columns", sales.pageHeader(), column(0));
    sales.addField(sales.field(u"Orders.Region"), sales.header(1), column(0));
    sales.addField(sales.field(u"Orders.Id"), sales.details(), column(0));
    sales.addField(sales.field(u"Orders.City"), sales.details(), column(1));
    sales.addField(sales.total(0), sales.footer(0), column(0));
}

inline void memos(Sales& sales) {
    sales.select(u"{Orders.Id} <= 4");
    RDFieldDefinition& text =
        sales.addFormula(u"Long", u"ReplicateString('" + mixedScripts +
                                      u"', 12 * {Orders.Id}) + Chr(13) + 'A new paragraph.'");
    sales.addField(sales.field(u"Orders.Id"), sales.details(), column(0));
    RDFieldObject& memo = sales.addField(text, sales.details(), {1600, 60, 6000, 300});
    memo.formatToChange().canGrow = true;
    memo.formatToChange().keepTogether = false;
    memo.formatToChange().horAlignment = QVAlignment::justified;
    memo.borderToChange().setAllLineStyles(QVLineStyle::single);
    RDTextObject& letter =
        sales.addText(u"An order of , with thanks.", sales.details(), {6300, 60, 7800, 900});
    letter.insertFieldElement(&sales.field(u"Orders.Amount"), sales.font(200, 700), 0x0000C0, 12);
    sales.addText(u"Turned", sales.details(), {8000, 60, 8300, 900}).formatToChange().rotation = 90;
    sales.details().ownOptions().keepTogether = false;
    sales.details().setHeight(1000);
}

inline void variables(Sales& sales) {
    const CString sum = u"WhilePrintingRecords; NumberVar sum";
    sales.addField(sales.addFormula(u"Reset", sum + u" := 0"), sales.pageHeader(), column(0));
    sales.addField(sales.field(u"Orders.Id"), sales.details(), column(0));
    sales.addField(sales.addFormula(u"Add", sum + u"; sum := sum + {Orders.Id}"), sales.details(), column(1));
    sales.addField(sales.addFormula(u"Show", sum), sales.pageFooter(), column(1));
    sales.details().setConditionFormula(addCondition(sales.fields(), ConditionId::sectionBackgroundColour,
                                                     u"If RecordNumber Mod 2 = 0 Then Silver Else NoColor"),
                                        ConditionId::sectionBackgroundColour);
}

// Shows the orders of each region in a subreport, which counts them in a shared variable for the group's
// footer.
inline void subreports(Sales& sales) {
    groupBy(sales, u"Orders.Region");
    sales.addField(sales.field(u"Orders.Region"), sales.header(1), column(0));
    RDSubreportObject* object = nullptr;
    const PageDesigner orders = sales.addSubreportOfOrders(sales.header(1), {1600, 60, 6000, 300}, &object);
    object->formatToChange().keepTogether = false;
    RDPromptingVarFieldDefinition& region = orders.addParameter(u"Region", ValueType::string);
    orders.select(u"{Orders.Region} = {?Region}");
    sales.report().subreports().setLink(region, &sales.field(u"Orders.Region"), nullptr, *object, -1);
    const CString seen = u"WhilePrintingRecords; Shared NumberVar seen";
    orders.addField(orders.field(u"Orders.Id"), orders.details(), column(0));
    orders.addField(orders.addFormula(u"Count", seen + u"; seen := seen + 1"), orders.details(), column(1));
    sales.header(1).ownOptions().keepTogether = false;
    sales.addField(sales.addFormula(u"Seen", seen), sales.footer(1), column(0));
}

inline void crossTab(Sales& sales) {
    sales.addFormula(u"Month", u"ToText({Orders.Day}, 'MM')");
    RDCrossTabObject& grid =
        addCrossTab(sales, sales.header(0), {u"Orders.Region", u"Orders.City"}, {u"@Month"});
    EXPECT_EQ(grid.addSummary({.field = &sales.field(u"Orders.Id"), .operation = QVSummaryType::count}),
              errors::none);
    EXPECT_EQ(grid.setShowSummaryLabels(true), errors::none);
    grid.formatToChange().keepTogether = false;
    grid.getEntry(GridAxis::rows, 1)->setBackColor(0xF0E0D0);
    grid.getEntry(GridAxis::columns, 0)->setBackColor(0xC0F0F0);
    grid.style().lines.setWidth(grid_line::rowHeadersRight, 40);
    grid.computeLayout();
    sales.header(0).ownOptions().keepTogether = false;
    sales.addText(u"After the cross-tab", sales.footer(0), column(0, 3000));
}

inline void indentedCrossTabs(Sales& sales) {
    groupBy(sales, u"Orders.Region");
    sales.addFormula(u"Half", u"If Month({Orders.Day}) < 7 Then 'Spring' Else 'Autumn'");
    sales.addFormula(u"Size", u"If {Orders.Id} Mod 3 = 0 Then 'Large' Else 'Small'");
    RDCrossTabObject& grid =
        addCrossTab(sales, sales.header(1), {u"@Size", u"Orders.City"}, {u"Orders.Region", u"@Half"});
    grid.style().indentRowLabels = true;
    grid.style().rowLabelIndent = 240;
    grid.style().totalsFirst = {true, true};
    grid.computeLayout();
}

// Shows single values in many different formats.
inline void samples(Sales& sales) {
    sales.select(u"{Orders.Id} <= 30");
    const auto addFormula = [&](const CString& name, const CString& text,
                                const RECT& rect) -> RDFieldObject& {
        return sales.addField(sales.addFormula(name, text), sales.details(), rect);
    };
    RDFieldObject& money = addFormula(u"Money", u"CCur({Orders.Amount} - 150)", {100, 60, 1400, 300});
    money.borderToChange().setAllLineStyles(QVLineStyle::twofold);
    money.borderToChange().dropShadow = true;
    addFormula(u"Wide", u"{Orders.Id} ^ 5", {1700, 60, 2700, 300});
    RDFieldObject& tight = addFormula(u"Cut", u"Left('A text that is cut off at its end', {Orders.Id} * 3)",
                                      {2900, 60, 4400, 300});
    tight.borderToChange().backColor = 0xC0FFC0;
    tight.borderToChange().tightHorizontal = true;
    RDFieldObject& marked = addFormula(
        u"Marked",
        u"'<p>Some <b>bold</b> and <font color=red><u>red</u></font> words</p><p align=right>right</p>'",
        {4600, 60, 7400, 300});
    marked.fieldFormatToChange().string().textFormat = TextFormat::html;
    marked.formatToChange().canGrow = true;
    RDSubreportObject* object = nullptr;
    sales.addSubreportOfOrders(sales.details(), {7600, 60, 8900, 300}, &object)
        .report()
        .document()
        ->reportName = u"More";
    object->setOnDemand(true);
    sales.details().setHeight(600);
}

struct Design {
    const char* name;
    void (*apply)(Sales&);
};
inline constexpr Design all[] = {{"listing", listing},     {"groupsKeptTogether", groupsKeptTogether},
                                 {"columns", columns},     {"memos", memos},
                                 {"variables", variables}, {"subreports", subreports},
                                 {"crossTab", crossTab},   {"indentedCrossTabs", indentedCrossTabs},
                                 {"samples", samples}};

}  // namespace varnock::designs
