// Makes a report with OLAP grids over the cube of sales_cube.sql. Hosts can run such a report but not design
// one, so this program is built from the library's own classes.
//
//     cmake --build build/release --target olap_report
//     cat examples/sales.sql examples/sales_cube.sql | sqlite3 cube.db
//     build/release/bin/olap_report $PWD/cube.db cube.rpt
//     PYTHONPATH=~/.local/lib/varnock examples/export_report.py cube.rpt cube.pdf
#include <iostream>

#include "charts/model/chart_object.h"
#include "database/connections/server_logon.h"
#include "database/definition/database_definition.h"
#include "document/report_document/running_document.h"
#include "fields/definitions/olap_fields.h"
#include "foundation/text/connection_text.h"
#include "model/objects/field_object.h"
#include "model/olap/olap_value_grid.h"
#include "model/olap/section_heading.h"
#include "model/report/report_definition.h"
#include "platform/text/code_page.h"

using namespace varnock;

namespace {

// Lengths are twips, 1440 to the inch; colours are 0xBBGGRR.
constexpr LONG pageWidth = 10080, lineHeight = 220;
constexpr COLORREF navy = 0x5B3A1E, mist = 0xF7F0EA, silver = 0xC8C8C8;

void check(ErrorNumber error) {
    CString text;
    if (error) getErrorMessageText(ensureCurrentError(error), text).ignore();
    if (error) throw std::runtime_error(toUtf8(text) + " (" + std::to_string(error.value()) + ")");
}

class CubeReport {
public:
    explicit CubeReport(const CString& database) {
        if (!document_->newDocument()) throw std::runtime_error("no report could be made");
        report().page().setMargins({1080, 900, 1080, 720});
        for (RDSection* section : report().sections()) section->setHeight(0);
        cube_.cube = u"Sales";
        cube_.connectionText =
            encryptConnectionText(u"Driver=sqlite;" + connectionSetting(u"Database", database) + u"#Sales");
        QESourceDescription table;
        const CString logon = buildDataFileLogonString(database, u"Customers", table);
        check(DBDatabaseDefinition::of(report())->addTableFromDescription(u"qvdb_sqlite.dll", logon, table));
    }

    // Adds a grid with two dimensions down the pages, below a chart of the regions.
    void addOverview() {
        RDSection& header = *report().getSection(AreaPairKind::report, 0, 0, true);
        auto& title = place(
            std::make_unique<RDTextObject>(&header, u"Sales by customer and product", font(440, true), navy),
            header, {0, 0, pageWidth, 600});
        RDOlapGridObject& grid =
            addGrid(header, 4700, {{{u"Customer", 2, 3}, {u"Product", 1, 2}}, {{u"Time", 1, 2}}},
                    {1150, 1900, 300, 2000});
        hold(grid, conditionOf(grid, u"Measures", u"Measures@Amount"), u"Amount");

        OlapChartSettings shown{.layout = ValueGridLayout::rowsByColumns, .subdivide = true};
        shown.axes = {{{u"Customer", 2}, {u"Time", 2}}};
        const LONG top = title.getRect().bottom;
        place(RDChartObject::create(header,
                                    std::make_unique<RDOlapValueGridDefinition>(report(), &grid, shown)),
              header, {0, top, pageWidth, top + 4000});
    }

    // Adds a grid to each region's group. The group's field chooses the slice of the cube.
    void addGridOfEachRegion() {
        RDFieldDefinition* region = nullptr;
        check(report().getFieldManager()->findFieldByFormulaName(u"Customers.Region", region));
        report().addGroup(*region);
        RDSection& header = *report().getSection(AreaPairKind::group, 0, 0, true);
        RDOlapGridObject& grid = addGrid(header, 400, {{{u"Product", 1, 2}}, {{u"Time", 2, 2}}}, {300, 2400});
        RDOlapGridQualifyDimCondition ofGroup = conditionOf(grid, u"Customer", {});
        ofGroup.addField(*region);
        hold(grid, ofGroup, {});
        hold(grid, conditionOf(grid, u"Measures", u"Measures@Quantity"), u"Quantity");
        header.ownOptions().keepTogether = true;
    }

    void save(const CString& path) { check(document_->saveToFile(path, false)); }

private:
    RDReportDefinition& report() const { return *document_->reportDefinition(); }
    LogicalFont* font(LONG size, bool bold = false) const {
        return report().getFontCache()->getFont(
            u"Arial", 0, 0, {.size = size, .weight = static_cast<WORD>(bold ? 700 : normalWeight)});
    }
    template <class Object>
    Object& place(std::unique_ptr<Object> object, RDSection& section, const RECT& rect) const {
        Object& placed = report().insertObject(std::move(object), section, rect);
        section.setHeight(std::max(section.getHeight(), placed.getRect().bottom));
        return placed;
    }

    RDOlapGridObject& addGrid(RDSection& section, LONG top, const RDOlapGridObject::Dimensions& dimensions,
                              const std::vector<LONG>& rowHeaderWidths) const {
        const GridElementLook plain{font(180)}, bold{font(180, true), navy};
        RDGridStyle style;
        style.suppressEmpty.rows = true;
        style.levelFormats.rows = {{bold}, {plain}, {plain}};
        style.levelFormats.columns.assign(RDGridStyle::entryClasses,
                                          {{font(180, true), navy, QVAlignment::right}});
        style.cellFormats.assign(RDGridStyle::entryClasses * RDGridStyle::entryClasses, plain);
        for (WORD line = 0; line < grid_line::count; ++line)
            style.lines.setLook(line, GridLine::solid, silver);

        std::unique_ptr<RDOlapGridObject> made;
        check(RDOlapGridObject::create(section, cube_, dimensions, style, made));
        for (const auto& cell : made->definition().cells()) cell->getObjectAt(0)->setSize({1000, lineHeight});
        for (const auto& row : made->definition().groups(GridAxis::rows))
            row->headerObject()->setWidth(rowHeaderWidths.at(row->index()));
        // Colours the line of all products.
        made->getEntry(GridAxis::rows, made->getEntryCount(GridAxis::rows) - 2u)->setBackColor(mist);
        made->getSectionHeading().place = OlapHeadingPlace::above;
        made->getSectionHeading().showDimensionNames = true;
        section.ownOptions().keepTogether = false;
        return place(std::move(made), section, {0, top, pageWidth, top + lineHeight});
    }

    RDOlapGridQualifyDimCondition conditionOf(const RDOlapGridObject& grid, const CString& dimension,
                                              const CString& member) const {
        RDOlapDimensionFieldDefinition* field = nullptr;
        check(
            report().getFieldManager()->getOrCreateOlapDimensionField(*grid.getCubeInfo(), dimension, field));
        return RDOlapGridQualifyDimCondition(*field, member);
    }

    // Limits the grid to the condition, and adds a label for it above the grid.
    void hold(RDOlapGridObject& grid, const RDOlapGridQualifyDimCondition& condition,
              const CString& text) const {
        RDOlapGridSectionHeadingObject& heading = grid.getSectionHeading();
        check(grid.addQualifyDimCondition(condition));
        check(heading.addLabel(condition, text));
        RDTextObject& label = *heading.elements().back().text;
        label.setFont(font(200, true));
        label.setSize({2800, 260});
        heading.setWrapWidth(pageWidth);
        grid.computeLayout();
        grid.getSection()->setHeight(std::max(grid.getSection()->getHeight(), grid.getRect().bottom));
    }

    CountedPtr<RunningDocument> document_{new RunningDocument};
    OlapCubeSource cube_;
};

}  // namespace

int main(int argc, char** argv) try {
    if (argc != 3) throw std::runtime_error("usage: olap_report <database file> <report file>");
    CubeReport report(fromUtf8(argv[1]));
    report.addOverview();
    report.addGridOfEachRegion();
    report.save(fromUtf8(argv[2]));
} catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
}
